import { expect, it } from 'vitest'
import { fitToolbar, keyboardShift, placeBlockBar } from './toolbarLayout'

it('shrinks the toolbar a little before it hides a group', () => {
  const groups = [2, 8, 7]
  const fits = [700, 620, 500, 200].map((room) => fitToolbar(groups, room))
  expect(fits.map((fit) => fit.level)).toEqual([0, 0, 1, 2])
  expect(fits[1]!.scale).toBeLessThan(1)
  expect(fits.every((fit) => fit.scale >= 0.84)).toBe(true)
})

it.each([
  ['above a wide block', { x: 100, y: 200, w: 600, h: 100 }, { direction: 'horizontal', left: 100, top: 150 }],
  ['below one at the top', { x: 100, y: 10, w: 600, h: 100 }, { direction: 'horizontal', top: 118 }],
  ['left of a narrow block', { x: 300, y: 200, w: 100, h: 100 }, { direction: 'vertical', left: 250 }],
  ['right of one at the left edge', { x: 5, y: 200, w: 100, h: 100 }, { direction: 'vertical', left: 113 }],
  ['inside the view for a block that fills it', { x: 0, y: 0, w: 1000, h: 700 }, { direction: 'horizontal', top: 0 }],
])('puts the bar %s', (_, block, expected) => {
  expect(placeBlockBar(block, 500, { x: 0, y: 0, w: 1000, h: 700 }, null)).toMatchObject(expected)
})

it('moves the page so that a keyboard covers neither the block nor the line being written', () => {
  const room = { from: -20, to: 400 }
  const shift = (from: number, to: number, line: number) =>
    keyboardShift({ from, to }, { from: line, to: line + 20 }, room)
  expect(shift(100, 300, 150)).toBe(0)
  expect(shift(500, 600, 510)).toBe(208)
  expect(shift(20, 200, 30)).toBe(-22) // its bar would lie above the stage
  // Too tall to be seen whole: the last line stands right above the keyboard.
  expect(shift(60, 900, 870)).toBe(498)
})
