import type { ObjectDirective } from 'vue'

type Handler = (event: MouseEvent) => void
interface Press {
  handler: Handler
  stop: () => void
}

const presses = new WeakMap<HTMLElement, Press>()

/** Runs its handler for a primary press that begins and ends on the element itself, never on something inside it. */
export const backdropClick: ObjectDirective<HTMLElement, Handler> = {
  mounted(element, { value }) {
    let pointer: number | undefined
    let hit = false
    const down = (event: PointerEvent) => {
      hit = false
      pointer = event.target === element && event.button === 0 ? event.pointerId : undefined
    }
    const up = (event: PointerEvent) => {
      hit = event.target === element && event.pointerId === pointer
      pointer = undefined
    }
    const cancel = () => (pointer = undefined)
    // Not before the click: it would fall on whatever lay behind the element. The second half of a double click is meant
    // for the button that has just opened the element.
    const click = (event: MouseEvent) => {
      if (hit && event.target === element && event.detail < 2) presses.get(element)?.handler(event)
      hit = false
    }
    element.addEventListener('pointerdown', down)
    element.addEventListener('pointerup', up)
    element.addEventListener('pointercancel', cancel)
    element.addEventListener('click', click)
    presses.set(element, {
      handler: value,
      stop() {
        element.removeEventListener('pointerdown', down)
        element.removeEventListener('pointerup', up)
        element.removeEventListener('pointercancel', cancel)
        element.removeEventListener('click', click)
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
