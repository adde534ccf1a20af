import { shallowRef, watch } from 'vue'
import type { CardBundle } from '@/document/types'
import type { CardSnapshot, EditorGateway } from '@/material/types'
import type { OpenCard } from './useOpenCard'

interface NewerCardHost {
  gateway: () => EditorGateway
  /** The stored card that is open. */
  card: () => OpenCard | null
  /** Nothing is unsaved or under way that another version would take away. */
  atRest: () => boolean
  /** With true it is the card that is open, and images that it lacked have arrived. */
  show: (newer: CardSnapshot, images: boolean) => void
}

const lackedImages = ({ assets }: CardBundle) => assets.filter(({ url }) => !url).length

/** The open card is changed on another device or in another window: the editor goes on with that, once it may. */
export function useNewerCard({ gateway, card, atRest, show }: NewerCardHost) {
  /** Without a revision once the card is gone. */
  const stored = shallowRef<{ revision?: number }>({})

  watch(
    () => [card()?.key, gateway().foreignRevision()] as const,
    async ([key]) => {
      const id = card()?.id
      const found = id
        ? await gateway()
            .cardRevision(id)
            .catch(() => 0)
        : 0
      if (card()?.key === key) stored.value = { revision: found }
    },
  )

  watch([stored, atRest], async () => {
    const current = card()
    if (!current) return
    const isFree = () => card() === current && atRest()
    const isBehind = () => (stored.value.revision ?? 0) > current.persistence.localRevision
    const lacked = lackedImages(current.bundle)
    if (!isFree() || (!isBehind() && !lacked)) return
    const newer = await current.gateway.getCard(current.id).catch(() => null)
    // Whoever began to write meanwhile keeps the card as it is.
    if (!newer || !isFree()) return
    const images = lackedImages(newer.bundle) < lacked
    if (isBehind() || images) show(newer, images)
  })
}
