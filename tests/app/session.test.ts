import { execFileSync } from 'node:child_process'
import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { startServer, type Fault, type Server } from '../server/server.mjs'
import { App } from './driver'

let server: Server
let app: App
beforeAll(async () => (server = await startServer()))
afterAll(() => server.close())
afterEach(async () => {
  server.faults.length = 0
  await app?.close()
})

interface Status {
  state: 'local' | 'ready' | 'locked'
  account_notice?: string | null
  profile?: { user_id: string; workspace_id: string; device_id: string }
}
const status = () => app.invoke<Status>('session_status')
const login = (password = 'secret') => app.invoke<Status>('session_login', { email: 'anna@example.org', password })
const revalidate = () => app.invoke<Status>('session_revalidate')
const failure = (work: Promise<unknown>) => work.then(() => 'no failure', (error: { code: string }) => error.code)
const sent = (path: string) => server.requests.filter((request) => `${request.method} ${request.path}` === path)
const sessions = async () => server.do.state!('anna@example.org').sessions as { id: string; end: string | null }[]

/** Files of the profile that hold the text. */
const findInProfile = (text: string) =>
  readdirSync(app.profile, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile() && readFileSync(join(file.parentPath, file.name)).includes(text))
    .map((file) => file.name)

test('an account stays open without a connection, and signing out ends it on the server', async () => {
  app = await App.start({ server })
  expect(await failure(login('wrong'))).toBe('validation')
  const { profile } = await login()
  expect(findInProfile('secret')).toEqual([])
  expect(findInProfile('sv_')).toEqual([])

  server.faults.push({ match: '*', times: 0, drop: 'before' })
  await app.restart()
  expect(await status()).toMatchObject({ state: 'ready', profile })
  const identity = [profile!.user_id, profile!.workspace_id, profile!.device_id]
  await app.invoke('local_library', { identity, command: { type: 'snapshot' } })
  expect(await failure(revalidate())).toBe('network')
  expect((await status()).state).toBe('ready')
  expect(await app.invoke('session_logout')).toMatchObject({ state: 'local', account_notice: null })
  expect(await failure(app.invoke('local_library', { identity, command: { type: 'snapshot' } }))).toBe('local_forbidden')

  server.faults.length = 0
  const device = async () => (await sessions()).find((session) => session.id === profile!.device_id)
  expect(await device()).toMatchObject({ end: null })
  await revalidate()
  expect(await device()).not.toMatchObject({ end: null })

  // With a connection the server hears of it at once.
  await login()
  await app.invoke('session_logout')
  expect((await sessions()).filter((session) => !session.end)).toEqual([])
})
