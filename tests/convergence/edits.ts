// What people do with a library, at random.
import type { Library, LocalDevice } from './device'
import type { Chance } from './random'

const png = (chance: Chance) => Buffer.from(`\x89PNG\r\n\x1a\n${chance.id()}`, 'latin1').toString('base64')

export class Editing {
  private count = 0
  constructor(
    private readonly chance: Chance,
    /** Whose edits these are, for titles. */
    private readonly device: LocalDevice,
  ) {}

  private title(what: string) {
    return `${what} ${this.device.name}${++this.count}`
  }

  /** One edit of any kind that the library allows; what was done. */
  async any(): Promise<string> {
    const library = await this.device.library()
    const own = library.decks.filter(({ kind }) => kind === 'deck')
    const selections = library.decks.filter(({ kind }) => kind === 'selection')
    const routes = library.routes.filter(({ isDefault }) => !isDefault)
    const { cards, folders, decks } = library
    const { chance } = this
    const choices: [weight: number, possible: unknown, edit: () => Promise<string>][] = [
      [2, true, () => this.folder(library)],
      [3, true, () => this.newDeck(library)],
      [1, cards.length, () => this.newSelection(library)],
      [8, own.length, () => this.newCard(chance.pick(own).id, cards)],
      [16, cards.length, () => this.changeCard(chance.pick(cards).id, cards)],
      [3, folders.length, () => this.folder(library, chance.pick(folders).id)],
      [4, decks.length, () => this.changeDeck(library, chance.pick(decks))],
      [3, selections.length, () => this.members(library, chance.pick(selections).id)],
      [3, own.length, () => this.route(library, chance.pick(own).id)],
      [4, library.routes.length, () => this.route(library, undefined, chance.pick(library.routes))],
      [1, true, () => this.device.undisturbed(() => this.importAndChange())],
      [2, cards.length, () => this.remove('card', chance.pick(cards).id)],
      [1, routes.length, () => this.remove('route', chance.pick(routes).id)],
      [1, decks.length > 2, () => this.remove('deck', chance.pick(decks).id)],
      [1, folders.length, () => this.remove('folder', chance.pick(folders).id)],
      [1, own.length, () => this.renameTag(chance.pick(own).id)],
    ]
    const possible = choices.filter(([, can]) => can)
    let place = chance.below(possible.reduce((sum, [weight]) => sum + weight, 0))
    const [, , edit] = possible.find(([weight]) => (place -= weight) < 0)!
    return edit()
  }

  /** A deck whose cards have questions of both kinds; its id. */
  async deckToLearn(count: number) {
    const id = this.chance.id()
    const deck = { deckKind: 'deck', lineId: this.chance.id(), title: this.title('Колода') }
    await this.mutate({ kind: 'deck', action: 'create', id, ...deck })
    for (; count > 0; count--) await this.newCard(id, [], [this.question()], [this.quiz(0)])
    return id
  }

  /** Imports the same deck from a file, as every device does it: with ids of its own. */
  async importedDeck(title?: string) {
    const deck = this.chance.id()
    const lineId = '01ARZ3NDEKTSV4RRFFQ69G5FAV'
    const about = { deckKind: 'deck', lineId, title: 'Из файла', archiveImport: { versionLabel: '1' } }
    await this.mutate({ kind: 'deck', action: 'create', id: deck, ...about })
    const own = () => ({ id: this.chance.id(), clientKey: this.chance.uuid() })
    const context = { kind: 'card' }
    const node = { id: 'n', type: 'text', content: { format: 'html', html: '<p>Клетка</p>' } }
    for (const key of ['first', 'second']) {
      const bundle = {
        ...{ deckId: deck, title: title ?? key, meta: { tags: [] }, assets: [] },
        document: { schemaVersion: 2, card: { orientation: 'portrait' }, nodes: [node] },
        recallItems: [{ ...own(), prompt: key, answer: 'Да', context }],
        quizzes: [{ ...own(), prompt: key, position: 0, context, items: [{ ...own(), text: 'Да', isCorrect: true }] }],
      }
      const card = { kind: 'card', action: 'create', id: this.chance.id(), expectedLocalRevision: 0 }
      await this.mutate({ ...card, archiveKey: key, archiveCover: key === 'first', bundle })
    }
    return deck
  }

