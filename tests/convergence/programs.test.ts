// @vitest-environment node
// As convergence.test.ts: SEEDS, STEPS and LOG make it longer, repeat one seed and tell every step.
import { appendFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { learnProgram } from './programRun'

const executable = fileURLToPath(new URL('../../build/convergence_device', import.meta.url))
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
  async (seed) => expect((await learnProgram(server, { seed, steps, executable, log })).join('\n')).toBe(''),
)
