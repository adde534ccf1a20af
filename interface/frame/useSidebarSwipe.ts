import { onBeforeUnmount, watch, type Ref } from 'vue'

export interface Swipe {
  startX: number
  startY: number
  x: number
  y: number
}

/** Presses that may move the panel: swipe areas inside the page leave them alone. */
export const sidebarPresses = new WeakSet<Event>()

const edge = { from: 16, to: 112 }
const wanted = 48
const slant = 1.25

/** A finger that moves mostly up or down scrolls the page: the panel stays as it is. */
const isVertical = ({ startX, startY, x, y }: Swipe) => {
  const [across, along] = [Math.abs(x - startX), Math.abs(y - startY)]
  return along >= 20 && along > across * slant
}

function swipeResult(swipe: Swipe): 'open' | 'close' | undefined {
  const [across, along] = [swipe.x - swipe.startX, Math.abs(swipe.y - swipe.startY)]
  if (Math.abs(across) < wanted || Math.abs(across) < along * slant) return undefined
  return across > 0 ? 'open' : 'close'
}

/** Opens and closes the side panel by touch on narrow screens. */
export function useSidebarSwipe(
  workspace: Ref<HTMLElement | undefined>,
  collapsed: Ref<boolean>,
  enabled: Ref<boolean>,
) {
  let swipe: (Swipe & { pointer: number }) | undefined

  const mayStart = (event: PointerEvent) => {
    const target = event.target as Element
    if (target.closest('[data-horizontal-swipe-ignore], [data-sidebar-swipe-ignore]')) return false
    if (!collapsed.value) {
      return (
        target.closest('.app-shell__panel, .app-shell__backdrop') !== null &&
        !target.closest('[data-learning-swipe-surface]')
      )
    }
    return target.closest('.app-shell__panel') !== null || (event.clientX >= edge.from && event.clientX <= edge.to)
  }
  const down = (event: PointerEvent) => {
    if (!enabled.value || event.pointerType !== 'touch' || !mayStart(event)) return
    sidebarPresses.add(event)
    swipe = {
      pointer: event.pointerId,
      startX: event.clientX,
      startY: event.clientY,
      x: event.clientX,
      y: event.clientY,
    }
  }
  const move = (event: PointerEvent) => {
    if (swipe?.pointer !== event.pointerId) return
    swipe.x = event.clientX
    swipe.y = event.clientY
    if (isVertical(swipe)) swipe = undefined
  }
  const up = (event: PointerEvent) => {
    if (swipe?.pointer !== event.pointerId) return
    const result = swipeResult({ ...swipe, x: event.clientX, y: event.clientY })
    swipe = undefined
    if (result) collapsed.value = result === 'close'
  }
  const cancel = () => (swipe = undefined)

  const listen = (element: HTMLElement, change: 'addEventListener' | 'removeEventListener') => {
    element[change]('pointerdown', down as EventListener, true)
    element[change]('pointermove', move as EventListener)
    element[change]('pointerup', up as EventListener)
    element[change]('pointercancel', cancel)
  }
  watch(workspace, (element, before) => {
    if (before) listen(before, 'removeEventListener')
    if (element) listen(element, 'addEventListener')
  })
  onBeforeUnmount(() => workspace.value && listen(workspace.value, 'removeEventListener'))
}
