import { afterAll, beforeAll, expect, test } from 'vitest'
import { App, Key } from './driver'
import { mutate } from './material'

const DECKS = 400

let app: App
beforeAll(async () => {
  app = await App.start()
  for (let number = 0; number < DECKS; ++number) {
    const id = `01JGZ6W2K3M4N5P6D${String(number).padStart(9, '0')}`
    // Titles of one line and of several make rows of different heights.
    const title = `Колода ${number}${number % 7 ? '' : ' о словах, которые не помещаются в одну строку плитки'}`
    await mutate(app, { kind: 'deck', action: 'create', deckKind: 'deck', id, lineId: id, title })
  }
  await app.restart()
  await app.find('.material-tile')
})
afterAll(() => app.close())

/** The first tile that is seen whole, and where. */
const place = () =>
  app.eval(() => {
    const top = document.querySelector('.app-shell__content')!.getBoundingClientRect().top
    const tiles = [...document.querySelectorAll('.material-tile')]
    const first = tiles.find((tile) => tile.getBoundingClientRect().top >= top)
    return (
      first &&
      `${first.querySelector('h3')!.textContent!.trim()} at ${Math.round(first.getBoundingClientRect().top - top)}`
    )
  })
const drawn = () => app.eval(() => document.querySelectorAll('.material-tile').length)

test('a long list draws what is near the screen, and is found again as it was left', async () => {
  for (let step = 0; step < 12; ++step) {
    await app.eval(async () => {
      document.querySelector('.app-shell__content')!.scrollTop += 700
      await new Promise((done) => setTimeout(done, 60))
    })
  }
  const left = await place()
  expect(await drawn()).toBeLessThan(60)

  await app.eval(() => {
    const title = [...document.querySelectorAll<HTMLElement>('.material-tile h3 button')]
    title.find((each) => each.getBoundingClientRect().top > 200)!.click()
  })
  await app.find('text=Добавить карточку')
  await app.keys(Key.Alt + Key.Left)
  await expect.poll(place, { timeout: 5000 }).toBe(left)
})

test('the end of the list is one jump away', async () => {
  await app.eval(() => {
    const list = document.querySelector('.app-shell__content')!
    list.scrollTop = list.scrollHeight
  })
  await app.until(() => {
    const bottom = document.querySelector('.app-shell__content')!.getBoundingClientRect().bottom
    const last = [...document.querySelectorAll('.material-tile')].at(-1)!.getBoundingClientRect().bottom
    return last <= bottom && last > bottom - 100
  })
  expect(await drawn()).toBeLessThan(60)
})
