import { shallowRef, watch } from 'vue'
import type { CardSnapshot, ResolvedLinkTarget, Thumbnail } from '@/desktop/localLibraryTypes'
import type { CardReference, Orientation } from '@/document/types'

export interface LinkedCard {
  /** As the card's text names it. */
  target: string
  title: string
  /** Missing until it is found. */
  cardId?: string
  thumbnail?: Thumbnail | null
  orientation?: Orientation
}

/** The cards that the card on the stage links to, each once. Those that can't be opened are left out. */
export function useLinkedCards(
  card: () => CardSnapshot | null,
  resolve: (references: CardReference[]) => Promise<ResolvedLinkTarget[]>,
) {
  const linked = shallowRef<LinkedCard[]>([])
  watch(
    () => card()?.id,
    async (id) => {
      const links = [...new Map((card()?.bundle.links ?? []).map((link) => [link.referenceKey, link])).values()]
      // They take their room at once, so that the card doesn't change its size a moment later.
      linked.value = links.map(({ anchorKey: target, label: title }) => ({ target, title }))
      if (!links.length) return
      const found = await resolve(links.map((link) => link.reference)).catch(() => [])
      if (card()?.id !== id) return
      const byKey = new Map(found.map((each) => [each.referenceKey, each]))
      linked.value = links.flatMap(({ anchorKey: target, referenceKey }) => {
        const each = byKey.get(referenceKey)
        if (!each?.openTarget) return []
        const { thumbnail, orientation } = each
        return [{ target, cardId: each.openTarget.cardId, title: each.title ?? 'Карточка', thumbnail, orientation }]
      })
    },
    { immediate: true },
  )
  return linked
}
