import { h, markRaw } from 'vue'
import { builtInDeckId } from '@/material/builtInDeck'
import type { SyncDisplay } from '@/profile/profile'
import { useSavedChoice } from '@/library/useSavedChoice'
import type { DeckView, ProgramSummary } from '@/material/types'
import DesktopLibrarySync from './DesktopLibrarySync.vue'
import DesktopOfflineDeck from './DesktopOfflineDeck.vue'
import { isOnDevice, isUsable } from './inventory'
import type { LibrarySync } from './librarySync'

/** What the library's screens show of a synchronisation. */
export function createSyncDisplay(sync: LibrarySync): SyncDisplay {
  const { account } = sync
  const [user, workspace] = account.identity
  const key = `sorvela.library.sync-overview.collapsed:${user}:${workspace}`
  const hidden = useSavedChoice(() => key, ['0', '1'], '0')

  const material = (id: string, blocked: boolean, ready: boolean, excluded: boolean) => {
    const { inventory, phase } = sync.state
    return {
      ...{ ready, excluded, blocked, online: account.online, downloading: phase === 'downloads' },
      expected: inventory?.expected.includes(id) ?? false,
      download: inventory?.items.find((item) => item.id === id),
    }
  }

  const display: SyncDisplay = {
    get working() {
      return sync.working
    },
    get panelHidden() {
      return hidden.value === '1'
    },
    set panelHidden(value) {
      hidden.value = value ? '1' : '0'
    },
    panel: markRaw(() => h(DesktopLibrarySync, { sync, onHide: () => (display.panelHidden = true) })),
    deckStatus: markRaw(({ deck }: { deck: DeckView }) => {
      const { inventory } = sync.state
      if (!inventory || deck.id === builtInDeckId) return null
      const excluded = inventory.excluded.includes(deck.id)
      const ready = isOnDevice(deck.id, inventory)
      return h(DesktopOfflineDeck, { material: material(deck.id, !deck.capabilities.view, ready, excluded) })
    }),
    programStatus: markRaw(({ program }: { program: ProgramSummary }) => {
      const download = sync.state.inventory?.items.find(({ id }) => id === program.id)
      return h(DesktopOfflineDeck, {
        material: material(program.id, !program.access.allowed, isUsable(download), false),
      })
    }),
  }
  return display
}
