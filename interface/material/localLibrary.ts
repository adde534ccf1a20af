import { markRaw, shallowRef } from 'vue'
import { errorText, notFound } from '@/shared/errors'
import { answersSearch, compareRussian, normalizeText } from '@/shared/text'
import { KeyedReadCache } from '@/shared/keyedReadCache'
import { newOperationId } from '@/native/identifiers'
import { createEditorGateway } from './cardEditing'
import { compareText, folderTree, LibraryIndex, sortItems } from './libraryIndex'
import { LibraryEdits } from './libraryEdits'
import { LibraryPictures } from './pictures'
import { cardView, readCard, readProgramMaterials, readRoute, readSnapshot, type Raw } from './records'
import { completedRoute, implicitRoute, routeView } from './routes'
import {
  UNSECTIONED,
  type CardChange,
  type CardQuery,
  type CardRecord,
  type CardSnapshot,
  type CardView,
  type DeckCardFilter,
  type DeckCardIndex,
  type DeckCardQuery,
  type DeckCardView,
  type DeckStudy,
  type DeckView,
  type EditorGateway,
  type FolderNode,
  type LibraryChange,
  type LibraryReads,
  type LocalLibraryOptions,
  type MaterialItem,
  type ProgramMaterials,
  type ProgramReads,
  type ProgramRecord,
  type ProgramView,
  type ReadChange,
  type RouteRecord,
  type SelectionView,
  type StudyRoute,
  type Thumbnail,
} from './types'

const PARALLEL_CARDS = 8
const KEPT_CARDS = 8

/** The library of one profile as the pages read and write it: commands of the native half behind, views in front. */
export class LocalLibraryAdapter {
  readonly reads: LibraryReads
  readonly programs: ProgramReads
  readonly editor: EditorGateway
  readonly edits: LibraryEdits
  /** The learner's whole library, of which a program shows only its own part. */
  readonly whole: LocalLibraryAdapter

  private readonly identityKey: string
  private readonly isAccount: boolean
  private readonly revisionNow = shallowRef(0)
  private readonly foreignNow = shallowRef(0)
  private readonly changeNow = shallowRef<ReadChange>()
  private readonly pendingNow = shallowRef(0)
  private readonly foldersNow = shallowRef<FolderNode[]>([])
  private folderKey = ''

  private readonly snapshots: KeyedReadCache<LibraryIndex>
  /** The library without its cards: all that its first screen needs. */
  private readonly overviews: KeyedReadCache<LibraryIndex>
  /** Synchronisation has changed the library since it was read. */
  private readonly outdated = { snapshot: false, cards: false }
  private readonly viewCards = new KeyedReadCache<CardSnapshot>({ freshMs: Infinity, limit: KEPT_CARDS })
  private readonly pictures: LibraryPictures
  private readonly defaultRoutes = new WeakMap<LibraryIndex, Map<string, Promise<RouteRecord | null>>>()
  private readonly programAdapters = new Map<string, LocalLibraryAdapter>()

