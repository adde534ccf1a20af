import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { App, Key } from './driver'
import { mutate } from './material'

let app: App
beforeAll(async () => {
  app = await App.start()
  await app.find('text=Создать колоду / подборку')
})
afterAll(() => app.close())

const focused = () => app.eval(() => document.activeElement?.textContent?.trim() || document.activeElement?.ariaLabel)

test('a dialog keeps the keyboard inside and gives it back', async () => {
  await app.eval(() =>
    [...document.querySelectorAll('button')].find(({ innerText }) => innerText.includes('О приложении'))!.focus(),
  )
  await app.keys(Key.Enter)
  await app.find('text=Сорвела для Linux')
  for (let presses = 0; presses < 8; presses += 1) await app.keys(Key.Tab)
  expect(await app.eval(() => document.activeElement!.closest('[role=dialog]') !== null)).toBe(true)
  await app.keys(Key.Escape)
  await app.until(() => !document.querySelector('[role=dialog]'))
  await expect.poll(focused).toBe('О приложении')
})

test('the help opens at the section about the screen', async () => {
  await app.click('text=Карточки')
  await app.click('text=Помощь')
  await app.find('text=Помощь по Сорвеле')
  const current = () => document.querySelector('nav [aria-current=true]')?.textContent?.trim()
  expect(await app.until(current)).toContain('Все карточки')
  const block = () => app.eval(() => document.getElementById('help-library.cards')!.getBoundingClientRect().top)
  await expect.poll(block).toBeLessThan(200)
  await app.click('text=Библиотека')
  await app.find('text=Создать колоду / подборку')
})

test('in a narrow window the side panel folds away and opens over the page', async () => {
  const panel = () => Math.round(document.querySelector('.app-shell__panel')!.getBoundingClientRect().width)
  await app.resize(360, 480)
  await app.until(() => document.querySelector('.app-shell--collapsed') !== null)
  expect(await app.eval(panel)).toBe(42)
  expect(await app.eval(() => document.documentElement.scrollWidth <= innerWidth)).toBe(true)
  await app.mouse('[title="Открыть левую панель"]')
  await app.until(() => document.querySelector('.app-shell--collapsed') === null)
  expect(await app.eval(panel)).toBe(300)
  await app.mouse('.app-shell__backdrop', { dx: 150 })
  await app.until(() => document.querySelector('.app-shell--collapsed') !== null)
  await app.resize(1080, 850)
})

test('the way to a deck drops its beginning when the window gets too narrow for it', async () => {
  await app.click('.material-tile__title > *')
  const links = (count: number) => document.querySelectorAll('.breadcrumbs li a').length === count
  await app.until(links, 1)
  await app.resize(440, 700)
  await app.until(links, 0)
  await app.resize(1080, 850)
  await app.until(links, 1)
  await app.click('text=Библиотека')
  await app.find('text=Создать колоду / подборку')
})

test('an archive handed over by a later start opens its import, and a bad one is told', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'sorvela-archive-'))
  const archive = join(folder, 'Испанский.sorvela')
  writeFileSync(archive, 'not an archive')
  expect((await app.second([archive])).status).toBe(0)
  await app.find('text=Не удалось импортировать колоду')
  expect(await app.text('[role=dialog]')).toContain('Выбрать другой файл')
  await app.click('text=Закрыть')
  await app.until(() => !document.querySelector('[role=dialog]'))
  rmSync(folder, { recursive: true })
})

test('coming back finds the list as it was left: filtered, and as far down', async () => {
  for (let number = 10; number < 50; number += 1) {
    const id = `01JGZ6W2K3M4N5P7D0000000${number}`
    await mutate(app, { kind: 'deck', action: 'create', deckKind: 'deck', id, lineId: id, title: `Колода ${number}` })
  }
  await app.restart()
  await app.click('text=Колоды')
  await app.find('text=Сбросить фильтры')
  // Only what is near the screen is drawn. Which deck is the last one depends on the second it was made in.
  await app.until(() => {
    const list = document.querySelector('.app-shell__content')!
    list.scrollTo(0, 1e6)
    const last = [...document.querySelectorAll('article')].at(-1)?.getBoundingClientRect().bottom ?? 0
    return list.scrollTop > 1000 && last > innerHeight - 200 && last < innerHeight
  })
  const place = () => app.eval(() => document.querySelector('.app-shell__content')!.scrollTop)
  const left = await place()

  for (const back of [() => app.click('text=Библиотека'), () => app.keys(Key.Alt + Key.Left)]) {
    await app.eval(() => [...document.querySelectorAll<HTMLElement>('article h3 button')].at(-2)!.focus())
    await app.keys(Key.Enter)
    await app.find('text=Добавить карточку')
    await expect.poll(place).toBe(0)
    await back()
    await app.find('text=Сбросить фильтры')
    await expect.poll(place).toBeGreaterThan(left - 200)
    await app.find('[aria-label^="Открыть колоду"]:focus')
  }
  // A new choice starts at the top.
  await app.click('text=Все')
  await expect.poll(place).toBe(0)
})
