// @vitest-environment node
// Work that one device does while the other changes or deletes what it rests on.
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { devicesOf, losingAnswers, unavailable, type LocalDevice } from './device'
import { Editing } from './edits'
import { Learner } from './learner'
import { Chance } from './random'

const email = 'anna@example.org'
let server: Server
let chance: Chance
let a: LocalDevice
let b: LocalDevice
let newcomer: LocalDevice
let deck: string
beforeEach(async () => {
  server = await startServer()
  chance = new Chance(1)
  ;[a, b, newcomer] = await devicesOf(server, email)
  deck = await new Editing(chance, a).deckToLearn(3)
  await settle(a, b)
})
afterEach(() => server.close())

async function settle(...devices: LocalDevice[]) {
  for (const device of devices) await device.settle(2)
}
const mutate = (device: LocalDevice, change: object) =>
  device.command({ type: 'mutate', operation: chance.uuid(), change })
const remove = (device: LocalDevice, kind: string, id: string) => mutate(device, { kind, action: 'delete', id })
const changeDeck = (device: LocalDevice, title: string, more: object = {}) =>
  mutate(device, { kind: 'deck', action: 'update', id: deck, deckKind: 'deck', title, ...more })
const cardsOf = async (device: LocalDevice, id = deck) =>
  (await device.library()).cards.filter(({ deckId }) => deckId === id).map((card) => card.id)
const routeOf = async (device: LocalDevice, id: string) =>
  (await device.library()).routes.find(({ deckId }) => deckId === id)!.id
const addCard = async (device: LocalDevice) => (await new Editing(chance, device).newCard(deck, [])).split(' ').at(-1)!

async function changeCard(device: LocalDevice, id: string, change: (bundle: any) => void) {
  const { bundle, localRevision } = await device.command({ type: 'card', id })
  change(bundle)
  await mutate(device, { kind: 'card', action: 'update', id, expectedLocalRevision: localRevision, bundle })
}

const living = (kind: string): any[] =>
  server.do.state!(email).entities.filter((entity: any) => entity.kind === kind && entity.action === 'upsert')
const atRest = async (device: LocalDevice) =>
  expect(await device.sync({ type: 'state' })).toMatchObject({ pending: 0, conflicts: 0 })

/** Adds up what the ends of the device's runs tell under the name. */
function told(device: LocalDevice, name: string) {
  const heard = { count: 0 }
  const command = device.command.bind(device)
  device.command = async (request) => {
    const answer = await command(request)
    heard.count += answer?.[name] ?? 0
    return answer
  }
  return heard
}

test.for(['merged', 'sent anew'])(
  "a new card goes before the deck's edit that makes it the cover: %s",
  async (road) => {
    const { title } = living('deck')[0].data
    if (road === 'merged') await changeDeck(a, title, { description: 'От А' })
    await settle(a)
    await changeDeck(b, 'От Б')
    const coverCardId = await addCard(b)
    await changeDeck(b, 'От Б', { coverCardId })
    await addCard(b)
    const refusals: string[] = []
    b.witness = { stored() {}, answered: (_, { code }) => void refusals.push(code) }
    if (road === 'sent anew') {
      b.trouble = { ...losingAnswers, afterRequest: async () => server.do.newGeneration!() }
      await b.flush()
      b.trouble = undefined
      // The card can't go at first, so it is not by chance that it comes before the cover.
      server.do.plan!(email, { limits: { personal_cards: 0 } })
      await settle(b)
      server.do.plan!(email, { limits: null })
    }
    await settle(b)
    await atRest(b)
    expect(refusals).not.toContain('missing')
    const description = road === 'merged' ? 'От А' : null
    expect(living('deck')[0].data).toMatchObject({ title: 'От Б', description, coverCardId })
    expect(living('card')).toHaveLength(5)
  },
)

