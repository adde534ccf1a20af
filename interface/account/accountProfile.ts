import type { Ref } from 'vue'
import { archiveFiles } from '@/desktop/archiveFiles'
import { localLibrary, renderThumbnail } from '@/native/bridge'
import { builtInDeck } from '@/material/builtInDeck'
import type { PendingWrites } from '@/native/pendingWrites'
import type { Profile } from '@/profile/profile'
import { accountMaterials } from '@/downloads/deviceMaterials'
import { createLearning } from '@/learning/learning'
import { LocalLibraryAdapter } from '@/material/localLibrary'
import { LocalThumbnails } from '@/material/thumbnails'
import { ProgramLearning } from '@/program/programLearning'
import { errorText } from '@/shared/errors'
import { LibrarySync } from '@/sync/librarySync'
import { createSyncDisplay } from '@/sync/syncDisplay'
import type { Account } from '@/profile/account'
import { AccountSettings } from './accountSettings'

/** The library of an account that may not read its own materials: nothing to see, and nothing to change. */
const closedLibrary: typeof localLibrary = async <T>(_identity: unknown, command: Record<string, unknown>) => {
  if (command.type !== 'snapshot' && command.type !== 'overview')
    throw new Error('Материалы недоступны в этом аккаунте.')
  return {} as T
}

/** Everything the screens work through while an account's library is open, with or without its server. */
export function createAccountProfile(account: Account, writes: PendingWrites, openedArchives: Ref<string[]>): Profile {
  const { identity, isActive } = account
  const library: LocalLibraryAdapter = new LocalLibraryAdapter({
    identity,
    writes,
    canWrite: () => account.canRead && account.canWrite,
    isActive: account.isCurrent,
    send: account.canRead ? localLibrary : closedLibrary,
    studyEntry: (deck) => localLibrary(identity, { type: 'learning', request: { type: 'study_entry', deck } }),
    afterMutate: () => {
      void thumbnails.refresh()
      return sync.edited()
    },
    fetchCardAssets: (card) => sync.fetchCardImages(card),
    // A missing picture is no failure of the save.
    onCardCommitted: (program) => void (program && sync.downloads.drawNotes(program).catch(() => undefined)),
    onConflictResolved: () => sync.libraryChanged(),
  })
  const thumbnails = new LocalThumbnails({
    local: (request) => localLibrary(identity, { type: 'thumbnails', request }),
    render: renderThumbnail,
    isActive,
    changed: (cards) => library.invalidateThumbnails(cards),
    saved: (card) => library.pictureSaved(card),
    awaited: () => library.awaitedPictures(),
    failed: (card) => library.pictureFailed(card),
  })
  const sync: LibrarySync = new LibrarySync({ account, library, thumbnails })

  const programs = new ProgramLearning({
    send: async (request) => {
      try {
        return await localLibrary(identity, { type: 'program', request })
      } catch (error) {
        throw new Error(errorText(error), { cause: error })
      }
    },
    remote: account.sync,
    library: (id) => library.forProgram(id),
    isActive,
    isOnline: () => account.online,
    flush: async () => {
      try {
        await sync.flush()
      } catch (error) {
        sync.run()
        throw error
      }
    },
    synchronise: (id) => {
      sync.downloads.hurry(id)
      sync.run()
    },
    invalidate: () => library.learningChanged(),
    revision: () => library.reads.revision,
    accessLost: async (id) => {
      const request = { type: 'deny_programs', ids: [id] }
      if (await localLibrary<boolean>(identity, { type: 'downloads', request })) library.reads.invalidate()
      sync.run()
    },
  })

  return {
    identity,
    account,
    settings: new AccountSettings(account, () => writes.settle()),
    library,
    learning: createLearning(identity, library, sync),
    thumbnails,
    archives: archiveFiles(
      identity,
      library,
      openedArchives,
      isActive,
      () => {
        void thumbnails.refresh()
        sync.run()
      },
      { isOnline: () => account.online, flush: () => sync.flush() },
    ),
    device: accountMaterials(account, sync, builtInDeck(identity, library, isActive)),
    programs,
    work: sync,
    sync: createSyncDisplay(sync),
  }
}
