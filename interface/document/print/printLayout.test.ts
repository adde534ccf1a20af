import { expect, test } from 'vitest'
import { cutMarks, printLayout, printSettings, sheetsOf } from './printLayout'

const portrait = { width: 900, height: 1340 }
const landscape = { width: 1340, height: 900 }

test('an unknown setting has its usual value', () => {
  expect(printSettings({ perPage: '5', paper: 'a3', cards: ' 1, ,2 ' })).toEqual({
    paper: 'a4',
    paperOrientation: 'portrait',
    perPage: 4,
    cards: ['1', '2'],
  })
})

test.each([
  ['portrait cards', [portrait], '1', 'portrait', 1, 183.36],
  ['portrait cards', Array(4).fill(portrait), '4', 'portrait', 2, 94.36],
  ['landscape cards', Array(4).fill(landscape), '4', 'portrait', 1, 70.25],
  ['landscape cards on turned paper', Array(4).fill(landscape), '4', 'landscape', 2, 94.36],
  ['many portrait cards', Array(12).fill(portrait), '12', 'portrait', 4, 49.5],
  ['one landscape card among portrait ones', [portrait, portrait, portrait, landscape], '4', 'portrait', 2, 77.95],
  ['nothing', [], '8', 'portrait', 4, 1],
])('%s: %#', (_, cards, perPage, paperOrientation, columns, shortSide) => {
  const layout = printLayout(cards, printSettings({ perPage, paperOrientation }))
  expect(layout.columns).toBe(columns)
  expect(layout.shortSide).toBeCloseTo(shortSide, 1)
})

test('a last sheet with fewer cards keeps their size and gets its own cut marks', () => {
  const seven = Array(7).fill(portrait)
  const settings = printSettings({ perPage: '4' })
  expect(printLayout(seven, settings)).toEqual(printLayout(seven.slice(0, 4), settings))
  expect(sheetsOf(seven, 4).map((sheet) => sheet.length)).toEqual([4, 3])
  expect([0, 1, 2].map((index) => cutMarks(index, 3, 2))).toEqual([
    { right: false, bottom: false },
    { right: true, bottom: true },
    { right: true, bottom: true },
  ])
})