  /** What stays as in the file needs no second deck in the account, and the device keeps it to itself. */
  private importAndChange = async () => `import ${await this.importedDeck(this.title('Карточка'))}`

  /** A deck with one card that has an image; its id. */
  async illustratedDeck() {
    const id = await this.deckToLearn(1)
    const { cards } = await this.device.library()
    const card = await this.device.command({ type: 'card', id: cards.find(({ deckId }) => deckId === id)!.id })
    const { bundle, localRevision: expectedLocalRevision } = card
    const uploads = this.addImage(bundle)
    await this.mutate({ kind: 'card', action: 'update', id: bundle.id, expectedLocalRevision, bundle, uploads })
    return id
  }

  /** Answers what has to be stored with the card. */
  private addImage({ assets, document }: any): Record<string, object> {
    const handle = this.chance.id()
    assets.push({ id: handle, mimeType: 'image/png' })
    document.nodes.push({ id: handle, type: 'image', assetId: handle })
    return { [handle]: { assetId: this.chance.id(), base64: png(this.chance) } }
  }

  private async mutate(change: { kind: string; action?: string; id: string } & Record<string, unknown>) {
    await this.device.command({ type: 'mutate', operation: this.chance.uuid(), change })
    return `${change.action ?? 'change'} ${change.kind} ${change.id}`
  }

  private remove = (kind: string, id: string) => this.mutate({ kind, action: 'delete', id })

  private folder({ folders }: Library, id?: string) {
    const parentId = this.chance.happens(0.5) ? null : (this.chance.pick(folders)?.id ?? null)
    const action = id ? 'update' : 'create'
    return this.mutate({ kind: 'folder', action, id: id ?? this.chance.id(), title: this.title('Папка'), parentId })
  }

  private folderOf({ folders }: Library) {
    return this.chance.happens(0.4) ? null : (this.chance.pick(folders)?.id ?? null)
  }

  private newDeck(library: Library) {
    const deck = { deckKind: 'deck', lineId: this.chance.id(), title: this.title('Колода'), description: null }
    return this.mutate({
      kind: 'deck',
      action: 'create',
      id: this.chance.id(),
      ...deck,
      folderId: this.folderOf(library),
    })
  }

  private newSelection(library: Library) {
    const cardIds = this.chance.some(library.cards, 4).map(({ id }) => id)
    const deck = { deckKind: 'selection', lineId: this.chance.id(), title: this.title('Подборка'), description: null }
    return this.mutate({ kind: 'deck', action: 'create', id: this.chance.id(), ...deck, folderId: null, cardIds })
  }

  private changeDeck(library: Library, { id, kind, title, folderId }: Library['decks'][number]) {
    const { chance } = this
    const cards = library.cards.filter((card) => card.deckId === id)
    const moves = chance.happens(0.5)
    return this.mutate({
      ...{ kind: 'deck', action: 'update', id, deckKind: kind, description: chance.happens(0.2) ? 'О колоде' : null },
      title: moves ? title : this.title('Колода'),
      folderId: moves ? this.folderOf(library) : folderId,
      ...(kind === 'deck' && cards.length && chance.happens(0.4) && { coverCardId: chance.pick(cards).id }),
    })
  }

  private members(library: Library, id: string) {
    const { cardIds } = library.decks.find((deck) => deck.id === id)!
    const kept = cardIds.filter(() => this.chance.happens(0.7))
    const added = this.chance.some(library.cards, 2).map((card) => card.id)
    return this.mutate({ kind: 'deck', action: 'membership', id, cardIds: [...new Set([...kept, ...added])] })
  }

