import type { CardBundle, CardDocument, CardReference, Orientation } from '@/document/types'
import type { Identity } from '@/native/bridge'
import type { PendingWrites } from '@/native/pendingWrites'
import type { OpenQuestion } from '@/editor/model/assessments'
import type { SortOrder } from '@/shared/sort'
import type { ConflictPart } from './conflictParts'

/* ---- What the native half answers, once its 0/1 flags and absent members are settled ---- */

export type MaterialKind = 'deck' | 'selection'

export interface DeckRecord {
  id: string
  lineId: string
  folderId: string | null
  title: string
  description: string | null
  kind: MaterialKind
  /** Unix seconds. */
  createdAt: number
  revision: number
  coverCardId: string | null
  installerDeck: boolean
  downloadOnly: boolean
  /** The stored members of a selection, also those without a visible card. */
  cardIds: string[]
}

export interface CardRecord {
  id: string
  cardKey: string
  deckId: string
  deckTitle: string
  lineId: string
  title: string
  /** Unix seconds. */
  createdAt: number
  localRevision: number
  downloadOnly: boolean
  editorRevision: number | null
  orientation: Orientation
  tags: string[]
  recallItemsCount: number
  quizzesCount: number
  selectionsCount: number
  sortOrder: number | null
  archiveMatchId: string | null
  /** The program gave this note to write in, and wants it to stay. */
  protected: boolean
}

export interface FolderRecord {
  id: string
  parentId: string | null
  title: string
}

export interface RouteRecord {
  id: string
  deckId: string
  revision: number
  isDefault: boolean
  structure: RouteStructure
}

export type QuizPolicy = 'disabled' | 'optional' | 'required'

export interface RouteStructure {
  title: string
  description?: string | null
  quizPolicy?: QuizPolicy
  archiveKey?: string | null
  isDefault?: boolean
  sections: RouteStructureSection[]
  unsectionedItems?: RouteStructureItem[]
}

export interface RouteStructureSection {
  id: string
  archiveKey?: string | null
  title: string
  description?: string | null
  requirements?: unknown
  items: RouteStructureItem[]
}

export interface RouteStructureItem {
  id: string
  cardId: string
}

export interface DeckCounts {
  cardsCount: number
  recallItemsCount: number
  quizzesCount: number
}

export interface LibrarySnapshot {
  /** The native half names another one once anything was stored. */
  version?: string
  revision: number
  pendingOperations: number
  decks: DeckRecord[]
  cards: CardRecord[]
  /** How much each deck holds. A program's materials come without. */
  counts?: Map<string, DeckCounts>
  folders: FolderRecord[]
  routes: RouteRecord[]
  /** Server decks of the account, most of them also present in `decks`. */
  catalog: DeckView[]
  programs: ProgramRecord[]
}

export interface ProgramRecord {
  summary: ProgramSummary
  coverCardId: string | null
}

export interface ProgramMaterials extends LibrarySnapshot {
  program: (ProgramRecord & { notesDeckId: string | null; route: unknown }) | null
  learningDecks: string[]
  onlineOnlyDeckIds: string[]
  restoringDeckIds: string[]
}

/* ---- What the screens show ---- */

export type ThumbnailStatus = 'missing' | 'pending' | 'stale' | 'ready' | 'failed'

export interface Thumbnail {
  status: ThumbnailStatus
  url: string | null
  width: number | null
  height: number | null
  /** The local revision of the card that was drawn. */
  version?: number
}

export interface Tag {
  /** The normalised title. */
  id: string
  label: string
  cardsCount: number
}

export interface LibraryTag {
  normalizedTitle: string
  label: string
  cardsCount: number
  decksCount: number
}

export interface DeckCapabilities {
  view: boolean
  createCard: boolean
  editMetadata: boolean
  manageCardRefs: boolean
  manageCustomRoutes: boolean
  study: boolean
  test: boolean
  review: boolean
  print: boolean
  archiveExport: boolean
  marketplace: boolean
  submitToMarketplace: boolean
  moveToFolder: boolean
  delete: boolean
}

