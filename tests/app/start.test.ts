import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { App, type AppOptions } from './driver'
import { createDeck, library } from './material'

let app: App | undefined
const start = async (options?: AppOptions) => (app = await App.start(options))
afterEach(async () => {
  await app?.close()
  app = undefined
})

test('a deck made by the interface is there after a power cut', async () => {
  await start()
  await createDeck(app!, 'Испанский')
  await app!.restart()
  expect(JSON.stringify(await library(app!, { type: 'snapshot' }))).toContain('Испанский')
})

test('a later start hands its argument to the running one and ends', async () => {
  await start({ args: ['sorvela://open/library'] })
  // The page took the first one; from now on the test takes them in its place.
  await app!.eval(() => {
    const shell = (window as never as { sorvela: { listen(event: string, handler: () => void): void } }).sorvela
    shell.listen('desktop-intent', () => document.documentElement.setAttribute('data-intent', ''))
  })
  const starts = await Promise.all([
    app!.second(['sorvela://open/account-return']),
    app!.second(),
    app!.second(['колода.sorvela']),
  ])
  expect(starts).toEqual(Array(3).fill({ status: 0, stderr: '' }))
  await app!.until(() => document.documentElement.hasAttribute('data-intent'))
})

test('the window leaves room for its title on a low screen', async () => {
  await start({ display: { width: 1366, height: 768 } })
  expect(await app!.eval(() => innerHeight)).toBeLessThan(720)
})

test('a browser that is opened may come to the front', async () => {
  await start({ env: { SORVELA_ANSWERS: '' } }) // the real way to the browser
  const folder = join(app!.data, 'applications')
  const told = join(app!.data, 'told')
  mkdirSync(folder)
  writeFileSync(join(folder, 'browser'), `#!/bin/sh\necho "$1 $DESKTOP_STARTUP_ID" > ${told}`, { mode: 0o755 })
  writeFileSync(
    join(folder, 'browser.desktop'),
    `[Desktop Entry]\nType=Application\nName=Browser\nExec=${folder}/browser %u\nMimeType=x-scheme-handler/https;`,
  )
  writeFileSync(join(folder, 'mimeapps.list'), '[Default Applications]\nx-scheme-handler/https=browser.desktop')
  execFileSync('xdotool', ['mousemove', '5', '5', 'click', '1'], { env: app!.env })
  await app!.invoke('open_account_page', { page: 'catalog' })
  await expect.poll(() => existsSync(told) && readFileSync(told, 'utf8')).toMatch(/\/marketplace _TIME[1-9]\d*$/m)
})

test.each([
  [['a.sorvela', 'b.sorvela'], 'только один аргумент'],
  [['--unknown'], 'Неизвестный аргумент'],
])('refuses the arguments %j', async (args, reason) => {
  await start()
  // Without a display there is no dialog that waits for its button.
  const { status, stderr } = await app!.second(args, { DISPLAY: '' })
  expect(status).toBe(1)
  expect(stderr).toContain(reason)
})

test('an unusable data directory ends the start with a clear text', async () => {
  await start()
  const data = join(app!.data, 'other')
  mkdirSync(data)
  writeFileSync(join(data, 'ru.sorvela.desktop'), '')
  const { status, stderr } = await app!.second([], { XDG_DATA_HOME: data, DISPLAY: '' })
  expect(status).toBe(1)
  expect(stderr).toContain('Не удалось запустить Сорвелу. Каталог данных')
  expect(readFileSync(join(data, 'ru.sorvela.desktop'), 'utf8')).toBe('')
})

test('a damaged or newer database is told, left as it was, and ends the start', async () => {
  await start()
  const profile = join(app!.data, 'other', 'ru.sorvela.desktop')
  mkdirSync(profile, { recursive: true })
  const file = join(profile, 'session.sqlite3')
  const newer = () => execFileSync('sqlite3', [file, 'CREATE TABLE a(b); PRAGMA user_version=999;'])
  const damaged = () => writeFileSync(file, 'not a database '.repeat(100))
  let asked = 0
  const cases = [
    [newer, /^Не удалось открыть локальный профиль\. Его уже открывала более новая версия/],
    [damaged, /^Файл библиотеки session\.sqlite3 повреждён.* Ничего не удалено/],
  ] as const
  for (const [make, told] of cases) {
    make()
    const before = readFileSync(file)
    app!.answer('close')
    const { status } = await app!.second([], { XDG_DATA_HOME: join(app!.data, 'other') })
    expect(status).toBe(1)
    expect((await app!.asked(++asked)).at(-1)).toMatchObject({ incident: expect.stringMatching(told) })
    expect(readFileSync(file).equals(before)).toBe(true)
    rmSync(file)
  }
})
