import type { Ref } from 'vue'
import { archiveFiles } from '@/desktop/archiveFiles'
import { localLibrary } from '@/desktop/bridge'
import type { PendingWrites } from '@/desktop/pendingWrites'
import type { Profile } from '@/desktop/profile'
import { createLearning } from '@/learning/learning'
import { LocalLibraryAdapter } from '@/material/localLibrary'
import { LocalThumbnails } from '@/material/thumbnails'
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
    onCardCommitted: () => void thumbnails.refresh(),
  })
  const thumbnails = new LocalThumbnails(identity, isActive, (cards) => library.invalidateThumbnails(cards))

  const profile: Profile = {
    identity,
    account,
    settings: new AccountSettings(account, () => writes.settle()),
    library,
    learning: createLearning(identity, library, () => profile.work?.run()),
    thumbnails,
    archives: archiveFiles(identity, library, openedArchives, isActive, () => {
      void thumbnails.refresh()
      profile.work?.run()
    }),
    device: { deckActions: () => undefined, setDeckOffline: () => {} },
  }
  return profile
}
