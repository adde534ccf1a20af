// A deck to learn from: cards with a text, a recall question and a quiz each.
import { setTimeout } from 'node:timers/promises'
import type { App } from './driver'

const alphabet = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
const id = (kind: string, number: number) =>
  `01JGZ6W2K3M4N5P6${kind}${[...String(number).padStart(9, '0')].map((digit) => alphabet[Number(digit)]).join('')}`

/** Names the library that is open, of the device alone or of an account. */
export async function identity(app: App) {
  const { installation_id, context_id, profile } = await app.invoke<
    Record<string, string> & { profile?: Record<string, string> }
  >('session_status')
  return profile ? [profile.user_id, profile.workspace_id, profile.device_id] : { installation_id, context_id }
}

export const library = async <Answer>(app: App, command: object): Promise<Answer> =>
  app.invoke('local_library', { identity: await identity(app), command })

export const mutate = (app: App, change: object) =>
  library(app, { type: 'mutate', operation: crypto.randomUUID(), change })

/** A test rates sooner than any person: while steps of study are being acknowledged, its rating would be asked for again. */
export async function learningSent(app: App) {
  const state = () => library<{ pending: number }>(app, { type: 'sync', request: { type: 'state' } })
  const end = Date.now() + 30_000
  while ((await state()).pending > 0) {
    if (Date.now() > end) throw new Error('What was learned is still not sent.')
    await setTimeout(50)
  }
}

/** For tests that look at the whole library. */
export async function removeBuiltInDeck(app: App) {
  await library(app, { type: 'exclude_installer_deck', id: '01M49THV00HM52H949E3WZE96Y' })
  await app.restart()
}

export const deckId = id('D', 1)
export const cardId = (number: number) => id('C', number)
export const cardTitles = ['Париж', 'Рим', 'Мадрид', 'Вена', 'Прага', 'Осло', 'Афины', 'Хельсинки']
const countries = ['Франция', 'Италия', 'Испания', 'Австрия', 'Чехия', 'Норвегия', 'Греция', 'Финляндия']

export const createDeck = (app: App, title: string, id = deckId) =>
  mutate(app, { kind: 'deck', action: 'create', deckKind: 'deck', id, lineId: id, title })

/** One card "Привет", for tests that are about something else. Answers its document. */
export async function makeSmallDeck(app: App, title = 'Испанский', html = '<p>Hola</p>') {
  await createDeck(app, title)
  const node = { id: 'a', type: 'text', x: 0, y: 0, w: 9, h: 9, z: 1, content: { format: 'html', html } }
  const card = { orientation: 'portrait', width: 900, height: 1340, background: { color: 'white' } }
  const document = { schemaVersion: 2, card, grid: { columns: 45, rowHeight: 20, gap: 0 }, nodes: [node] }
  const bundle = { deckId, title: 'Привет', meta: { tags: ['a1'] }, document, assets: [], recallItems: [], quizzes: [] }
  await mutate(app, { kind: 'card', action: 'create', id: cardId(0), expectedLocalRevision: 0, bundle })
  return document
}

/** The right answer of the quiz of card N is the option that names its city. */
export async function makeDeck(app: App, cards = 3) {
  await createDeck(app, 'Столицы Европы')
  for (let number = 0; number < cards; number += 1) await addCard(app, number)
}

export async function addCard(app: App, number: number, deck = deckId) {
  const title = cardTitles[number]!
  const country = countries[number]!
  const html = `<h1>${title}</h1><p>${title} — столица страны ${country}.</p>`
  const style = { color: 'ink', fontSize: 'medium' }
  const node = {
    id: `text_${number}`,
    type: 'text',
    x: 2,
    y: 2,
    w: 40,
    h: 20,
    z: 1,
    content: { format: 'html', html },
    style,
  }
  const options = [title, 'Лондон', 'Берлин'].map((text, place) => ({
    id: id('X', number * 10 + place),
    clientKey: `option-${number}-${place}`,
    text,
    explanation: place ? '' : `${country}: ${title}`,
    isCorrect: place === 0,
  }))
  const context = { kind: 'card' }
  const bundle = {
    deckId: deck,
    title,
    meta: { tags: [] },
    document: {
      schemaVersion: 2,
      card: { orientation: 'landscape', width: 1340, height: 900, background: { color: 'white' } },
      grid: { columns: 67, rowHeight: 20, gap: 0 },
      nodes: [node],
    },
    assets: [],
    recallItems: [
      {
        ...{ id: id('R', number), clientKey: `recall-${number}`, context },
        ...{ prompt: `Столица страны ${country}?`, answer: title },
      },
    ],
    quizzes: [
      {
        id: id('Q', number),
        clientKey: `quiz-${number}`,
        prompt: `Какой город — столица страны ${country}?`,
        position: 1,
        context,
        items: options,
      },
    ],
  }
  await mutate(app, { kind: 'card', action: 'create', id: cardId(number), expectedLocalRevision: 0, bundle })
}
