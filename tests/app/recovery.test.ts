import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { startServer } from '../server/server.mjs'
import { App } from './driver'
import { cardId, createDeck, identity, library, makeDeck } from './material'

let app: App | undefined
afterEach(async () => {
  await app?.close()
  app = undefined
})

/** One script makes one version of the schema. */
const schema = readdirSync('src/store/migrations').length
const crashed = 'Предыдущий запуск Сорвелы завершился ошибкой.'
const openPage = () => app!.invoke('open_account_page', { page: 'program', slug: 'spanish-a1' })
/** The web processes among the application's descendants. */
const pagesOf = (pid: number): number[] =>
  readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8')
    .split(' ')
    .filter(Boolean)
    .map(Number)
    .flatMap((child) =>
      readFileSync(`/proc/${child}/comm`, 'utf8').startsWith('WebKitWebProces') ? [child] : pagesOf(child),
    )
const lastAsked = async (count: number) => (await app!.asked(count)).at(-1)!
const marker = () => join(app!.profile, 'confirmed-crash-v2.json')
const addDeck = (title: string, id: string) => createDeck(app!, title, id)
const decks = () => app!.sql('SELECT title FROM local_decks WHERE installer_digest IS NULL ORDER BY title')

test('a fault ends its command only, and the next start tells of it once', async () => {
  app = await App.start({ env: { SORVELA_FAULT: 'command' } })
  await expect(openPage()).rejects.toMatchObject({ code: 'unavailable' })
  expect(await app.invoke('session_status')).toBeTruthy()

  app.answer('continue')
  await app.restart()
  const notice = await lastAsked(1)
  expect(notice).toMatchObject({ incident: crashed, restore: false })
  expect(notice.report).toMatchObject({ kind: 'native_panic', schemaVersion: schema })
  expect(JSON.stringify(notice.report)).not.toContain('a test asked for it')
  await app.restart()
  expect(await app.asked(1)).toHaveLength(1)
})

test('a fault that ends the start leaves its mark', async () => {
  app = await App.start()
  await app.kill()
  app.answer('close')
  const { status } = await app.second([], { SORVELA_FAULT: 'start' })
  expect(status).toBe(1)
  expect(await lastAsked(1)).toMatchObject({ incident: 'Не удалось запустить окно Сорвелы.' })
  app.answer('continue')
  await app.restart()
  const { incident, report } = await lastAsked(2)
  expect(incident).toBe(crashed)
  expect(report).toMatchObject({ context: { operation: 'app_start', phase: 'prepare' } })
})

test('so does one on the main thread of the running application', async () => {
  app = await App.start({ env: { SORVELA_FAULT: 'main' } })
  await expect.poll(() => existsSync(marker()), { timeout: 15_000 }).toBe(true)
  app.answer('continue')
  await app.restart()
  expect(await lastAsked(1)).toMatchObject({ incident: crashed })
})

test('and so does a crash that no code of ours can catch', async () => {
  app = await App.start()
  process.kill(app.pid!, 'SIGSEGV')
  await app.ended()
  app.answer('continue')
  await app.restart()
  expect(await lastAsked(1)).toMatchObject({
    incident: crashed,
    report: { kind: 'native_panic', schemaVersion: schema },
  })
})

test('a page whose process died is loaded again', async () => {
  app = await App.start()
  const page = pagesOf(app.pid!)[0]!
  app.answer('continue')
  process.kill(page, 'SIGKILL')
  expect(await lastAsked(1)).toMatchObject({ incident: 'Окно Сорвелы завершилось с ошибкой.' })
  await expect.poll(() => pagesOf(app!.pid!).some((pid) => pid !== page), { timeout: 15_000 }).toBe(true)
  expect(readFileSync(join(app.profile, 'desktop.log'), 'utf8')).toContain('"webview_terminated"')
})

test('a card window whose page died says so, and opens its card again', async () => {
  app = await App.start()
  await makeDeck(app, 1)
  await app.restart()
  // The small images have a page of their own, which is here once they are drawn.
  const images = `SELECT kind FROM local_thumbnails WHERE card_id='${cardId(0)}'`
  await expect.poll(() => app!.sql(images), { timeout: 15_000 }).toHaveLength(1)
  const before = pagesOf(app.pid!)
  const [main] = await app.windows()
  await app.invoke('open_sync_card_window', { identity: await identity(app), card: cardId(0), program: null })
  const opened = () => pagesOf(app!.pid!).find((pid) => !before.includes(pid))
  await expect.poll(opened, { timeout: 15_000 }).toBeTruthy()
  const page = opened()!
  let windows: string[] = []
  while (windows.length < 2) windows = await app.windows()
  await app.use(windows.find((handle) => handle !== main)!)
  await app.until(() => document.body?.innerText.trim())
  app.answer('Открыть снова')
  process.kill(page, 'SIGKILL')
  expect(await lastAsked(1)).toMatchObject({ ask: 'Окно карточки завершилось с ошибкой.' })
  await expect.poll(() => [undefined, page].includes(opened()), { timeout: 15_000 }).toBe(false)
})

