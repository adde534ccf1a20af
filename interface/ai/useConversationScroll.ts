import { nextTick, onBeforeUnmount, watch, type Ref } from 'vue'

const nearEnd = 64

/** Keeps the newest message in sight for as long as the reader is there, and an older one where it is otherwise. */
export function useConversationScroll(scroller: Ref<HTMLElement | undefined>, content: Ref<HTMLElement | undefined>) {
  let follows = true
  let size = ''

  const toEnd = () => scroller.value && (scroller.value.scrollTop = scroller.value.scrollHeight)
  const sizeOf = ({ scrollHeight, clientHeight }: Element) => `${scrollHeight}/${clientHeight}`
  const observer = new ResizeObserver(() => {
    if (scroller.value) size = sizeOf(scroller.value)
    if (follows) toEnd()
  })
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
      if (element && sizeOf(element) === size)
        follows = element.scrollHeight - element.scrollTop - element.clientHeight <= nearEnd
    },
    follow() {
      follows = true
      toEnd()
    },
    /** More messages above must not push the one that is being read away. */
    async keepPlace(change: () => Promise<unknown>) {
      const { value: element } = scroller
      const below = element ? element.scrollHeight - element.scrollTop : 0
      follows = false
      await change()
      await nextTick()
      if (element) element.scrollTop = element.scrollHeight - below
    },
  }
}