export type DeckAccess = 'owner' | 'purchased' | 'imported' | 'system' | 'preview'

export interface MarketplaceSubmission {
  id: string
  status: string
  lockVersion: number
  publishedDeckId: string | null
  publishedDeckSlug: string | null
  isActive: boolean
  isLocked: boolean
}

export interface DeckView {
  id: string
  lineId: string | null
  kind: MaterialKind
  title: string
  description: string | null
  coverCardId: string | null
  coverThumbnail: Thumbnail | null
  folderId: string | null
  cardsCount: number
  recallItemsCount: number
  quizzesCount: number
  tags: Tag[]
  /** ISO 8601. */
  createdAt: string
  access: DeckAccess
  capabilities: DeckCapabilities
  marketplaceSubmission: MarketplaceSubmission | null
  sourceVersionLabel: string | null
  marketplaceCopyMissing: boolean
  marketplaceUnavailable: boolean
  programParticipationId: string | null
  isProgramNotes: boolean
  /** The id to use where a deck may be named by its line. */
  resolvedGraphId?: string
}

export interface SelectionView extends DeckView {
  containsCard: boolean
}

export interface CardView extends Omit<CardRecord, 'createdAt'> {
  /** ISO 8601. */
  createdAt: string
  archiveKey: string
  tagsCount: number
  thumbnail: Thumbnail | null
}

/** A card with its place in the whole deck. */
export interface DeckCardView extends CardView {
  compositionSortOrder: number
}

export interface ProgramSummary {
  id: string
  programPublicationId: string | null
  programLineId: string | null
  version: string | number | null
  slug: string | null
  title: string
  description: string
  status: string | null
  routeStatus: string | null
  templateDeckId: string | null
  folderId: string | null
  installedAt: string
  lastActivityAt: string
  access: { allowed: boolean; basis: string | null; reason: string | null }
  decksCount: number
  decks: ProgramDeckSummary[]
  thumbnail: Thumbnail | null
}

export interface ProgramDeckSummary {
  id: string
  title: string
  lineageId: string | null
  workspaceDeckId: string | null
  status: string | null
  thumbnail: Thumbnail | null
}

export type MaterialItem =
  { key: string; type: 'deck'; deck: DeckView } | { key: string; type: 'program'; program: ProgramSummary }

export interface FolderNode extends FolderRecord {
  description: string | null
  color: string | null
  children: FolderNode[]
  libraryItemsCount: number
  descendantLibraryItemsCount: number
}

export interface StudyRouteItem {
  id: string
  cardId: string
  studyRouteId: string
  studyRouteSectionId: string | null
  sortOrder: number
  titleOverride: null
  card: null
}

export interface StudyRouteSection {
  id: string
  archiveKey: string | null
  studyRouteId: string
  title: string
  description: string | null
  requirements?: unknown
  sortOrder: number
}

export interface StudyRoute {
  id: string
  archiveKey: string | null
  deckId: string
  title: string
  description: string | null
  quizPolicy: QuizPolicy
  isDefault: boolean
  /** Made up from the deck's cards: nothing is stored that could be edited. */
  implicit: boolean
  sortOrder: number
  estimatedMinutes: null
  sections: StudyRouteSection[]
  items: StudyRouteItem[]
  itemsCount: number
  quizzesCount: number
  diagnosticQuizzesCount: number
  access: { allowed: boolean; decision: null }
}

export interface DeckStudy {
  mode: 'system_stateless' | 'persistent'
  defaultRoute: StudyRoute | null
  routes: StudyRoute[]
  systemCards: CardSnapshot[]
  lastStartedRouteId: string | null
  cta: { state: 'start' | 'resume'; routeId: string | null }
  requestedDeckReference: string
  canonicalDeckReference: string
  resolvedGraphId: string
}

/* ---- Queries ---- */

