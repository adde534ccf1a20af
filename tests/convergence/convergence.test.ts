// @vitest-environment node
// A short run in the tests; a long one by hand, for days if you like:
//
//   SEEDS=1000-1099 STEPS=200 npx vitest run tests/convergence
//
// A failure names its seed; LOG=FILE gets every step of it.
import { appendFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { devicesOf, losingAnswers } from './device'
import { Editing } from './edits'
import { Learner } from './learner'
import { Memory } from './memory'
import { Chance } from './random'
import { converge } from './run'

const [first = 1, last = first] = (process.env.SEEDS ?? '1-4').split('-').map(Number)
const steps = Number(process.env.STEPS ?? 60)
const { LOG } = process.env
const log = LOG ? (line: string) => appendFileSync(LOG, `${line}\n`) : undefined

let server: Server
beforeAll(async () => {
  server = await startServer()
  server.do.set({ pageSize: 7 })
})
afterAll(() => server?.close())

const seeds = Array.from({ length: last - first + 1 }, (_, at) => first + at)
test.for(seeds)(
  'whatever happens, all devices end up with the same library: seed %i',
  { timeout: 60_000 + steps * 1000 },
  async (seed) => expect((await converge(server, { seed, steps, log })).join('\n')).toBe(''),
)

test('what was done offline in a deck that was withdrawn meanwhile is sent once the deck is back', async () => {
  const email = 'withdrawn@example.org'
  server.do.user!(email, 'secret')
  const chance = new Chance(1)
  const [device] = await devicesOf(server, email)
  const learner = new Learner(chance, device)
  const editing = new Editing(chance, device)
  const memory = new Memory()
  const leave = async () => {
    for (const type of ['study_leave', 'test_leave']) await device.learning({ type })
  }
  const missing = () => memory.missing(server.do.state!(email).entities, server.do.learned!(email))
  const deck = await editing.deckToLearn(3)
  await device.settle(2)
  const route = (await device.library()).routes.find(({ deckId }) => deckId === deck)!.id
  await learner.answerNext(route)
  await leave()
  await device.settle(2)

  device.witness = memory
  device.online = false
  await learner.reviews(deck, 1)
  await learner.answerNext(route)
  await learner.beginTest(route)
  await leave()
  await memory.during(device, () => editing.newCard(deck, []))
  const unsent = missing()
  expect(unsent.length).toBeGreaterThan(2)

  server.do.withdraw!(email, deck, 'deleted')
  device.online = true
  await device.settle(2)
  // Nobody can do anything about it, so nothing waits.
  const { withdrawn, ...state } = await device.sync<any>({ type: 'state' })
  expect(state).toMatchObject({ pending: 0, blocked: null, conflicts: 0 })
  expect(withdrawn).toBeGreaterThan(0)
  expect(missing()).toEqual(unsent)

  server.do.restore!(email, deck)
  await device.settle(2)
  expect(missing()).toEqual([])
})

test('answers of a lesson and a test survive when the server forgot that it had their beginning', async () => {
  const email = 'forgotten@example.org'
  server.do.user!(email, 'secret')
  const chance = new Chance(1)
  const [device] = await devicesOf(server, email)
  const learner = new Learner(chance, device)
  const memory = new Memory()
  const leave = async () => {
    for (const type of ['study_leave', 'test_leave']) await device.learning({ type })
  }
  const deck = await new Editing(chance, device).deckToLearn(3)
  await device.settle(2)
  const route = (await device.library()).routes.find(({ deckId }) => deckId === deck)!.id
  device.witness = memory
  for (const learn of [() => learner.answerNext(route), () => learner.beginTest(route)]) {
    await learn()
    await leave()
    // The first step arrives, its answer doesn't.
    device.trouble = losingAnswers
    expect(await device.synchronise(true)).toMatchObject({ phase: 'error' })
    device.trouble = undefined
    server.do.newGeneration!()
    await device.settle(4)
    expect(memory.missing(server.do.state!(email).entities, server.do.learned!(email))).toEqual([])
  }
  expect(await device.sync({ type: 'state' })).toMatchObject({ pending: 0, conflicts: 0 })
})

test.for([true, false])(
  'a rating counts once when the server forgot that it had it, deck still on the device: %s',
  async (kept) => {
    const email = `rated-${kept}@example.org`
    server.do.user!(email, 'secret')
    const chance = new Chance(1)
    const [device] = await devicesOf(server, email)
    const learner = new Learner(chance, device)
    const deck = await new Editing(chance, device).deckToLearn(3)
    await device.settle(4)
    await learner.studyAll((await device.library()).routes.find(({ deckId }) => deckId === deck)!.id)
    await device.learning({ type: 'study_leave' })
    await device.settle(4)

    await learner.reviews(deck, 2)
    device.trouble = losingAnswers
    expect(await device.synchronise(true)).toMatchObject({ phase: 'error' })
    device.trouble = undefined
    server.do.newGeneration!()
    if (!kept) await device.command({ type: 'downloads', request: { type: 'set_offline', id: deck, keep: false } })
    await device.settle(4)
    expect(server.do.learned!(email).ratings).toHaveLength(2)
    expect(await device.sync({ type: 'state' })).toMatchObject({ pending: 0, conflicts: 0 })
  },
)

test.for([false, true])(
  'a device gives the images back that the server lost, canonical: %s',
  async (canonicalImages) => {
    const email = `images-${canonicalImages}@example.org`
    server.do.user!(email, 'secret')
    server.do.set!({ canonicalImages })
    const [first, second] = await devicesOf(server, email)
    const lacking = async () => {
      await second.settle()
      const { items } = await second.command({ type: 'downloads', request: { type: 'list' } })
      return items.map(({ undeliverable = 0 }: any) => undeliverable)
    }
    await new Editing(new Chance(1), first).illustratedDeck()
    await first.settle()
    server.do.loseUsedImages!(email)
    expect(await lacking()).toEqual([1])
    await first.offerImages()
    expect(await lacking()).toEqual([0])
  },
)
