/** Everything the pages read from one snapshot of the library, worked out in memory. No commands, no Vue. */

import type { SortOrder } from '@/shared/sort'
import { answersSearch, compareRussian, normalizeText } from '@/shared/text'
import { isoTime } from './records'
import type {
  CardRecord,
  DeckCapabilities,
  DeckCounts,
  DeckRecord,
  DeckView,
  FolderNode,
  FolderRecord,
  LibrarySnapshot,
  LibraryTag,
  MaterialItem,
  MaterialList,
  MaterialQuery,
  ProgramMaterials,
  Tag,
} from './types'

export interface LibraryRights {
  canWrite: boolean
  /** The profile that works without an account. */
  installation: boolean
  programId?: string
}

const ROOT_FOLDER = 'root'

const byId = (a: { id: string }, b: { id: string }) => (a.id < b.id ? -1 : a.id > b.id ? 1 : 0)

/** The server's order first; cards made here, which have none yet, follow by age. */
function byDeckOrder(a: CardRecord, b: CardRecord) {
  if (a.sortOrder === null && b.sortOrder === null) return a.createdAt - b.createdAt || byId(a, b)
  if (a.sortOrder === null) return 1
  if (b.sortOrder === null) return -1
  return a.sortOrder - b.sortOrder || byId(a, b)
}

const sum = (cards: CardRecord[], key: 'quizzesCount' | 'recallItemsCount') =>
  cards.reduce((total, card) => total + card[key], 0)

const countsOf = (cards: CardRecord[]): DeckCounts => ({
  cardsCount: cards.length,
  recallItemsCount: sum(cards, 'recallItemsCount'),
  quizzesCount: sum(cards, 'quizzesCount'),
})

const noCapabilities: DeckCapabilities = {
  view: true,
  createCard: false,
  editMetadata: false,
  manageCardRefs: false,
  manageCustomRoutes: false,
  study: false,
  test: false,
  review: false,
  print: false,
  archiveExport: false,
  marketplace: false,
  submitToMarketplace: false,
  moveToFolder: false,
  delete: false,
}

/** Sorts by title or age; items that compare equal keep a fixed order in both directions. */
export function sortItems<Item>(
  items: Item[],
  order: SortOrder,
  compare: (a: Item, b: Item) => number,
  key: (item: Item) => string,
) {
  const direction = order === 'asc' ? 1 : -1
  return items.sort((a, b) => direction * compare(a, b) || (key(a) < key(b) ? -1 : 1))
}

export class LibraryIndex {
  readonly cards: Map<string, CardRecord>
  readonly decks: Map<string, DeckRecord>
  private readonly catalog: Map<string, DeckView>
  private readonly cardsByDeck = new Map<string, CardRecord[]>()
  private readonly membersByDeck = new Map<string, CardRecord[]>()
  private readonly tagForms = new Map<string, string>()
  private viewsById?: Map<string, DeckView>

  constructor(
    readonly snapshot: LibrarySnapshot,
    private readonly rights: LibraryRights,
  ) {
    this.cards = new Map(snapshot.cards.map((card) => [card.id, card]))
    this.decks = new Map(snapshot.decks.map((deck) => [deck.id, deck]))
    this.catalog = new Map(snapshot.catalog.map((deck) => [deck.id, deck]))
    for (const card of snapshot.cards) {
      const cards = this.cardsByDeck.get(card.deckId)
      if (cards) cards.push(card)
      else this.cardsByDeck.set(card.deckId, [card])
    }
  }

  members(deckId: string): CardRecord[] {
    const known = this.membersByDeck.get(deckId)
    if (known) return known
    const deck = this.decks.get(deckId)
    const members =
      deck?.kind === 'selection'
        ? deck.cardIds.flatMap((id) => this.cards.get(id) ?? [])
        : [...(this.cardsByDeck.get(deckId) ?? [])].sort(byDeckOrder)
    this.membersByDeck.set(deckId, members)
    return members
  }

  catalogDeck(deckId: string) {
    return this.catalog.get(deckId)
  }

  normalTag(tag: string) {
    let normal = this.tagForms.get(tag)
    if (normal === undefined) this.tagForms.set(tag, (normal = normalizeText(tag)))
    return normal
  }

  hasTag(card: CardRecord, normalTag: string) {
    return card.tags.some((tag) => this.normalTag(tag) === normalTag)
  }

  /* ---- Decks ---- */

  get sources(): DeckView[] {
    return [...this.views.values()]
  }

  /** Finds a deck by its id, or a system deck by its line. */
  source(deckRef: string): DeckView | undefined {
    return this.views.get(deckRef) ?? this.sources.find((deck) => deck.access === 'system' && deck.lineId === deckRef)
  }

