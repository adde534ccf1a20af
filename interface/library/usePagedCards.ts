import { computed, ref, shallowRef } from 'vue'
import type { CardPage, CardView, Thumbnail } from '@/material/types'
import { LIST_CHANGED } from '@/desktop/stablePages'

export const CARD_PAGE_SIZE = 30

/**
 * A list of cards that grows page by page. `read` asks for the current filters; every new load makes the answers of
 * older ones void.
 */
export function usePagedCards<Card extends CardView>(
  read: (page: { limit: number; cursor: string | null }) => Promise<CardPage<Card>>,
) {
  const cards = shallowRef<Card[]>([])
  const nextCursor = ref<string | null>(null)
  const loading = ref(false)
  const loadingMore = ref(false)
  const loaded = ref(false)
  const error = shallowRef<unknown>()
  const moreFailed = ref(false)
  let latest = 0

  async function request(limit: number) {
    const current = ++latest
    loading.value = true
    loadingMore.value = false
    error.value = undefined
    moreFailed.value = false
    try {
      const page = await read({ limit, cursor: null })
      if (current !== latest) return
      cards.value = page.cards
      nextCursor.value = page.nextCursor
      loaded.value = true
    } catch (failure) {
      if (current === latest) error.value = failure
    } finally {
      if (current === latest) loading.value = false
    }
  }

  /** Starts anew, as after a change of the filters; what is shown stays until the answer is there. */
  const load = () => request(CARD_PAGE_SIZE)

  /** Reads what is shown again, so that the list keeps its length and place. */
  const refresh = () => request(Math.max(CARD_PAGE_SIZE, cards.value.length))

  async function loadMore() {
    const cursor = nextCursor.value
    if (!cursor || loading.value || loadingMore.value) return
    const current = latest
    loadingMore.value = true
    moreFailed.value = false
    try {
      const page = await read({ limit: CARD_PAGE_SIZE, cursor })
      if (current !== latest) return
      const known = new Set(cards.value.map((card) => card.id))
      cards.value = [...cards.value, ...page.cards.filter((card) => !known.has(card.id))]
      nextCursor.value = page.nextCursor
    } catch (failure) {
      if (current !== latest) return
      if ((failure as Error).message === LIST_CHANGED) void request(cards.value.length + CARD_PAGE_SIZE)
      else moreFailed.value = true
    } finally {
      if (current === latest) loadingMore.value = false
    }
  }

  function reset() {
    latest += 1
    cards.value = []
    nextCursor.value = null
    loading.value = loadingMore.value = loaded.value = moreFailed.value = false
    error.value = undefined
  }

  const patch = (id: string, change: (card: Card) => Card | undefined) => {
    cards.value = cards.value.flatMap((card) => (card.id === id ? (change(card) ?? []) : card))
  }

  const setThumbnails = (thumbnails: ReadonlyMap<string, Thumbnail>) => {
    if (!thumbnails.size) return
    cards.value = cards.value.map((card) => {
      const thumbnail = thumbnails.get(card.id)
      return thumbnail ? { ...card, thumbnail } : card
    })
  }

  return {
    cards,
    nextCursor,
    hasMore: computed(() => nextCursor.value !== null),
    loading,
    loadingMore,
    loaded,
    error,
    moreFailed,
    load,
    refresh,
    loadMore,
    reset,
    patch,
    setThumbnails,
  }
}
