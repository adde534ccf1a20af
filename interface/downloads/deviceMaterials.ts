import { reactive } from 'vue'
import type { Account } from '@/profile/account'
import { errorText, website } from '@/native/bridge'
import { builtInDeckId } from '@/material/builtInDeck'
import type { DeviceMaterials } from '@/profile/profile'
import type { DeviceActions } from '@/library/materials'
import type { DeckView, ProgramSummary } from '@/material/types'
import { useUiStore } from '@/shared/ui'
import { isOnDevice, isUsable, type Inventory } from '@/sync/inventory'
import type { LibrarySync } from '@/sync/librarySync'

export interface DeckPlace {
  inventory: Inventory
  online: boolean
  /** Something is being done about the deck. */
  busy: boolean
}

/** What can be done about a deck's place: on this device, or only on the web site. */
function placeActions(deck: string, { inventory, online, busy }: DeckPlace): DeviceActions | undefined {
  const { items, excluded, expected, onlineIds, protected: unsent } = inventory
  const isHere = isOnDevice(deck, inventory)
  const openOnline = online && onlineIds.includes(deck) && !isHere
  const available = busy ? 'busy' : 'available'
  if (excluded.includes(deck)) return { openOnline, download: available }
  const download = items.find(({ id }) => id === deck)
  if (!expected.includes(deck) && !download) return openOnline ? { openOnline } : undefined
  return {
    openOnline,
    removal: unsent.includes(deck) ? 'protected' : available,
    cancelDownload: !isHere && !download?.thumbnailsComplete,
  }
}

/** The deck of a program stays with it unless the user takes it off this device. */
function programDeckActions(deck: DeckView, place: DeckPlace): DeviceActions | undefined {
  if (!deck.capabilities.view) return undefined
  if (place.inventory.excluded.includes(deck.id)) return placeActions(deck.id, place)
  if (place.inventory.protected.includes(deck.id)) return { removal: 'protected' }
  return { removal: place.busy ? 'busy' : 'available' }
}

/** Materials of an account, some of them here and some only on the server. */
export function accountMaterials(account: Account, sync: LibrarySync, builtIn: DeviceMaterials): DeviceMaterials {
  const { downloads } = sync
  const busy = reactive(new Set<string>())
  const program = ({ id }: ProgramSummary) => sync.state.inventory?.items.find((item) => item.id === id)

  function deckActions(deck: DeckView): DeviceActions | undefined {
    if (deck.id === builtInDeckId) return builtIn.deckActions(deck)
    const { inventory } = sync.state
    if (!inventory) return undefined
    const place = { inventory, online: account.online, busy: busy.has(deck.id) }
    return deck.programParticipationId ? programDeckActions(deck, place) : placeActions(deck.id, place)
  }

  async function move(deck: DeckView, keep: boolean) {
    const wanted = () => {
      const actions = deckActions(deck)
      return account.isActive() && (keep ? actions?.download : actions?.removal) === 'available' ? actions : undefined
    }
    const actions = wanted()
    if (!actions) return
    if (!keep && !actions.cancelDownload) {
      const agreed = await useUiStore().askConfirm({
        title: 'Удалить с устройства?',
        message:
          `Локальные файлы материала «${deck.title}» будут удалены. ` +
          'Материал останется в библиотеке, и его можно будет скачать снова.',
        okText: 'Удалить с устройства',
        cancelText: 'Отмена',
        variant: 'danger',
      })
      if (!agreed || !wanted()) return
    }
    busy.add(deck.id)
    try {
      await downloads.offline(deck.id, keep)
      if (keep) sync.run()
    } finally {
      busy.delete(deck.id)
    }
  }

  async function openOnline(deck: DeckView) {
    if (!account.online || !sync.state.inventory?.onlineIds.includes(deck.id)) return
    const { denied, position } = await downloads.access([deck.id])
    await downloads.deny(denied, position)
    if (!denied.length) await website.deck(deck.access === 'system' ? (deck.lineId ?? deck.id) : deck.id)
  }

  const report = (work: Promise<unknown>) =>
    void work.catch((error) => useUiStore().showToast(errorText(error), 'error'))

  const canOpenProgram = (summary: ProgramSummary) => isUsable(program(summary))
  return {
    deckActions,
    canOpenDeck: ({ id }) =>
      id === builtInDeckId || (sync.state.inventory !== undefined && isOnDevice(id, sync.state.inventory)),
    setDeckOffline(deck, keep) {
      if (deck.id === builtInDeckId) builtIn.setDeckOffline(deck, keep)
      else report(move(deck, keep))
    },
    openDeckOnline: (deck) => report(openOnline(deck)),
    canOpenProgram,
    canOpenProgramOnline: (summary) => account.online && summary.access.allowed && !canOpenProgram(summary),
    openProgramOnline({ slug }) {
      if (slug) report(website.program(slug))
    },
  }
}
