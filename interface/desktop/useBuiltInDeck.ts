import { shallowRef, type Ref } from 'vue'
import type { DeviceActions } from '@/library/materials'
import { useUiStore } from '@/shared/ui'
import { errorMessage, localLibrary } from './bridge'
import type { InstallationProfile } from './installationProfile'
import type { DeckView } from '@/material/types'

const builtInDeckId = '01M49THV00HM52H949E3WZE96Y'

/** The deck that every installation starts with can only be removed, and then stays away for good. */
export function useBuiltInDeck(profile: Ref<InstallationProfile | undefined>, canAct: () => boolean) {
  const ui = useUiStore()
  const removing = shallowRef(false)

  const deviceActions = ({ id }: DeckView): DeviceActions | undefined =>
    id === builtInDeckId ? { removal: removing.value ? 'busy' : 'available' } : undefined

  async function setOffline({ id }: DeckView, keep: boolean) {
    if (id !== builtInDeckId || keep || removing.value || !canAct()) return
    const current = profile.value
    const agreed = await ui.askConfirm({
      title: 'Удалить с устройства?',
      message: 'Встроенная колода будет удалена из Библиотеки на этом устройстве.',
      okText: 'Удалить с устройства',
      cancelText: 'Отмена',
      variant: 'danger',
    })
    if (!agreed || !current || current !== profile.value || !canAct()) return
    removing.value = true
    try {
      await localLibrary(current.identity, { type: 'exclude_installer_deck', id })
      current.library.reads.invalidate()
    } catch (error) {
      ui.showToast(errorMessage(error), 'error')
    } finally {
      removing.value = false
    }
  }

  return { deviceActions, setOffline }
}