  private get views() {
    return (this.viewsById ??= this.rights.programId ? this.programViews() : this.libraryViews())
  }

  private localView(deck: DeckRecord): DeckView {
    const { counts } = this.snapshot
    const allowed = this.catalog.get(deck.id)?.capabilities
    const editable =
      this.rights.canWrite && !deck.downloadOnly && !deck.installerDeck && (allowed?.editMetadata ?? true)
    const isDeck = deck.kind === 'deck'
    return {
      id: deck.id,
      lineId: deck.lineId,
      kind: deck.kind,
      title: deck.title,
      description: deck.description,
      coverCardId: deck.coverCardId,
      coverThumbnail: null,
      folderId: deck.folderId,
      ...(counts ? (counts.get(deck.id) ?? countsOf([])) : countsOf(this.members(deck.id))),
      tags: [],
      createdAt: isoTime(deck.createdAt),
      access: deck.installerDeck ? 'system' : deck.downloadOnly ? 'imported' : 'owner',
      capabilities: {
        ...noCapabilities,
        createCard: editable && isDeck && (allowed?.createCard ?? true),
        editMetadata: editable,
        manageCardRefs: editable && !isDeck && (allowed?.manageCardRefs ?? true),
        manageCustomRoutes: editable && isDeck && (allowed?.manageCustomRoutes ?? true),
        moveToFolder: editable && (allowed?.moveToFolder ?? true),
        delete: editable && (allowed?.delete ?? true),
      },
      marketplaceSubmission: null,
      sourceVersionLabel: null,
      marketplaceCopyMissing: false,
      marketplaceUnavailable: false,
      programParticipationId: null,
      isProgramNotes: false,
    }
  }

  private libraryViews() {
    const views = new Map<string, DeckView>()
    for (const deck of this.snapshot.catalog) {
      views.set(deck.id, {
        ...deck,
        marketplaceSubmission: null,
        capabilities: {
          ...deck.capabilities,
          marketplace: false,
          submitToMarketplace: false,
          createCard: false,
          editMetadata: false,
          manageCardRefs: false,
          manageCustomRoutes: false,
          moveToFolder: false,
          delete: false,
        },
      })
    }
    for (const deck of this.snapshot.decks) {
      const view = this.localView(deck)
      const server = this.catalog.get(deck.id)
      const learnable = !deck.installerDeck
      const access = server?.access ?? view.access
      views.set(deck.id, {
        ...view,
        access,
        sourceVersionLabel: server?.sourceVersionLabel ?? null,
        capabilities: {
          ...view.capabilities,
          manageCustomRoutes: view.capabilities.manageCustomRoutes && !this.rights.installation,
          study: server?.capabilities.study ?? true,
          test: learnable && (server?.capabilities.test ?? true),
          review: learnable && (server?.capabilities.review ?? true),
          print: learnable && (server?.capabilities.print ?? true),
          archiveExport: server?.capabilities.archiveExport ?? access === 'owner',
        },
      })
    }
    return views
  }

  /** The decks of one program: only the learner's notes may be written. */
  private programViews() {
    const { program, learningDecks } = this.snapshot as ProgramMaterials
    const learning = new Set(learningDecks)
    return new Map(
      this.snapshot.decks.map((deck) => {
        const view = this.localView(deck)
        const isProgramNotes = deck.id === program?.notesDeckId
        const learnable = learning.has(deck.id)
        return [
          deck.id,
          {
            ...view,
            access: isProgramNotes ? 'owner' : 'imported',
            isProgramNotes,
            programParticipationId: this.rights.programId ?? null,
            tags: this.deckTags(deck.id),
            capabilities: {
              ...noCapabilities,
              createCard: isProgramNotes && this.rights.canWrite,
              study: learnable,
              test: learnable,
              review: learnable,
            },
          } satisfies DeckView,
        ]
      }),
    )
  }

  /* ---- Tags ---- */

  tags(): LibraryTag[] {
    const decksOfCard = new Map<string, string[]>()
    for (const deck of this.snapshot.decks) {
      if (deck.kind !== 'selection') continue
      for (const id of deck.cardIds) {
        const decks = decksOfCard.get(id)
        if (decks) decks.push(deck.id)
        else decksOfCard.set(id, [deck.id])
      }
    }
    const found = new Map<string, LibraryTag & { decks: Set<string> }>()
    for (const card of this.snapshot.cards) {
      for (const [normalizedTitle, label] of this.distinctTags(card)) {
        let tag = found.get(normalizedTitle)
        if (!tag) {
          tag = { normalizedTitle, label, cardsCount: 0, decksCount: 0, decks: new Set() }
          found.set(normalizedTitle, tag)
        }
        tag.cardsCount += 1
        tag.decks.add(card.deckId)
        for (const deck of decksOfCard.get(card.id) ?? []) tag.decks.add(deck)
      }
    }
    return [...found.values()].map(({ decks, ...tag }) => ({ ...tag, decksCount: decks.size }))
  }

