import type { Ref } from 'vue'
import { createLearning } from '@/learning/learning'
import { LocalLibraryAdapter } from '@/material/localLibrary'
import { LocalThumbnails } from '@/material/thumbnails'
import { archiveFiles } from './archiveFiles'
import { localLibrary, renderThumbnail, type InstallationIdentity } from '@/native/bridge'
import { builtInDeck } from '@/material/builtInDeck'
import type { PendingWrites } from '@/native/pendingWrites'
import type { Profile } from '@/profile/profile'

/** Everything the screens work through while no account is used: the library of this device alone. */
export function createInstallationProfile(
  identity: InstallationIdentity,
  writes: PendingWrites,
  openedArchives: Ref<string[]>,
  isCurrent: (library: LocalLibraryAdapter) => boolean,
): Profile {
  const isActive = () => isCurrent(library)
  const library: LocalLibraryAdapter = new LocalLibraryAdapter({
    identity,
    writes,
    canWrite: () => true,
    isActive,
    send: localLibrary,
    studyEntry: (deck) => localLibrary(identity, { type: 'learning', request: { type: 'study_entry', deck } }),
    afterMutate: () => void thumbnails.refresh(),
  })
  const thumbnails = new LocalThumbnails({
    local: (request) => localLibrary(identity, { type: 'thumbnails', request }),
    render: renderThumbnail,
    isActive,
    changed: (cards) => library.invalidateThumbnails(cards),
    awaited: () => library.awaitedPictures(),
    failed: (card) => library.pictureFailed(card),
  })

  return {
    identity,
    library,
    learning: createLearning(identity, library),
    thumbnails,
    archives: archiveFiles(identity, library, openedArchives, isActive, () => void thumbnails.refresh()),
    device: builtInDeck(identity, library, isActive),
  }
}
