import { beforeEach, expect, test } from 'vitest'
import { newDocument } from '@/document/factories'
import type { CardBundle } from '@/document/types'
import { LocalLibraryAdapter } from './localLibrary'
import type { Raw } from './records'
import type { LocalLibraryOptions } from './types'
import { PendingWrites } from '@/native/pendingWrites'

/** Answers commands from a small library; `fail` makes the next command of a type fail. */
let library: Raw
let sent: Raw[]
let fail: Record<string, unknown>
let draft: unknown

const deck = (id: string, more: Raw = {}): Raw => ({
  id,
  lineId: `line-${id}`,
  folderId: null,
  title: `Колода ${id}`,
  description: null,
  kind: 'deck',
  createdAt: 1,
  installerDeck: 0,
  downloadOnly: 0,
  cardIds: [],
  ...more,
})
const card = (id: string, deckId: string, more: Raw = {}): Raw => ({
  id,
  deckId,
  cardKey: id,
  lineId: `line-${deckId}`,
  title: `Карточка ${id}`,
  createdAt: 1,
  localRevision: 1,
  downloadOnly: 0,
  tags: [],
  quizzesCount: 0,
  recallItemsCount: 0,
  ...more,
})

beforeEach(() => {
  library = {
    revision: 1,
    pendingOperations: 2,
    decks: [],
    cards: [],
    folders: [],
    routes: [],
    catalog: [],
    programs: [],
  }
  sent = []
  fail = {}
  draft = null
})

async function answer(command: Raw): Promise<unknown> {
  const request = command.request?.type ?? command.type
  sent.push(command)
  if (fail[request]) {
    const error = fail[request]
    delete fail[request]
    throw error
  }
  if (request === 'snapshot') return structuredClone(library)
  if (request === 'overview') {
    const { cards, routes, ...materials } = structuredClone(library)
    const ofDeck = (id: string) => cards.filter(({ deckId }: Raw) => deckId === id).length
    return { ...materials, counts: materials.decks.map(({ id }: Raw) => [id, ofDeck(id), 0, null]) }
  }
  if (request === 'read_batch') {
    const revision = (id: string) => library.cards.find((card: Raw) => card.id === id)?.localRevision
    return Object.fromEntries(command.request.ids.map((id: string) => [id, { status: 'ready', version: revision(id) }]))
  }
  if (request === 'state') return { pending: 7 }
  if (request === 'read_draft') return draft
  if (request === 'default_route') return null
  if (request === 'mutate' && command.change.kind === 'card') {
    const { bundle, id } = command.change
    return { summary: card(id, bundle.deckId, { localRevision: 2 }), bundle, localRevision: 2 }
  }
  if (request === 'mutate' && command.change.action === 'create') library.decks.push(deck(command.change.id))
  return {}
}

const account = ['user', 'workspace', 'device'] as [string, string, string]
const open = (options: Partial<LocalLibraryOptions> = {}) =>
  new LocalLibraryAdapter({
    identity: account,
    canWrite: () => true,
    isActive: () => true,
    writes: new PendingWrites(),
    send: (_, command) => answer(command),
    ...options,
  })

const changes = () => sent.filter(({ type }) => type === 'mutate').map(({ change }) => change)

test('lists every material from one reading of the library', async () => {
  library.decks = Array.from({ length: 75 }, (_, at) => deck(`${at}`, { createdAt: at }))
  const { reads } = open()
  const { items } = await reads.materials({})
  expect(items.map(({ key }) => key)).toEqual(library.decks.map(({ id }: Raw) => `deck:${id}`).reverse())
  await reads.materials({ sort: 'title' })
  expect(sent.map(({ type }) => type)).toEqual(['overview'])
})

