import { afterAll, beforeAll, expect, test } from 'vitest'
import { App } from './driver'
import { addCard, makeDeck } from './material'

let app: App
beforeAll(async () => {
  app = await App.start()
})
afterAll(() => app.close())

test('a deck is laid out on sheets and handed to the print dialog', async () => {
  await makeDeck(app, 3)
  await app.restart()
  await app.click('text=Столицы Европы')
  await app.find('text=Добавить карточку')
  await app.click('[aria-label="Действия: Столицы Европы"]')
  await app.click('text=Печать / PDF')
  await app.click('text=Горизонтальная')
  await app.click('text=2')
  await app.click('text=Открыть страницу печати')
  await app.find('.deck-print-card')
  const sheets = () =>
    app.eval(() => [...document.querySelectorAll('.deck-print-sheet')].map((sheet) => sheet.childElementCount))
  const shown = await app.eval(() => ({
    summary: document.querySelector('.deck-print-page__title p')?.textContent,
    fits: [...document.querySelectorAll('.deck-print-sheet')].every((sheet) => sheet.scrollWidth <= sheet.clientWidth),
  }))
  expect(shown).toEqual({ summary: '3 карточки, 2 карточки на лист', fits: true })
  expect(await sheets()).toEqual([2, 1])

  await app.click('text=Печать / PDF')
  expect(await app.asked()).toEqual([{ print: 'a4', landscape: true }])

  // The printer must not find the pages half drawn because the library changed while the dialog was open.
  await addCard(app, 3)
  await app.eval(() => void window.dispatchEvent(new CustomEvent('native:desktop-card-window-change')))
  await new Promise((done) => setTimeout(done, 500))
  expect(await sheets()).toEqual([2, 1])
  app.answer('ok')
  await app.find('button:not(:disabled).btn-primary')
  await expect.poll(sheets).toEqual([2, 2])

  // Whoever closes the window at once still gets everything printed.
  await app.click('text=Печать / PDF')
  await app.asked(2)
  await app.closeWindow()
  await new Promise((done) => setTimeout(done, 1000))
  expect(app.pid).toBeTruthy()
  app.answer('ok')
  await app.ended()
})
