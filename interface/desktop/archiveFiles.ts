import type { Ref } from 'vue'
import { DeckImportError, type ImportArchive } from '@/library/archiveImport'
import type { DeckArchiveExport, ExportOperation } from '@/library/deckExport'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import { archives, errorText, type Identity } from '@/native/bridge'
import type { Archives } from '@/profile/profile'

const unreachable = 'Для экспорта колоды нужно подключение к серверу.'
const unconfirmed = 'Подключитесь к интернету, чтобы подтвердить разрешение на экспорт колоды.'

interface Server {
  isOnline(): boolean
  /** Sends the edits that wait on this device. */
  flush(): Promise<unknown>
}

/** An account's decks as files: its server makes them, or permits this device to. */
function accountExport(identity: Identity, { isOnline, flush }: Server): DeckArchiveExport {
  const ask = <T>(request: Record<string, unknown>) => archives.request<T>(identity, request)
  const refreshPermission = (deck: string) => ask({ type: 'refresh_permission', deck })
  return {
    available: true,
    needsPermission: true,
    get online() {
      return isOnline()
    },
    async start(deck) {
      // What can't be sent now mustn't keep the rest of the deck here: the question before told whose version it is.
      await flush().catch(() => undefined)
      const operation = await ask<ExportOperation>({ type: 'start', deck })
      // For the next time, when the server may be away.
      refreshPermission(deck).catch(() => undefined)
      return operation
    },
    status: (id) => ask({ type: 'status', export: id }),
    save: (id) => archives.save(identity, { export: id }),
    async saveLocal(deck) {
      const { expires_at } = await ask<{ expires_at: number | null }>({ type: 'check_permission', deck })
      if (!expires_at) {
        if (!isOnline()) throw new Error(unconfirmed)
        await refreshPermission(deck)
      }
      return archives.save(identity, { localDeck: deck })
    },
  }
}

/** The decks of this device alone as files. */
function installationExport(identity: Identity): DeckArchiveExport {
  const needsServer = () => Promise.reject(new Error(unreachable))
  return {
    available: true,
    online: false,
    start: needsServer,
    status: needsServer,
    save: needsServer,
    saveLocal: (localDeck) => archives.save(identity, { localDeck }),
  }
}

/** Decks as files. Without an account there is no server. */
export function archiveFiles(
  identity: Identity,
  library: LocalLibraryAdapter,
  openedArchives: Ref<string[]>,
  isCurrent: () => boolean,
  imported: () => void,
  server?: Server,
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
      throw new DeckImportError(errorText(error), { cause: error })
    }
  }

  const exporting = server ? accountExport(identity, server) : installationExport(identity)
  return { opened: openedArchives, importDeck, exporting }
}
