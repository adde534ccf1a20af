import { computed, inject, ref, type InjectionKey, type Ref } from 'vue'

export const narrowScreen = '(max-width: 760px), (max-height: 500px) and (pointer: coarse)'

export const sidebarCollapsedKey: InjectionKey<Ref<boolean>> = Symbol('side panel is collapsed')

/** Inside the side panel: true while it is a narrow strip that has room for icons only. */
export const useSidebarCollapsed = () => {
  const collapsed = inject(sidebarCollapsedKey, ref(false))
  return computed(() => collapsed.value)
}