  deckTags(deckId: string): Tag[] {
    const found = new Map<string, Tag>()
    for (const card of this.members(deckId)) {
      for (const [id, label] of this.distinctTags(card)) {
        const tag = found.get(id)
        if (tag) tag.cardsCount += 1
        else found.set(id, { id, label, cardsCount: 1 })
      }
    }
    return [...found.values()]
  }

  private distinctTags(card: CardRecord) {
    const tags = new Map<string, string>()
    for (const label of card.tags) {
      const normal = this.normalTag(label)
      if (normal && !tags.has(normal)) tags.set(normal, label)
    }
    return tags
  }

  /* ---- Materials ---- */

  materials(query: MaterialQuery): MaterialList {
    const { type = 'all', q, folderId, sort, order = 'desc' } = query
    const decks: MaterialItem[] = this.sources
      .filter((deck) => !deck.isProgramNotes)
      .map((deck) => ({ key: `deck:${deck.id}`, type: 'deck', deck }))
    const programs: MaterialItem[] = this.snapshot.programs.map(({ summary }) => ({
      key: `program:${summary.id}`,
      type: 'program',
      program: summary,
    }))
    let items = [...decks, ...programs].filter((item) => {
      if (type === 'all') return true
      if (item.type === 'program') return type === 'program'
      return type === (item.deck.access === 'system' ? 'system' : item.deck.kind)
    })
    const unfilteredTotal = items.length

    if (q) items = items.filter((item) => answersSearch(titleOf(item), q))

    const folderCounts: Record<string, number> = {}
    for (const item of items) {
      const folder = folderOf(item) ?? ROOT_FOLDER
      folderCounts[folder] = (folderCounts[folder] ?? 0) + 1
    }
    if (folderId === ROOT_FOLDER) items = items.filter((item) => !folderOf(item))
    else if (folderId) {
      const folders = query.includeDescendants ? this.folderWithDescendants(folderId) : new Set([folderId])
      items = items.filter((item) => folders.has(folderOf(item) ?? ''))
    }

    const compare =
      sort === 'title'
        ? (a: MaterialItem, b: MaterialItem) => compareRussian(titleOf(a), titleOf(b))
        : (a: MaterialItem, b: MaterialItem) => compareText(createdOf(a), createdOf(b))
    sortItems(items, order, compare, (item) => item.key)
    return { items, unfilteredTotal, folderCounts }
  }

  private folderWithDescendants(folderId: string) {
    const children = new Map<string | null, string[]>()
    for (const { id, parentId } of this.snapshot.folders)
      children.set(parentId, [...(children.get(parentId) ?? []), id])
    const found = new Set([folderId])
    for (const id of found) for (const child of children.get(id) ?? []) found.add(child)
    return found
  }

  folderDeckCounts() {
    const counts = new Map<string, number>()
    for (const deck of this.sources) {
      if (deck.folderId) counts.set(deck.folderId, (counts.get(deck.folderId) ?? 0) + 1)
    }
    return counts
  }
}

const titleOf = (item: MaterialItem) => (item.type === 'deck' ? item.deck.title : item.program.title)
const folderOf = (item: MaterialItem) => (item.type === 'deck' ? item.deck.folderId : item.program.folderId)
const createdOf = (item: MaterialItem) => (item.type === 'deck' ? item.deck.createdAt : item.program.installedAt)
export const compareText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

export function folderTree(folders: FolderRecord[], deckCounts: ReadonlyMap<string, number>): FolderNode[] {
  const nodes = new Map<string, FolderNode>(
    folders.map((folder) => [
      folder.id,
      {
        ...folder,
        description: null,
        color: null,
        children: [],
        libraryItemsCount: deckCounts.get(folder.id) ?? 0,
        descendantLibraryItemsCount: 0,
      },
    ]),
  )
  const roots: FolderNode[] = []
  for (const node of nodes.values()) {
    // A folder whose parent is not on this device must not vanish with its decks.
    const parent = node.parentId === null ? undefined : nodes.get(node.parentId)
    ;(parent?.children ?? roots).push(node)
  }
  const count = (node: FolderNode): number =>
    (node.descendantLibraryItemsCount = node.children.reduce(
      (total, child) => total + count(child),
      node.libraryItemsCount,
    ))
  roots.forEach(count)
  const sortAll = (level: FolderNode[]) => {
    level.sort((a, b) => compareRussian(a.title, b.title) || byId(a, b))
    for (const node of level) sortAll(node.children)
  }
  sortAll(roots)
  return roots
}
