import type { ObjectDirective } from 'vue'

type Handler = (event: PointerEvent) => void
interface Press {
  handler: Handler
  stop: () => void
}

const presses = new WeakMap<HTMLElement, Press>()

/** Runs its handler for a primary press that begins and ends on the element itself, never on something inside it. */
export const backdropClick: ObjectDirective<HTMLElement, Handler> = {
  mounted(element, { value }) {
    let pointer: number | undefined
    const down = (event: PointerEvent) => {
      pointer = event.target === element && event.button === 0 ? event.pointerId : undefined
    }
    const up = (event: PointerEvent) => {
      const hit = event.target === element && event.pointerId === pointer
      pointer = undefined
      if (hit) presses.get(element)?.handler(event)
    }
    const cancel = () => (pointer = undefined)
    element.addEventListener('pointerdown', down)
    element.addEventListener('pointerup', up)
    element.addEventListener('pointercancel', cancel)
    presses.set(element, {
      handler: value,
      stop() {
        element.removeEventListener('pointerdown', down)
        element.removeEventListener('pointerup', up)
        element.removeEventListener('pointercancel', cancel)
      },
    })
  },
  updated(element, { value }) {
    const press = presses.get(element)
    if (press) press.handler = value
  },
  unmounted(element) {
    presses.get(element)?.stop()
    presses.delete(element)
  },
}
