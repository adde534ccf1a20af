import { beforeEach, describe, expect, it, vi } from 'vitest'
import { newDocument, newDrawingNode } from '@/document/factories'
import { pagePoints, storedPoints } from '@/document/drawing'
import type { DrawingStroke } from '@/document/types'
import type { CopiedStrokes } from '../model/internalClipboard'
import { DrawingController, drawingMessages, turnedStrokes } from './drawingController'
import { StrokeSimplifier } from './strokeSimplifier'

const page = newDocument('landscape').card

function setup(strokes: DrawingStroke[] = []) {
  const node = { ...newDrawingNode({ card: page }), strokes }
  const warn = vi.fn()
  let copied: CopiedStrokes | null = null
  let left = false
  const drawing = new DrawingController({
    cardId: () => 'card',
    page: () => page,
    zoom: () => 1,
    node: () => (left ? null : node),
    strokes: () => node.strokes,
    replace: (_, next) => ((node.strokes = next), true),
    warn,
    copied: () => copied,
    copy: (strokes) => (copied = strokes),
  })
  const drag = (...points: [number, number][]) => {
    const [first, ...rest] = points.map(([x, y]) => ({ x, y }))
    if (!drawing.pointerDown(1, first!)) return
    drawing.pointerMove(1, rest)
    drawing.pointerUp(1, rest.at(-1) ?? first!)
  }
  return { node, warn, drawing, drag, leave: () => ((left = true), drawing.reset()) }
}

const stroke = (...points: [number, number][]): DrawingStroke => ({
  color: 'ink',
  width: 'medium',
  points: storedPoints(
    points.map(([x, y]) => ({ x, y })),
    page,
  ),
})

beforeEach(() => void vi.useFakeTimers())

it('keeps a stroke whose drawing is left at once', () => {
  const { node, drag, leave } = setup()
  drag([50, 50], [200, 90])
  leave()
  vi.runAllTimers()
  expect(node.strokes).toHaveLength(1)
})

it('drops points of a straight line but keeps corners and crossings', () => {
  const line = new StrokeSimplifier({ x: 0, y: 0 })
  for (let x = 1; x <= 8; x++) line.add({ x, y: 0 })
  for (let y = 1; y <= 8; y++) line.add({ x: 8, y })
  expect(line.points).toEqual([
    { x: 0, y: 0 },
    { x: 8, y: 0 },
    { x: 8, y: 8 },
  ])
  line.add({ x: 0, y: 0 })
  expect(line.points.at(-1)).toEqual({ x: 0, y: 0 })
})

describe('drawing', () => {
  it('stores a stroke between events and ends it at the page edge', async () => {
    const { node, drawing, drag } = setup()
    drag([100, 100], [2000, 100], [100, 500])
    expect([node.strokes.length, drawing.pending.length]).toEqual([0, 1])
    const settled = drawing.waitForStrokes()
    vi.runAllTimers()
    await settled
    const end = pagePoints(node.strokes[0]!, page).at(-1)!
    expect([Math.round(end.x), Math.round(end.y)]).toEqual([1338, 100])
  })

  it('refuses the ninth stroke while eight are waiting', () => {
    const { drawing, drag, warn } = setup()
    for (let count = 0; count < 9; count++) drag([100, 100], [200, 100 + count])
    expect(drawing.pending).toHaveLength(8)
    expect(warn).toHaveBeenCalledWith(drawingMessages.busy)
  })
})

describe('selecting strokes', () => {
  const two = () => [stroke([100, 100], [200, 100]), stroke([100, 400], [200, 400])]

  it('takes what the lasso encloses, or the stroke under a click', async () => {
    const { drawing, drag } = setup(two())
    drawing.setMode('select')
    drag([50, 50], [300, 50], [300, 200], [50, 200])
    await vi.runAllTimersAsync()
    expect([...drawing.selected]).toEqual([0])
    drag([150, 401], [151, 402])
    expect([...drawing.selected]).toEqual([1])
  })

  it('moves and turns them, but never over the edge', () => {
    const { node, drawing, drag, warn } = setup(two())
    drawing.setMode('select')
    drag([150, 100])
    drag([150, 100], [150, 160])
    expect(pagePoints(node.strokes[0]!, page)[0]!.y).toBeCloseTo(160, 0)
    drag([150, 160], [1330, 160])
    expect(warn).toHaveBeenCalledWith(drawingMessages.edge)
    expect(drawing.invalidTransform).toBe(true)
    expect(pagePoints(node.strokes[0]!, page)[0]!.x).toBeCloseTo(100, 0)
  })

  it('pastes a copy beside its original, not over it', () => {
    const { node, drawing, drag } = setup(two())
    drawing.setMode('select')
    drag([150, 100])
    drawing.copy()
    drawing.paste()
    drawing.paste()
    const starts = node.strokes.slice(2).map((each) => Math.round(pagePoints(each, page)[0]!.x))
    expect([starts, [...drawing.selected]]).toEqual([[120, 140], [3]])
  })

  it('refuses a width that would leave the page', () => {
    const { drawing, warn, node, drag } = setup([stroke([3, 100], [3, 200])])
    drawing.setMode('select')
    drag([3, 150])
    drawing.setStyle({ width: 'wide-marker-36' })
    expect(warn).toHaveBeenCalledWith(drawingMessages.wide)
    drawing.setStyle({ color: 'accent' })
    expect(node.strokes[0]).toMatchObject({ color: 'accent', width: 'medium' })
  })
})

it('keeps copied strokes upright on a page of the other orientation', () => {
  const [moved] = turnedStrokes(
    { strokes: [stroke([600, 400], [700, 400])], orientation: 'landscape' },
    newDocument('portrait').card,
  )!
  const [a, b] = pagePoints(moved!, newDocument('portrait').card)
  expect(Math.round(b!.x - a!.x)).toBe(100)
  expect(Math.round(b!.y - a!.y)).toBe(0)
})