  constructor(
    private readonly options: LocalLibraryOptions,
    whole?: LocalLibraryAdapter,
  ) {
    this.whole = whole ?? this
    // Screens keep the adapter in reactive state; its caches must not become reactive with it.
    markRaw(this)
    const { identity, programId } = options
    this.isAccount = Array.isArray(identity)
    this.identityKey = JSON.stringify(programId && Array.isArray(identity) ? [...identity, programId] : identity)
    this.snapshots = new KeyedReadCache({
      // Reading thousands of cards takes a while, and mostly nothing has changed.
      stillHolds: async ({ snapshot: { version } }) =>
        version !== undefined && version === (await this.send<string>({ type: 'version' })),
      onApply: (_, index) => this.applySnapshot(index),
    })

    this.overviews = new KeyedReadCache({ onApply: (_, index) => this.applySnapshot(index) })

    this.pictures = new LibraryPictures((command) => this.send(command), programId)

    const adapter = this
    this.reads = {
      identity: this.identityKey,
      get revision() {
        return adapter.revisionNow.value
      },
      materials: async (query, force) => (await this.overview(force)).materials(query),
      materialsAtHand: (query) =>
        (this.snapshots.atHand(this.identityKey) ?? this.overviews.atHand(this.identityKey))?.materials(query),
      cards: (query) => this.readCards(query),
      sources: async (force) => (await this.index(force)).sources,
      tags: async (force) => (await this.index(force)).tags(),
      folders: async (force) => {
        await this.overview(force)
        return this.foldersNow.value
      },
      invalidate: () => this.invalidate(),
    }
    this.programs = {
      get revision() {
        return adapter.revisionNow.value
      },
      read: (id) => this.whole.readProgram(id),
      getDeckStudy: (id, deckRef) => this.forProgram(id).getDeckStudy(deckRef),
      getViewCard: (id, cardId) => this.forProgram(id).getViewCard(cardId),
    }
    this.edits = new LibraryEdits({
      index: () => this.newestIndex(),
      getDeck: async (id) => {
        await this.newestIndex()
        return this.getDeck(id)
      },
      getDeckStudy: async (id) => {
        await this.newestIndex()
        return this.getDeckStudy(id, { structureOnly: true })
      },
      mutate: async (change, operation) => void (await this.mutate(change, operation)),
    })
    this.editor = createEditorGateway({
      options,
      identityKey: this.identityKey,
      isAccount: this.isAccount,
      revision: () => this.revisionNow.value,
      foreignRevision: () => this.foreignNow.value,
      send: (command) => this.send(command),
      mutate: (change, operation, derive) => this.mutate(change, operation, derive),
      index: () => this.newestIndex(),
      thumbnails: (kind, ids) => this.pictures.read(kind, ids),
      invalidate: () => this.invalidate(),
    })
  }

  /** Set where this is the library as one learning program shows it. */
  get programId() {
    return this.options.programId
  }

  get canWrite() {
    return this.options.canWrite()
  }

  /** Edits the account server has not received yet. */
  get pendingOperations() {
    return this.pendingNow.value
  }

  get folderTree() {
    return this.foldersNow.value
  }

  /** What raised the read revision last; undefined when anything may have changed. */
  get readChange() {
    return this.changeNow.value
  }

  /** The same library as one learning program shows it. */
  forProgram(programId: string): LocalLibraryAdapter {
    if (this.whole !== this) return this.whole.forProgram(programId)
    let adapter = this.programAdapters.get(programId)
    if (!adapter) {
      const scoped = new LocalLibraryAdapter(
        {
          ...this.options,
          programId,
          afterMutate: () => {
            this.invalidate(undefined, scoped)
            return this.options.afterMutate?.()
          },
        },
        this,
      )
      this.programAdapters.set(programId, (adapter = scoped))
    }
    return adapter
  }

  /** The program that has a deck which isn't in the library itself. */
  async programWith(deckId: string): Promise<string | undefined> {
    const index = await this.overview()
    if (index.source(deckId)) return undefined
    const has = ({ summary: { templateDeckId, decks } }: ProgramRecord) =>
      [templateDeckId, ...decks.map((deck) => deck.workspaceDeckId)].includes(deckId)
    return index.snapshot.programs.find(has)?.summary.id
  }

  invalidateThumbnails(cardIds: string[]) {
    this.pictures.forget(cardIds)
    this.invalidate({ type: 'thumbnails', cardIds })
  }

  /** The next look at the library shows it. */
  pictureSaved = (cardId: string) => this.pictures.forget([cardId])
  /** The cards in sight that still lack their picture. */
  awaitedPictures = () => this.pictures.awaited
  pictureFailed = (cardId: string) => this.pictures.giveUp(cardId)

  /* ---- Reading materials and cards ---- */

  private async readCards({ deckId, q, tag, sort, order = 'desc' }: CardQuery): Promise<CardView[]> {
    const index = await this.index()
    if (deckId && !index.decks.has(deckId)) return []
    let cards = q ? await this.search(index, q, deckId, tag) : deckId ? index.members(deckId) : index.snapshot.cards
    if (tag) cards = cards.filter((card) => index.hasTag(card, tag))
    // Without a wish of the learner the best matches of a search stay first.
    if (!q || sort) cards = sortCards([...cards], sort, order)
    return cards.map((card) => cardView(card))
  }

