// @vitest-environment node
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { devicesOf, type LocalDevice } from './device'
import { Editing } from './edits'
import { Learner } from './learner'
import { Chance } from './random'

let server: Server
let devices: Awaited<ReturnType<typeof devicesOf>>
beforeEach(async () => {
  server = await startServer()
  devices = await devicesOf(server, 'anna@example.org')
})
afterEach(() => server.close())

const queued = (device: LocalDevice): Promise<string[]> =>
  device.rows(
    `SELECT json_quote(entity_kind||' '||coalesce(sync_receipt->>'$.code',sync_receipt->>'$.status','waits'))
     FROM local_outbox WHERE entity_kind!='folded'
     AND sequence NOT IN (SELECT retired_sequence FROM local_sync_replacements) ORDER BY 1`,
  )
/** The learning of an account's deck as the server told it. */
const learned = (device: LocalDevice, deck: string): Promise<[kind: string, data: any][]> =>
  device.rows(
    `SELECT json_array(kind,json(entry->'$.data')) FROM local_learning_server_records WHERE deck_id='${deck}'`,
  )
const answers = (run: any) =>
  run.items.flatMap(({ attempts }: any) => attempts.filter((attempt: any) => attempt.confirmation))

test('what was learned before the account goes into it, and goes on there', async () => {
  const chance = new Chance(1)
  const [device] = devices
  device.signedOut = true
  const learner = new Learner(chance, device)
  const deck = await new Editing(chance, device).deckToLearn(3)
  await learner.answerNext(deck)
  await learner.beginTest(deck)
  await learner.reviews(deck)

  await device.signIn()
  // The run goes on in the account, and isn't sent before the learner has left it.
  await learner.answerNext(deck)
  await device.settle()
  expect(await queued(device)).toContain('study_run waits')
  await device.learning({ type: 'study_leave' })
  await device.settle()
  expect((await queued(device)).filter((line) => !line.endsWith(' applied'))).toEqual([])
  await device.settle()

  const records = await learned(device, deck)
  expect(answers(records.find(([kind]) => kind === 'study_run')![1])).toHaveLength(2)
  expect(records.filter(([kind]) => kind === 'test_session')).toHaveLength(1)
  expect(records.filter(([kind, { state }]) => kind === 'review_state' && state.reps > 0)).toHaveLength(2)
})

test('what was learned in a copy of a deck counts for the one that the account already has', async () => {
  const chance = new Chance(1)
  const [first, second] = devices
  const deck = await new Editing(chance, first).importedDeck()
  await first.settle()

  second.signedOut = true
  const copy = await new Editing(chance, second).importedDeck()
  const learner = new Learner(chance, second)
  await learner.answerNext(copy)
  await learner.reviews(copy)
  await second.signIn()
  await second.settle(3)

  await first.settle()
  const records = await learned(first, deck)
  expect(answers(records.find(([kind]) => kind === 'study_run')![1])).toHaveLength(1)
  expect(records.filter(([kind, { state }]) => kind === 'review_state' && state.reps > 0)).toHaveLength(2)
})

test('what was written and learned in a copy of a deck arrives although the account already has that deck', async () => {
  const chance = new Chance(1)
  const [first, second] = devices
  await new Editing(chance, first).importedDeck()
  await first.settle()

  second.signedOut = true
  const editing = new Editing(chance, second)
  const copy = await editing.importedDeck()
  await editing.newCard(copy, [])
  const learner = new Learner(chance, second)
  await learner.studyAll(copy)
  await learner.reviews(copy)
  await second.signIn()
  await second.settle(3)
  expect(await second.sync({ type: 'state' })).toMatchObject({ pending: 0, conflicts: 0 })

  await first.settle()
  expect((await first.library()).cards.filter(({ deckId }) => deckId === copy)).toHaveLength(3)
  const records = await Promise.all((await first.library()).decks.map(({ id }) => learned(first, id)))
  expect(records.flat().filter(([kind]) => kind === 'study_run')).toHaveLength(1)
  expect(records.flat().filter(([kind, { state }]) => kind === 'review_state' && state.reps > 0)).toHaveLength(2)
})

