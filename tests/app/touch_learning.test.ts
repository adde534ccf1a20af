import { afterAll, beforeAll, expect, test } from 'vitest'
import { App, Key } from './driver'
import { cardTitles, makeDeck } from './material'

let app: App
beforeAll(async () => {
  app = await App.start({ display: { width: 600, height: 820 }, touch: true })
  await makeDeck(app, 3)
  await app.restart()
  await app.resize(600, 820)
  await panelIsOpen(false)
})
afterAll(() => app.close())

const panelIsOpen = (open: boolean) =>
  app.until((wanted) => !document.querySelector('.app-shell--collapsed') === wanted, open)
const inLibrary = () => app.eval(() => !!document.querySelector('[aria-label="Действия: Столицы Европы"]'))

test('what covers the library goes with a tap beside it, which opens nothing there', async () => {
  await app.drag([60, 500], [260, 510])
  await panelIsOpen(true)
  await app.touch([[500, 400]])
  await panelIsOpen(false)

  await app.tap('[aria-label="Действия: Столицы Европы"]')
  await app.find('[role=menu]')
  await app.touch([[300, 250]])
  await app.until(() => !document.querySelector('[role=menu]'))

  await app.tap('[aria-label="Действия: Столицы Европы"]')
  await app.tap('text=Печать / PDF')
  await app.find('[role=dialog]')
  await app.touch([[300, 790]])
  await app.until(() => !document.querySelector('[role=dialog]'))
  expect(await inLibrary()).toBe(true)
})

test('the folded side panel makes and renames folders', async () => {
  await app.tap('[aria-label="Папки"]')
  await app.tap('[aria-label="Новая папка"]')
  await app.type('#library-folder input', 'Языки' + Key.Enter)
  await app.until(() => !document.querySelector('[role=dialog]'))
  await app.tap('[aria-label="Папки"]')
  await app.tap('[aria-label="Действия папки Языки"]')
  await app.tap('text=Редактировать')
  await app.type('#library-folder input', ' мира' + Key.Enter)
  await expect.poll(() => app.sql('SELECT title FROM local_folders')).toEqual(['Языки мира'])
})

test('a finger leafs through the cards and reaches the way out', async () => {
  await app.tap('text=Столицы Европы')
  await app.find('text=Добавить карточку')
  await app.tap('text=Открыть левую панель')
  await app.tap('text=Учить')
  const shown = (title: string) => app.until((wanted) => document.body.innerText.includes(wanted), `${title} — столица`)
  await shown(cardTitles[0]!)
  await app.drag([500, 450], [250, 460])
  await shown(cardTitles[1]!)
  await app.drag([250, 450], [500, 460])
  await shown(cardTitles[0]!)

  // From the edge of the window the same stroke brings the panel, which hides with a tap beside it.
  await app.drag([60, 450], [350, 460])
  await app.find('text=выйти из режима обучения')
  await app.touch([[500, 400]])
  await panelIsOpen(false)
  await app.drag([500, 450], [250, 460])
  await shown(cardTitles[1]!)
})
