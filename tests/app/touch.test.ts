import { afterAll, beforeAll, expect, test } from 'vitest'
import { App } from './driver'
import { cardTitles, makeDeck } from './material'

let app: App
beforeAll(async () => {
  app = await App.start({ display: { width: 1180, height: 820 }, touch: true })
  await makeDeck(app, 2)
  await app.restart()
  await app.resize(1180, 820)
  await app.click('text=Столицы Европы')
  await app.click(`text=${cardTitles[0]}`)
  await app.find('.workspace-page')
})
afterAll(() => app.close())

const box = (selector: string) =>
  app.eval((wanted) => {
    const { left, top, width, height } = document.querySelector(wanted)!.getBoundingClientRect()
    return { left, top, center: [left + width / 2, top + height / 2] as [number, number] }
  }, selector)

test('a finger moves a block, and two taps open it to write', async () => {
  const before = await box('.workspace-node')
  const [x, y] = before.center
  await app.drag([x, y], [x + 120, y + 220])
  await expect.poll(async () => (await box('.workspace-node')).left).toBeGreaterThan(before.left + 60)
  expect((await box('.workspace-node')).top).toBeGreaterThan(before.top + 40)

  const place = (await box('.workspace-node')).center
  await app.touch([place])
  await app.touch([place])
  await app.find('.block-toolbar--touch')
  await app.keys('!')
  expect(await app.text('.workspace-node--editing')).toContain('Франция.!')
})

test('an on-screen keyboard leaves the page its size and what is written in sight', async () => {
  const { left } = await box('.workspace-page')
  await app.resize(1180, 430)
  await expect
    .poll(() => app.eval(() => document.querySelector<HTMLElement>('.workspace-area')!.style.transform))
    .toContain('translateY')
  expect((await box('.workspace-page')).left).toBe(left)
  const caret = await app.eval(() => getSelection()!.getRangeAt(0).getBoundingClientRect().bottom)
  expect(caret).toBeLessThan(430)
  await app.resize(1180, 820)
  await expect.poll(async () => (await box('.workspace-page')).top).toBeGreaterThan(50)
})

test('two fingers enlarge the page and keep the caret; one draws', async () => {
  const apart = (distance: number): [number, number][] => [
    [600 - distance, 700],
    [600 + distance, 700],
  ]
  const scale = () => app.eval(() => visualViewport!.scale)
  // The web view lets a quick pinch pass unheeded now and then.
  const pinch = async (distances: number[]) => {
    await app.touch(...distances.map(apart))
    return scale()
  }
  await expect.poll(() => pinch([30, 34, 38, 42, 46, 50, 54, 58, 62])).toBeGreaterThan(1.5)
  expect(await app.eval(() => document.activeElement?.closest('.workspace-node--editing') !== null)).toBe(true)
  await expect.poll(() => pinch([120, 105, 90, 75, 60, 50, 40, 30, 20])).toBe(1)

  await app.click('button[aria-label="Рисунок"]')
  await app.find('.drawing-surface')
  await app.drag([500, 500], [700, 600])
  await app.click('button[aria-label="Рисунок"]')
  await app.find('.node-drawing path')
})
