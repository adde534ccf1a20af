import { defineAsyncComponent } from 'vue'

/** The card editor is the heaviest part of the interface: the first screen doesn't wait for it. */
export const loadCardEditor = () => import('@/editor/CardEditDialog.vue')
export const CardEditDialog = defineAsyncComponent(loadCardEditor)
