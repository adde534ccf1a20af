import type { Ref } from 'vue'
import { archiveFiles } from '@/desktop/archiveFiles'
import { localLibrary } from '@/desktop/bridge'
import type { PendingWrites } from '@/desktop/pendingWrites'
import type { Profile } from '@/desktop/profile'
import { createLearning } from '@/learning/learning'
import { LocalLibraryAdapter } from '@/material/localLibrary'
import { LocalThumbnails } from '@/material/thumbnails'
import { LibrarySync } from '@/sync/librarySync'
import { createSyncDisplay } from '@/sync/syncDisplay'
import type { Account } from './account'
import { AccountSettings } from './accountSettings'

/** Everything the screens work through while an account's library is open, with or without its server. */
export function createAccountProfile(account: Account, writes: PendingWrites, openedArchives: Ref<string[]>): Profile {
  const { identity, isActive } = account
  const library: LocalLibraryAdapter = new LocalLibraryAdapter({
    identity,
    writes,
    canWrite: () => account.canWrite,
    isActive,
    send: localLibrary,
    studyEntry: (deck) => localLibrary(identity, { type: 'learning', request: { type: 'study_entry', deck } }),
    afterMutate: () => sync.edited(),
    fetchCardAssets: (card) => sync.fetchCardImages(card),
    onCardCommitted: () => void thumbnails.refresh(),
    onConflictResolved: () => sync.libraryChanged(),
  })
  const thumbnails = new LocalThumbnails(identity, isActive, (cards) => library.invalidateThumbnails(cards))

  const sync: LibrarySync = new LibrarySync({ account, library, refreshThumbnails: () => void thumbnails.refresh() })

  return {
    identity,
    account,
    settings: new AccountSettings(account, () => writes.settle()),
    library,
    learning: createLearning(identity, library, () => sync.run()),
    thumbnails,
    archives: archiveFiles(identity, library, openedArchives, isActive, () => {
      void thumbnails.refresh()
      sync.run()
    }),
    device: { deckActions: () => undefined, setDeckOffline: () => {} },
    work: sync,
    sync: createSyncDisplay(sync),
  }
}