test("an edit with an image that nobody has any more doesn't hold the card's deletion back", async () => {
  const [card] = await cardsOf(a, await new Editing(chance, a).illustratedDeck())
  await a.flush()
  server.do.loseUsedImages!(email)
  await settle(b)
  await changeCard(b, card!, (bundle) => (bundle.title = 'Иначе'))
  await settle(b)
  expect(await b.sync({ type: 'state' })).toMatchObject({ blocked: 'assets_required' })
  await remove(b, 'card', card!)
  await settle(b)
  await atRest(b)
  expect(living('card').map(({ id }) => id)).not.toContain(card)
})

test('a deck that was withdrawn comes back whole, though a selection has brought a part of it meanwhile', async () => {
  const id = chance.id()
  const about = { deckKind: 'selection', lineId: id, title: 'Подборка', cardIds: (await cardsOf(a)).slice(0, 1) }
  await mutate(a, { kind: 'deck', action: 'create', id, ...about })
  await settle(a)
  server.do.withdraw!(email, deck, 'deleted')
  await settle(newcomer)
  server.do.restore!(email, deck)
  await settle(newcomer)
  expect(await cardsOf(newcomer)).toHaveLength(3)
  expect(await routeOf(newcomer, deck)).toBe(await routeOf(a, deck))
})

async function rateAll(device: LocalDevice, id = deck) {
  const learner = new Learner(chance, device)
  await learner.studyAll(await routeOf(device, id))
  await device.learning({ type: 'study_leave' })
  await learner.reviews(id, 9)
  return learner
}

test('a refused rating is listed until its question is rated anew', async () => {
  const learner = await rateAll(b)
  const receipt = { status: 'rejected', code: 'review_algorithm_incompatible' }
  const steps = await b.rows("SELECT json(count(*)) FROM local_outbox WHERE entity_kind='study_run'")
  server.faults.push({ match: 'POST /sync/push', skip: steps[0], times: 3, receipt })
  await settle(b)
  const { failures } = await b.sync<any>({ type: 'sync_details' })
  expect(failures.map(({ code }: any) => code)).toEqual(Array(3).fill(receipt.code))

  await learner.reviews(deck, 9)
  await settle(b)
  await atRest(b)
})

test.for(['reworded', 'deleted'])('ratings of questions that were %s meanwhile are told of once', async (what) => {
  await rateAll(b)
  if (what === 'deleted') await remove(a, 'deck', deck)
  else await changeCard(a, (await cardsOf(a))[0]!, ({ recallItems }) => (recallItems[0].prompt = 'Иначе'))
  const dropped = told(b, 'ratingsDropped')
  await settle(a, b, b)
  await atRest(b)
  expect(await b.sync({ type: 'sync_details' })).toMatchObject({ failures: [] })
  expect([dropped.count, server.do.learned!(email).ratings.length]).toEqual(what === 'deleted' ? [3, 0] : [1, 2])
})

test.for([
  { through: 'selection', refusal: undefined },
  { through: 'selection', refusal: 'deleted' },
  { through: 'route', refusal: undefined },
])("learning through a deleted $through counts on the cards' own decks: $refusal", async ({ through, refusal }) => {
  const other = await new Editing(chance, a).deckToLearn(1)
  const cardIds = (await cardsOf(a)).slice(0, 2)
  const id = chance.id()
  if (through === 'selection') {
    cardIds.push(...(await cardsOf(a, other)))
    const about = { deckKind: 'selection', lineId: id, title: 'Подборка', cardIds }
    await mutate(a, { kind: 'deck', action: 'create', id, ...about })
  } else {
    const unsectionedItems = cardIds.map((cardId) => ({ id: chance.id(), cardId }))
    const structure = { title: 'Маршрут', sections: [], unsectionedItems }
    await mutate(a, { kind: 'route', action: 'create', id, deckId: deck, structure })
  }
  await settle(a, b)
  const route = through === 'route' ? id : await routeOf(b, id)
  const learner = new Learner(chance, b)
  await learner.studyAll(route)
  await learner.beginTest(route)
  for (const type of ['study_leave', 'test_leave']) await b.learning({ type })
  await learner.reviews(through === 'route' ? deck : id, 9)
  await remove(a, through === 'route' ? 'route' : 'deck', id)
  await settle(a)
  // The beginnings of the run and of the test.
  if (refusal)
    server.faults.push({ match: 'POST /sync/push', times: 2, receipt: { status: 'conflict', code: refusal } })
  await settle(b, a)
  await atRest(b)

  const { ratings, steps } = server.do.learned!(email)
  expect([ratings.length, steps.length]).toEqual([cardIds.length, 2 * cardIds.length + 1])
  const opened = await a.rows(
    "SELECT json_quote(deck_id) FROM local_learning_server_records WHERE kind='route_item_progress'",
  )
  expect(opened.sort()).toEqual([deck, deck, ...(through === 'selection' ? [other] : [])].sort())
  // The deck itself is still studied from its first card to its last.
  await learner.studyAll(await routeOf(b, deck))
  await settle(b)
  expect(server.do.learned!(email).steps).toHaveLength(steps.length + 6)
})

