import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { startServer } from '../server/server.mjs'
import { App, Key } from './driver'
import { save } from './editing'
import { addCard, createDeck, deckId, identity, makeDeck, makeSmallDeck, mutate } from './material'
import { signIn } from './signIn'

let app: App
afterEach(() => app.close())

/** Calls a command that shows a file chooser, and chooses. */
async function choosing<T>(path: string, command: string, args: object) {
  app.answer(path)
  return app.invoke<T>(command, { identity: await identity(app), ...args })
}

test('a deck goes out as a file and comes back as it was', async () => {
  app = await App.start()
  const folder = join(app.data, 'files')
  mkdirSync(folder)
  const file = join(folder, 'Колода.sorvela')
  const document = await makeSmallDeck(app)

  const save = (path: string) => choosing<boolean>(path, 'save_archive_export', { localDeck: deckId })
  expect(await save('')).toBe(false)
  await expect(save(join(app.profile, 'Колода.sorvela'))).rejects.toMatchObject({ code: 'local_validation' })
  expect(await save(file)).toBe(true)

  const open = (path: string) => choosing<Record<string, unknown>>(path, 'import_deck_archive', {})
  expect(await open('')).toBeNull()
  expect(await open(file)).toMatchObject({ duplicate: { deck_id: deckId }, filename: 'Колода.sorvela' })
  await mutate(app, { kind: 'deck', action: 'delete', id: deckId })
  const imported = await open(file)
  expect(imported).toMatchObject({ cards: 1, assets: 0, warnings: [], size: statSync(file).size })
  const stored = app.sql(`SELECT json_extract(bundle,'$.document') FROM local_cards WHERE deck_id='${imported.deckId}'`)
  expect(JSON.parse(stored[0]!)).toEqual(document)

  writeFileSync(join(folder, 'broken.sorvela'), 'PK')
  await expect(open(join(folder, 'broken.sorvela'))).rejects.toEqual({
    code: 'local_validation',
    message: 'Не удалось прочитать архив колоды.',
  })
})

test('an imported deck keeps its cover in an account, whatever was edited before', async () => {
  const server = await startServer()
  onTestFinished(() => server.close())
  app = await App.start({ server })
  const file = join(app.data, 'столицы.sorvela')
  const menu = async (name: string, action: string) => {
    await app.click(`[aria-label="${name}"]`)
    await app.click(`text=${action}`)
  }
  await makeDeck(app, 2)
  await app.restart()
  await app.click('text=Столицы Европы')
  await menu('Действия карточки «Рим»', 'Сделать обложкой')
  await menu('Действия: Столицы Европы', 'Экспорт колоды')
  await app.click('text=Экспортировать')
  app.answer(file)
  await app.click('text=Готово')
  await menu('Действия: Столицы Европы', 'Удалить')
  await app.click('text=Удалить навсегда')

  await app.click('text=Импорт колоды')
  await app.click('text=Выбрать файл')
  app.answer(file)
  await app.click('text=Открыть колоду')
  await app.click('text=Рим')
  await app.type('.workspace-title', ' вечный')
  await save(app)
  await app.keys(Key.Escape)
  const cover = () =>
    app.sql(`SELECT c.title FROM local_decks d LEFT JOIN local_cards c ON c.scope=d.scope AND c.id=d.cover_card_id
      WHERE d.title='Столицы Европы'`)
  expect(cover()).toEqual(['Рим вечный'])

  await signIn(app)
  await app.find('text=Библиотека синхронизирована')
  expect(cover()).toEqual(['Рим вечный'])
})

