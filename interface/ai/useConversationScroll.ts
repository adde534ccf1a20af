import { nextTick, onBeforeUnmount, watch, type Ref } from 'vue'

const nearEnd = 64

/** Keeps the newest message in sight for as long as the reader is there, and an older one where it is otherwise. */
export function useConversationScroll(scroller: Ref<HTMLElement | undefined>, content: Ref<HTMLElement | undefined>) {
  let follows = true
  /** How much lies below the top of the view, while messages above it are still being drawn. */
  let below: number | undefined
  let size = ''

  const sizeOf = ({ scrollHeight, clientHeight }: Element) => `${scrollHeight}/${clientHeight}`
  function place() {
    const { value: element } = scroller
    if (!element) return
    size = sizeOf(element)
    if (follows) element.scrollTop = element.scrollHeight
    else if (below !== undefined) element.scrollTop = element.scrollHeight - below
  }
  const observer = new ResizeObserver(place)
  // The conversation comes and goes with the panel, and while it loads.
  watch(
    [scroller, content],
    (elements) => {
      observer.disconnect()
      for (const element of elements) if (element) observer.observe(element)
    },
    { flush: 'post' },
  )
  onBeforeUnmount(() => observer.disconnect())

  return {
    onScroll() {
      const { value: element } = scroller
      // What moved because something grew was not moved by the reader.
      if (!element || sizeOf(element) !== size) return
      const rest = element.scrollHeight - element.scrollTop
      follows = rest - element.clientHeight <= nearEnd
      if (below !== undefined && Math.abs(rest - below) > 1) below = undefined
    },
    follow() {
      follows = true
      place()
    },
    /** Whatever changes around it, the message that is being read stays where it is. */
    async keepPlace(change: () => Promise<unknown>) {
      const { value: element } = scroller
      below = element && element.scrollHeight - element.scrollTop
      await change()
      await nextTick()
      place()
    },
  }
}
