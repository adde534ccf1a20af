import { afterAll, beforeAll, expect, test } from 'vitest'
import { App, Key } from './driver'
import { cardId, cardTitles, deckId, library, makeDeck, mutate } from './material'

let app: App
beforeAll(async () => {
  app = await App.start({ display: { width: 1400, height: 960 } })
  await makeDeck(app, 2)
})
afterAll(() => app.close())

const title = () => app.eval(() => document.querySelector<HTMLInputElement>('.workspace-title')?.value)
const tool = (label: string) => app.click(`button[aria-label="${label}"]`)

test('the Tab key goes through the editor, never through the page behind it', async () => {
  await app.restart()
  await app.click('text=Столицы Европы')
  await app.click(`text=${cardTitles[0]}`)
  await app.find('.card-editor-shell:focus')
  await app.find('.workspace-page')
  const reached = () => app.eval(() => document.activeElement?.getAttribute('aria-label'))
  await app.keys(Key.Tab)
  expect(await reached()).toBe('Следующая карточка')
  await app.mouse('.workspace-page', { dy: 200 })
  await app.keys(Key.Shift + Key.Tab)
  expect(await reached()).toBe('Настройки карточки')
  await app.eval(() => (document.activeElement as HTMLElement).blur()) // as when its button goes
  await app.keys(Key.Tab)
  expect(await reached()).toBe('Следующая карточка')
})

test('unsaved work is asked about on every way out of the editor', async () => {
  await app.restart()
  await app.click('text=Столицы Европы')
  await app.click(`text=${cardTitles[0]}`)
  await app.find('.workspace-page')
  await tool('Настройки карточки') // of a card without a description
  await app.find('text=Описание карточки')
  await app.click('text=Отмена')
  await tool('Следующая карточка')
  await expect.poll(title).toBe(cardTitles[1])

  await tool('Добавить таблицу')
  await tool('Предыдущая карточка')
  await app.click('text=Остаться')
  expect(await title()).toBe(cardTitles[1])
  await tool('Предыдущая карточка')
  await app.click('text=Сохранить и перейти')
  await expect.poll(title).toBe(cardTitles[0])

  await tool('Добавить код')
  await tool('Следующая карточка')
  await app.click('text=Не сохранять')
  await expect.poll(title).toBe(cardTitles[1])
  await tool('Предыдущая карточка')
  await expect.poll(title).toBe(cardTitles[0])

  await tool('Добавить код')
  await app.eval(() => history.back())
  await app.click('text=Не сохранять')
  await expect.poll(title).toBeNull()
  const kinds = app.sql(`SELECT group_concat(json_extract(n.value, '$.type')) FROM local_cards c,
    json_each(c.bundle, '$.document.nodes') n WHERE c.deck_id = '${deckId}' GROUP BY c.id ORDER BY c.id`)
  expect(kinds).toEqual(['text', 'text,table'])
})

test('cards of the built-in deck, next in the list, are only read', async () => {
  await app.restart()
  await app.click('text=Карточки')
  await app.find('.card-tile__title')
  const last = await app.eval((own) => {
    const titles = [...document.querySelectorAll('.card-tile__title')].map((tile) => tile.textContent!.trim())
    return titles.findLast((each) => own.includes(each))!
  }, cardTitles)
  await app.click(`text=${last}`)
  await app.click('text=Редактировать')
  await app.find('.workspace-page')
  await tool('Следующая карточка')
  await app.find('text=Просмотр карточки')
  await tool('Предыдущая карточка')
  await expect.poll(title).toBe(last)
})

test('the way back from a linked card ends with the next step through the list', async () => {
  type Card = { localRevision: number; bundle: { document: { nodes: { content: { html: string } }[] } } }
  const { localRevision, bundle } = await library<Card>(app, { type: 'card', id: cardId(0) })
  bundle.document.nodes[0]!.content.html += `<p><a data-card-id="${cardId(1)}">${cardTitles[1]}</a></p>`
  const change = { kind: 'card', action: 'update', id: cardId(0), expectedLocalRevision: localRevision, bundle }
  await mutate(app, { ...change, uploads: {} })
  await app.restart()
  const back = 'Вернуться к предыдущей карточке'
  await app.click('text=Столицы Европы')
  await app.click(`text=${cardTitles[0]}`)
  // A tile answers once its card is known.
  await app.click('.link-tile[aria-disabled="false"]')
  await app.click('.link-tile')
  await expect.poll(title).toBe(cardTitles[1])
  await app.find(`text=${back}`)
  await tool('Предыдущая карточка')
  await expect.poll(title).toBe(cardTitles[0])
  await app.until((label) => !document.querySelector(`[aria-label="${label}"]`), back)
})
