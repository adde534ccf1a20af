import { onBeforeUnmount, onMounted } from 'vue'

const wanted = 48

/** Places where a finger that moves sideways means something else already. */
const ownGestures = [
  'input, textarea, select, [contenteditable]:not([contenteditable="false"])',
  '[data-horizontal-swipe-ignore], [data-learning-swipe-surface]',
  '.app-shell__panel, .app-shell__backdrop',
].join()

function scrollsSideways(element: Element | null): boolean {
  for (; element; element = element.parentElement) {
    if (element.scrollWidth > element.clientWidth && /auto|scroll/.test(getComputedStyle(element).overflowX))
      return true
  }
  return false
}

/** A finger drawn over the page: to the left it brings the panel in, to the right it puts the panel away. */
export function usePanelSwipe(swiped: (direction: 'left' | 'right', from: Element) => void) {
  let start: { x: number; y: number; target: Element } | undefined

  const down = ({ touches: [touch, ...more], target }: TouchEvent) => {
    const free = target instanceof Element && !target.closest(ownGestures) && !scrollsSideways(target)
    start = touch && !more.length && free ? { x: touch.clientX, y: touch.clientY, target } : undefined
  }
  const up = ({ changedTouches: [touch] }: TouchEvent) => {
    const from = start
    start = undefined
    if (!from || !touch) return
    const across = touch.clientX - from.x
    if (Math.abs(across) < wanted || Math.abs(touch.clientY - from.y) >= Math.abs(across)) return
    swiped(across < 0 ? 'left' : 'right', from.target)
  }
  const cancel = () => (start = undefined)

  onMounted(() => {
    document.addEventListener('touchstart', down, { passive: true })
    document.addEventListener('touchend', up, { passive: true })
    document.addEventListener('touchcancel', cancel)
  })
  onBeforeUnmount(() => {
    document.removeEventListener('touchstart', down)
    document.removeEventListener('touchend', up)
    document.removeEventListener('touchcancel', cancel)
  })
}
