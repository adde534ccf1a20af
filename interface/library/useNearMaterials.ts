import { computed, type Ref } from 'vue'
import { useProfile } from '@/profile/profile'
import type { MaterialItem } from '@/material/types'
import { useNearItems } from './useNearItems'
import { usePictures } from './usePictures'

/** The decks and programs near the screen, with their covers. */
export function useNearMaterials(
  frame: Ref<HTMLElement | null>,
  list: Ref<HTMLElement | null>,
  materials: () => MaterialItem[],
  look: () => string,
) {
  const { library } = useProfile()
  const keyOf = (item: MaterialItem) => item.key
  const near = useNearItems(frame, list, materials, keyOf, look)
  const covers = usePictures(
    () => near.drawn.value,
    keyOf,
    () => library.reads.revision,
    (items) => library.readCovers(items),
  )
  const drawn = computed(() =>
    near.drawn.value.map((item): MaterialItem => {
      const cover = covers.value.get(item.key)
      if (!cover) return item
      return item.type === 'deck'
        ? { ...item, deck: { ...item.deck, coverThumbnail: cover } }
        : { ...item, program: { ...item.program, thumbnail: cover } }
    }),
  )
  return { drawn, space: near.space }
}
