import { newEntityId, newOperationId } from '@/native/identifiers'
import type { LibraryIndex } from './libraryIndex'
import { merged, mergedRoute } from './merged'
import type { Raw } from './records'
import { routeStructure } from './routes'
import type {
  CreateDeckInput,
  DeckView,
  FolderNode,
  FolderRecord,
  RouteInput,
  StudyRoute,
  UpdateDeckInput,
} from './types'

/** What the edits use of their library. */
interface EditedLibrary {
  index(): Promise<LibraryIndex>
  getDeck(deckRef: string): Promise<DeckView>
  getDeckStudy(deckId: string): Promise<{ routes: StudyRoute[] }>
  mutate(change: Raw, operation?: string): Promise<void>
}

/**
 * Every change of decks, selections, folders and routes. Cards are changed by the editor. An edit that a dialog made of
 * what it had `shown` takes back nothing that other devices did meanwhile.
 */
export class LibraryEdits {
  private readonly createdDecks = new Map<string, { id: string; lineId: string }>()

  constructor(private readonly library: EditedLibrary) {}

  /** A repeated call with the same operation, after a failure, makes the same deck. */
  async createDeck(input: CreateDeckInput, operation: string = newOperationId()): Promise<DeckView> {
    let ids = this.createdDecks.get(operation)
    if (!ids) this.createdDecks.set(operation, (ids = { id: newEntityId(), lineId: newEntityId() }))
    await this.library.mutate(
      {
        ...ids,
        kind: 'deck',
        action: 'create',
        title: input.title,
        description: input.description ?? null,
        folderId: input.folderId ?? null,
        deckKind: input.kind ?? 'deck',
        cardIds: input.cardIds ?? [],
      },
      operation,
    )
    this.createdDecks.delete(operation)
    return this.library.getDeck(ids.id)
  }

  async updateDeck(deckRef: string, input: UpdateDeckInput, shown?: DeckView): Promise<DeckView> {
    const deck = await this.library.getDeck(deckRef)
    const before = shown ?? deck
    await this.library.mutate({
      kind: 'deck',
      action: 'update',
      id: deck.id,
      title: merged(input.title, before.title, deck.title),
      description: merged(input.description, before.description, deck.description),
      // The native half moves a deck without a folder to the top of the library.
      folderId: input.folderId === undefined ? deck.folderId : merged(input.folderId, before.folderId, deck.folderId),
      ...(deck.kind === 'deck' && input.coverCardId !== undefined && { coverCardId: input.coverCardId }),
    })
    return this.library.getDeck(deck.id)
  }

  /** Renames a tag in every card of the deck, or removes it when the title is null. */
  async changeDeckTag(deckId: string, tag: string, title: string | null): Promise<void> {
    await this.library.mutate({ kind: 'deck_tag', id: deckId, tag, title })
  }

  async deleteDeck(id: string): Promise<void> {
    await this.library.mutate({ kind: 'deck', action: 'delete', id })
  }

  private async editableSelection(id: string) {
    const index = await this.library.index()
    const deck = index.decks.get(id)
    if (deck?.kind !== 'selection' || deck.downloadOnly) throw new Error('Подборка недоступна.')
    return { index, deck }
  }

  /** Stores what the learner chose; answers null when nothing is left and the selection is gone. */
  async replaceSelectionCards(id: string, cardIds: string[], shown?: string[]): Promise<DeckView | null> {
    const { index, deck } = await this.editableSelection(id)
    const now = new Set(deck.cardIds)
    // Cards of a deck that is being refreshed are not shown for the moment, so the learner can't have removed them.
    const before = new Set(shown ?? deck.cardIds.filter((card) => index.cards.has(card)))
    return this.saveMembership(id, [
      ...cardIds.filter((card) => now.has(card) || !before.has(card)),
      ...deck.cardIds.filter((card) => !before.has(card)),
    ])
  }

  async setSelectionMembership(id: string, cardId: string, include: boolean): Promise<DeckView | null> {
    const { deck } = await this.editableSelection(id)
    const others = deck.cardIds.filter((card) => card !== cardId)
    return this.saveMembership(id, include ? [...others, cardId] : others)
  }

  private async saveMembership(id: string, cardIds: string[]): Promise<DeckView | null> {
    const members = [...new Set(cardIds)]
    if (!members.length) {
      await this.deleteDeck(id)
      return null
    }
    await this.library.mutate({ kind: 'deck', action: 'membership', id, cardIds: members })
    return this.library.getDeck(id)
  }

  async createFolder(title: string, parentId: string | null): Promise<FolderNode> {
    const id = newEntityId()
    await this.library.mutate({ kind: 'folder', action: 'create', id, title, parentId })
    return {
      id,
      title,
      parentId,
      description: null,
      color: null,
      children: [],
      libraryItemsCount: 0,
      descendantLibraryItemsCount: 0,
    }
  }

  async updateFolder(id: string, title: string, parentId: string | null, shown?: FolderRecord): Promise<FolderRecord> {
    const now = shown && (await this.library.index()).snapshot.folders.find((folder) => folder.id === id)
    const folder = {
      id,
      title: now ? merged(title, shown.title, now.title) : title,
      parentId: now ? merged(parentId, shown.parentId, now.parentId) : parentId,
    }
    await this.library.mutate({ kind: 'folder', action: 'update', ...folder })
    return folder
  }

  async deleteFolder(id: string): Promise<void> {
    await this.library.mutate({ kind: 'folder', action: 'delete', id })
  }

  async saveRoute(deckId: string, input: RouteInput, shown?: StudyRoute): Promise<void> {
    const members = (await this.library.index()).members(deckId)
    const { routes } = shown ? await this.library.getDeckStudy(deckId) : { routes: [] }
    const existing = routes.find(({ id }) => id === shown?.id) ?? shown
    await this.library.mutate({
      kind: 'route',
      action: existing ? 'update' : 'create',
      id: existing?.id ?? newEntityId(),
      deckId,
      structure: routeStructure(shown && existing ? mergedRoute(input, shown, existing) : input, members, existing),
    })
  }

  async deleteRoute(id: string): Promise<void> {
    await this.library.mutate({ kind: 'route', action: 'delete', id })
  }
}
