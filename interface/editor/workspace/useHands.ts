import { onScopeDispose, shallowRef } from 'vue'

/** Whether something is being dragged, or a letter composed of several keys: nothing may change under it. */
export function useHands() {
  const busy = shallowRef(false)
  const begin = () => (busy.value = true)
  const end = () => (busy.value = false)
  const listeners = {
    ...{ pointerdown: begin, pointerup: end, pointercancel: end },
    ...{ compositionstart: begin, compositionend: end },
  }
  for (const [type, listener] of Object.entries(listeners)) window.addEventListener(type, listener, true)
  onScopeDispose(() => {
    for (const [type, listener] of Object.entries(listeners)) window.removeEventListener(type, listener, true)
  })
  return busy
}
