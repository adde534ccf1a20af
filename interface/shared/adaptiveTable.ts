import type { Directive } from 'vue'

const TABLES = '.deck-card-table, .data-table--adaptive'
const CARDS = 'adaptive-table-wrap--cards'
const watched = new WeakMap<HTMLElement, () => void>()

function available(wrapper: HTMLElement) {
  let width = Infinity
  for (let element: HTMLElement | null = wrapper; element; element = element.parentElement) {
    if (element.clientWidth > 0) width = Math.min(width, element.clientWidth)
  }
  return width
}

function measure(wrapper: HTMLElement) {
  // The table is measured as a table: rows that are shown as cards always fit.
  wrapper.classList.remove(CARDS)
  const table = wrapper.querySelector<HTMLElement>(TABLES)
  if (!table) return
  const width = Math.max(table.scrollWidth, table.getBoundingClientRect().width)
  wrapper.classList.toggle(CARDS, width > available(wrapper) + 1)
}

/** `v-adaptive-table` on the wrapper of a table: rows become cards where the table would be cut off. */
export const adaptiveTable: Directive<HTMLElement> = {
  mounted(wrapper) {
    let frame = 0
    let lastWidth = 0
    const schedule = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => measure(wrapper))
    }
    const sizes =
      typeof ResizeObserver === 'function'
        ? new ResizeObserver(() => {
            if (wrapper.clientWidth !== lastWidth) schedule()
            lastWidth = wrapper.clientWidth
          })
        : undefined
    if (sizes) sizes.observe(wrapper)
    else window.addEventListener('resize', schedule)
    const content = new MutationObserver(schedule)
    content.observe(wrapper, { childList: true, subtree: true, characterData: true })
    void document.fonts?.ready.then(schedule)
    schedule()
    watched.set(wrapper, () => {
      cancelAnimationFrame(frame)
      sizes?.disconnect()
      content.disconnect()
      window.removeEventListener('resize', schedule)
    })
  },
  beforeUnmount(wrapper) {
    watched.get(wrapper)?.()
    watched.delete(wrapper)
  },
}
