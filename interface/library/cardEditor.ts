import { defineAsyncComponent } from 'vue'

/** The card editor is the heaviest part of the interface: it loads when a card is first edited. */
export const CardEditDialog = defineAsyncComponent(() => import('@/editor/CardEditDialog.vue'))
