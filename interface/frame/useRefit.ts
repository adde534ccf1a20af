import { nextTick, onBeforeUnmount, onMounted, watch, type Ref } from 'vue'

/** Runs `fit` whenever the room of an element or the width of its texts may have changed. */
export function useRefit(element: Ref<HTMLElement | undefined>, fit: () => unknown, sources: () => unknown) {
  const observer = typeof ResizeObserver === 'function' ? new ResizeObserver(() => void fit()) : undefined
  // It may come later than the component, or anew.
  watch(
    element,
    (now) => {
      observer?.disconnect()
      if (now) observer?.observe(now)
    },
    { flush: 'post' },
  )
  onMounted(() => {
    void fit()
    void document.fonts?.ready.then(() => fit())
  })
  onBeforeUnmount(() => observer?.disconnect())
  watch(sources, () => nextTick(fit), { deep: true })
}