test('counts the cards of a deck before and after they are read', async () => {
  library.decks = [deck('a'), deck('b')]
  library.cards = [card('1', 'a', { tags: ['глаголы'] }), card('2', 'a')]
  const { reads } = open()
  const counts = async () =>
    (await reads.materials({ order: 'asc' })).items.map((item) => item.type === 'deck' && item.deck.cardsCount)
  expect(await counts()).toEqual([2, 0])
  await reads.cards({})
  expect(await counts()).toEqual([2, 0])
  expect(sent.map(({ type }) => type)).toEqual(['overview', 'snapshot'])
})

test('lists system decks apart from the learner’s own', async () => {
  library.decks = [deck('a'), deck('b', { installerDeck: 1 })]
  const { reads } = open()
  const keys = async (type: 'deck' | 'system') => (await reads.materials({ type })).items.map((item) => item.key)
  expect([await keys('deck'), await keys('system')]).toEqual([['deck:a'], ['deck:b']])
})

test('filters materials by folder, with or without the folders below it', async () => {
  library.folders = [
    { id: 'top', parentId: null, title: 'Языки' },
    { id: 'below', parentId: 'top', title: 'Латынь' },
  ]
  library.decks = [deck('a', { folderId: 'top' }), deck('b', { folderId: 'below' }), deck('c')]
  const { reads } = open()
  const keys = async (folderId: string, includeDescendants: boolean) =>
    (await reads.materials({ folderId, includeDescendants, order: 'asc' })).items.map((item) => item.key)
  expect(await keys('top', true)).toEqual(['deck:a', 'deck:b'])
  expect(await keys('top', false)).toEqual(['deck:a'])
  expect(await keys('root', true)).toEqual(['deck:c'])
  expect((await reads.folders())[0]).toMatchObject({ libraryItemsCount: 1, descendantLibraryItemsCount: 2 })
})

test('keeps the hidden cards of a selection and deletes it only when nothing is left', async () => {
  library.cards = [card('1', 'a'), card('2', 'a')]
  library.decks = [deck('a'), deck('s', { kind: 'selection', cardIds: ['1', 'hidden', '2'] })]
  const adapter = open()
  await adapter.edits.replaceSelectionCards('s', ['2'])
  await adapter.edits.replaceSelectionCards('s', [])
  await adapter.edits.setSelectionMembership('s', '1', false)
  expect(changes().map(({ cardIds }) => cardIds)).toEqual([['2', 'hidden'], ['hidden'], ['hidden', '2']])
  library.decks[1].cardIds = ['1']
  adapter.reads.invalidate()
  expect(await adapter.edits.setSelectionMembership('s', '1', false)).toBeNull()
  expect(changes().at(-1)).toMatchObject({ action: 'delete', id: 's' })
  await expect(adapter.edits.replaceSelectionCards('a', ['1'])).rejects.toThrow('Подборка недоступна.')
})

test('takes back nothing that another device did since a dialog was opened', async () => {
  library.cards = ['1', '2', '3', '4'].map((id) => card(id, 'a'))
  library.decks = [deck('a'), deck('s', { kind: 'selection', cardIds: ['1', '2'] })]
  const adapter = open()
  await adapter.reads.sources()
  library.decks[1].cardIds = ['2', '3']
  adapter.outdate()
  await adapter.edits.setSelectionMembership('s', '4', true)
  await adapter.edits.replaceSelectionCards('s', ['1', '4'], ['1', '2'])
  expect(changes().map(({ cardIds }) => cardIds)).toEqual([
    ['2', '3', '4'],
    ['4', '3'],
  ])

  const shown = await adapter.getDeck('a')
  const folder = { id: 'f', parentId: null, title: 'Языки' }
  Object.assign(library.decks[0], { title: 'Другое', folderId: 'f' })
  library.folders = [{ ...folder, parentId: 'top' }]
  adapter.outdate()
  await adapter.edits.updateDeck('a', { title: shown.title, description: 'Новое', folderId: null }, shown)
  await adapter.edits.updateFolder('f', 'Латынь', null, folder)
  expect(changes().slice(2)).toMatchObject([
    { title: 'Другое', description: 'Новое', folderId: 'f' },
    { title: 'Латынь', parentId: 'top' },
  ])
})