  private async search(index: LibraryIndex, query: string, deck?: string, tag?: string): Promise<CardRecord[]> {
    // Program decks are not part of the profile's search index.
    if (this.options.programId) {
      const cards = deck ? index.members(deck) : index.snapshot.cards
      return cards.filter((card) => answersSearch(card.title, query))
    }
    const { cards, borrowed = [] } = await this.send<{ cards: Raw[]; borrowed?: Raw[] }>({
      type: 'search',
      query,
      deck,
      tag,
    })
    // The snapshot's records know more: their order in the deck, their twin in an archive.
    return [...cards, ...borrowed].map((card) => index.cards.get(card.id) ?? readCard(card))
  }

  /** The pictures of cards, by their ids. */
  readCardPictures(cards: { id: string; localRevision: number }[]): Promise<Map<string, Thumbnail>> {
    return this.pictures.ofCards(cards)
  }

  /** The covers of decks and programs, by the keys of the items. */
  async readCovers(items: MaterialItem[]): Promise<Map<string, Thumbnail>> {
    const decks = items.flatMap((item) => (item.type === 'deck' ? item.deck.id : []))
    const programs = items.flatMap((item) => (item.type === 'program' ? item.program.id : []))
    const { snapshot } = await this.overview()
    const [ofDecks, ofPrograms] = await Promise.all([
      this.pictures.read('deck', decks),
      Promise.all(
        programs.map((id) =>
          this.pictures.ofProgram(id, snapshot.programs.find(({ summary }) => summary.id === id)?.coverCardId),
        ),
      ),
    ])
    const covers = new Map([...ofDecks].map(([id, cover]) => [`deck:${id}`, cover]))
    programs.forEach((id, position) => ofPrograms[position] && covers.set(`program:${id}`, ofPrograms[position]))
    return covers
  }

  /** Kept until the material changes, so that a screen can read the next card before it is wanted. */
  getViewCard(id: string): Promise<CardSnapshot> {
    if (this.outdated.cards) this.forgetCards()
    return this.viewCards.read(id, () => this.editor.getCard(id))
  }

  /* ---- Reading one deck ---- */

  private async deck(deckRef: string) {
    const index = await this.index()
    const view = index.source(deckRef)
    if (!view) throw notFound('Колода недоступна на устройстве.')
    return { index, view, members: index.members(view.id) }
  }

  async getDeck(deckRef: string): Promise<DeckView> {
    const { index, view, members } = await this.deck(deckRef)
    const server = index.catalogDeck(view.id)
    const allowed = server?.capabilities
    const inLibrary = !this.options.programId
    const own = inLibrary && view.access !== 'system'
    return {
      ...view,
      resolvedGraphId: view.id,
      tags: index.deckTags(view.id),
      marketplaceSubmission: server?.marketplaceSubmission ?? null,
      capabilities: {
        ...view.capabilities,
        study: inLibrary && (allowed?.study ?? members.length > 0),
        review: own && (allowed?.review ?? members.some((card) => card.recallItemsCount > 0)),
        print: own && (allowed?.print ?? true),
        archiveExport: inLibrary && (allowed?.archiveExport ?? view.access === 'owner'),
        submitToMarketplace: allowed?.submitToMarketplace ?? false,
      },
    }
  }

