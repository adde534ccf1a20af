import { computed, onBeforeUnmount, onMounted, ref, type Ref } from 'vue'
import { capturePointer } from '@/shared/pointerCapture'

const threshold = 6
const margin = 12

/** The button that opens the panel can be moved up and down, out of the way of what lies under it. */
export function useLauncherDrag(button: Ref<HTMLElement | undefined>) {
  const top = ref<number | null>(null)
  let press: { pointer: number; y: number; top: number; moved: boolean } | undefined
  let dragged = false

  function clamped(value: number): number {
    const height = button.value?.offsetHeight ?? 44
    const header = document.querySelector('.app-shell__header')?.getBoundingClientRect().bottom ?? 0
    return Math.max(header + margin, Math.min(value, window.innerHeight - height - margin))
  }
  const place = () => top.value !== null && (top.value = clamped(top.value))
  onMounted(() => window.addEventListener('resize', place))
  onBeforeUnmount(() => window.removeEventListener('resize', place))

  return {
    style: computed(() => (top.value === null ? undefined : { top: `${top.value}px`, bottom: 'auto' })),
    down(event: PointerEvent) {
      if (event.button !== 0 || !button.value) return
      dragged = false
      press = {
        pointer: event.pointerId,
        y: event.clientY,
        top: button.value.getBoundingClientRect().top,
        moved: false,
      }
      capturePointer(button.value, event)
    },
    move(event: PointerEvent) {
      if (press?.pointer !== event.pointerId) return
      const distance = event.clientY - press.y
      press.moved ||= Math.abs(distance) >= threshold
      if (press.moved) top.value = clamped(press.top + distance)
    },
    up() {
      dragged = press?.moved === true
      press = undefined
    },
    /** Whether a click ends a drag, and means nothing more. */
    wasDragged: () => dragged,
  }
}
