import { nextTick, onBeforeUnmount, onMounted, type Ref } from 'vue'

const nearEnd = 64

/** Keeps the newest message in sight for as long as the reader is there, and an older one where it is otherwise. */
export function useConversationScroll(scroller: Ref<HTMLElement | undefined>, content: Ref<HTMLElement | undefined>) {
  let follows = true

  const toEnd = () => scroller.value && (scroller.value.scrollTop = scroller.value.scrollHeight)
  const observer = new ResizeObserver(() => follows && toEnd())
  onMounted(() => content.value && observer.observe(content.value))
  onBeforeUnmount(() => observer.disconnect())

  return {
    onScroll() {
      const { value: element } = scroller
      if (element) follows = element.scrollHeight - element.scrollTop - element.clientHeight <= nearEnd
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