  /** `newest`: as synchronisation has left it, also while that goes on. */
  async getDeckStudy(deckRef: string, { structureOnly = false, newest = false } = {}): Promise<DeckStudy> {
    if (newest) await this.newestIndex()
    const { index, view, members } = await this.deck(deckRef)
    const system = view.access === 'system'
    const { defaultRoute, others } = await this.deckRoutes(index, view.id)
    const routes = [...(defaultRoute ? [defaultRoute] : []), ...others]

    let systemCards: CardSnapshot[] = []
    if (system && !structureOnly) {
      const ids = new Set([...(defaultRoute?.items ?? []).map((item) => item.cardId), ...members.map(({ id }) => id)])
      systemCards = await inParallel([...ids], PARALLEL_CARDS, (id) => this.getViewCard(id))
    }
    const lastStartedRouteId = system ? null : ((await this.options.studyEntry?.(view.id)) ?? null)
    return {
      mode: system ? 'system_stateless' : 'persistent',
      defaultRoute,
      routes,
      systemCards,
      lastStartedRouteId,
      cta: {
        state: lastStartedRouteId ? 'resume' : 'start',
        routeId: lastStartedRouteId ?? defaultRoute?.id ?? null,
      },
      requestedDeckReference: deckRef,
      canonicalDeckReference: system ? (view.lineId ?? view.id) : view.id,
      resolvedGraphId: view.id,
    }
  }

  async listRoutes(deckId: string): Promise<StudyRoute[]> {
    return (await this.deckRoutes(await this.index(), deckId)).others
  }

  private async deckRoutes(index: LibraryIndex, deckId: string) {
    const stored = index.snapshot.routes.filter((route) => route.deckId === deckId)
    const members = index.members(deckId)
    const own = stored.find((route) => route.isDefault)
    const record =
      (own && !this.isAccount ? completedRoute(own, members) : own) ??
      (await this.downloadedDefaultRoute(index, deckId)) ??
      (members.length || !this.isAccount ? implicitRoute(deckId, members, !this.isAccount) : undefined)
    return {
      defaultRoute: record ? routeView(record, index, 0, true) : null,
      others: stored
        .filter((route) => !route.isDefault && route.id !== record?.id)
        .map((route, position) => routeView(route, index, position + 1, false)),
    }
  }

  private downloadedDefaultRoute(index: LibraryIndex, deckId: string) {
    if (!this.isAccount || this.options.programId) return null
    let known = this.defaultRoutes.get(index)
    if (!known) this.defaultRoutes.set(index, (known = new Map()))
    let route = known.get(deckId)
    if (!route) {
      route = this.send<Raw | null>({ type: 'downloads', request: { type: 'default_route', id: deckId } }).then(
        (answer) => answer && readRoute(answer),
      )
      known.set(deckId, route)
      const asked = known
      route.catch(() => asked.delete(deckId))
    }
    return route
  }

  async readDeckCardIndex(deckRef: string, filter: DeckCardFilter = {}): Promise<DeckCardIndex> {
    const { index, view, members } = await this.deck(deckRef)
    const { q } = filter
    const tag = filter.tag && normalizeText(filter.tag)
    const found = q ? new Set((await this.search(index, q, view.id, tag)).map((card) => card.id)) : undefined
    const cards = members.flatMap((card, position): DeckCardView[] =>
      (!found || found.has(card.id)) && (!tag || index.hasTag(card, tag))
        ? [{ ...cardView(card), compositionSortOrder: position }]
        : [],
    )
    return { revision: index.snapshot.revision, cards, totalCardsCount: members.length }
  }

  /** The cards of a deck that fit the query, in its order. */
  async readDeckCards(deckRef: string, query: DeckCardQuery = {}): Promise<DeckCardView[]> {
    const { studyRouteId, studyRouteSectionId, studyRouteSortId, sort, order = 'asc' } = query
    let { cards } = await this.readDeckCardIndex(deckRef, query)
    const orderingId = studyRouteId ?? studyRouteSortId
    if (orderingId) {
      const { index, view } = await this.deck(deckRef)
      const { defaultRoute, others } = await this.deckRoutes(index, view.id)
      const routes = [...(defaultRoute ? [defaultRoute] : []), ...others]
      if (studyRouteId) {
        const route = routes.find((candidate) => candidate.id === studyRouteId)
        const sections = new Map(route?.items.map((item) => [item.cardId, item.studyRouteSectionId]))
        cards = cards.filter((card) => {
          // The default route covers the whole deck: cards newer than it count as placed in no section.
          const section = sections.get(card.id) ?? (sections.has(card.id) || route?.isDefault ? UNSECTIONED : undefined)
          return section !== undefined && (studyRouteSectionId === undefined || section === studyRouteSectionId)
        })
      }
      const ordering = routes.find((route) => route.id === orderingId)?.items ?? []
      const places = new Map(ordering.map((item) => [item.cardId, item.sortOrder]))
      const place = (card: DeckCardView) => places.get(card.id) ?? Infinity
      cards.sort((a, b) => (place(a) < place(b) ? -1 : place(a) > place(b) ? 1 : 0))
    }
    if (sort) return sortCards(cards, sort, order)
    return order === 'desc' ? cards.reverse() : cards
  }

