import { ref, shallowRef, type Ref } from 'vue'
import { useProfile } from '@/profile/profile'
import type { CardView, DeckView } from '@/material/types'
import { useUiStore } from '@/shared/ui'
import { errorText } from '@/shared/errors'
import type { PickItem } from './pickItems'

/** What the menu of a card and the button of a selection do to the cards of one deck. */
export function useDeckCardActions(deck: Ref<DeckView>, selectionGone: () => void) {
  const { library } = useProfile()
  const ui = useUiStore()
  const error = ref('')
  const removingId = ref<string | null>(null)
  /** The card whose selections are being chosen. */
  const inSelections = shallowRef<CardView | null>(null)
  /** What the selection holds, while its cards are being chosen. */
  const chosen = shallowRef<PickItem[] | null>(null)

  async function attempt(failure: string, work: (deck: DeckView) => Promise<unknown>) {
    error.value = ''
    try {
      await work(deck.value)
    } catch (problem) {
      error.value = errorText(problem, failure)
    }
  }

  const makeCover = (card: CardView) =>
    attempt('Не удалось сделать карточку обложкой', (shown) => {
      const { id, title, description } = shown
      return library.edits.updateDeck(id, { title, description, coverCardId: card.id }, shown)
    })

  async function remove(card: CardView) {
    if (removingId.value) return
    const { id, kind } = deck.value
    const agreed = await ui.askConfirm({
      cancelText: 'Отмена',
      variant: 'danger',
      ...(kind === 'selection'
        ? {
            title: 'Убрать карточку из подборки?',
            message: `"${card.title}" останется в исходной колоде.`,
            okText: 'Убрать',
          }
        : {
            title: 'Удалить карточку?',
            message: `"${card.title}" будет удалена из колоды. Это действие нельзя отменить.`,
            okText: 'Удалить',
          }),
    })
    if (!agreed) return
    removingId.value = card.id
    await attempt('Не удалось удалить карточку', async () => {
      if (kind !== 'selection') await library.editor.deleteCard(card.id)
      else if ((await library.edits.setSelectionMembership(id, card.id, false)) === null) selectionGone()
    })
    removingId.value = null
  }

  const choose = () =>
    attempt('Не удалось загрузить состав подборки для редактирования.', async ({ id }) => {
      const { cards } = await library.readDeckCardIndex(id)
      chosen.value = cards.map(({ id, title, deckTitle }) => ({ id, title, subtitle: deckTitle }))
    })
  function chosenSaved(selection: DeckView | null) {
    chosen.value = null
    if (!selection) selectionGone()
  }

  return { error, removingId, inSelections, chosen, makeCover, remove, choose, chosenSaved }
}
