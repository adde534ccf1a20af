import type { Ref } from 'vue'
import { createLearning } from '@/learning/learning'
import { DeckImportError, type ImportArchive } from '@/library/archiveImport'
import { archives, errorMessage, localLibrary, type InstallationIdentity } from './bridge'
import { LocalLibraryAdapter } from '@/material/localLibrary'
import { LocalThumbnails } from '@/material/thumbnails'
import { builtInDeck } from './builtInDeck'
import type { PendingWrites } from './pendingWrites'
import type { Profile } from './profile'

/** Everything the screens work through while no account is used: the library of this device alone. */
export function createInstallationProfile(
  identity: InstallationIdentity,
  writes: PendingWrites,
  openedArchives: Ref<string[]>,
  isCurrent: (library: LocalLibraryAdapter) => boolean,
): Profile {
  const library: LocalLibraryAdapter = new LocalLibraryAdapter({
    identity,
    writes,
    canWrite: () => true,
    isActive: () => isCurrent(library),
    send: localLibrary,
    studyEntry: (deck) => localLibrary(identity, { type: 'learning', request: { type: 'study_entry', deck } }),
    onCardCommitted: () => void thumbnails.refresh(),
  })
  const thumbnails = new LocalThumbnails(
    identity,
    () => isCurrent(library),
    (cards) => library.invalidateThumbnails(cards),
  )

  const importDeck: ImportArchive = async (intent) => {
    try {
      const answer = await archives.importDeck(identity, intent)
      if (answer?.deckId && isCurrent(library)) {
        library.reads.invalidate()
        void thumbnails.refresh()
      }
      return answer
    } catch (error) {
      throw new DeckImportError(errorMessage(error), { cause: error })
    }
  }

  const needsServer = () => Promise.reject(new Error('Для экспорта колоды нужно подключение к серверу.'))
  const exporting = {
    available: true,
    online: false,
    start: needsServer,
    status: needsServer,
    save: needsServer,
    saveLocal: (localDeck: string) => archives.save(identity, { localDeck }),
  }

  return {
    identity,
    library,
    learning: createLearning(identity, library),
    thumbnails,
    archives: { opened: openedArchives, importDeck, exporting },
    device: builtInDeck(identity, library, () => isCurrent(library)),
  }
}
