import { newEntityId, newOperationId } from '@/desktop/identifiers'
import type { LibraryIndex } from './libraryIndex'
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
  mutate(change: Raw, operation?: string): Promise<void>
}

/** Every change of decks, selections, folders and routes. Cards are changed by the editor. */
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

  async updateDeck(deckRef: string, input: UpdateDeckInput): Promise<DeckView> {
    const deck = await this.library.getDeck(deckRef)
    await this.library.mutate({
      kind: 'deck',
      action: 'update',
      id: deck.id,
      title: input.title,
      description: input.description,
      // The native half moves a deck without a folder to the top of the library.
      folderId: input.folderId === undefined ? deck.folderId : input.folderId,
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
    const deck = (await this.library.index()).decks.get(id)
    if (deck?.kind !== 'selection' || deck.downloadOnly) throw new Error('Подборка недоступна.')
    return deck
  }

  /**
   * Stores what the learner made of the cards that were `shown`; answers null when nothing is left and the selection is
   * gone. Whatever else came into it or left it meanwhile stays as it is.
   */
  async replaceSelectionCards(id: string, shown: string[], chosen: string[]): Promise<DeckView | null> {
    const { cardIds } = await this.editableSelection(id)
    const [present, before] = [new Set(cardIds), new Set(shown)]
    return this.saveMembership(id, [
      ...chosen.filter((card) => present.has(card) || !before.has(card)),
      ...cardIds.filter((card) => !before.has(card)),
    ])
  }

  async setSelectionMembership(id: string, cardId: string, include: boolean): Promise<DeckView | null> {
    const { cardIds } = await this.editableSelection(id)
    const others = cardIds.filter((card) => card !== cardId)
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

  async updateFolder(id: string, title: string, parentId: string | null): Promise<FolderRecord> {
    await this.library.mutate({ kind: 'folder', action: 'update', id, title, parentId })
    return { id, title, parentId }
  }

  async deleteFolder(id: string): Promise<void> {
    await this.library.mutate({ kind: 'folder', action: 'delete', id })
  }

  async saveRoute(deckId: string, input: RouteInput, existing?: StudyRoute): Promise<void> {
    const members = (await this.library.index()).members(deckId)
    await this.library.mutate({
      kind: 'route',
      action: existing ? 'update' : 'create',
      id: existing?.id ?? newEntityId(),
      deckId,
      structure: routeStructure(input, members, existing),
    })
  }

  async deleteRoute(id: string): Promise<void> {
    await this.library.mutate({ kind: 'route', action: 'delete', id })
  }
}