/** A deck from a file whose default route lists so many of its two cards; the ids of both. */
async function importWithRoute(chance: Chance, device: LocalDevice, listed: number) {
  const deck = await new Editing(chance, device).importedDeck()
  const cards: string[] = await device.rows(
    `SELECT json_quote(id) FROM local_cards WHERE deck_id='${deck}' ORDER BY card_key`,
  )
  const items = cards.slice(0, listed).map((cardId) => ({ id: chance.id(), cardId }))
  const sections = [{ id: chance.id(), archiveKey: 'start', title: 'Начало', items }]
  const about = { title: 'Все карточки', isDefault: true, archiveKey: 'default', quizPolicy: 'optional' }
  const route = chance.id()
  const structure = { ...about, sections, unsectionedItems: [] }
  const change = { kind: 'route', action: 'create', id: route, deckId: deck, structure }
  await device.command({ type: 'mutate', operation: chance.uuid(), change })
  return { deck, route }
}

test.for([
  { card: 'was added', account: 'is empty' },
  { card: 'was added', account: 'has the deck' },
  { card: 'came with the file', account: 'is empty' },
  { card: 'came with the file', account: 'has the deck' },
])("a card that $card and isn't in the default route is learned on it, also when the account $account", async (how) => {
  const chance = new Chance(1)
  const [first, second] = devices
  const added = how.card === 'was added'
  const [listed, cards] = added ? [2, 3] : [1, 2]
  const installed = how.account === 'has the deck' ? await importWithRoute(chance, first, listed) : undefined
  await first.settle()

  second.signedOut = true
  const copy = await importWithRoute(chance, second, listed)
  const editing = new Editing(chance, second)
  if (added) await editing.newCard(copy.deck, [], [editing.question()], [editing.quiz(0)])
  const learner = new Learner(chance, second)
  await learner.studyAll(copy.route)
  await learner.beginTest(copy.route)
  await learner.reviews(copy.deck, 9)
  const query = { routeId: copy.route, includeAll: true }
  expect((await second.review<any>({ type: 'queue', query, remember: false })).items).toHaveLength(cards)
  await second.signIn()
  await second.settle(3)
  await first.settle(2)

  // A copy that was written in becomes a deck of its own.
  const { deck, route } = installed && !added ? installed : copy
  const { sections, unsectionedItems } = (await first.library()).routes.find(({ id }) => id === route)!.structure
  const steps = [...sections[0].items, ...unsectionedItems].map(({ id, cardId }) => ({ routeItemId: id, cardId }))
  expect(steps).toHaveLength(cards)
  const sent = server.requests
    .filter(({ path }: any) => path.endsWith('/push'))
    .map(({ body }: any) => JSON.parse(body.envelope))
  const openings = sent.filter(({ kind }: any) => kind === 'study_open')
  expect(openings.map(({ id, payload }: any) => `${payload.routeId} ${id} ${payload.cardId}`).sort()).toEqual(
    steps.map(({ routeItemId, cardId }) => `${route} ${routeItemId} ${cardId}`).sort(),
  )
  const records = await learned(first, deck)
  const ofKind = (wanted: string) => records.filter(([kind]) => kind === wanted).map(([, data]) => data)
  expect(ofKind('study_run')).toMatchObject([{ routeId: route, items: steps }])
  expect(ofKind('test_session').map(({ snapshot }) => snapshot.attempts.length)).toEqual([cards])
  expect(ofKind('review_state').filter(({ state }) => state.reps > 0)).toHaveLength(cards)
})

