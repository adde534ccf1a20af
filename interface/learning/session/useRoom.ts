import { onBeforeUnmount, onMounted, shallowRef, type Ref } from 'vue'
import type { StageRoom } from './cardSize'

/** The inner size of an element, kept up to date. Undefined until it is known. */
export function useRoom(element: Ref<HTMLElement | undefined>) {
  const room = shallowRef<StageRoom>()
  function measure() {
    if (!element.value) return
    const { clientWidth: width, clientHeight: height } = element.value
    if (width !== room.value?.width || height !== room.value.height) room.value = { width, height }
  }
  // In the next frame: what follows from the new size must not count as another resize of this one.
  const observer = new ResizeObserver(() => requestAnimationFrame(measure))
  onMounted(() => {
    measure()
    if (element.value) observer.observe(element.value)
  })
  onBeforeUnmount(() => observer.disconnect())
  return room
}
