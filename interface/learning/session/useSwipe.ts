import { onBeforeUnmount, watch, type Ref } from 'vue'
import { sidebarPresses } from '@/frame/useSidebarSwipe'

const DISTANCE = 40
const DOMINANCE = 1.15
const DECISION = 24

/** Sideways strokes of a finger on the surface: to the left goes on, to the right goes back. */
export function useSwipe(surface: Ref<HTMLElement | undefined>, go: (direction: 'previous' | 'next') => void) {
  let start: { id: number; x: number; y: number } | undefined
  let sideways = false

  function down(event: PointerEvent) {
    const ignored = event.target instanceof Element && event.target.closest('[data-horizontal-swipe-ignore]')
    start =
      event.pointerType === 'touch' && !ignored && !sidebarPresses.has(event)
        ? { id: event.pointerId, x: event.clientX, y: event.clientY }
        : undefined
    sideways = false
  }
  function move(event: PointerEvent) {
    if (!start || sideways || event.pointerId !== start.id) return
    const x = Math.abs(event.clientX - start.x)
    const y = Math.abs(event.clientY - start.y)
    if (Math.max(x, y) < DECISION) return
    if (x >= y * DOMINANCE) sideways = true
    else start = undefined
  }
  function up(event: PointerEvent) {
    if (start && sideways && event.pointerId === start.id) {
      const x = event.clientX - start.x
      if (Math.abs(x) >= DISTANCE) go(x < 0 ? 'next' : 'previous')
    }
    start = undefined
  }
  const cancel = () => (start = undefined)

  const listeners = { pointerdown: down, pointermove: move, pointerup: up, pointercancel: cancel }
  const stop = watch(
    surface,
    (element, _previous, onCleanup) => {
      if (!element) return
      const entries = Object.entries(listeners) as [keyof typeof listeners, (event: PointerEvent) => void][]
      for (const [name, listener] of entries) element.addEventListener(name, listener)
      onCleanup(() => entries.forEach(([name, listener]) => element.removeEventListener(name, listener)))
    },
    { immediate: true },
  )
  onBeforeUnmount(stop)
}
