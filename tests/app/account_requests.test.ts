import { afterEach, beforeEach, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { App } from './driver'
import { createDeck, deckId, mutate } from './material'

const credentials = { email: 'anna@example.org', password: 'secret' }
const selectionId = '01JGZ6W2K3M4N5P6Q7R8S9T0VB'
const builtInDeck = '01M49THV00HM52H949E3WZE96Y'

let server: Server
let app: App
beforeEach(async () => {
  server = await startServer()
  app = await App.start({ server })
})
afterEach(async () => {
  await app.close()
  server.close()
})

interface Status {
  state: string
  profile: Record<string, string>
  installation_id: string
  context_id: string
  account_notice: string | null
}
const status = () => app.invoke<Status>('session_status')
const login = (changed = {}) => app.invoke<Status>('session_login', { ...credentials, ...changed })
const keyOf = ({ profile }: Status) => [profile.user_id, profile.workspace_id, profile.device_id]
const profile = (identity: string[], request: object) => app.invoke('profile_http', { identity, request })

test('what was made on the device is in the account after signing in', async () => {
  await createDeck(app, 'Испанский')
  // The built-in deck stays on the device, so the account's selection can't hold its card.
  const [card] = app.sql(`SELECT id FROM local_cards WHERE deck_id='${builtInDeck}' LIMIT 1`)
  const selection = { id: selectionId, lineId: selectionId, deckKind: 'selection', title: 'Лучшее', cardIds: [card] }
  await mutate(app, { kind: 'deck', action: 'create', ...selection })

  // Cut off right after the account was stored, the next start finishes the work.
  app.sql("CREATE TRIGGER fault BEFORE UPDATE OF scope ON local_decks BEGIN SELECT RAISE(ABORT,'fault'); END")
  await expect(login()).rejects.toMatchObject({ code: 'local_storage' })
  expect(
    app.sql(
      "SELECT title FROM local_decks d JOIN local_workspaces w ON w.id=d.scope WHERE title!='' AND " +
        `w.user_id='@installation' AND d.id!='${builtInDeck}' ORDER BY title`,
    ),
  ).toEqual(['Испанский', 'Лучшее'])
  await app.kill()
  app.sql('DROP TRIGGER fault')
  await app.restart()
  await app.invoke('session_revalidate')

  const identity = keyOf(await status())
  const snapshot = await app.invoke<{ decks: { id: string }[] }>('local_library', { identity, command: ['snapshot'] })
  expect(snapshot.decks.map(({ id }) => id)).toEqual(expect.arrayContaining([deckId, selectionId]))
  expect(app.sql('PRAGMA foreign_key_check')).toEqual([])
})

test('the profile changes on the server and on the device', async () => {
  const signedIn = await login()
  const identity = keyOf(signedIn)
  await expect(profile([identity[0], identity[1], 'other'], { type: 'notification_settings' })).rejects.toMatchObject({
    code: 'http_401',
  })
  await profile(identity, { type: 'update_name', name: 'Анна Ли' })
  expect((await status()).profile.name).toBe('Анна Ли')

  const password = { type: 'update_password', password: 'new secret', password_confirmation: 'new secret' }
  await expect(profile(identity, { ...password, current_password: 'wrong' })).rejects.toMatchObject({ status: 422 })
  await profile(identity, { ...password, current_password: 'secret' })
  expect(await status()).toMatchObject({ state: 'local', account_notice: expect.stringContaining('Войдите снова') })
  expect(await login({ password: 'new secret' })).toMatchObject({ state: 'ready' })
})

test('a deleted account leaves the device, even if that fails at first', async () => {
  const identity = keyOf(await login())
  const kept = () =>
    app.sql(
      "SELECT count(*) FROM device_profile_receipts UNION ALL SELECT count(*) FROM local_workspaces WHERE user_id!='@installation'",
    )
  await createDeck(app, 'Личное')
  app.sql("CREATE TRIGGER fault BEFORE DELETE ON local_workspaces BEGIN SELECT RAISE(ABORT,'fault'); END")
  await expect(profile(identity, { type: 'delete_account', current_password: 'secret' })).rejects.toMatchObject({
    code: 'local',
  })
  expect(await status()).toMatchObject({ state: 'local' })
  expect(kept()).toEqual(['1', '1'])

  server.do.user('boris@example.org', 'secret')
  const sent = server.requests.length
  await expect(login({ email: 'boris@example.org' })).rejects.toMatchObject({ code: 'local' })
  expect(server.requests.length).toBe(sent)
  await app.restart()
  app.sql('DROP TRIGGER fault')
  expect(await login({ email: 'boris@example.org' })).toMatchObject({ state: 'ready' })
  expect(app.sql("SELECT count(*) FROM local_decks WHERE title='Личное'")).toEqual(['0'])
  expect(kept()[0]).toBe('1') // Boris's
})

test('a deleted account leaves the device also when the keyring fails at that moment', async () => {
  const identity = keyOf(await login())
  server.routes['DELETE /device-sessions/account'] = async () => {
    await app.desk.closeKeyring()
    server.routes['POST /device-sessions/refresh'] = () => ({ status: 401 })
    return { body: { status: 'ok' } }
  }
  await profile(identity, { type: 'delete_account', current_password: 'secret' })
  expect(app.sql("SELECT id FROM local_workspaces WHERE user_id!='@installation'")).toEqual([])
  expect(await status()).toMatchObject({ state: 'local' })

  await app.desk.openKeyring(app.data)
  await app.restart()
  await app.invoke('session_revalidate').catch(() => {})
  expect(await status()).toMatchObject({ state: 'local' })
  server.do.user('boris@example.org', 'secret')
  expect(await login({ email: 'boris@example.org' })).toMatchObject({ state: 'ready' })
})
