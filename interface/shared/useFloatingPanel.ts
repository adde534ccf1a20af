import { onBeforeUnmount, ref, watch, type Ref } from 'vue'
import { windowRoom } from './windowRoom'

export interface FloatingOptions {
  align?: 'left' | 'right'
  gap?: number
  /** The least height worth opening downwards for: a list may still be loading. */
  minHeight?: number
}

/** Keeps a panel beside its trigger and inside the window: below when it fits, otherwise where there is more room. */
export function useFloatingPanel(
  trigger: Ref<HTMLElement | undefined>,
  panel: Ref<HTMLElement | undefined>,
  open: Ref<boolean>,
  options: () => FloatingOptions = () => ({}),
) {
  const margin = 8
  const style = ref<Record<string, string>>({})
  /** Above its trigger a panel stands on its lower edge: if it shrank, a search at its top would leap while it is typed. */
  let tallest = 0

  function place() {
    if (!trigger.value || !panel.value) return
    const { align = 'left', gap = 6, minHeight = 0 } = options()
    const room = windowRoom()
    const anchor = trigger.value.getBoundingClientRect()
    // A trigger that was scrolled out of sight leaves its panel at the window's edge.
    const inWindow = (place: number) => Math.max(0, Math.min(place, room.height))
    const [top, bottom] = [inWindow(anchor.top), inWindow(anchor.bottom)]
    const width = panel.value.offsetWidth
    const height = Math.max(minHeight, panel.value.scrollHeight + 2)
    const below = room.height - bottom - gap - margin
    const above = top - gap - margin
    const upwards = height > below && above > below
    const wanted = align === 'right' ? anchor.right - width : anchor.left
    const left = Math.max(margin, Math.min(wanted, room.width - width - margin))
    style.value = {
      left: `${Math.round(room.left + left)}px`,
      maxHeight: `${Math.max(120, upwards ? above : below)}px`,
      ...(upwards
        ? {
            bottom: `${Math.round(document.documentElement.clientHeight - room.top - top + gap)}px`,
            minHeight: `${Math.min(tallest, above)}px`,
          }
        : { top: `${Math.round(room.top + bottom + gap)}px` }),
    }
  }

  // What grows beside the trigger moves it, but not what somebody is picking from with the mouse.
  const follow = () => panel.value?.matches(':hover') || place()
  const surroundings = typeof ResizeObserver === 'function' ? new ResizeObserver(follow) : undefined
  const onScroll = (event: Event) => panel.value?.contains(event.target as Node) || place()
  const grow = () => {
    const height = panel.value?.offsetHeight ?? 0
    if (height <= tallest || !options().minHeight) return
    tallest = height
    if (style.value.bottom) place()
  }
  const itself = typeof ResizeObserver === 'function' ? new ResizeObserver(grow) : undefined
  const stop = () => {
    surroundings?.disconnect()
    itself?.disconnect()
    window.removeEventListener('resize', place)
    window.removeEventListener('scroll', onScroll, true)
  }
  watch(
    open,
    (isOpen) => {
      stop()
      if (!isOpen) return
      tallest = 0
      place()
      if (panel.value) itself?.observe(panel.value)
      for (let around = trigger.value?.parentElement; around; around = around.parentElement) {
        surroundings?.observe(around)
      }
      window.addEventListener('resize', place)
      window.addEventListener('scroll', onScroll, true)
    },
    { flush: 'post' },
  )
  onBeforeUnmount(stop)
  return { style, place }
}
