import { inject, type Component, type InjectionKey, type Ref } from 'vue'
import type { Account, LibraryWork } from './account'
import type { AccountSettings } from '@/account/accountSettings'
import type { Learning } from '@/learning/learning'
import type { ImportArchive } from '@/library/archiveImport'
import type { DeckArchiveExport } from '@/library/deckExport'
import type { DeviceActions } from '@/library/materials'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import type { LocalThumbnails } from '@/material/thumbnails'
import type { DeckView, ProgramSummary } from '@/material/types'
import type { ProgramLearning } from '@/program/programLearning'
import type { Identity } from '@/native/bridge'

/**
 * Everything a screen works through: one library, of this device alone or of an account, and what is done with it.
 * Screens are built anew for another profile, so its parts stay the same for a screen's life.
 */
export interface Profile {
  identity: Identity
  library: LocalLibraryAdapter
  learning: Learning
  thumbnails: LocalThumbnails
  archives: Archives
  device: DeviceMaterials
  /** Only for the library of an account. */
  account?: Account
  settings?: AccountSettings
  /** Learning programs, which only an account has. */
  programs?: ProgramLearning
  /** Its synchronisation, downloads and whatever else goes on beside the screens. */
  work?: LibraryWork
  /** Only for a library that is exchanged with other devices. */
  sync?: SyncDisplay
}

/** Decks as files. */
export interface Archives {
  /** Files that the system asked to open and that still wait for their import, by their ids. */
  opened: Ref<string[]>
  /** Imports a file chosen by the user, or an opened one. */
  importDeck: ImportArchive
  exporting: DeckArchiveExport
}

/** Materials kept on this device and materials that are elsewhere. Without the optional members all are here. */
export interface DeviceMaterials {
  deckActions(deck: DeckView): DeviceActions | undefined
  setDeckOffline(deck: DeckView, keep: boolean): void
  canOpenDeck?(deck: DeckView): boolean
  openDeckOnline?(deck: DeckView): void
  canOpenProgram?(program: ProgramSummary): boolean
  canOpenProgramOnline?(program: ProgramSummary): boolean
  openProgramOnline?(program: ProgramSummary): void
}

/** What the library shows of the exchange with other devices. Reactive. */
export interface SyncDisplay {
  /** Materials are still arriving. */
  working: boolean
  /** Stands above the lists until the user folds it away. */
  panel: Component
  panelHidden: boolean
  /** Stand beside each material, which they get as `deck` or `program`. */
  deckStatus: Component
  programStatus: Component
}

export const profileKey: InjectionKey<Profile> = Symbol('profile')

/** For screens that the router shows to accounts only. */
export function useAccountProfile() {
  const profile = useProfile()
  if (!profile.account || !profile.settings) throw new Error('This part of the interface needs an account.')
  return { ...profile, account: profile.account, settings: profile.settings }
}

export function useProfile(): Profile {
  const profile = inject(profileKey)
  if (!profile) throw new Error('This part of the interface needs a profile around it.')
  return profile
}