  /** As for printing them. */
  async readDeckCardIds(deckRef: string, query: DeckCardQuery): Promise<string[]> {
    return (await this.readDeckCards(deckRef, query)).map((card) => card.id)
  }

  async listSelections(cardId: string): Promise<SelectionView[]> {
    const index = await this.index()
    return index.sources
      .filter((deck) => deck.kind === 'selection' && index.decks.has(deck.id))
      .map((deck) => ({ ...deck, containsCard: index.decks.get(deck.id)!.cardIds.includes(cardId) }))
  }

  /* ---- Programs ---- */

  private async readProgram(programId: string): Promise<ProgramView> {
    const [index, library] = await Promise.all([this.forProgram(programId).index(), this.index()])
    const { program, onlineOnlyDeckIds, restoringDeckIds, decks } = index.snapshot as ProgramMaterials
    if (!program) throw notFound('Программа недоступна на устройстве.')
    const [cover, covers, pictures] = await Promise.all([
      this.pictures.ofProgram(programId, program.coverCardId),
      this.pictures.read(
        'deck',
        decks.map((deck) => deck.id),
        programId,
      ),
      this.pictures.read('card', [...index.cards.keys()], programId),
    ])
    return {
      program: { ...program.summary, thumbnail: cover ?? program.summary.thumbnail },
      route: program.route,
      onlineOnlyDeckIds,
      restoringDeckIds,
      decks: index.sources.map((deck) => {
        const own = library.source(deck.id)?.capabilities
        return {
          ...deck,
          coverThumbnail: covers.get(deck.id) ?? null,
          capabilities: {
            ...deck.capabilities,
            editMetadata: own?.editMetadata ?? false,
            delete: own?.delete ?? false,
          },
        }
      }),
      cardsByDeck: Object.fromEntries(
        decks.map((deck): [string, CardView[]] => [
          deck.id,
          index.members(deck.id).map((card) => cardView(card, pictures.get(card.id) ?? null)),
        ]),
      ),
    }
  }

  /* ---- The snapshot, and what every command goes through ---- */

  private index(force = false): Promise<LibraryIndex> {
    const { programId } = this.options
    return this.snapshots.read(
      this.identityKey,
      async () => {
        const { rights } = this
        const snapshot = programId
          ? readProgramMaterials(
              await this.send({ type: 'downloads', request: { type: 'program_materials', id: programId } }),
            )
          : readSnapshot(await this.send({ type: 'snapshot' }))
        return markRaw(new LibraryIndex(snapshot, rights))
      },
      force,
    )
  }

  private get rights() {
    const { programId, canWrite } = this.options
    return { canWrite: canWrite(), installation: !this.isAccount, programId }
  }

  /** The index for whoever needs no cards: they are only waited for when they are being read anyway. */
  private overview(force = false): Promise<LibraryIndex> {
    if (this.options.programId || this.snapshots.has(this.identityKey)) return this.index(force)
    return this.overviews.read(
      this.identityKey,
      async () => {
        const { rights } = this
        return markRaw(new LibraryIndex(readSnapshot(await this.send({ type: 'overview' })), rights))
      },
      force,
    )
  }

  async rebuildSearch(): Promise<void> {
    await this.send({ type: 'rebuild_search' })
    this.invalidate()
  }

  private applySnapshot(index: LibraryIndex) {
    this.pendingNow.value = this.isAccount ? index.snapshot.pendingOperations : 0
    const counts = index.folderDeckCounts()
    const { folders } = index.snapshot
    const key = JSON.stringify(folders.map(({ id, title, parentId }) => [id, title, parentId, counts.get(id)]))
    if (key === this.folderKey) return
    this.folderKey = key
    this.foldersNow.value = folderTree(folders, counts)
  }