  private route(library: Library, newIn?: string, known?: Library['routes'][number]) {
    const { chance } = this
    const deckId = newIn ?? known!.deckId
    const cards = library.cards.filter((card) => card.deckId === deckId)
    const item = (card: { id: string }) => ({ id: chance.id(), cardId: card.id })
    const structure = {
      ...{ description: null, quizPolicy: chance.pick(['optional', 'required', 'disabled']), ...known?.structure },
      title: this.title('Маршрут'),
      sections: chance.happens(0.6)
        ? [{ id: chance.id(), title: this.title('Раздел'), items: chance.some(cards, 3).map(item) }]
        : (known?.structure.sections ?? []),
      unsectionedItems: chance.some(cards, 3).map(item),
    }
    const action = known ? 'update' : 'create'
    return this.mutate({ kind: 'route', action, id: known?.id ?? chance.id(), deckId, structure })
  }

  private renameTag(id: string) {
    const title = this.chance.happens(0.7) ? this.chance.pick(['Важное', 'Сложное', 'Повторить']) : null
    return this.mutate({ kind: 'deck_tag', id, tag: 'важное', title })
  }

  private node(text: string, links: string[] = []) {
    const anchors = links.map((id) => `<a href="#${id}" data-card-id="${id}">см.</a>`).join(' ')
    return { id: this.chance.id(), type: 'text', content: { format: 'html', html: `<p>${text} ${anchors}</p>` } }
  }

  question() {
    const context = { kind: 'card' }
    return {
      id: this.chance.id(),
      clientKey: this.chance.uuid(),
      prompt: this.title('Вопрос'),
      answer: 'Ответ',
      context,
    }
  }

  quiz(position: number) {
    const answer = (text: string, isCorrect: boolean) => ({
      ...{ id: this.chance.id(), clientKey: this.chance.uuid(), text, isCorrect, explanation: '' },
    })
    return { ...this.question(), answer: undefined, position, items: [answer('Да', true), answer('Нет', false)] }
  }

  newCard(
    deckId: string,
    cards: Library['cards'],
    recallItems = this.chance.happens(0.5) ? [this.question()] : [],
    quizzes = this.chance.happens(0.5) ? [this.quiz(0)] : [],
  ) {
    const { chance } = this
    const links = chance.happens(0.2) ? chance.some(cards, 1).map((card) => card.id) : []
    const bundle = {
      ...{ deckId, title: this.title('Карточка'), meta: { tags: chance.some(['Важное', 'Сложное']) } },
      document: {
        ...{ schemaVersion: 2, card: { orientation: 'portrait' } },
        nodes: [this.node('Первый'), this.node('Второй', links)],
      },
      ...{ assets: [], recallItems, quizzes },
    }
    return this.mutate({ kind: 'card', action: 'create', id: chance.id(), expectedLocalRevision: 0, bundle })
  }

  private async changeCard(id: string, cards: Library['cards']) {
    const { chance } = this
    const card = await this.device.command({ type: 'card', id })
    const { bundle } = card
    const { nodes } = bundle.document
    const uploads: Record<string, object> = {}
    const changes = [
      () => void (bundle.title = this.title('Карточка')),
      () => void (bundle.meta.tags = chance.some(['Важное', 'Сложное', 'Позже'])),
      () => void (bundle.description = this.title('О карточке')),
      () => void (bundle.assignment = this.title('Задание')),
      () =>
        nodes.length &&
        void Object.assign(chance.pick(nodes as any[]), { content: this.node(this.title('Текст')).content }),
      () =>
        void nodes.push(
          this.node(
            this.title('Текст'),
            chance.some(cards, 1).map((other) => other.id),
          ),
        ),
      () => void nodes.splice(chance.below(nodes.length || 1), 1),
      () => void bundle.recallItems.push(this.question()),
      () => void bundle.recallItems.pop(),
      () => void bundle.quizzes.push(this.quiz(bundle.quizzes.length)),
      () => void Object.assign(uploads, this.addImage(bundle)),
    ]
    chance.pick(changes)()
    if (chance.happens(0.3)) chance.pick(changes)()
    const change = { expectedLocalRevision: card.localRevision, bundle, uploads }
    return this.mutate({ kind: 'card', action: 'update', id, ...change })
  }
}
