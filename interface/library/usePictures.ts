import { onBeforeUnmount, shallowRef, watch } from 'vue'
import type { Thumbnail } from '@/material/types'

/** The pictures of the items that are drawn, read as they come near the screen and again after a change. */
export function usePictures<Item>(
  drawn: () => Item[],
  keyOf: (item: Item) => string,
  revision: () => unknown,
  read: (items: Item[]) => Promise<Map<string, Thumbnail>>,
) {
  const pictures = shallowRef<ReadonlyMap<string, Thumbnail>>(new Map())
  let asked = new Set<string>()
  let round = 0

  watch(
    [drawn, revision],
    async ([items, now], [, before]) => {
      if (now !== before) {
        round += 1
        asked = new Set()
      }
      const current = round
      const wanted = items.filter((item) => !asked.has(keyOf(item)))
      // Only what is drawn is remembered: thousands of pictures would fill the memory.
      asked = new Set(items.map(keyOf))
      if (!wanted.length) return
      try {
        const found = await read(wanted)
        if (current !== round) return
        pictures.value = new Map([...pictures.value, ...found].filter(([key]) => asked.has(key)))
      } catch {
        // The old pictures stay for now.
        for (const item of wanted) asked.delete(keyOf(item))
      }
    },
    { immediate: true },
  )
  onBeforeUnmount(() => (round += 1))
  return pictures
}
