import { onBeforeUnmount, onMounted, watch, type Ref } from 'vue'

/** Answers what to write once every measurement of the frame has been taken: reading and writing in turns is slow. */
type Measurement = () => (() => void) | void

const waiting = new Set<Measurement>()
let frame = 0

function measureNextFrame(measurement: Measurement): void {
  waiting.add(measurement)
  frame ||= requestAnimationFrame(() => {
    frame = 0
    const measurements = [...waiting]
    waiting.clear()
    const writes = measurements.map((measure) => measure())
    for (const write of writes) write?.()
  })
}

const onResize = new WeakMap<Element, () => void>()
let observer: ResizeObserver | undefined

function observeResize(element: Element, callback: () => void): () => void {
  observer ??= new ResizeObserver((entries) => {
    for (const entry of entries) onResize.get(entry.target)?.()
  })
  onResize.set(element, callback)
  observer.observe(element)
  return () => {
    observer!.unobserve(element)
    onResize.delete(element)
  }
}

/**
 * Keeps a measurement of an element up to date: after it appears or changes size, when fonts arrive and when `changes`
 * do. Answers a function that asks for another run.
 */
export function useMeasurement(
  element: Ref<HTMLElement | null | undefined>,
  measure: (element: HTMLElement) => (() => void) | void,
  changes: () => unknown,
): () => void {
  const run = () => (element.value ? measure(element.value) : undefined)
  const request = () => measureNextFrame(run)
  let stop: (() => void) | undefined
  watch(
    element,
    (current) => {
      stop?.()
      stop = current ? observeResize(current, request) : undefined
      if (current) request()
    },
    { flush: 'post', immediate: true },
  )
  watch(changes, request, { flush: 'post' })
  onMounted(() => document.fonts?.addEventListener?.('loadingdone', request))
  onBeforeUnmount(() => {
    stop?.()
    waiting.delete(run)
    document.fonts?.removeEventListener?.('loadingdone', request)
  })
  return request
}

/** Where formulas and the lines of all texts are drawn. */
function* lettersOf(element: Element): Generator<DOMRectList> {
  for (const formula of element.querySelectorAll('.card-inline-formula')) yield formula.getClientRects()
  const range = document.createRange()
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode
    if (!text.nodeValue!.trim() || text.parentElement!.closest('.card-inline-formula')) continue
    range.selectNodeContents(text)
    yield range.getClientRects()
  }
}

/** How far the words of a text reach, in pixels from its corner. */
export function heightOfText(element: Element): { height: number; width: number } {
  const box = element.getBoundingClientRect()
  let bottom = box.top
  let right = box.left
  const take = (rects: Iterable<DOMRect>) => {
    for (const rect of rects) {
      bottom = Math.max(bottom, rect.bottom)
      right = Math.max(right, rect.right)
    }
  }
  for (const part of element.querySelectorAll('p, li, pre, h1, h2, h3')) take(part.getClientRects())
  for (const rects of lettersOf(element)) take(rects)
  return { height: bottom - box.top, width: right - box.left }
}

export function textOverflows(element: HTMLElement, tolerance = 2): boolean {
  // The text is shown from its start; a caret or a selection may have scrolled it.
  element.scrollTop = 0
  element.scrollLeft = 0
  if (element.scrollWidth <= element.clientWidth && element.scrollHeight <= element.clientHeight) return false
  const box = element.getBoundingClientRect()
  const scale = box.width / (element.offsetWidth || 1) || 1
  const right = box.right + tolerance * scale
  const bottom = box.bottom + tolerance * scale
  const reachesOut = (rects: Iterable<DOMRect>) => [...rects].some((rect) => rect.right > right || rect.bottom > bottom)

  for (const rects of lettersOf(element)) if (reachesOut(rects)) return true
  return false
}

export function scrollsBy(element: Element, tolerance = 1): boolean {
  return (
    element.scrollWidth - element.clientWidth > tolerance || element.scrollHeight - element.clientHeight > tolerance
  )
}
