// @vitest-environment node
// As convergence.test.ts: SEEDS, STEPS and LOG make it longer, repeat one seed and tell every step.
import { appendFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { devicesOf, losingAnswers, unavailable, type LocalDevice } from './device'
import { Learner } from './learner'
import { learnProgram } from './programRun'
import { Chance } from './random'
import { Student } from './student'

const [first = 1, last = first] = (process.env.SEEDS ?? '1-3').split('-').map(Number)
const steps = Number(process.env.STEPS ?? 60)
const { LOG } = process.env
const log = LOG ? (line: string) => appendFileSync(LOG, `${line}\n`) : undefined

let server: Server
beforeAll(async () => void (server = await startServer()))
afterAll(() => server?.close())

const seeds = Array.from({ length: last - first + 1 }, (_, at) => first + at)
test.for(seeds)(
  'a program leads its learner the same way with the server and without: seed %i',
  { timeout: 60_000 + steps * 1000 },
  async (seed) => expect((await learnProgram(server, { seed, steps, log })).join('\n')).toBe(''),
)

test('what was done offline waits while the access to the program is suspended', async () => {
  const program = server.do.program!('memory')
  const [device] = await devicesOf(server, 'anna@example.org')
  const student = new Student(new Chance(1), device, program, 1, new Set())
  const waiting = async () =>
    (
      await device.rows(`SELECT json(count(*)) FROM local_outbox WHERE entity_kind='program_learning'
        AND sync_retired=0 AND coalesce(sync_receipt->>'$.status','')!='applied'`)
    )[0]
  await device.settle()
  device.online = false
  while ((await waiting()) < 8) await student.any()
  const { route } = await device.program<any>({ type: 'read', id: program })

  await server.do.suspendProgram!(program)
  device.online = true
  for (let time = 0; time < 2; time++) {
    await device.settle()
    expect(await waiting()).toBe(8)
  }
  await server.do.suspendProgram!(program, true)
  // The connection is lost when the device has just heard of it: the learner goes on where they were.
  let bootstraps = 0
  const pass = async () => {}
  const beforeRequest = async (_: LocalDevice, type: string) => {
    if (type === 'bootstrap' && ++bootstraps === 2) throw unavailable
  }
  device.trouble = { beforeRequest, afterRequest: pass, beforeCommand: pass }
  expect(await device.synchronise(true)).toMatchObject({ error: unavailable })
  device.trouble = undefined
  expect(await waiting()).toBe(8)
  expect(await device.program<any>({ type: 'read', id: program })).toMatchObject({ problem: null, route })

  await device.settle()
  expect(await waiting()).toBe(0)
  const state = await device.program<any>({ type: 'read', id: program })
  expect(state).toMatchObject({ refused: null, problem: null })
  expect(state.route.primary_action).toMatchObject({ kind: route.primary_action.kind })
})

test.for([false, true])(
  "a program's rating counts once when the server forgot it, download fails: %s",
  async (fails) => {
    const email = `rated-${fails}@example.org`
    server.do.user!(email, 'secret')
    server.do.program!('memory', undefined, email)
    const [device] = await devicesOf(server, email)
    const learner = new Learner(new Chance(1), device)
    const rated: string[] = []
    const answered = ({ kind, operationId }: any, { status }: any) => {
      if (kind === 'review_event' && status === 'applied') rated.push(operationId)
    }
    await device.settle(4)
    const [[route, deck]] = await device.rows(`SELECT json_array(id,deck_id) FROM local_program_deck_learning_records
      WHERE kind='assessment_definition' ORDER BY id`)
    await learner.studyAll(route)
    await device.learning({ type: 'study_leave' })
    await device.settle(4)
    await learner.reviews(deck, 1)
    device.witness = { stored: () => {}, answered }
    device.trouble = losingAnswers
    expect(await device.synchronise(true)).toMatchObject({ phase: 'error' })
    device.trouble = undefined
    server.do.newGeneration!()
    if (fails) {
      const beforeRequest = async (_: unknown, type: string) => {
        if (type === 'program_snapshot') throw { code: 'local_no_space' }
      }
      device.trouble = { ...losingAnswers, beforeRequest, afterRequest: async () => {} }
      await device.settle(4)
      device.trouble = undefined
      await device.command({ type: 'downloads', request: { type: 'retry_downloads' } })
    }
    await device.settle(4)
    expect(rated).toHaveLength(1)
    expect(await device.sync({ type: 'state' })).toMatchObject({ pending: 0, conflicts: 0 })
  },
)

test('notes that two devices changed are merged, or settled by choice', async () => {
  const email = 'notes@example.org'
  server.do.user!(email, 'secret')
  const program = server.do.program!('memory', undefined, email)
  const [first, second] = await devicesOf(server, email)
  const synchronise = async (...order: LocalDevice[]) => {
    for (const device of order) await device.settle()
  }
  const where = `FROM local_cards WHERE deck_id=(SELECT snapshot->>'$.bindings.notesDeckId' FROM local_program_materials
    WHERE participation_id='${program}') ORDER BY id LIMIT 1`
  const note = async (device: LocalDevice) =>
    (await device.rows(`SELECT json_array(title,bundle->>'$.meta.tags[0]') ${where}`))[0]
  await synchronise(first, second)
  const [id] = await first.rows(`SELECT json_quote(id) ${where}`)
  const edit = async (device: LocalDevice, changes: object) => {
    const request = { type: 'program_card', id: program, card: id }
    const { bundle, localRevision } = await device.command({ type: 'downloads', request })
    const about = { kind: 'card', action: 'update', id, expectedLocalRevision: localRevision, uploads: {} }
    const change = { ...about, bundle: { ...bundle, ...changes }, programParticipationId: program }
    await device.command({ type: 'mutate', operation: crypto.randomUUID(), change })
  }
  await edit(first, { title: 'Моё название' })
  await edit(second, { meta: { tags: ['Моё'] } })
  await synchronise(first, second, second, first)
  expect([await note(first), await note(second)]).toEqual(Array(2).fill(['Моё название', 'Моё']))

  await edit(first, { title: 'Первое' })
  await edit(second, { title: 'Второе' })
  await synchronise(first, second, second)
  const { cards } = await second.sync<any>({ type: 'sync_details' })
  expect(cards).toMatchObject([{ id, programParticipationId: program, parts: [{ kind: 'title' }] }])
  const conflict = await second.sync<any>({ type: 'card_conflict', card: id })
  await second.sync({
    ...{ type: 'resolve', operation: conflict.operationId, choice: 'local', copy_id: null },
    ...{ expected_revision: conflict.serverRevision, expected_local_sequence: conflict.localSequence },
  })
  await synchronise(second, first)
  expect([await note(first), await note(second)]).toEqual(Array(2).fill(['Второе', 'Моё']))
})
