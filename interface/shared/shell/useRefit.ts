import { nextTick, onBeforeUnmount, onMounted, watch, type Ref } from 'vue'

/** Runs `fit` whenever the room of an element or the width of its texts may have changed. */
export function useRefit(element: Ref<HTMLElement | undefined>, fit: () => unknown, sources: () => unknown) {
  let observer: ResizeObserver | undefined
  onMounted(() => {
    void fit()
    if (element.value && typeof ResizeObserver === 'function') {
      observer = new ResizeObserver(() => void fit())
      observer.observe(element.value)
    }
    void document.fonts?.ready.then(() => fit())
  })
  onBeforeUnmount(() => observer?.disconnect())
  watch(sources, () => nextTick(fit), { deep: true })
}
