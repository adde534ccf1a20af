import { onBeforeUnmount, shallowRef, watch } from 'vue'
import type { CardSnapshot } from '@/material/types'

/** Long enough for the present card to be on the screen first. */
const PAUSE = 150

/** The card after this one, once the learner has this one before the eyes. */
export function useUpcomingCard(next: () => string | null | undefined, read: (id: string) => Promise<CardSnapshot>) {
  const upcoming = shallowRef<CardSnapshot | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  watch(next, (id) => {
    clearTimeout(timer)
    if (!id) return
    timer = setTimeout(async () => {
      const card = await read(id).catch(() => null)
      if (next() === id) upcoming.value = card
    }, PAUSE)
  })
  onBeforeUnmount(() => clearTimeout(timer))
  return upcoming
}
