// @vitest-environment node
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { LocalDevice } from './device'
import { Editing } from './edits'
import { Learner } from './learner'
import { Chance } from './random'

const program = fileURLToPath(new URL('../../build/convergence_device', import.meta.url))

let server: Server
let folder: string
let devices: LocalDevice[]
beforeEach(async () => {
  server = await startServer()
  folder = mkdtempSync(join(tmpdir(), 'sorvela-carried-'))
  devices = await Promise.all(
    ['А', 'Б'].map((name) => LocalDevice.create(name, program, join(folder, name), server, 'anna@example.org')),
  )
})
afterEach(() => {
  for (const device of devices) device.kill()
  server.close()
  rmSync(folder, { recursive: true })
})

const synchronise = async (device: LocalDevice) =>
  expect(await device.synchronise(true)).toMatchObject({ phase: 'settled' })
const queued = (device: LocalDevice): Promise<string[]> =>
  device.rows(
    `SELECT json_quote(entity_kind||' '||coalesce(sync_receipt->>'$.code',sync_receipt->>'$.status','waits'))
     FROM local_outbox ORDER BY 1`,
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
  const [device] = devices as [LocalDevice]
  device.signedOut = true
  const learner = new Learner(chance, device)
  const deck = await new Editing(chance, device).deckToLearn(3)
  await learner.answerNext(deck)
  await learner.beginTest(deck)
  await learner.reviews(deck)

  await device.signIn()
  // The run goes on in the account, and isn't sent before the learner has left it.
  await learner.answerNext(deck)
  await synchronise(device)
  expect(await queued(device)).toContain('study_run waits')
  await device.learning({ type: 'study_leave' })
  await synchronise(device)
  expect((await queued(device)).filter((line) => !line.endsWith(' applied'))).toEqual([])
  await synchronise(device)

  const records = await learned(device, deck)
  expect(answers(records.find(([kind]) => kind === 'study_run')![1])).toHaveLength(2)
  expect(records.filter(([kind]) => kind === 'test_session')).toHaveLength(1)
  expect(records.filter(([kind, { state }]) => kind === 'review_state' && state.reps > 0)).toHaveLength(2)
})

/** Imports the same deck from a file, as every device does it: with ids of its own. */
async function importDeck(device: LocalDevice, chance: Chance) {
  const mutate = (change: object) => device.command({ type: 'mutate', operation: chance.uuid(), change })
  const deck = chance.id()
  const lineId = '01ARZ3NDEKTSV4RRFFQ69G5FAV'
  const about = { deckKind: 'deck', lineId, title: 'Из файла', archiveImport: { versionLabel: '1' } }
  await mutate({ kind: 'deck', action: 'create', id: deck, ...about })
  const own = () => ({ id: chance.id(), clientKey: chance.uuid() })
  const context = { kind: 'card' }
  const node = { id: 'n', type: 'text', content: { format: 'html', html: '<p>Клетка</p>' } }
  for (const key of ['first', 'second']) {
    const bundle = {
      ...{ deckId: deck, title: key, meta: { tags: [] }, assets: [] },
      document: { schemaVersion: 2, card: { orientation: 'portrait' }, nodes: [node] },
      recallItems: [{ ...own(), prompt: key, answer: 'Да', context }],
      quizzes: [{ ...own(), prompt: key, position: 0, context, items: [{ ...own(), text: 'Да', isCorrect: true }] }],
    }
    const card = { kind: 'card', action: 'create', id: chance.id(), expectedLocalRevision: 0, archiveKey: key, bundle }
    await mutate(card)
  }
  return deck
}

test('what was learned in a copy of a deck counts for the one that the account already has', async () => {
  const chance = new Chance(1)
  const [first, second] = devices as [LocalDevice, LocalDevice]
  const deck = await importDeck(first, chance)
  await synchronise(first)

  second.signedOut = true
  const copy = await importDeck(second, chance)
  const learner = new Learner(chance, second)
  await learner.answerNext(copy)
  await learner.reviews(copy)
  await second.signIn()
  for (let pass = 0; pass < 3; pass++) await synchronise(second)

  await synchronise(first)
  const records = await learned(first, deck)
  expect(answers(records.find(([kind]) => kind === 'study_run')![1])).toHaveLength(1)
  expect(records.filter(([kind, { state }]) => kind === 'review_state' && state.reps > 0)).toHaveLength(2)
})
