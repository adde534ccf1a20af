import { afterAll, beforeAll, expect, test } from 'vitest'
import { App, Key } from './driver'

let app: App
beforeAll(async () => {
  app = await App.start()
})
afterAll(() => app.close())

const title = 'Как учиться с Сорвелой'
const pictures = () =>
  app.until(() => {
    const images = [...document.querySelectorAll<HTMLImageElement>('main img')]
    const drawn = images.filter((image) => image.complete && image.naturalWidth > 0)
    if (!drawn.length || drawn.length < images.length) return undefined
    return drawn.map(({ naturalWidth, naturalHeight }) => `${naturalWidth} × ${naturalHeight}`)
  }) as Promise<string[]>

test('a new library holds the built-in deck, drawn beforehand', async () => {
  await app.find(`text=${title}`)
  expect(await pictures()).toEqual(['894 × 600'])
  await app.click(`text=${title}`)
  await app.find('text=Вспомнить полезнее, чем перечитать')
  expect([...new Set(await pictures())]).toEqual(['200 × 134'])
  expect(app.sql('SELECT count(*) FROM local_thumbnails')).toEqual(['21'])
})

test('it is read from the first card to the last', async () => {
  await app.click('text=Учить')
  for (let card = 1; card <= 20; card += 1) {
    await app.until((place) => document.body.innerText.includes(place), `${card} / 20`)
    await app.until(() => !document.querySelector('[data-generated-content-render-state=pending]'))
    expect(await app.eval(() => document.querySelectorAll('[data-text-overflow=true]').length)).toBe(0)
    if (card < 20) await app.keys(Key.Right)
  }
  await app.click('text=хорошему вопросу')
  await expect.poll(() => app.text('[role=dialog]')).toContain('Один вопрос — одна мысль')
})

test('once removed it stays away', async () => {
  await app.restart()
  await app.click(`[aria-label="Действия: ${title}"]`)
  await app.click('text=Удалить с устройства')
  await app.click('[role=dialog] .btn-danger')
  await app.find('text=В библиотеке пока нет учебных материалов.')
  await app.restart()
  await app.find('text=В библиотеке пока нет учебных материалов.')
})
