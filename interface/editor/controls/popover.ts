import type { InjectionKey, Ref } from 'vue'

export type BarDirection = 'horizontal' | 'vertical'

/** Panels open across the toolbar they belong to. */
export const barDirectionKey: InjectionKey<Ref<BarDirection>> = Symbol('bar direction')
export const closePopoverKey: InjectionKey<() => void> = Symbol('close popover')
