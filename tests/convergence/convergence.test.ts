// @vitest-environment node
// A short run in the tests; a long one by hand, for days if you like:
//
//   SEEDS=1000-1099 STEPS=200 npx vitest run tests/convergence
//
// A failure names its seed; LOG=FILE gets every step of it.
import { appendFileSync, existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { LocalDevice, losingAnswers } from './device'
import { Editing } from './edits'
import { Learner } from './learner'
import { Memory } from './memory'
import { Chance } from './random'
import { converge } from './run'

const program = fileURLToPath(new URL('../../build/convergence_device', import.meta.url))
const [first = 1, last = first] = (process.env.SEEDS ?? '1-4').split('-').map(Number)
const steps = Number(process.env.STEPS ?? 60)
const { LOG } = process.env
const log = LOG ? (line: string) => appendFileSync(LOG, `${line}\n`) : undefined

let server: Server
beforeAll(async () => {
  if (!existsSync(program)) throw new Error('Build convergence_device first.')
  server = await startServer()
  server.do.set({ pageSize: 7 })
})
afterAll(() => server?.close())

const seeds = Array.from({ length: last - first + 1 }, (_, at) => first + at)
test.for(seeds)(
  'whatever happens, all devices end up with the same library: seed %i',
  { timeout: 60_000 + steps * 1000 },
  async (seed) => expect((await converge(server, { seed, steps, program, log })).join('\n')).toBe(''),
)

test('what was done offline in a deck that was withdrawn meanwhile is sent once the deck is back', async () => {
  const email = 'withdrawn@example.org'
  server.do.user!(email, 'secret')
  const folder = mkdtempSync(join(tmpdir(), 'sorvela-withdrawn-'))
  const chance = new Chance(1)
  const device = await LocalDevice.create('А', program, folder, server, email)
  const learner = new Learner(chance, device)
  const editing = new Editing(chance, device)
  const memory = new Memory()
  const synchronise = async () => {
    for (let time = 0; time < 2; time++) expect(await device.synchronise(true)).toMatchObject({ phase: 'settled' })
  }
  const leave = async () => {
    for (const type of ['study_leave', 'test_leave']) await device.learning({ type })
  }
  const missing = () => memory.missing(server.do.state!(email).entities, server.do.learned!(email))
  try {
    const deck = await editing.deckToLearn(3)
    await synchronise()
    const route = (await device.library()).routes.find(({ deckId }) => deckId === deck)!.id
    await learner.answerNext(route)
    await leave()
    await synchronise()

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
    await synchronise()
    // Nobody can do anything about it, so nothing waits.
    const { withdrawn, ...state } = await device.sync<any>({ type: 'state' })
    expect(state).toMatchObject({ pending: 0, blocked: null, conflicts: 0 })
    expect(withdrawn).toBeGreaterThan(0)
    expect(missing()).toEqual(unsent)

    server.do.restore!(email, deck)
    await synchronise()
    expect(missing()).toEqual([])
  } finally {
    device.kill()
    rmSync(folder, { recursive: true })
  }
})

test('answers of a lesson and a test survive when the server forgot that it had their beginning', async () => {
  const email = 'forgotten@example.org'
  server.do.user!(email, 'secret')
  const folder = mkdtempSync(join(tmpdir(), 'sorvela-forgotten-'))
  const chance = new Chance(1)
  const device = await LocalDevice.create('А', program, folder, server, email)
  const learner = new Learner(chance, device)
  const memory = new Memory()
  const synchronise = () => device.synchronise(true)
  const leave = async () => {
    for (const type of ['study_leave', 'test_leave']) await device.learning({ type })
  }
  try {
    const deck = await new Editing(chance, device).deckToLearn(3)
    for (let time = 0; time < 2; time++) expect(await synchronise()).toMatchObject({ phase: 'settled' })
    const route = (await device.library()).routes.find(({ deckId }) => deckId === deck)!.id
    device.witness = memory
    for (const learn of [() => learner.answerNext(route), () => learner.beginTest(route)]) {
      await learn()
      await leave()
      // The first step arrives, its answer doesn't.
      device.trouble = losingAnswers
      expect(await synchronise()).toMatchObject({ phase: 'error' })
      device.trouble = undefined
      server.do.newGeneration!()
      for (let time = 0; time < 4; time++) expect(await synchronise()).toMatchObject({ phase: 'settled' })
      expect(memory.missing(server.do.state!(email).entities, server.do.learned!(email))).toEqual([])
    }
    expect(await device.sync({ type: 'state' })).toMatchObject({ pending: 0, conflicts: 0 })
  } finally {
    device.kill()
    rmSync(folder, { recursive: true })
  }
})

test.for([true, false])(
  'a rating counts once when the server forgot that it had it, deck still on the device: %s',
  async (kept) => {
    const email = `rated-${kept}@example.org`
    server.do.user!(email, 'secret')
    const folder = mkdtempSync(join(tmpdir(), 'sorvela-rated-'))
    const chance = new Chance(1)
    const device = await LocalDevice.create('А', program, folder, server, email)
    const learner = new Learner(chance, device)
    const settle = async () => {
      for (let time = 0; time < 4; time++) expect(await device.synchronise(true)).toMatchObject({ phase: 'settled' })
    }
    try {
      const deck = await new Editing(chance, device).deckToLearn(3)
      await settle()
      await learner.studyAll((await device.library()).routes.find(({ deckId }) => deckId === deck)!.id)
      await device.learning({ type: 'study_leave' })
      await settle()

      await learner.reviews(deck, 2)
      device.trouble = losingAnswers
      expect(await device.synchronise(true)).toMatchObject({ phase: 'error' })
      device.trouble = undefined
      server.do.newGeneration!()
      if (!kept) await device.command({ type: 'downloads', request: { type: 'set_offline', id: deck, keep: false } })
      await settle()
      expect(server.do.learned!(email).ratings).toHaveLength(2)
      expect(await device.sync({ type: 'state' })).toMatchObject({ pending: 0, conflicts: 0 })
    } finally {
      device.kill()
      rmSync(folder, { recursive: true })
    }
  },
)

test.for([false, true])(
  'a device gives the images back that the server lost, canonical: %s',
  async (canonicalImages) => {
    const email = `images-${canonicalImages}@example.org`
    server.do.user!(email, 'secret')
    server.do.set!({ canonicalImages })
    const folder = mkdtempSync(join(tmpdir(), 'sorvela-images-'))
    const [first, second] = (await Promise.all(
      ['А', 'Б'].map((name) => LocalDevice.create(name, program, join(folder, name), server, email)),
    )) as [LocalDevice, LocalDevice]
    const lacking = async () => {
      expect(await second.synchronise(true)).toMatchObject({ phase: 'settled' })
      const { items } = await second.command({ type: 'downloads', request: { type: 'list' } })
      return items.map(({ undeliverable = 0 }: any) => undeliverable)
    }
    try {
      await new Editing(new Chance(1), first).illustratedDeck()
      expect(await first.synchronise(true)).toMatchObject({ phase: 'settled' })
      server.do.loseUsedImages!(email)
      expect(await lacking()).toEqual([1])
      await first.offerImages()
      expect(await lacking()).toEqual([0])
    } finally {
      for (const device of [first, second]) device.kill()
      rmSync(folder, { recursive: true })
    }
  },
)
