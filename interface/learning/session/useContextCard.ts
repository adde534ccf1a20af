import { ref, shallowRef } from 'vue'
import type { CardSnapshot } from '@/material/types'

/** The card of the question on the screen. A late answer for an earlier question is dropped. */
export function useContextCard(read: (cardId: string) => Promise<CardSnapshot>) {
  const card = shallowRef<CardSnapshot | null>(null)
  const loading = ref(false)
  let wanted: string | undefined

  async function show(cardId: string | undefined, force = false) {
    if (cardId === wanted && !force) return
    if (card.value?.id !== cardId) card.value = null
    wanted = cardId
    loading.value = cardId !== undefined
    if (!cardId) return
    try {
      const answer = await read(cardId)
      if (wanted === cardId) card.value = answer
    } catch {
      // The question can be answered without its card.
      if (wanted === cardId) card.value = null
    } finally {
      if (wanted === cardId) loading.value = false
    }
  }
  return { card, loading, show }
}
