import { defineAsyncComponent, type Component } from 'vue'

const files = import.meta.glob<{ default: Component }>('../editor/ApiCardEditModal.vue')

/** The card editor is the heaviest part of the interface: it loads when a card is first edited. */
export const ApiCardEditModal: Component | undefined = Object.values(files).map((load) =>
  defineAsyncComponent(async () => (await load()).default),
)[0]