test('lets screens read the library while a synchronisation keeps changing it', async () => {
  library.decks = [deck('a')]
  const adapter = open({
    send: async (_, command) => {
      const read = await answer(command)
      if (sent.length < 5) adapter.outdate()
      return read
    },
  })
  await adapter.reads.materials({})
  await adapter.reads.sources()
  await adapter.reads.materials({})
  expect(sent.map(({ type }) => type)).toEqual(['overview', 'snapshot'])
})

test('leaves a deck in its folder when only its texts change', async () => {
  library.decks = [deck('a', { folderId: 'f' })]
  await open().edits.updateDeck('a', { title: 'Новое', description: null })
  expect(changes()[0]).toMatchObject({ folderId: 'f' })
  expect(changes()[0]).not.toHaveProperty('coverCardId')
})

test('a repeated creation makes the same deck', async () => {
  const adapter = open()
  fail.mutate = { code: 'local_storage', message: 'Не удалось сохранить.' }
  await expect(adapter.edits.createDeck({ title: 'Новая' }, 'operation')).rejects.toThrow('Не удалось сохранить.')
  await adapter.edits.createDeck({ title: 'Новая' }, 'operation')
  const [first, second] = changes()
  expect(second).toEqual(first)
})

test('0 and 1 from the database are flags: the built-in deck cannot be edited', async () => {
  library.decks = [deck('a'), deck('built-in', { installerDeck: 1 })]
  const adapter = open()
  expect(await adapter.getDeck('a')).toMatchObject({ access: 'owner', capabilities: { editMetadata: true } })
  expect(await adapter.getDeck('line-built-in')).toMatchObject({
    id: 'built-in',
    access: 'system',
    capabilities: { editMetadata: false, delete: false },
  })
  await expect(adapter.getDeck('missing')).rejects.toThrow('Колода недоступна на устройстве.')
})

test('counts the quizzes of a route, a short test taking three of each section', async () => {
  library.decks = [deck('a')]
  library.cards = [card('1', 'a', { quizzesCount: 5 }), card('2', 'a', { quizzesCount: 2 })]
  const adapter = open()
  expect((await adapter.getDeckStudy('a')).defaultRoute).toMatchObject({
    title: 'Все карточки',
    implicit: true,
    diagnosticQuizzesCount: 3,
  })
  const section = (id: string, cardId: string) => ({ id, title: id, items: [{ id: `item-${id}`, cardId }] })
  library.routes = [
    {
      id: 'r',
      deckId: 'a',
      revision: 1,
      isDefault: 1,
      structure: { title: 'Путь', sections: [section('x', '1'), section('y', '2')] },
    },
  ]
  adapter.reads.invalidate()
  const route = (await adapter.getDeckStudy('a')).defaultRoute!
  expect(route).toMatchObject({ quizzesCount: 7, diagnosticQuizzesCount: 5, implicit: false })

  await adapter.edits.saveRoute(
    'a',
    {
      title: 'Путь',
      description: null,
      quizPolicy: 'optional',
      sections: [{ sectionId: 'x', title: 'x', description: null, cardIds: ['1'] }],
    },
    route,
  )
  expect(changes()[0].structure).toMatchObject({
    isDefault: true,
    sections: [{ id: 'x', items: [{ id: 'item-x', cardId: '1' }] }],
    unsectionedItems: [{ id: 'item-y', cardId: '2' }],
  })
})

