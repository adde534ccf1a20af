import { shallowRef } from 'vue'
import { useProfile } from '@/profile/profile'
import type { DeckView, UpdateDeckInput } from '@/material/types'
import { useSaving } from './useSaving'

/** The deck whose texts are being edited in a dialog, as it was when the dialog opened. */
export function useDeckEditor() {
  const { library } = useProfile()
  const deck = shallowRef<DeckView | null>(null)
  const saving = useSaving()

  function open(opened: DeckView) {
    saving.reset()
    deck.value = opened
  }
  const close = () => void (deck.value = null)
  const save = (input: UpdateDeckInput) =>
    saving.run('Не удалось сохранить материал', async () => {
      if (!deck.value) return
      await library.edits.updateDeck(deck.value.id, input, deck.value)
      close()
    })

  return { deck, saving, open, close, save }
}
