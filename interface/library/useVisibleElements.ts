import { onBeforeUnmount, onMounted, watch, type Ref } from 'vue'
import { observeNear } from './observeNear'

/**
 * Reports the marked elements (`data-visible-id`) of a list as they come near the window: all of one frame together,
 * so that what they need is asked for in one go. An element is reported each time it comes back.
 */
export function useVisibleElements(
  root: Ref<HTMLElement | undefined>,
  changed: () => unknown,
  report: (ids: string[]) => void,
) {
  const seen = new WeakSet<Element>()
  let near = new Set<string>()
  let frame = 0
  let observer: IntersectionObserver | undefined

  function collect(entries: IntersectionObserverEntry[]) {
    for (const { isIntersecting, target } of entries) {
      if (isIntersecting) near.add((target as HTMLElement).dataset.visibleId!)
    }
    if (!near.size) return
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      const ids = [...near]
      near = new Set()
      report(ids)
    })
  }

  function observe() {
    observer ??= observeNear(root.value, collect)
    for (const element of root.value?.querySelectorAll('[data-visible-id]') ?? []) {
      if (seen.has(element)) continue
      seen.add(element)
      observer?.observe(element)
    }
  }
  onMounted(observe)
  watch(changed, observe, { flush: 'post' })
  onBeforeUnmount(() => {
    observer?.disconnect()
    cancelAnimationFrame(frame)
  })
}