/** Starts on the profile as an older version left it: it is copied before its migration. */
async function takeCopy() {
  await app!.kill()
  // Back to the last schema that had no table for this.
  app!.sql('DROP TABLE local_archive_learning_maps; PRAGMA user_version=22')
  await app!.restart()
  // Once the interface has come up, nothing is offered at the next start.
  const awaiting = join(app!.profile, 'migration-recovery-v1', 'awaiting-start')
  await expect.poll(() => existsSync(awaiting), { timeout: 15_000 }).toBe(false)
}

test('an old profile is copied before its migration, and the copy can be put back', async () => {
  app = await App.start()
  await addDeck('Испанский', '01JGZ6W2K3M4N5P6Q7R8S9T0VA')
  await takeCopy()
  expect(app.sql('PRAGMA user_version')).toEqual([String(schema)])
  await addDeck('Французский', '01JGZ6W2K3M4N5P6Q7R8S9T0VB')
  expect(decks()).toEqual(['Испанский', 'Французский'])

  app.answer('restore')
  await app.restart(['--recovery'])
  expect(await lastAsked(1)).toMatchObject({ restore: true })
  expect(decks()).toEqual(['Испанский'])
})

test('a library whose database is missing is no new one', async () => {
  app = await App.start()
  await addDeck('Испанский', '01JGZ6W2K3M4N5P6Q7R8S9T0VA')
  const images = () => readdirSync(join(app!.profile, 'assets-v1')).length
  const before = images()
  expect(before).toBeGreaterThan(0)
  await app.kill()
  const files = readdirSync(app.profile).filter((name) => name.startsWith('session.sqlite3'))
  const moved = join(app.data, 'moved')
  mkdirSync(moved)
  for (const name of files) renameSync(join(app.profile, name), join(moved, name))
  app.answer('close')
  expect(await app.second()).toMatchObject({ status: 1 })
  expect((await lastAsked(1)).incident).toContain('не найден')
  for (const name of files) renameSync(join(moved, name), join(app.profile, name))
  await app.restart()
  expect(decks()).toEqual(['Испанский'])
  expect(images()).toBe(before)
})

/** Fills the first page of a table or index with nonsense. */
function damage(table: string) {
  const root = table === 'sqlite_schema' ? '1' : `rootpage FROM sqlite_schema WHERE name='${table}'`
  const [page] = app!.sql(`PRAGMA wal_checkpoint(TRUNCATE); SELECT ${root}`).slice(-1)
  const [size] = app!.sql('PRAGMA page_size')
  const file = openSync(join(app!.profile, 'session.sqlite3'), 'r+')
  writeSync(file, Buffer.alloc(Number(size), 0xff), 0, Number(size), (Number(page) - 1) * Number(size))
  closeSync(file)
}

test('without a copy, a damaged database is named, and how to save what is left', async () => {
  app = await App.start()
  await addDeck('Испанский', '01JGZ6W2K3M4N5P6Q7R8S9T0VA')
  await app.kill()
  damage('local_cards')
  app.answer('continue')
  await app.restart()
  const notice = await lastAsked(1)
  expect(notice).toMatchObject({ restore: false })
  expect(notice.incident).toContain('«Экспорт колоды»')
  expect(notice.incident).toContain(app.profile)

  await app.kill()
  damage('sqlite_schema')
  app.answer('close')
  expect(await app.second()).toMatchObject({ status: 1 })
  expect((await lastAsked(2)).incident).toMatch(/session.sqlite3 повреждён.*Ничего не удалено/s)
})

test('a card whose text was damaged within a sound page is no unexplained failure', async () => {
  app = await App.start()
  await makeDeck(app, 1)
  await app.kill()
  app.sql('PRAGMA wal_checkpoint(TRUNCATE)')
  const file = join(app.profile, 'session.sqlite3')
  const bytes = readFileSync(file, 'latin1')
  expect(bytes).toContain('"schemaVersion":2')
  writeFileSync(file, bytes.replaceAll('"schemaVersion":2', '"schemaVersion" 2'), 'latin1')
  app.answer('continue')
  await app.restart()
  await app.click('text=Столицы Европы')
  await app.click('text=Париж')
  expect((await lastAsked(1)).incident).toContain('повреждён')
})

