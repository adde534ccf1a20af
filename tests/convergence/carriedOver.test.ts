// @vitest-environment node
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { startServer } from '../server/server.mjs'
import { LocalDevice } from './device'
import { Editing } from './edits'
import { Learner } from './learner'
import { Chance } from './random'

const program = fileURLToPath(new URL('../../build/convergence_device', import.meta.url))

test('what was learned before the account goes into it, and goes on there', async () => {
  const server = await startServer()
  const folder = mkdtempSync(join(tmpdir(), 'sorvela-carried-'))
  const chance = new Chance(3)
  const device = await LocalDevice.create('А', program, join(folder, 'А'), server, 'anna@example.org')
  try {
    device.signedOut = true
    const learner = new Learner(chance, device)
    const deck = await new Editing(chance, device).deckToLearn(3)
    await learner.answerNext(deck)
    await learner.beginTest(deck)
    await learner.reviews(deck)

    await device.signIn()
    const synchronise = async () => expect(await device.synchronise(true)).toMatchObject({ phase: 'settled' })
    const queued = () =>
      device.rows(
        `SELECT json_quote(entity_kind||' '||coalesce(sync_receipt->>'$.status','waits')) FROM local_outbox ORDER BY 1`,
      )
    // The run goes on in the account, and isn't sent before the learner has left it.
    await learner.answerNext(deck)
    await synchronise()
    expect(await queued()).toContain('study_run waits')
    await device.learning({ type: 'study_leave' })
    await synchronise()
    expect((await queued()).filter((line) => !line.endsWith(' applied'))).toEqual([])
    await synchronise()

    const learned = await device.rows(
      `SELECT json_array(kind,json(entry->'$.data')) FROM local_learning_server_records`,
    )
    const [run] = learned.filter(([kind]) => kind === 'study_run')
    const confirmed = ({ attempts }: any) => attempts.filter((attempt: any) => attempt.confirmation)
    expect(run[1].items.flatMap(confirmed)).toHaveLength(2)
    expect(learned.filter(([kind]) => kind === 'test_session')).toHaveLength(1)
    const rated = learned.filter(([kind, { state }]) => kind === 'review_state' && state.reps > 0)
    expect(rated).toHaveLength(2)
  } finally {
    device.kill()
    server.close()
    rmSync(folder, { recursive: true })
  }
})