export type MaterialType = 'all' | 'program' | 'deck' | 'selection' | 'system'

export interface MaterialQuery {
  type?: MaterialType
  q?: string
  /** `root` stands for materials without a folder. */
  folderId?: string
  includeDescendants?: boolean
  sort?: 'title' | 'created_at'
  order?: SortOrder
}

export interface MaterialList {
  items: MaterialItem[]
  unfilteredTotal: number
  /** Counts by folder id; `root` for materials without a folder. */
  folderCounts: Record<string, number>
}

export interface CardQuery {
  deckId?: string
  q?: string
  tag?: string
  sort?: 'title' | 'created_at'
  order?: SortOrder
}

/** Stands for the cards of a route that lie in no section. */
export const UNSECTIONED = 'virtual:unsectioned'

export interface DeckCardFilter {
  q?: string
  tag?: string
}

export interface DeckCardQuery extends DeckCardFilter {
  studyRouteId?: string
  studyRouteSectionId?: string
  studyRouteSortId?: string
  sort?: 'title' | 'created_at'
  order?: SortOrder
}

export interface DeckCardIndex {
  revision: number
  cards: DeckCardView[]
  totalCardsCount: number
}

/* ---- Edits ---- */

export interface CreateDeckInput {
  kind?: MaterialKind
  title: string
  description?: string | null
  folderId?: string | null
  cardIds?: string[]
}

export interface UpdateDeckInput {
  title: string
  description: string | null
  /** Left out, the deck stays where it is. */
  folderId?: string | null
  coverCardId?: string | null
}

export interface RouteInput {
  title: string
  description: string | null
  quizPolicy: QuizPolicy
  sections: {
    sectionId: string | null
    title: string
    description: string | null
    requirements?: unknown
    cardIds: string[]
  }[]
}

/* ---- Cards in the editor and the read-only view ---- */

export interface CardSnapshot extends CardView {
  editorRevision: number
  bundle: CardBundle
  document: CardDocument
  accessContext: string
}

export interface CardDraft {
  bundle: CardBundle
  /** The version that the work began with, and its revision. Older drafts have only the revision. */
  base?: CardBundle
  localRevision: number
  question?: OpenQuestion
}

/** A card that was changed elsewhere while it was written in. */
export type CardVersions = Record<'opened' | 'written' | 'newer', CardBundle>

export interface CommitOptions {
  /** A UUID kept for every retry of the same save. */
  operationId: string
  create: boolean
  expectedLocalRevision: number
}

export interface CardConflict {
  operationId: string
  serverRevision: number | null
  localSequence: number
  canKeepLocal?: boolean
  canKeepServer?: boolean
  [key: string]: unknown
}

export interface LinkTarget {
  id: string
  reference: CardReference
  deckId: string
  deckTitle: string
  title: string
  orientation: Orientation
  thumbnail: Thumbnail | null
}

export interface ResolvedLinkTarget {
  reference: CardReference
  referenceKey: string
  state: 'available' | 'unavailable'
  resolvedCardId: string | null
  deckId: string | null
  deckTitle: string | null
  title: string | null
  thumbnail: Thumbnail | null
  orientation: Orientation
  openTarget: { kind: 'card'; cardId: string } | null
}

