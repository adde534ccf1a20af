import { execFileSync } from 'node:child_process'
import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { startServer, type Fault, type Server } from '../server/server.mjs'
import { App } from './driver'
import { createDeck, library } from './material'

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
const failure = (work: Promise<unknown>) =>
  work.then(
    () => 'no failure',
    (error: { code: string }) => error.code,
  )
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
  expect(await failure(app.invoke('local_library', { identity, command: { type: 'snapshot' } }))).toBe(
    'local_forbidden',
  )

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

test('whatever happens to a request, the next try signs in and stays signed in', async () => {
  app = await App.start({ server })
  const faults: Omit<Fault, 'match'>[] = [
    { drop: 'before' },
    { drop: 'after' },
    { cut: 100 },
    { answer: { status: 500 } },
    { answer: { status: 302, headers: { location: '/elsewhere' } } },
    { answer: { status: 200, body: { access_token: 'sv_a.only' } } },
  ]
  for (const fault of faults) {
    server.faults.push({ match: 'POST /device-sessions/login', ...fault })
    await expect(login(), JSON.stringify(fault)).rejects.toBeTruthy()
    expect(await status()).toMatchObject({ state: 'local', account_notice: null })
  }
  const { profile } = await login()
  // Until then the window has requests of its own.
  await app.until(() => /Библиотека (синхронизирована|обновлена)/.test(document.body.innerText))
  for (const fault of faults) {
    server.faults.push({ match: 'POST /device-sessions/refresh', ...fault })
    await expect(revalidate(), JSON.stringify(fault)).rejects.toBeTruthy()
    expect((await status()).state).toBe('ready')
    const first = sent('POST /device-sessions/refresh').at(-1)!
    expect(await revalidate()).toMatchObject({ state: 'ready', profile })
    expect(sent('POST /device-sessions/refresh').at(-1)!.body).toEqual(first.body)
  }

  // An access token that the server forgot costs one refresh; a revoked device is out at once.
  server.do.endAccessTokens!()
  expect(await app.invoke('session_devices')).toContainEqual(expect.objectContaining({ current: true }))
  server.do.revokeDevice!(profile!.device_id)
  expect(await failure(app.invoke('session_devices'))).toBe('device_revoked')
  expect(await status()).toMatchObject({
    state: 'local',
    account_notice: expect.stringMatching(
      /^Сессия устройства отозвана. Войдите снова .* сохранена на этом устройстве.$/,
    ),
  })
  expect((await login()).state).toBe('ready')
})

test('an account that may not be opened offline says that its library is safe, and what brings it back', async () => {
  app = await App.start({ server })
  await server.do.set!({ leaseSeconds: 8 })
  await login()
  await server.do.set!({ leaseSeconds: 604_800 })
  server.faults.push({ match: '*', times: 0, drop: 'before' })
  const notice = async () => (await status()).account_notice ?? ''
  await expect.poll(notice, { timeout: 20_000 }).toMatch(/сохранена на этом устройстве.*как только появится интернет/)

  // What is made meanwhile can only be taken along by signing in.
  await createDeck(app, 'Французский', '01JGZ6W2K3M4N5P6Q7R8S9T0VB')
  server.faults.length = 0
  expect(await revalidate()).toMatchObject({ state: 'local' })
  expect(await notice()).toMatch(/сохранена на этом устройстве.*Войдите снова/)
  await app.until(() => document.querySelector('.app-shell__notice')?.textContent?.includes('Войдите снова'))
  expect((await login()).state).toBe('ready')
  await app.find('text=Французский')
})

test('a kill in the middle leaves the user signed in or out, and no work behind', async () => {
  app = await App.start({ server })
  const kill = async (command: Promise<unknown>) => {
    command.catch(() => {})
    await new Promise((done) => setTimeout(done, 500))
    await app.restart()
  }
  const slow = (path: string) => server.faults.push({ match: path, delay: 2000 })

  slow('POST /device-sessions/login')
  await kill(login())
  expect((await status()).state).toBe('local')

  // The keyring holds the account, but this device's work hasn't moved yet.
  await createDeck(app, 'Испанский')
  app.sql(
    `CREATE TRIGGER stop BEFORE UPDATE OF account_selected ON installation_profile BEGIN SELECT RAISE(ABORT,''); END`,
  )
  await expect(login()).rejects.toBeTruthy()
  await app.kill()
  app.sql('DROP TRIGGER stop')
  // The window finishes it by itself as soon as it is open.
  await app.restart()
  await app.find('text=Меню аккаунта')
  const { profile } = await status()
  expect(JSON.stringify(await library(app, { type: 'snapshot' }))).toContain('Испанский')

  // The server gave new tokens to a device that never got them.
  const before = sent('POST /device-sessions/refresh').length
  server.faults.push({ match: 'POST /device-sessions/refresh', late: 2000 })
  await kill(revalidate())
  expect(await status()).toMatchObject({ state: 'ready', profile })
  expect(await revalidate()).toMatchObject({ state: 'ready', profile })
  const [lost, repeated] = sent('POST /device-sessions/refresh').slice(before)
  expect(repeated!.body).toEqual(lost!.body)
})

test('without a keyring the library stays open, and says why the account is away', async () => {
  app = await App.start({ server })
  await login()
  const lock = ['--session', '--print-reply', '--dest=org.freedesktop.secrets', '/org/freedesktop/secrets']
  const keyring = '/org/freedesktop/secrets/collection/login'
  const env = { ...process.env, ...app.env }
  execFileSync('dbus-send', [...lock, 'org.freedesktop.Secret.Service.Lock', `array:objpath:${keyring}`], { env })
  const away = {
    state: 'local',
    account_notice: 'Не удалось войти на этом устройстве. Можно продолжить работу без аккаунта.',
  }
  expect(await status()).toMatchObject(away)
  expect(await failure(login())).toBe('local')
  await app.desk.closeKeyring()
  await app.restart()
  expect(await status()).toMatchObject(away)
  expect(await failure(login())).toBe('local')

  await app.desk.openKeyring(app.data)
  expect(await status()).toMatchObject(away)
  expect((await revalidate()).state).toBe('ready')
})

test('the window closes while a request waits', async () => {
  app = await App.start({ server })
  server.faults.push({ match: 'POST /device-sessions/login', delay: 60_000 })
  login().catch(() => {})
  await new Promise((done) => setTimeout(done, 300))
  const start = Date.now()
  await app.closeWindow()
  await app.ended()
  expect(Date.now() - start).toBeLessThan(3000)
})

test('an account without the right to create reads its library and changes nothing', async () => {
  server.do.user!('boris@example.org', 'secret', { canCreate: false })
  app = await App.start({ server })
  const { profile } = await app.invoke<Status>('session_login', { email: 'boris@example.org', password: 'secret' })
  const identity = [profile!.user_id, profile!.workspace_id, profile!.device_id]
  const ask = (command: object, as = identity) => app.invoke('local_library', { identity: as, command })
  expect(await ask({ type: 'snapshot' })).toMatchObject({ decks: [{ installerDeck: 1 }] })
  const id = '01JGZ6W2K3M4N5P6Q7R8S9T0VA'
  const change = { kind: 'deck', action: 'create', deckKind: 'deck', id, lineId: id, title: 'Испанский' }
  const edit = { type: 'mutate', operation: crypto.randomUUID(), change }
  expect(await failure(ask(edit))).toBe('local_forbidden')
  expect(await failure(ask({ type: 'read_draft', id, creating: true }))).toBe('local_forbidden')
  expect(await failure(ask({ type: 'snapshot' }, [...identity].reverse()))).toBe('local_forbidden')
})
