// @vitest-environment node
// A short run in the tests; a long one by hand, for days if you like:
//
//   SEEDS=1000-1099 STEPS=200 npx vitest run tests/convergence
//
// A failure names its seed; LOG=FILE gets every step of it.
import { appendFileSync, existsSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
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