/** A rewrites one card and adds two; the titles of all three. */
async function writeOn() {
  const [card] = await cardsOf(a)
  await changeCard(a, card!, (bundle) => (bundle.title = 'Переписана'))
  const ids = [card!, await addCard(a), await addCard(a)]
  return Promise.all(ids.map(async (id) => (await a.command({ type: 'card', id })).bundle.title as string))
}

const orders: Record<string, () => Promise<unknown>> = {
  first: () => settle(b, a),
  last: () => settle(a, b),
  'last, and its answer is lost': async () => {
    await settle(a)
    b.trouble = losingAnswers
    expect(await b.synchronise(true)).toMatchObject({ phase: 'error' })
    b.trouble = undefined
    server.do.expireCursors!(email)
  },
  'last, as the window closes, after a long absence': async () => {
    await settle(a)
    server.do.expireCursors!(email)
    await b.flush()
    expect(living('deck')).toEqual([])
    server.do.expireCursors!(email)
  },
}
test.for(Object.keys(orders))("a deck's deletion leaves the work that its device never saw: %s", async (order) => {
  const { title } = living('deck')[0].data
  // What it wrote itself goes with the deck.
  await changeCard(b, (await cardsOf(b))[1]!, (bundle) => (bundle.title = 'Своя'))
  await remove(b, 'deck', deck)
  const titles = await writeOn()
  const rescued = told(b, 'rescuedUnseen')
  await orders[order]!()
  await settle(b, a, b)

  expect(living('deck').map(({ data }) => data.title)).toEqual([`${title} (восстановлено)`])
  expect(living('card').map(({ data }) => data.bundle.title)).toEqual(titles)
  expect(rescued.count).toBe(order === 'first' ? 0 : 3)
  for (const device of [a, b]) await atRest(device)
})

test('unseen cards are all rescued when the news of the deletion breaks off and a snapshot follows', async () => {
  await remove(b, 'deck', deck)
  for (let count = 15; count > 0; count--) await addCard(a)
  await settle(a)
  const titles = () => living('card').map(({ data }) => data.bundle.title)
  const unseen = titles().slice(3)
  let pages = 0
  b.trouble = {
    async beforeRequest(_, type) {
      if (type === 'pull' && living('deck').length === 0 && ++pages > 1) throw unavailable
    },
    async afterRequest() {},
    beforeCommand() {},
  }
  expect(await b.synchronise(true)).toMatchObject({ phase: 'error' })
  b.trouble = undefined
  server.do.expireCursors!(email)
  await settle(b, a, b)

  expect(titles()).toEqual(unseen)
  for (const device of [a, b]) await atRest(device)
})

test.for([
  { case: 'nobody wrote in it', cards: 0, meanwhile: async () => server.do.expireCursors!(email) },
  { case: 'its writer deleted it too', cards: 0, meanwhile: () => writeOn().then(() => remove(a, 'deck', deck)) },
  { case: 'it was renamed, and so stays', cards: 5, meanwhile: () => writeOn().then(() => changeDeck(a, 'Нужна')) },
])('no copies are made of a deleted deck when $case', async ({ cards, meanwhile }) => {
  await remove(b, 'deck', deck)
  await meanwhile()
  await settle(a, b, a)
  expect([living('deck').length, living('card').length]).toEqual([cards ? 1 : 0, cards])
  expect((await b.library()).cards).toHaveLength(cards)
})
