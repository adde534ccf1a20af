import { computed, nextTick, onBeforeUnmount, onMounted, shallowRef, watch, type Ref } from 'vue'

/** Drawn before anything could be measured, which corrects it before it is painted: more would only hold that up. */
const FIRST = 12
/** Pixels around what the user sees that must be drawn, and how many are drawn when they are not. */
const NEEDED = 500
const AHEAD = 1200
const REMEMBERED = 16

/** How a list of one look and width is laid out. */
interface Layout {
  columns: number
  /** Of a row never seen. It doesn't change, so that a list that is opened again is as long as it was. */
  rowHeight: number
  /** By the items in the row, gaps included. */
  known: Map<string, number>
}

const layouts = new Map<string, Layout>()

function layoutOf(look: string) {
  const layout = layouts.get(look) ?? { columns: 1, rowHeight: 0, known: new Map<string, number>() }
  layouts.delete(look)
  layouts.set(look, layout)
  if (layouts.size > REMEMBERED) layouts.delete(layouts.keys().next().value!)
  return layout
}

function scrollerOf(element: HTMLElement) {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent
  }
  return document.documentElement
}

const clamp = (value: number, end: number) => Math.min(Math.max(value, 0), end)

/**
 * Which items of a long list are near the screen. `frame` gets the answered `space` as its style, which keeps the place
 * of everything else; the children of `list`, inside it or the same element, are the drawn items.
 */
export function useNearItems<Item>(
  frame: Ref<HTMLElement | null | undefined>,
  list: Ref<HTMLElement | null | undefined>,
  items: () => readonly Item[],
  keyOf: (item: Item) => string,
  look: () => string = () => '',
) {
  const range = shallowRef({ from: 0, to: FIRST, before: 0, after: 0 })
  const drawn = computed(() => items().slice(range.value.from, range.value.to))
  const space = computed(() => ({
    paddingTop: `${range.value.before}px`,
    paddingBottom: `${range.value.after}px`,
  }))
  let scroller: HTMLElement | undefined
  let sizes: ResizeObserver | undefined
  let layout: Layout | undefined

  function measure() {
    const elements = [...(list.value?.children ?? [])]
    layout = layoutOf(`${look()} ${frame.value!.clientWidth}`)
    if (!elements.length) return
    const boxes = elements.map((element) => element.getBoundingClientRect())
    const inFirstRow = boxes.findIndex(({ top }) => top > boxes[0]!.top + 1)
    // The last row of the list may be a short one.
    if (inFirstRow > 0 || !range.value.from) layout.columns = inFirstRow > 0 ? inFirstRow : boxes.length
    const gap = parseFloat(getComputedStyle(list.value!).rowGap) || 0
    drawn.value.forEach((item, position) => {
      const box = boxes[position]
      if (box?.height) layout!.known.set(keyOf(item), box.height + gap)
    })
    layout.rowHeight ||= boxes[0]!.height && boxes.reduce((sum, box) => sum + box.height, 0) / boxes.length + gap
  }

  /** The rows that touch the stretch from `top` to `bottom`, and the room that the others take. */
  function rowsBetween(top: number, bottom: number) {
    const { columns, rowHeight, known } = layout!
    const all = items()
    const found = { from: -1, to: 0, before: 0, after: 0 }
    let end = 0
    for (let at = 0; at < all.length; at += columns) {
      const start = end
      end += known.get(keyOf(all[at]!)) ?? rowHeight
      if (end <= top) found.before = end
      else if (start >= bottom) found.after += end - start
      else {
        if (found.from < 0) found.from = at
        found.to = at + columns
      }
    }
    return found.from < 0 ? { ...found, from: 0 } : found
  }

  /** `anew`: the list or its layout is another one, so that what is drawn tells nothing. */
  async function update(anew: boolean) {
    if (!frame.value || !scroller) return
    if (anew) measure()
    if (!layout?.rowHeight) return
    const view = scroller.getBoundingClientRect()
    const box = frame.value.getBoundingClientRect()
    const [top, bottom] = [view.top - box.top, view.top - box.top + scroller.clientHeight]
    const { before, after, from, to } = range.value
    const [needed, until] = [clamp(top - NEEDED, box.height), clamp(bottom + NEEDED, box.height)]
    const covered = needed >= until ? from === to : before <= needed && box.height - after >= until
    if (covered && !anew) return
    // Texts and pictures that came after the last drawing may have changed the rows.
    if (!anew) measure()

    const next = rowsBetween(top - AHEAD, bottom + AHEAD)
    if (next.from === from && next.to === to && next.before === before && next.after === after) return
    // Rows above that turn out higher than they were thought to be must not push away what the user looks at.
    const held = anew
      ? undefined
      : [...list.value!.children].find((each) => each.getBoundingClientRect().bottom > view.top)
    const heldTop = held?.getBoundingClientRect().top
    const scrolled = scroller.scrollTop
    const atEnd = !anew && scrolled > 0 && scrolled + scroller.clientHeight >= scroller.scrollHeight - 1
    range.value = next
    await nextTick()
    if (!frame.value) return
    measure()
    // While the tiles were exchanged the list was short for a moment, which may have scrolled it.
    // Whoever went to its end stays there, though the last rows turn out higher than they were thought to be.
    const place = atEnd ? scroller.scrollHeight - scroller.clientHeight : scrolled
    if (scroller.scrollTop !== place) scroller.scrollTop = place
    if (atEnd) return
    const moved = held?.isConnected ? held.getBoundingClientRect().top - heldTop! : 0
    if (Math.abs(moved) >= 1) scroller.scrollTop += moved
  }

  const onScroll = () => void update(false)
  onMounted(() => {
    scroller = scrollerOf(frame.value!)
    scroller.addEventListener('scroll', onScroll, { passive: true })
    if (typeof ResizeObserver !== 'function') return
    let width = 0
    const resized = () => {
      const other = frame.value?.clientWidth !== width
      width = frame.value?.clientWidth ?? 0
      void update(other)
    }
    // Drawing changes sizes again, which an observer may not do on the spot.
    sizes = new ResizeObserver(() => requestAnimationFrame(resized))
    // What grows or folds above the list moves it without any scrolling.
    let content: HTMLElement = frame.value!
    while (content.parentElement && content.parentElement !== scroller) content = content.parentElement
    for (const element of new Set([frame.value!, content, scroller])) sizes.observe(element)
    void update(true)
  })
  watch([items, look], () => void update(true), { flush: 'post' })
  onBeforeUnmount(() => {
    scroller?.removeEventListener('scroll', onScroll)
    sizes?.disconnect()
  })

  return { drawn, space }
}
