import { createLocalLearning } from '@/learning/localLearning'
import { DeckImportError, type ImportArchive } from '@/library/archiveImport'
import { archives, errorMessage, localLibrary, type InstallationIdentity } from './bridge'
import { LocalLibraryAdapter } from '@/material/localLibrary'
import { LocalThumbnails } from '@/material/thumbnails'
import type { PendingWrites } from './pendingWrites'

/** Everything the screens work through while no account is used: the library of this device alone. */
export function createInstallationProfile(
  identity: InstallationIdentity,
  writes: PendingWrites,
  isCurrent: (library: LocalLibraryAdapter) => boolean,
) {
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

  const learning = createLocalLearning(identity, library)

  const importArchive: ImportArchive = async (intent) => {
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
  const archiveExport = {
    available: true,
    online: false,
    start: needsServer,
    status: needsServer,
    save: needsServer,
    saveLocal: (localDeck: string) => archives.save(identity, { localDeck }),
  }

  return { identity, key: JSON.stringify(identity), library, learning, thumbnails, importArchive, archiveExport }
}

export type InstallationProfile = ReturnType<typeof createInstallationProfile>
