import { shallowRef, watch } from 'vue'
import type { CardSnapshot, EditorGateway } from '@/material/types'
import type { OpenCard } from './useOpenCard'

interface NewerCardHost {
  gateway: () => EditorGateway
  /** The stored card that is open. */
  card: () => OpenCard | null
  /** Nothing is unsaved or under way that another version would take away. */
  atRest: () => boolean
  show: (newer: CardSnapshot) => void
}

/** The open card is changed on another device or in another window: the editor goes on with that, once it may. */
export function useNewerCard({ gateway, card, atRest, show }: NewerCardHost) {
  /** Undefined once the card is gone. */
  const stored = shallowRef<number | undefined>(0)

  watch(
    () => [card()?.key, gateway().foreignRevision()] as const,
    async ([key]) => {
      const id = card()?.id
      const found = id
        ? await gateway()
            .cardRevision(id)
            .catch(() => 0)
        : 0
      if (card()?.key === key) stored.value = found
    },
  )

  watch([stored, atRest], async () => {
    const current = card()
    const isBehind = () =>
      current !== null && card() === current && atRest() && (stored.value ?? 0) > current.persistence.localRevision
    if (!current || !isBehind()) return
    const newer = await current.gateway.getCard(current.id).catch(() => null)
    // Whoever began to write meanwhile keeps the card as it is.
    if (newer && isBehind()) show(newer)
  })
}