test('saving a route keeps what another device changed in it while its dialog was open', async () => {
  library.decks = [deck('a')]
  library.cards = ['1', '2', '3', '4', '5'].map((id) => card(id, 'a'))
  const section = (id: string, cards: string, title = id) => ({
    id,
    title,
    items: [...cards].map((cardId) => ({ id: `item-${cardId}`, cardId })),
  })
  const store = (title: string, sections: Raw[]) =>
    (library.routes = [{ id: 'r', deckId: 'a', revision: 1, isDefault: 0, structure: { title, sections } }])
  store('Путь', [section('x', '123'), section('y', '4'), section('z', '')])
  const adapter = open()
  const shown = (await adapter.getDeckStudy('a')).routes.find(({ id }) => id === 'r')!

  store('Путь', [section('new', '5'), section('y', '42', 'Игрек'), section('x', '13')])
  adapter.reads.invalidate()
  const chosen = (id: string, cards: string) => ({ sectionId: id, title: id, description: null, cardIds: [...cards] })
  const sections = [chosen('x', '12'), chosen('y', '43'), chosen('z', '')]
  await adapter.edits.saveRoute('a', { title: 'Дорога', description: null, quizPolicy: 'optional', sections }, shown)
  const saved = changes()[0].structure
  expect(saved.title).toBe('Дорога')
  expect(
    saved.sections.map((each: Raw) => [each.id, each.title, each.items.map((item: Raw) => item.cardId).join('')]),
  ).toEqual([
    ['new', 'new', '5'],
    ['y', 'Игрек', '432'],
    ['x', 'x', '1'],
  ])
})

test('without an account, the route that nobody made is known by its deck and cards', async () => {
  library.decks = [deck('a'), deck('s', { kind: 'selection', cardIds: ['2', '1'] }), deck('empty')]
  library.cards = [card('1', 'a', { createdAt: 2 }), card('2', 'a', { createdAt: 1 })]
  const adapter = open({ identity: { installation_id: 'i', context_id: 'c' } })
  for (const [id, items] of Object.entries({ a: ['2', '1'], s: ['2', '1'], empty: [] })) {
    const { defaultRoute } = await adapter.getDeckStudy(id)
    expect(defaultRoute).toMatchObject({ id, archiveKey: 'default', isDefault: true, implicit: true })
    expect(defaultRoute!.items.map((item) => [item.id, item.cardId])).toEqual(items.map((card) => [card, card]))
  }
})

test('without an account, a stored default route ends with the cards that it does not list', async () => {
  library.decks = [deck('a')]
  library.cards = ['1', '2', '3', '4'].map((id) => card(id, 'a', { quizzesCount: 2 }))
  const step = (cardId: string) => ({ id: `item-${cardId}`, cardId })
  const structure = { title: 'Путь', sections: [{ id: 'x', title: 'x', items: [step('2')] }] }
  library.routes = [
    { id: 'r', deckId: 'a', revision: 1, isDefault: 1, structure: { ...structure, unsectionedItems: [step('4')] } },
    { id: 'other', deckId: 'a', revision: 1, isDefault: 0, structure },
  ]
  const { routes } = await open({ identity: { installation_id: 'i', context_id: 'c' } }).getDeckStudy('a')
  expect(routes.map(({ items }) => items.map(({ id }) => id))).toEqual([['item-2', 'item-4', '1', '3'], ['item-2']])
  expect(routes[0]).toMatchObject({ quizzesCount: 8, diagnosticQuizzesCount: 5 })
  // An account's routes are completed by its server.
  expect((await open().getDeckStudy('a')).defaultRoute!.itemsCount).toBe(2)
})

const bundle = (more: Partial<CardBundle> = {}): CardBundle => ({
  id: 'c',
  title: 'Карточка',
  description: '',
  assignment: null,
  assignmentEditable: true,
  deckId: 'a',
  documentHash: '',
  contentVersion: 0,
  document: newDocument(),
  assets: [],
  recallItems: [{ clientKey: 'k', prompt: '?', answer: '!', context: { kind: 'card' } }],
  quizzes: [],
  links: [],
  meta: {},
  ...more,
})
const picture = (file?: File) => ({
  id: 'p',
  name: 'p.png',
  mimeType: 'image/png',
  url: 'blob:p',
  source: 'local' as const,
  file,
})

