// @vitest-environment node
// Weeks of one learner with two devices, each often offline, with its process killed now and then. Nothing is edited,
// so every rating, answer and opened card has to arrive. SEEDS and STEPS (days) make it longer, as in convergence.test.ts.
import { expect, onTestFinished, test } from 'vitest'
import { startServer } from '../server/server.mjs'
import { devicesOf, type Witness } from './device'
import { Editing } from './edits'
import { Learner } from './learner'
import { Chance } from './random'

const [first = 1, last = first] = (process.env.SEEDS ?? '1').split('-').map(Number)
const days = Number(process.env.STEPS ?? 14)
const seeds = Array.from({ length: last - first + 1 }, (_, at) => first + at)

/** What a run or test holds, by names that stay when it is sent as another one. */
function contents({ items = [], attempts = [] }: any): string[] {
  const answered = [...attempts, ...items.flatMap((item: any) => item.attempts)].flatMap(({ confirmation }: any) =>
    confirmation ? [`answer ${confirmation.id}`] : [],
  )
  const opened = items.flatMap(({ cardId, openedAt }: any) => (openedAt ? [`${cardId} opened ${openedAt}`] : []))
  return [...answered, ...opened]
}

test.for(seeds)(
  'weeks of learning on two devices arrive whole: seed %i',
  { timeout: 60_000 + days * 10_000 },
  async (seed) => {
    const chance = new Chance(seed)
    const server = await startServer()
    onTestFinished(() => server.close())
    const email = 'anna@example.org'
    const devices = (await devicesOf(server, email)).slice(0, 2)
    const learners = devices.map((device) => new Learner(chance, device))
    const ratings = new Set<string>()
    const steps = new Set<string>()
    const witness: Witness = {
      stored({ type, basis, change }: any) {
        if (type === 'commit') ratings.add(`${basis.deviceId} ${basis.deviceSequence}`)
        if (type === 'commit_study' || type === 'commit_test')
          for (const each of contents(change.state)) steps.add(each)
      },
      answered() {},
    }
    const deck = await new Editing(chance, devices[0]!).deckToLearn(5)
    for (const device of [...devices, ...devices]) await device.settle()
    for (const device of devices) device.witness = witness
    for (let day = 0; day < days; day++) {
      server.do.set!({ clock: day * 86_400 })
      for (const [at, device] of devices.entries()) {
        device.clock = day * 86_400
        for (let time = chance.below(4); time > 0; time--) {
          await learners[at]!.any(deck).catch((error) => {
            // Another window, or the other device, has it by now; the learner starts over.
            if (error.code === 'local_storage' || error instanceof TypeError) throw error
          })
          if (chance.happens(0.2)) device.kill()
        }
        if (chance.happens(0.4)) await device.settle()
      }
    }
    for (const device of [...devices, ...devices, ...devices]) await device.settle()

    const arrived = new Set((server.do.learned!(email).ratings as string[][]).map(([id, at]) => `${id} ${Number(at)}`))
    expect([...ratings].filter((each) => !arrived.has(each))).toEqual([])
    const records = await devices[0]!.rows(
      "SELECT entry->'$.data' FROM local_learning_server_records WHERE kind IN ('study_run','test_session')",
    )
    const known = new Set(records.flatMap((data) => contents(data.snapshot ?? data)))
    expect([...steps].filter((each) => !known.has(each))).toEqual([])
    for (const device of devices) {
      expect(await device.sync({ type: 'state' })).toMatchObject({ pending: 0, conflicts: 0 })
    }
  },
)
