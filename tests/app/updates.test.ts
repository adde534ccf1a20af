import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { describe as describeRelease, publicKeys } from '../../packages/appimage/sign.mjs'
import { startServer, type Fault, type Server } from '../server/server.mjs'
import { App } from './driver'
import { updatesFrom } from './updates'

let server: Server
let app: App
let installed: string

// The start of an AppImage is all that the application looks at: the packages themselves are run by tests/package.
const appImage = (text: string) => Buffer.concat([Buffer.from('\x7fELF\0\0\0\0AI\x02', 'latin1'), Buffer.from(text)])
const offer = (version: string, manifest = {}) =>
  server.do.release!({ version, base64: appImage(version).toString('base64'), manifest })

beforeAll(async () => {
  server = await startServer()
  installed = join(mkdtempSync(join(tmpdir(), 'sorvela-installed-')), 'Sorvela.AppImage')
  writeFileSync(installed, appImage('old'))
  app = await App.start({ env: { ...updatesFrom(server), APPIMAGE: installed } })
})
afterAll(async () => {
  await app.close()
  server.close()
  rmSync(join(installed, '..'), { recursive: true })
})

const check = () => app.invoke('check_update', { channel: 'stable' })
const install = (version = '0.3.11') => app.invoke('install_update', { channel: 'stable', version })
const untrusted = 'Не удалось проверить подпись и метаданные обновления.'
const offline = 'Не удалось проверить обновления. Проверьте подключение и повторите попытку.'
const unfit = 'Обновление несовместимо с этой версией профиля.'

test('offers a newer version, and only that', async () => {
  expect(await check()).toBeNull()
  offer('0.3.10')
  expect(await check()).toBeNull()
  offer('0.3.11')
  expect(await check()).toBe('0.3.11')
  offer('0.3.9')
  await expect(check()).rejects.toBe(unfit)

  renameSync(installed, `${installed}.away`)
  await expect(check()).rejects.toBe('Обновление доступно в установленной выпускной сборке AppImage.')
  renameSync(`${installed}.away`, installed)
})

test('tells why an offer is refused', async () => {
  const cases: [error: string, fault: Partial<Fault>, manifest?: object][] = [
    [offline, { answer: { status: 404 } }],
    [offline, { drop: 'before' }],
    [untrusted, { answer: { status: 302 } }],
    [untrusted, { answer: { status: 200, body: ' '.repeat(32_769) } }],
    [untrusted, { cut: 100 }],
    [untrusted, {}, { version: '0.3.12' }],
    [untrusted, {}, { packageUrl: `${server.origin}/linux/x86_64/stable/other.AppImage` }],
    [untrusted, {}, { expiresAt: 1 }],
    [unfit, {}, { schemaVersion: 22 }],
  ]
  for (const [error, fault, manifest] of cases) {
    offer('0.3.11', manifest)
    if (Object.keys(fault).length) server.faults.push({ match: 'GET /linux/x86_64/stable/latest.json', ...fault })
    await expect(check(), JSON.stringify([fault, manifest])).rejects.toBe(error)
  }
})

test('installs nothing but the package that was signed for the version', async () => {
  const file = 'GET /linux/x86_64/stable/Sorvela-0.3.11.AppImage'
  const cases: [error: string, fault?: Partial<Fault>, manifest?: object][] = [
    ['Не удалось загрузить пакет обновления.', { answer: { status: 500 } }],
    [untrusted, { cut: 5 }],
    [untrusted, { answer: { status: 200, body: appImage('0.3.12') } }],
    [untrusted, undefined, { packageBytes: 3 }],
    [untrusted, undefined, { packageBytes: 300 }],
    [untrusted, undefined, { sha256: 'a'.repeat(64) }],
  ]
  for (const [error, fault, manifest] of cases) {
    offer('0.3.11', manifest)
    if (fault) server.faults.push({ match: file, ...fault })
    await expect(install(), JSON.stringify([fault, manifest])).rejects.toBe(error)
  }
  offer('0.3.12')
  await expect(install()).rejects.toBe('Версия обновления изменилась. Проверьте обновления ещё раз.')
  server.do.release!({})
  await expect(install()).rejects.toBe('Обновление больше недоступно.')

  offer('0.3.11')
  server.faults.push({ match: file, delay: 1000, answer: { status: 500 } })
  const first = install().catch((error) => error)
  await app.until(() => new Promise((done) => setTimeout(done, 300, true)))
  await expect(install()).rejects.toBe('Загрузка обновления уже выполняется.')
  expect(await first).toBe('Не удалось загрузить пакет обновления.')
  expect(readFileSync(installed)).toEqual(appImage('old'))
})

test('after an answer that asks for a new check, the dialog offers one', async () => {
  offer('0.3.11')
  await app.click('text=О приложении')
  await app.click('text=Проверить обновления')
  await app.find('text=Доступна версия 0.3.11')
  server.faults.push({ match: 'GET /linux/x86_64/stable/latest.json', answer: { status: 500 } })
  await app.click('text=Установить и перезапустить')
  await app.find('text=Не удалось загрузить обновление')
  offer('0.3.12')
  await app.click('text=Установить и перезапустить')
  await app.click('text=Проверить обновления')
  await app.find('text=Доступна версия 0.3.12')

  // What was checked and then couldn't be installed doesn't look like a success.
  const file = 'GET /linux/x86_64/stable/Sorvela-0.3.12.AppImage'
  server.faults.push({ match: file, delay: 500 })
  await app.click('text=Установить и перезапустить')
  await expect.poll(() => `GET ${server.requests.at(-1)!.path}`).toBe(file)
  renameSync(installed, `${installed}.away`)
  await app.find('text=Версия 0.3.12 не установлена')
  renameSync(`${installed}.away`, installed)
})

test('puts the package in place when the application closes', async () => {
  offer('0.3.11')
  await install().catch(() => {}) // the page may be gone before the answer
  await expect.poll(() => readFileSync(installed)).toEqual(appImage('0.3.11'))
  expect(readdirSync(join(installed, '..'))).toEqual(['Sorvela.AppImage'])
})

test('takes what the release tool has signed', async () => {
  const folder = join(installed, '..')
  for (const name of ['MANIFEST', 'PACKAGE']) {
    const file = join(folder, `${name}.pem`)
    execFileSync('openssl', ['genpkey', '-algorithm', 'ed25519', '-out', file])
    vi.stubEnv(`SORVELA_${name}_KEY`, file)
  }
  vi.stubEnv('SORVELA_UPDATE_ORIGIN', server.origin)
  const keys = publicKeys()
  const { path, feed } = describeRelease(appImage('signed'), '0.3.11', 'stable')
  server.routes['GET /linux/x86_64/stable/latest.json'] = () => ({ body: feed })
  server.routes[`GET ${path}`] = () => ({ body: appImage('signed') })

  await app.close()
  const env = { SORVELA_UPDATES_MANIFEST_KEY: keys.manifest, SORVELA_UPDATES_PACKAGE_KEY: keys.package }
  app = await App.start({ env: { ...updatesFrom(server), ...env, APPIMAGE: installed } })
  await install().catch(() => {})
  await expect.poll(() => readFileSync(installed)).toEqual(appImage('signed'))
})