test('no rating, run or test is lost, wherever the cards were learned', async () => {
  const chance = new Chance(7)
  const [device] = devices
  device.signedOut = true
  const learner = new Learner(chance, device)
  const editing = new Editing(chance, device)
  const mutate = (change: object) => device.command({ type: 'mutate', operation: chance.uuid(), change })
  const cardsOf = async (deck: string) =>
    (await device.library()).cards.filter(({ deckId }) => deckId === deck).map(({ id }) => id)

  // Through a selection of two decks.
  const chosen = [await editing.deckToLearn(1), await editing.deckToLearn(1)]
  const selection = chance.id()
  const cardIds = (await Promise.all(chosen.map(cardsOf))).flat()
  const about = { deckKind: 'selection', lineId: chance.id(), title: 'Подборка', cardIds }
  await mutate({ kind: 'deck', action: 'create', id: selection, ...about })
  await learner.studyAll(selection)
  await learner.reviews(selection, 9)
  // Through the route that a test's mistakes made, and the one of a test on that.
  const tested = await editing.deckToLearn(2)
  const mistakes = await learner.fail(tested)
  await learner.studyAll(mistakes)
  await learner.reviews(tested, 9)
  const again = await learner.fail(mistakes)
  await learner.studyAll(again)
  const made = (await device.library()).routes.find(({ id }) => id === mistakes)!
  const change = { kind: 'route', action: 'update', id: mistakes, deckId: tested }
  await mutate({ ...change, structure: { ...made.structure, title: 'Мои ошибки' } })
  // On the deck's own route, arranged anew since.
  const arranged = await editing.deckToLearn(2)
  await learner.studyAll(arranged)
  const order = (await cardsOf(arranged)).reverse().map((cardId) => ({ id: chance.id(), cardId }))
  const own = { title: 'Все карточки', isDefault: true, archiveKey: 'default', quizPolicy: 'optional', sections: [] }
  const newRoute = { kind: 'route', action: 'create', id: chance.id(), deckId: arranged }
  await mutate({ ...newRoute, structure: { ...own, unsectionedItems: order } })
  await learner.reviews(arranged, 9)
  // On a route that is gone: only the ratings are left.
  const former = await editing.deckToLearn(2)
  const [card] = await cardsOf(former)
  const deleted = chance.id()
  const structure = { title: 'Раньше', sections: [], unsectionedItems: [{ id: chance.id(), cardId: card }] }
  await mutate({ kind: 'route', action: 'create', id: deleted, deckId: former, structure })
  await learner.studyAll(deleted)
  await learner.reviews(former, 9)
  await mutate({ kind: 'route', action: 'delete', id: deleted })

  await device.signIn()
  await device.settle()
  expect((await queued(device)).filter((line) => !line.endsWith(' applied'))).toEqual([])
  await device.settle(2)
  const rated = (records: [string, any][]) =>
    records.filter(([kind, { state }]) => kind === 'review_state' && state.reps > 0).length
  const counts = async (deck: string) => {
    const records = await learned(device, deck)
    const kinds = records.map(([kind]) => kind)
    return [
      kinds.filter((kind) => kind === 'study_run').length,
      kinds.filter((kind) => kind === 'test_session').length,
      rated(records),
    ]
  }
  expect(await counts(selection)).toEqual([1, 0, 2])
  expect(await counts(tested)).toEqual([2, 2, 2])
  expect(await counts(arranged)).toEqual([1, 0, 2])
  expect(await counts(former)).toEqual([0, 0, 1])
  expect((await device.library()).routes.find(({ id }) => id === mistakes)!.structure.title).toBe('Мои ошибки')
})

test('cards that were studied through a selection make as many steps after the sign-in as before', async () => {
  const chance = new Chance(1)
  const [device] = devices
  device.signedOut = true
  const deck = await new Editing(chance, device).deckToLearn(2)
  const cardIds = (await device.library()).cards.filter(({ deckId }) => deckId === deck).map(({ id }) => id)
  const id = chance.id()
  const change = { kind: 'deck', action: 'create', id, deckKind: 'selection', lineId: id, title: 'Подборка', cardIds }
  await device.command({ type: 'mutate', operation: chance.uuid(), change })
  const learner = new Learner(chance, device)
  device.clock = -100
  await learner.studyAll(id)
  device.clock = 0
  await learner.studyAll(deck)
  const steps = async () => {
    const { routes } = await device.learning<any>({ type: 'statistics' })
    return routes.flatMap(([, items]: any) => items.flatMap(([, , openings]: any) => openings))
  }
  expect(await steps()).toHaveLength(4)
  await device.signIn()
  await device.settle(3)
  expect(await steps()).toHaveLength(4)
})

test('study and tests of an outdated route reach the account, and go on', async () => {
  const chance = new Chance(3)
  const [first, second] = devices
  const deck = await new Editing(chance, first).deckToLearn(3)
  for (const device of [first, second, first]) await device.settle()
  const route = (await first.library()).routes.find(({ deckId }) => deckId === deck)!.id
  const learner = new Learner(chance, second)
  const addQuiz = async () => {
    const { id } = (await first.library()).cards[0]!
    const { bundle, localRevision } = await first.command({ type: 'card', id })
    const answer = { id: chance.id(), clientKey: chance.uuid(), text: 'Да', isCorrect: true }
    const quiz = { id: chance.id(), clientKey: chance.uuid(), prompt: 'Ещё?', context: { kind: 'card' } }
    bundle.quizzes.push({ ...quiz, position: bundle.quizzes.length, items: [answer] })
    const change = { kind: 'card', action: 'update', id, expectedLocalRevision: localRevision, bundle, uploads: {} }
    await first.command({ type: 'mutate', operation: chance.uuid(), change })
    await first.settle()
  }

  // Begun after the change, and once more after the server has the beginning.
  for (const answered of [1, 2]) {
    await addQuiz()
    await learner.answerNext(route)
    if (answered === 1) await learner.beginTest(route)
    await second.settle()
    expect(await second.sync({ type: 'state' })).toMatchObject({ pending: 0, conflicts: 0 })
    await second.settle()
    const runs = (await learned(second, deck)).filter(([kind]) => kind === 'study_run').map(([, data]) => data)
    expect(answers(runs.find(({ status }) => status === 'active'))).toHaveLength(answered)
  }
  const [test] = (await learned(second, deck)).filter(([kind]) => kind === 'test_session')
  expect(test![1].snapshot.attempts.filter(({ confirmation }: any) => confirmation)).toHaveLength(1)
})

