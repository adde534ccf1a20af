import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { App, Key } from './driver'
import { makeDeck, mutate, removeBuiltInDeck } from './material'

let app: App
beforeAll(async () => {
  app = await App.start()
  await removeBuiltInDeck(app)
})
afterAll(() => app.close())

const decks = () =>
  app.sql(
    "SELECT title||' in '||coalesce((SELECT title FROM local_folders WHERE id=folder_id),'-') FROM local_decks ORDER BY title",
  )
const gone = (target: string) => app.until((selector) => !document.querySelector(selector), target)

test('a folder tree, a deck in it, a new name and another folder', async () => {
  await app.click('text=Новая папка')
  await app.type('#library-folder input', 'Биология' + Key.Enter)
  await app.mouse('[title="Биология"]')
  await app.click('[aria-label="Действия папки Биология"]')
  await app.click('text=Добавить дочернюю')
  await app.type('#library-folder input', 'Клетка' + Key.Enter)
  await app.find('[title="Клетка"]')

  await app.click('text=Создать колоду / подборку')
  await app.type('#create-material input', 'Органоиды' + Key.Enter)
  await app.find('text=Создать карточку')
  expect(decks()).toEqual(['Органоиды in Биология'])

  await app.click('text=Отмена')
  await app.click('text=Библиотека')
  await app.click('[aria-label="Действия: Органоиды"]')
  await app.click('text=Редактировать')
  await app.type('#edit-material input', ' клетки')
  await app.click('.folder-picker .select')
  await app.click('.picker-panel [title="Клетка"]')
  await app.click('text=Сохранить')
  await app.find('text=Органоиды клетки')
  expect(decks()).toEqual(['Органоиды клетки in Клетка'])
})

test('the keyboard alone makes a deck and deletes it after the question', async () => {
  const focused = () =>
    app.eval(() => document.activeElement?.textContent?.trim() || document.activeElement?.getAttribute('aria-label'))
  const tabTo = async (name: string) => {
    for (let step = 0; step < 60; ++step) {
      if ((await focused()) === name) return
      await app.keys(Key.Tab)
    }
    throw new Error(`the keyboard never reached ${name}`)
  }
  await tabTo('Создать колоду / подборку')
  await app.keys(Key.Enter)
  await app.find('#create-material')
  await app.keys('Лишняя')
  await app.keys(Key.Control + 'a')
  await app.keys(Key.Delete)
  await app.keys(Key.Control + 'z')
  app.sql("CREATE TRIGGER fault BEFORE INSERT ON local_decks BEGIN SELECT RAISE(ABORT,'fault'); END")
  await app.keys(Key.Enter)
  await app.find('[role=dialog] [role=alert]')
  app.sql('DROP TRIGGER fault')
  await app.keys(Key.Enter)
  await app.find('[role=dialog] input:focus')
  await app.keys('Первая' + Key.Enter)
  await app.find('.card-editor-shell')
  await app.keys(Key.Escape)
  await gone('[role=dialog]')
  await tabTo('Библиотека')
  await app.keys(Key.Enter)
  await app.find('[aria-label="Действия: Лишняя"]')
  await tabTo('Действия: Лишняя')
  await app.keys(Key.Enter)
  await app.find('[role=menu] :focus')
  await app.keys(Key.End + Key.Enter)
  await app.find('text=Удалить навсегда')
  await tabTo('Удалить навсегда')
  await app.keys(Key.Enter)
  await app.find('text=Материал удалён')
  await app.keys(Key.Escape)
  await gone('[role=dialog]')
  expect(decks()).toEqual(['Органоиды клетки in Клетка'])
})

test('finds a card by any form of its words, and gathers cards into a selection', async () => {
  await makeDeck(app, 3)
  await app.click('text=Карточки')
  await app.type('[placeholder="Текст карточки"]', 'столицей Италии')
  await app.find('text=Рим')
  await app.until(() => document.querySelectorAll('.card-tile').length === 1)

  await app.click('[aria-label="Действия карточки «Рим»"]')
  await app.click('text=Включена в подборки (0)')
  await app.type('[placeholder="Название новой подборки"]', 'К экзамену' + Key.Enter)
  await app.find('.check-list input:checked')
  await app.click('text=Открыть')
  await app.find('text=Рим')

  // Emptied, the selection is deleted; the card stays in its deck.
  await app.click('[aria-label="Действия карточки «Рим»"]')
  await app.click('text=Убрать из подборки')
  await app.click('text=Убрать')
  await app.find('text=Создать колоду / подборку')
  expect(app.sql('SELECT count(*) FROM local_cards')).toEqual(['3'])
  expect(decks()).toEqual(['Органоиды клетки in Клетка', 'Столицы Европы in -'])
})

test('a deck leaves as a file, is deleted, and comes back', async () => {
  const archive = join(app.data, 'столицы.sorvela')
  await app.click('[aria-label="Действия: Столицы Европы"]')
  await app.click('text=Экспорт колоды')
  await app.click('text=Экспортировать')
  app.answer(archive)
  await app.find('text=Файл сохранён')
  await app.click('text=Готово')
  await gone('[role=dialog]')

  await app.click('text=Столицы Европы')
  await app.find('text=Рим')
  await app.click('[aria-label="Действия: Столицы Европы"]')
  await app.click('text=Удалить')
  await app.click('text=Удалить навсегда')
  await app.find('text=Создать колоду / подборку')
  expect(decks()).toEqual(['Органоиды клетки in Клетка'])

  await app.click('text=Импорт колоды')
  await app.click('text=Выбрать файл')
  app.answer(archive)
  await app.click('text=Открыть колоду')
  await app.find('text=Рим')
  expect(decks()).toEqual(['Органоиды клетки in Клетка', 'Столицы Европы in -'])
})

test('all of it is there after a restart', async () => {
  await app.restart()
  await app.click('text=Столицы Европы')
  await app.find('text=Рим')
})

test('half an emoji, left by a cut, does not keep an edit from being saved', async () => {
  const id = '01JGZ6W2K3M4N5P6Q7R8S9T0VE'
  await mutate(app, { kind: 'deck', action: 'create', deckKind: 'deck', id, lineId: id, title: 'Лес 🌲\ud83c' })
  expect(app.sql(`SELECT title FROM local_decks WHERE id='${id}'`)).toEqual(['Лес 🌲\ufffd'])
})