test('a file opened from the file manager is imported, whatever the learner is at', async () => {
  app = await App.start()
  const titles = ['Греческий', 'Испанский', 'Немецкий', 'Французский']
  for (const [number, title] of titles.entries()) {
    const id = `${deckId.slice(0, -1)}${number + 1}`
    await createDeck(app, title, id)
    await addCard(app, number, id)
    await choosing(join(app.data, `${title}.sorvela`), 'save_archive_export', { localDeck: id })
    await mutate(app, { kind: 'deck', action: 'delete', id })
  }
  await app.restart()
  const openFile = (title: string) => app.second([join(app.data, `${title}.sorvela`)])
  const isImported = (title: string) =>
    app.until((name) => document.querySelector('[role=dialog]')?.textContent?.includes(`${name}.sorvela`), title)

  await app.click('text=Импорт колоды')
  await openFile('Греческий')
  await isImported('Греческий')
  await openFile('Испанский')
  await app.click('text=Остаться в библиотеке')
  await isImported('Испанский')
  await app.click('text=Открыть колоду')

  await app.click('text=Рим')
  await app.click('text=Добавить текст')
  await openFile('Немецкий')
  await app.click('text=Сохранить и закрыть')
  await isImported('Немецкий')
  await app.click('text=Открыть колоду')

  await app.click('text=Учить')
  await app.find('text=Мадрид')
  await openFile('Французский')
  await isImported('Французский')
  expect(app.sql('SELECT title FROM local_decks WHERE installer_digest IS NULL ORDER BY title')).toEqual(titles)
})

test('an account exports through its server, and on its own while the server is away', async () => {
  const server = await startServer()
  onTestFinished(() => server.close())
  app = await App.start({ server })
  const folder = join(app.data, 'files')
  mkdirSync(folder)
  await makeSmallDeck(app)
  await app.invoke('session_login', { email: 'anna@example.org', password: 'secret' })
  const account = await identity(app)
  const look = () => app.eval(() => void window.dispatchEvent(new Event('online')))
  await look()
  await app.until(() => document.body.innerText.includes('Библиотека синхронизирована'))

  const asked = (path: string) => server.requests.filter((request) => request.path.endsWith(path)).length
  const exportTo = async (name: string) => {
    await app.click('[aria-label="Действия: Испанский"]')
    await app.click('text=Экспорт колоды')
    app.answer(join(folder, name))
    await app.click('text=Экспортировать')
  }
  const done = () => app.click('text=Готово')
  for (const name of ['1.sorvela', '2.sorvela']) {
    await exportTo(name)
    await done()
    expect(readFileSync(join(folder, name)).subarray(0, 4).toString('latin1')).toBe('PK\x03\x04')
    // Nothing sends this edit but the next export.
    const change = { kind: 'deck', action: 'update', id: deckId, title: 'Испанский', description: 'Первые слова' }
    await mutate(app, change)
  }
  expect(readFileSync(join(folder, '2.sorvela')).includes('Первые слова')).toBe(true)
  expect(asked('/deck-exports')).toBe(2)
  await expect.poll(() => asked('/archive-export-permission')).toBe(2)

  // A broken download leaves what was there.
  const before = readFileSync(join(folder, '1.sorvela'))
  const { data } = await app.invoke<{ data: { id: string } }>('archive_http', {
    identity: account,
    request: { type: 'start', deck: deckId },
  })
  await server.do.archive!(data.id, Buffer.from('no archive').toString('base64'))
  app.answer(join(folder, '1.sorvela'))
  await expect(app.invoke('save_archive_export', { identity: account, export: data.id })).rejects.toMatchObject({
    code: 'unavailable',
  })
  expect(readFileSync(join(folder, '1.sorvela'))).toEqual(before)

  server.faults.push({ match: '*', times: 0, drop: 'before' })
  await look()
  await app.until(() => document.body.innerText.includes('Нет связи с сервером'))
  await exportTo('3.sorvela')
  await done()

  // The server takes its permission back.
  server.faults.length = 0
  server.faults.push({ match: '*archive-export-permission', answer: { status: 403 } })
  const refresh = { type: 'refresh_permission', deck: deckId }
  await expect(app.invoke('archive_http', { identity: account, request: refresh })).rejects.toMatchObject({
    status: 403,
  })
  const save = { identity: account, localDeck: deckId }
  await expect(app.invoke('save_archive_export', save)).rejects.toMatchObject({ code: 'local_validation' })

  await mutate(app, { kind: 'deck', action: 'delete', id: deckId })
  app.answer(join(folder, '3.sorvela'))
  const imported = await app.invoke<{ deckId: string }>('import_deck_archive', { identity: account })
  await look()
  const onServer = () =>
    (server.do.state!('anna@example.org') as { entities: { id: string; action: string }[] }).entities
      .filter(({ action }) => action === 'upsert')
      .map(({ id }) => id)
  await expect.poll(onServer, { timeout: 20_000 }).toContain(imported.deckId)
})
