import { afterAll, beforeAll, expect, test } from 'vitest'
import { App } from './driver'
import { makeDeck } from './material'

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
  const shown = await app.eval(() => ({
    summary: document.querySelector('.deck-print-page__title p')?.textContent,
    sheets: [...document.querySelectorAll('.deck-print-sheet')].map((sheet) => sheet.childElementCount),
    fits: [...document.querySelectorAll('.deck-print-sheet')].every((sheet) => sheet.scrollWidth <= sheet.clientWidth),
  }))
  expect(shown).toEqual({ summary: '3 карточки, 2 карточки на лист', sheets: [2, 1], fits: true })

  await app.click('text=Печать / PDF')
  expect(await app.asked()).toEqual([{ print: 'a4', landscape: true }])
  app.answer('ok')
  await app.find('button:not(:disabled).btn-primary')
})
