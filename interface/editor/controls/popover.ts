import type { InjectionKey, Ref } from 'vue'

export type BarDirection = 'horizontal' | 'vertical'

/** Panels open across the toolbar they belong to. */
export const barDirectionKey: InjectionKey<Ref<BarDirection>> = Symbol('bar direction')
export const closePopoverKey: InjectionKey<() => void> = Symbol('close popover')

let closeCurrent = () => {}

export const closeOpened = () => openAlone(() => {})

/** At most one panel is open, also for those who reach the buttons by keyboard. */
export function openAlone(close: () => void) {
  closeCurrent()
  closeCurrent = close
}
