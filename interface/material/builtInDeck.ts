import { ref } from 'vue'
import type { LocalLibraryAdapter } from './localLibrary'
import { useUiStore } from '@/shared/ui'
import { errorText, localLibrary, type Identity } from '@/native/bridge'
import type { DeviceMaterials } from '@/profile/profile'

export const builtInDeckId = '01M49THV00HM52H949E3WZE96Y'

/** The built-in deck stays on the device, and the selections of an account are on all of them. */
export const fitsSelections = (card: { deckId: string }, inAccount: boolean) =>
  !inAccount || card.deckId !== builtInDeckId

/** The deck that every installation starts with can only be removed, and then stays away for good. */
export function builtInDeck(
  identity: Identity,
  library: LocalLibraryAdapter,
  isCurrent: () => boolean,
): DeviceMaterials {
  const removing = ref(false)

  async function remove(id: string) {
    const ui = useUiStore()
    const agreed = await ui.askConfirm({
      title: 'Удалить с устройства?',
      message: 'Встроенная колода будет удалена из Библиотеки на этом устройстве.',
      okText: 'Удалить с устройства',
      cancelText: 'Отмена',
      variant: 'danger',
    })
    if (!agreed || !isCurrent()) return
    removing.value = true
    try {
      await localLibrary(identity, { type: 'exclude_installer_deck', id })
      library.reads.invalidate()
    } catch (error) {
      ui.showToast(errorText(error), 'error')
    } finally {
      removing.value = false
    }
  }

  return {
    deckActions: ({ id }) => (id === builtInDeckId ? { removal: removing.value ? 'busy' : 'available' } : undefined),
    setDeckOffline({ id }, keep) {
      if (id === builtInDeckId && !keep && !removing.value && isCurrent()) void remove(id)
    },
  }
}