  private forgetSnapshot() {
    this.outdated.snapshot = false
    this.snapshots.invalidate()
    this.overviews.invalidate()
  }

  private forgetCards() {
    this.outdated.cards = false
    this.viewCards.invalidate()
  }

  /** What an edit starts from: made from older knowledge, it would take back what other devices did. */
  private newestIndex() {
    if (this.outdated.snapshot) this.forgetSnapshot()
    return this.index()
  }

  /**
   * Synchronisation is changing the library, many times a second: only edits and opened cards are read anew meanwhile.
   * The screens are told at the end.
   */
  outdate() {
    this.outdated.snapshot = this.outdated.cards = true
    for (const adapter of this.programAdapters.values()) adapter.outdate()
  }

  /** A step, an answer or a rating was stored: progress and statistics are new, the material is the same. */
  learningChanged() {
    this.invalidate({ type: 'learning' })
    if (this.isAccount) void this.refreshPendingOperations()
  }

  private invalidate(change?: LibraryChange, origin?: LocalLibraryAdapter) {
    if (change?.type !== 'learning') this.forgetCards()
    if (change?.type !== 'thumbnails' && change?.type !== 'learning') this.forgetSnapshot()
    const revision = this.revisionNow.value + 1
    this.changeNow.value = change && { ...change, revision }
    this.revisionNow.value = revision
    if (!change) this.foreignNow.value++
    for (const adapter of this.programAdapters.values()) if (adapter !== origin) adapter.invalidate(change)
  }

  private async mutate(
    change: Raw,
    operation: string = newOperationId(),
    derive?: (answer: Raw) => CardChange | undefined,
  ): Promise<Raw> {
    const { programId } = this.options
    const answer = await this.send({
      type: 'mutate',
      operation,
      change: programId ? { ...change, programParticipationId: programId } : change,
    })
    const derived = derive?.(answer)
    this.invalidate(derived)
    if (derived) void this.refreshPendingOperations()
    else void this.index().catch(() => undefined)
    void this.announceEdit()
    return answer
  }

  /** The edit is stored: what follows from it must not make it look like a failure. */
  private async announceEdit() {
    try {
      await this.options.afterMutate?.()
    } catch {
      // Its owner shows its own failures.
    }
  }

  async refreshPendingOperations() {
    const revision = this.revisionNow.value
    try {
      const { pending } = await this.send<{ pending: number }>({ type: 'sync', request: { type: 'state' } })
      if (this.revisionNow.value === revision) this.pendingNow.value = pending
    } catch {
      // Only a number beside the synchronisation button: the next snapshot brings it.
    }
  }

  private async send<Answer = Raw>(command: Raw): Promise<Answer> {
    const { identity, isActive, send } = this.options
    if (!isActive()) throw new Error('Локальный профиль недоступен.')
    let answer: unknown
    try {
      answer = await send(identity, command)
    } catch (error) {
      throw new Error(errorText(error), { cause: error })
    }
    if (!isActive()) throw new Error('Локальный профиль изменился.')
    return answer as Answer
  }
}

function sortCards<Card extends { id: string; title: string; createdAt: number | string }>(
  cards: Card[],
  sort: CardQuery['sort'],
  order: 'asc' | 'desc',
) {
  const compare =
    sort === 'title'
      ? (a: Card, b: Card) => compareRussian(a.title, b.title)
      : (a: Card, b: Card) =>
          typeof a.createdAt === 'number'
            ? a.createdAt - (b.createdAt as number)
            : compareText(a.createdAt, b.createdAt as string)
  return sortItems(cards, order, compare, (card) => card.id)
}

async function inParallel<Item, Result>(items: Item[], width: number, work: (item: Item) => Promise<Result>) {
  const results: Result[] = []
  let next = 0
  const worker = async () => {
    while (next < items.length) {
      const position = next++
      results[position] = await work(items[position]!)
    }
  }
  await Promise.all(Array.from({ length: Math.min(width, items.length) }, worker))
  return results
}
