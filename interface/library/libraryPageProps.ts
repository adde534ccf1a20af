import type { LocalLibraryAdapter } from '@/material/localLibrary'
import type { DeckView, LibraryReads, ProgramSummary } from '@/material/types'
import type { ImportArchive } from './archiveImport'
import type { DeckArchiveExport } from './deckExport'
import type { DeviceActions } from './materials'

/** What the desktop page gives the library. */
export interface LibraryPageProps {
  /** The profile is not known yet: the frame is shown without its content. */
  localPreview?: boolean
  localLibrary?: LocalLibraryAdapter
  localArchiveExport?: DeckArchiveExport
  /** Imports an archive chosen by the user, or the one a launch intent names. */
  localArchiveImport?: ImportArchive
  localArchiveIntent?: string | null
  localSyncInProgress?: boolean
  /** Text of the button that shows the hidden synchronisation panel again. */
  localOverviewLabel?: string
  localOverviewHidden?: boolean
  localDeckCanOpen?: (deck: DeckView) => boolean
  localDeckDeviceActions?: (deck: DeckView) => DeviceActions | null | undefined
  localProgramCanOpen?: (program: ProgramSummary) => boolean
  localProgramCanOpenOnline?: (program: ProgramSummary) => boolean
}

export interface LibraryPageEvents {
  setDeckOffline: [deck: DeckView, keep: boolean]
  openDeckOnline: [deck: DeckView]
  openProgramOnline: [program: ProgramSummary]
  archiveIntentHandled: [intent: string]
  'update:localOverviewHidden': [hidden: boolean]
}

const nothing = async () => []

/** Stands in for the library until the profile is known. */
export const emptyReads: LibraryReads = {
  identity: '',
  revision: 0,
  readMaterials: async () => ({ items: [], nextCursor: null, total: 0, unfilteredTotal: 0, folderCounts: {} }),
  appendMaterials: async () => ({ items: [], nextCursor: null, total: 0, unfilteredTotal: 0, folderCounts: {} }),
  peekMaterialPage: () => undefined,
  acquireMaterials: () => () => {},
  readCards: async () => ({ cards: [], nextCursor: null }),
  sources: nothing,
  tags: nothing,
  folders: nothing,
  invalidate: () => {},
}
