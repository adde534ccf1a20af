import { onBeforeUnmount, watch, type Ref } from 'vue'

const PAUSE = 400
const DISTANCE = 48
const MOVE = 16
const controls = 'a, button, input, select, textarea, summary, [role="button"], [contenteditable]'

/** Two quick taps of a finger on one place of the surface. */
export function useDoubleTap(surface: Ref<HTMLElement | undefined>, act: () => void) {
  let down: PointerEvent | undefined
  let last: PointerEvent | undefined
  const apart = (a: PointerEvent, b: PointerEvent) => Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY)

  function press(event: PointerEvent) {
    const onControl = event.target instanceof Element && event.target.closest(controls)
    down = event.pointerType === 'touch' && event.isPrimary && !onControl ? event : undefined
    if (!down) last = undefined
  }
  function release(event: PointerEvent) {
    if (!down || event.pointerId !== down.pointerId) return
    if (apart(down, event) > MOVE) last = undefined
    else if (last && event.timeStamp - last.timeStamp <= PAUSE && apart(last, event) <= DISTANCE) {
      last = undefined
      act()
    } else last = event
    down = undefined
  }
  function cancel() {
    down = last = undefined
  }

  const stop = watch(
    surface,
    (element, _previous, onCleanup) => {
      const listening = new AbortController()
      const options = { signal: listening.signal }
      element?.addEventListener('pointerdown', press, options)
      element?.addEventListener('pointerup', release, options)
      element?.addEventListener('pointercancel', cancel, options)
      onCleanup(() => listening.abort())
    },
    { immediate: true },
  )
  onBeforeUnmount(stop)
}
