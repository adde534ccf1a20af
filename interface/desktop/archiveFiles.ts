import type { Ref } from 'vue'
import { DeckImportError, type ImportArchive } from '@/library/archiveImport'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import { archives, errorMessage, type Identity } from './bridge'
import type { Archives } from './profile'

/** Decks as files, without help of the account server. */
export function archiveFiles(
  identity: Identity,
  library: LocalLibraryAdapter,
  openedArchives: Ref<string[]>,
  isCurrent: () => boolean,
  imported: () => void,
): Archives {
  const importDeck: ImportArchive = async (intent) => {
    try {
      const answer = await archives.importDeck(identity, intent)
      if (answer?.deckId && isCurrent()) {
        library.reads.invalidate()
        imported()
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
  return { opened: openedArchives, importDeck, exporting }
}