/** What the card editor works through. */
export interface EditorGateway {
  /** Changes with the profile: an editor of another profile must not go on. */
  readonly editorContextKey: string
  newCardId(): string
  syncConflictRevision(): number
  /** Grows when cards may have been changed elsewhere: by another device, or in another window. */
  foreignRevision(): number
  /** The revision of the card in the library, if it is still there. */
  cardRevision(id: string): Promise<number | undefined>
  getSyncConflict(cardId: string): Promise<CardConflict | null>
  /** The card as the server has it, while it is in conflict with the one here. */
  getServerVersion(cardId: string): Promise<CardSnapshot>
  resolveSyncConflict(conflict: CardConflict, choice: 'local' | 'server'): Promise<void>
  retainDraft(draft: CardDraft, creating: boolean): Promise<void>
  /** `id` is the deck's id for a new card, else the card's. */
  takeDraft(id: string, creating: boolean): Promise<CardDraft | undefined>
  discardDraft(id: string, creating: boolean): Promise<void>
  /** The account has left the device: its drafts wait for its return. */
  hasLeft(): boolean
  /** Cards of built-in and borrowed decks are only read: saving one would always fail. */
  mayEdit(id: string): Promise<boolean>
  getCard(id: string): Promise<CardSnapshot>
  deleteCard(id: string): Promise<void>
  /** The deck, or a new one for a card that was being written in when its deck was deleted. */
  remainingDeck(id: string, cardTitle: string): Promise<string>
  commitCard(bundle: CardBundle, options: CommitOptions): Promise<CardSnapshot>
  /** Merges as synchronisation does, and stores nothing. Of the `parts` that both changed the bundle has the written side. */
  mergeCard(versions: CardVersions): Promise<{ bundle: Omit<CardBundle, 'assets'>; parts: ConflictPart[] }>
  searchLinkTargets(query: {
    q?: string
    excludeCardId?: string
    deckId?: string
    limit?: number
  }): Promise<LinkTarget[]>
  /** Links of a document lead only to the learner's own cards; a program offers no such search. */
  searchDocumentLinkTargets?(query: { q?: string; excludeCardId?: string; limit?: number }): Promise<LinkTarget[]>
  getLinkTargets(ids: string[]): Promise<LinkTarget[]>
  resolveLinkTargets(references: CardReference[]): Promise<ResolvedLinkTarget[]>
  listTags(deckId: string): Promise<Tag[]>
}

/* ---- The adapter ---- */

export interface CardChange {
  type: 'card'
  card: CardView
  tags: string[]
  previous: { title: string; tags: string[] } | null
}

export interface ThumbnailsChange {
  type: 'thumbnails'
  cardIds: string[]
}

export type LibraryChange = CardChange | ThumbnailsChange | { type: 'learning' }
export type ReadChange = LibraryChange & { revision: number }

export interface LibraryReads {
  readonly identity: string
  /** Reactive; rises with every change of the library. */
  readonly revision: number
  materials(query: MaterialQuery, force?: boolean): Promise<MaterialList>
  /** The same, if it needn't be read. */
  materialsAtHand(query: MaterialQuery): MaterialList | undefined
  /** Without their pictures, which are read for the cards on the screen. */
  cards(query: CardQuery): Promise<CardView[]>
  sources(force?: boolean): Promise<DeckView[]>
  tags(force?: boolean): Promise<LibraryTag[]>
  folders(force?: boolean): Promise<FolderNode[]>
  invalidate(): void
}

export interface ProgramView {
  program: ProgramSummary
  route: unknown
  onlineOnlyDeckIds: string[]
  restoringDeckIds: string[]
  decks: DeckView[]
  cardsByDeck: Record<string, CardView[]>
}

export interface ProgramReads {
  readonly revision: number
  read(programId: string): Promise<ProgramView>
  getDeckStudy(programId: string, deckRef: string): Promise<DeckStudy>
  getViewCard(programId: string, cardId: string): Promise<CardSnapshot>
}

export interface LocalLibraryOptions {
  identity: Identity
  canWrite(): boolean
  /** The adapter's profile is still the one in use. */
  isActive(): boolean
  writes: PendingWrites
  send(identity: Identity, command: Record<string, unknown>): Promise<unknown>
  /** After every successful edit. */
  afterMutate?(): void | Promise<void>
  /** Fetches the missing images of a card; answers whether there were any. */
  fetchCardAssets?(cardId: string): Promise<boolean>
  onCardCommitted?(programId: string | undefined): void
  /** The route last started in a deck. */
  studyEntry?(deckId: string): Promise<string | null>
  programId?: string
  onConflictResolved?(): void
}
