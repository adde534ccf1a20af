import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { App } from './driver'
import { makeSmallDeck } from './material'

let app: App
beforeEach(async () => {
  app = await App.start()
})
afterEach(() => app.close())

const log = () =>
  readFileSync(join(app.profile, 'desktop.log'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))
const closeRecords = () =>
  log()
    .filter((record) => record.event === 'window_close')
    .map((record) => record.result.status)

test('the page settles its work and the application ends', async () => {
  await app.closeWindow()
  await app.ended()
  expect(closeRecords()).toEqual(['waiting', 'ready'])
  // Whoever copies the one file has everything.
  expect(statSync(join(app.profile, 'session.sqlite3-wal')).size).toBe(0)
})

test('a page that hangs may be closed by force after five seconds, or kept', async () => {
  type Shell = { sorvela: { invoke(command: string): Promise<unknown> } }
  const closeAndHang = () =>
    app.eval(() => {
      void (window as unknown as Shell).sorvela.invoke('request_window_close')
      // In the same task: the page can't see the request before it hangs.
      for (const end = Date.now() + 6000; Date.now() < end;);
    })
  const question = { ask: 'Закрыть Сорвелу принудительно?', buttons: ['Остаться', 'Закрыть принудительно'] }
  await closeAndHang()
  expect(await app.asked()).toEqual([question])
  expect(await app.invoke('finish_close', { requestId: 1, confirmed: true })).toBe(false)
  app.answer('Остаться')
  await app.answered()

  await closeAndHang()
  expect(await app.asked(2)).toEqual([question, question])
  app.answer('Закрыть принудительно')
  await app.ended()
  expect(closeRecords()).toEqual([])
})

test('who kept the window while an editor asked whether to save can answer it, and the window closes', async () => {
  await app.click('text=Создать колоду / подборку')
  await app.type('[role=dialog] input', 'Испанский')
  await app.click('text=Создать колоду')
  await app.click('text=Сохранить')
  await app.click('text=Добавить текст')
  await app.closeWindow()
  await app.find('text=Сохранить и закрыть')
  await new Promise((done) => setTimeout(done, 5100))
  await app.closeWindow()
  app.answer('Остаться')
  await app.answered()
  await app.click('text=Сохранить и закрыть')
  await app.ended()
  expect(
    app.sql('SELECT title FROM local_cards WHERE bundle LIKE \'%"type":"text"%\' AND title=\'Новая карточка\''),
  ).toHaveLength(1)
})

async function viewCard(html?: string) {
  await makeSmallDeck(app, undefined, html)
  await app.restart()
  await app.click('text=Карточки')
  await app.click('text=Привет')
}

test('a card whose text is a frameset is edited like any other', async () => {
  await viewCard('<frameset>Hola')
  await app.click('text=Редактировать')
  await app.find('.workspace-node')
  expect(await app.text('.workspace-node')).toContain('Hola')
  await app.closeWindow()
  await app.ended()
})

test('an editor that breaks as it opens says so, and does not hold the window', async () => {
  await viewCard()
  await app.find('text=Редактировать')
  // The editor asks for an id of its own while it is set up.
  await app.eval(() => void Object.defineProperty(crypto, 'randomUUID', { value: undefined }))
  await app.click('text=Редактировать')
  await app.find('text=Не удалось открыть редактор')
  await app.closeWindow()
  await app.ended()
})
