import { computed, ref, shallowRef, watch, type Ref } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { useProfile } from '@/profile/profile'
import type { CardView, DeckCardView, DeckView } from '@/material/types'
import { navigateWithEditorConfirmation } from '@/shared/closeGuard'
import { useUiStore } from '@/shared/ui'
import { errorText } from '@/shared/errors'
import { canEditCards } from './materials'

/**
 * The card that is open over its deck: the address names it, and it opens once the list is `ready`, to edit where that is
 * allowed, else to read. A new card is being made in the same place.
 */
export function useDeckCardPlace(
  deckRef: Ref<string>,
  deck: Ref<DeckView | null>,
  cards: Ref<DeckCardView[]>,
  ready: Ref<boolean>,
) {
  const { library } = useProfile()
  const route = useRoute()
  const router = useRouter()
  const ui = useUiStore()

  const edited = shallowRef<CardView | null>(null)
  const viewed = shallowRef<CardView | null>(null)
  const creating = ref(false)
  /** The card that is being looked for. */
  const openingId = ref<string | null>(null)

  /** `id:` or `code:` and the card that the address names; empty for the list alone. */
  const addressed = computed(() => {
    if (route.name === 'card.view') return `id:${route.params.cardId}`
    if (route.name === 'deck.card') return `code:${route.params.cardCode}`
    const { editCardId } = route.query
    return typeof editCardId === 'string' && editCardId ? `id:${editCardId}` : ''
  })

  async function find(wanted: string): Promise<DeckCardView[]> {
    const matches = (card: CardView) => wanted === `id:${card.id}` || wanted === `code:${card.archiveKey}`
    const here = cards.value.filter(matches)
    // A code names one card only when no other card of the whole deck has it.
    if (here.length && wanted.startsWith('id:')) return here
    return (await library.readDeckCardIndex(deckRef.value)).cards.filter(matches)
  }

  async function show() {
    const wanted = addressed.value
    if (!wanted) {
      edited.value = null
      viewed.value = null
    }
    if (!wanted || !ready.value) return
    openingId.value = wanted.replace(/^id:/, '')
    try {
      const found = await find(wanted)
      if (addressed.value !== wanted) return
      if (found.length !== 1) {
        const problem = found.length
          ? 'Код карточки неоднозначен в этой подборке. Откройте карточку из списка.'
          : 'Карточка недоступна в этой колоде'
        ui.showToast(problem, 'error')
        await leave()
      } else if (deck.value && canEditCards(deck.value)) edited.value = found[0]!
      else viewed.value = found[0]!
    } catch (error) {
      ui.showToast(errorText(error, 'Не удалось открыть карточку'), 'error')
    } finally {
      openingId.value = null
    }
  }
  watch([addressed, ready], () => void show())

  const listQuery = () => {
    const { editCardId: _card, createCard: _create, ...query } = route.query
    return query
  }
  const place = (cardId: string) => ({
    name: 'card.view',
    params: { deckId: deckRef.value, cardId },
    query: listQuery(),
  })
  const leave = () => router.replace({ name: 'deck', params: { deckId: deckRef.value }, query: listQuery() })

  async function close() {
    creating.value = false
    edited.value = null
    if (addressed.value || route.query.createCard) await leave()
  }

  return {
    edited,
    viewed,
    creating,
    openingId,
    open: (id: string) => router.push(place(id)),
    /** For the editor's arrows: answers whether the way was free. */
    moveTo: (id: string) => navigateWithEditorConfirmation(router, place(id), { cardId: id }),
    close,
  }
}

export type DeckCardPlace = ReturnType<typeof useDeckCardPlace>