test('a repeated card save sends the same ids for the new parts', async () => {
  const { editor } = open()
  const options = { operationId: 'save', create: false, expectedLocalRevision: 1 }
  await expect(editor.commitCard(bundle({ assets: [picture()] }), options)).rejects.toThrow(
    'Файл изображения отсутствует.',
  )
  const whole = bundle({ assets: [picture(new File(['png'], 'p.png'))] })
  fail.mutate = { message: 'Недостаточно места.' }
  await expect(editor.commitCard(whole, options)).rejects.toThrow('Недостаточно места.')
  await editor.commitCard(whole, options)
  const [first, second] = changes()
  expect(second).toEqual(first)
  expect(first.uploads.p).toEqual({
    assetId: expect.stringMatching(/^[0-7][0-9A-HJKMNP-TV-Z]{25}$/),
    base64: btoa('png'),
  })
  expect(first.bundle).toMatchObject({ assets: [{ id: 'p', url: '' }], recallItems: [{ id: expect.any(String) }] })
})

test('a discarded draft does not come back with the next closing of the window', async () => {
  const writes = new PendingWrites()
  const { editor } = open({ writes })
  fail.save_draft = { message: 'Диск заполнен.' }
  await expect(editor.retainDraft({ bundle: bundle(), localRevision: 1 }, false)).rejects.toMatchObject({
    message: 'Диск заполнен.',
  })
  await editor.discardDraft('c', false)
  await writes.settle()
  expect(sent.map(({ type }) => type).filter((type) => type.endsWith('draft'))).toEqual(['save_draft', 'discard_draft'])

  // One that was not discarded gets its second try, images included.
  fail.save_draft = { message: 'Диск заполнен.' }
  await editor
    .retainDraft({ bundle: bundle({ assets: [picture(new File(['png'], 'p.png'))] }), localRevision: 1 }, true)
    .catch(() => undefined)
  await writes.settle()
  expect(sent.at(-1)).toMatchObject({ id: 'a', creating: true, document: { files: { p: { data: btoa('png') } } } })
})

test('a damaged draft is none: its card can still be opened', async () => {
  const { editor } = open()
  draft = { bundle: bundle(), localRevision: 3, files: {} }
  expect(await editor.takeDraft('c', false)).toMatchObject({ localRevision: 3 })
  for (draft of [[], { bundle: null }, { bundle: { ...bundle(), document: {} } }]) {
    expect(await editor.takeDraft('c', false)).toBeUndefined()
  }
})

test('commands of a profile that was left fail', async () => {
  let active = true
  const adapter = open({ isActive: () => active })
  const reading = adapter.reads.sources()
  active = false
  await expect(reading).rejects.toThrow('Локальный профиль изменился.')
  await expect(adapter.reads.sources()).rejects.toThrow('Локальный профиль недоступен.')
})

test('the installation profile has no conflicts and counts nothing as pending', async () => {
  const adapter = open({ identity: { installation_id: 'i', context_id: 'c' } })
  expect(await adapter.editor.getSyncConflict('c')).toBeNull()
  await adapter.reads.sources()
  expect(adapter.pendingOperations).toBe(0)
  expect(sent.map(({ type }) => type)).toEqual(['snapshot'])
})

test('reads the picture of a card once for each of its revisions', async () => {
  library.decks = [deck('a')]
  library.cards = [card('1', 'a'), card('2', 'a')]
  const adapter = open()
  const read = async () => adapter.readCardPictures(await adapter.reads.cards({}))
  await read()
  library.cards[1].localRevision = 2
  adapter.reads.invalidate()
  expect((await read()).size).toBe(2)
  expect(sent.flatMap(({ request }) => (request ? [request.ids.toSorted()] : []))).toEqual([['1', '2'], ['2']])
})

test('a card that was made elsewhere without a page gets one, for all that shows it', async () => {
  const bundle = { id: 'a', document: { nodes: [] } }
  const stored = { summary: card('a', 'deck'), bundle, localRevision: 1 }
  const library = open({ send: async (_, command) => (command.type === 'card' ? stored : answer(command)) as never })
  expect((await library.getViewCard('a')).bundle.document.card).toMatchObject({ width: 900, height: 1340 })
})