test('a page of the database that turns out damaged offers the copy', async () => {
  app = await App.start()
  await addDeck('Испанский', '01JGZ6W2K3M4N5P6Q7R8S9T0VA')
  await takeCopy()
  await app.kill()
  damage('local_cards')

  await app.restart()
  const notice = await lastAsked(1)
  expect(notice).toMatchObject({ restore: true })
  expect(notice.incident).toContain('повреждён')
  expect(notice.meaning).toContain('колод: 1, карточек: 0')
  app.answer('restore')
  await app.ended()
  await app.restart()
  await app.find('text=Испанский')
})

test('who keeps the window after asking for the copy keeps the library, too', async () => {
  app = await App.start()
  await takeCopy()
  await app.kill()
  damage('local_learning_test_route') // only statistics will notice
  await app.restart()
  await app.click('text=Создать колоду / подборку')
  await app.type('[role=dialog] input', 'Испанский')
  await app.click('text=Создать колоду')
  await app.click('text=Сохранить')
  await app.click('text=Добавить текст')
  app.answer('restore')
  await expect(library(app, { type: 'learning', request: { type: 'statistics' } })).rejects.toBeTruthy()
  await app.click('text=Остаться')
  await app.closeWindow()
  await app.click('text=Сохранить и закрыть')
  await app.ended()
  await app.restart()
  expect(decks()).toEqual(['Испанский'])
})

test('a report is sent without credentials and answers its number', async () => {
  const number = '01JGZ6W2K3M4N5P6Q7R8S9T0VA'
  const server = await startServer({ 'POST /incident-reports': () => ({ body: { number } }) })
  try {
    const env = { SORVELA_SERVER: server.origin, SORVELA_SERVER_CERTIFICATES: server.certificates }
    app = await App.start({ env })
    const { base } = JSON.parse(readFileSync('tests/incident/reports.json', 'utf8'))
    expect(await app.invoke('send_incident', { input: base })).toBe(number)
    expect(server.requests[0]).toMatchObject({ body: base })
    expect(server.requests[0]!.headers).not.toHaveProperty('authorization')
    await expect(app.invoke('send_incident', { input: { ...base, secret: 1 } })).rejects.toMatch(
      /^invalid args `input` for command `send_incident`: Некорректные данные отчёта\.$/,
    )

    const file = join(app.data, 'report.json')
    app.answer(file)
    await app.invoke('save_incident', { input: base })
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(base)
    app.answer(join(app.profile, 'report.json'))
    await expect(app.invoke('save_incident', { input: base })).rejects.toBe(
      'Выберите файл вне каталога данных приложения.',
    )
  } finally {
    server.close()
  }
})

test('only the report that was sent leaves the saved ones, whatever the dialog shows by then', async () => {
  const route = 'POST /incident-reports'
  const server = await startServer({ [route]: () => ({ status: 503 }) })
  const menu = async (item: string) => {
    await app!.click('text=Открыть меню профиля')
    await app!.click(`text=${item}`)
  }
  try {
    app = await App.start({ env: { SORVELA_SERVER: server.origin, SORVELA_SERVER_CERTIFICATES: server.certificates } })
    for (const story of ['Первый', 'Второй']) {
      await menu('Сообщить о проблеме')
      await app.type('.incident-dialog textarea', story)
      await app.click('text=Поделиться сведениями')
      await app.find('text=Повторить отправку')
      await app.click('text=Закрыть')
    }
    let answer = () => {}
    const body = { number: '01JGZ6W2K3M4N5P6Q7R8S9T0VA' }
    server.routes[route] = () => new Promise((done) => (answer = () => done({ body })))
    await menu('Сохранённые отчёты')
    await app.click('text=Открыть')
    await app.click('text=Поделиться сведениями')
    await app.click('text=Закрыть')
    await menu('Сохранённые отчёты')
    await app.click('.incident-drafts li + li button')
    await expect.poll(() => server.requests.length).toBe(3)
    answer()
    const saved = () =>
      app!.eval(() => Object.values(localStorage).flatMap((text) => /"comment":"(.*?)"/.exec(text)?.slice(1) ?? []))
    await expect.poll(saved).toEqual(['Первый'])
  } finally {
    server.close()
  }
})