test('a run that two devices go on with loses the answers of neither', async () => {
  const chance = new Chance(4)
  const [first, second] = devices
  const deck = await new Editing(chance, first).deckToLearn(3)
  await first.settle()
  const route = (await first.library()).routes.find(({ deckId }) => deckId === deck)!.id
  const [one, other] = [new Learner(chance, first), new Learner(chance, second)]
  await one.answerNext(route)
  for (const device of [first, second]) await device.settle()
  await one.answerNext(route)
  await other.answerNext(route)
  await other.answerNext(route)
  for (const device of [first, second, first, second]) await device.settle()
  const runs = (await learned(first, deck)).filter(([kind]) => kind === 'study_run').map(([, data]) => data)
  expect(runs.map((run) => [run.status, answers(run).length]).sort()).toEqual([
    ['active', 2],
    ['completed', 3],
  ])
  expect(await second.sync({ type: 'state' })).toMatchObject({ pending: 0, conflicts: 0 })
})

test('answers of a run count although one of its cards was deleted meanwhile', async () => {
  const chance = new Chance(5)
  const [first, second] = devices
  const deck = await new Editing(chance, first).deckToLearn(3)
  for (const device of [first, second, first]) await device.settle()
  const { routes, cards } = await first.library()
  const route = routes.find(({ deckId }) => deckId === deck)!.id
  const learner = new Learner(chance, second)
  await learner.answerNext(route)
  await second.settle()
  await learner.answerNext(route)
  await first.command({
    ...{ type: 'mutate', operation: chance.uuid() },
    change: { kind: 'card', action: 'delete', id: cards.at(-1)!.id },
  })
  for (const device of [first, second, second, first]) await device.settle()
  const runs = (await learned(first, deck)).filter(([kind]) => kind === 'study_run')
  expect(Math.max(...runs.map(([, run]) => answers(run).length))).toBe(2)
  expect(await second.sync({ type: 'state' })).toMatchObject({ pending: 0, conflicts: 0 })
})

/** Every row that the device keeps for its first account. */
async function kept(device: LocalDevice) {
  const tables: [string, string[]][] = await device.rows(`SELECT json_array(m.name,json_group_array(c.name))
    FROM sqlite_schema m, pragma_table_info(m.name) c WHERE m.type='table' GROUP BY m.name HAVING max(c.name='scope')`)
  const rows = tables.map(async ([table, columns]) => [
    table,
    await device.rows(`SELECT json_quote(${columns.map((name) => `quote(${name})`).join("||','||")}) FROM ${table}
      WHERE scope=(SELECT min(id) FROM local_workspaces) ORDER BY 1`),
  ])
  return Object.fromEntries(await Promise.all(rows))
}

test('an account is as it was left after another one has been used on the device', async () => {
  const chance = new Chance(6)
  const [device] = devices
  async function work(at: LocalDevice) {
    const editing = new Editing(chance, at)
    const learner = new Learner(chance, at)
    const deck = await editing.deckToLearn(3)
    for (const sent of [true, false]) {
      for (let count = 20; count > 0; count--) {
        // What doesn't fit the library just now is refused.
        await editing.any().catch(() => {})
        await learner.any(deck).catch(() => {})
      }
      await editing.illustratedDeck()
      if (sent) await at.settle(2)
    }
  }
  await work(device)
  device.kill() // the next start tidies up
  const before = await kept(device)

  server.do.user!('boris@example.org', 'secret')
  const other = await device.usedBy(server, 'boris@example.org')
  await work(other)
  await other.settle(2)
  other.kill()
  expect(await kept(device)).toEqual(before)
  await device.settle(2)
})
