import { describe, expect, it } from 'vitest'
import { editorCardZoom, followViewport, isFullScreen, keyboardHeight, type Viewport } from './viewport'

const tablet: Viewport = {
  layoutWidth: 1180,
  layoutHeight: 820,
  visualWidth: 1180,
  visualHeight: 820,
  visualOffsetLeft: 0,
  visualOffsetTop: 0,
  visualScale: 1,
  touchCapable: true,
  primaryCoarsePointer: true,
}
const withKeyboard = { ...tablet, layoutHeight: 470, visualHeight: 470 }
const zoomed = { ...tablet, visualScale: 2, visualWidth: 590, visualHeight: 410 }

it('keeps the layout while a keyboard is up, and lets it go with the last field', () => {
  const up = followViewport(tablet, withKeyboard, true)
  expect(up.viewport.layoutHeight).toBe(820)
  expect(up.change).toMatchObject({ kind: 'visual-resize', allowFitRecalculation: false })
  expect(keyboardHeight(up.viewport)).toBe(350)

  const left = followViewport(up.viewport, withKeyboard, false)
  expect(left.viewport.layoutHeight).toBe(470)
  expect(left.change).toMatchObject({ kind: 'layout-resize', allowFitRecalculation: true })
})

it('follows a window made narrower or a screen without fingers even while somebody writes', () => {
  const turned = { ...tablet, layoutWidth: 820, layoutHeight: 700 }
  expect(followViewport(tablet, turned, true).viewport.layoutHeight).toBe(700)
  const mouse = { touchCapable: false, primaryCoarsePointer: false }
  const lower = followViewport({ ...tablet, ...mouse }, { ...withKeyboard, ...mouse }, true).viewport
  expect([lower.layoutHeight, keyboardHeight(lower)]).toEqual([470, 0])
})

it('tells what two fingers do, and lays nothing out anew until they have finished', () => {
  const steps = [
    zoomed,
    { ...zoomed, visualOffsetLeft: 40 },
    { ...zoomed, visualOffsetLeft: 40, visualScale: 3, visualWidth: 393 },
    { ...zoomed, layoutWidth: 1000 },
    { ...tablet, layoutWidth: 1000, visualWidth: 1000 },
  ]
  let viewport = tablet
  const seen = steps.map((measured) => {
    const next = followViewport(viewport, measured, false)
    viewport = next.viewport
    return [next.change.kind, viewport.layoutWidth, next.change.allowFitRecalculation]
  })
  expect(seen).toEqual([
    ['browser-zoom-start', 1180, false],
    ['browser-zoom-pan', 1180, false],
    ['browser-zoom-change', 1180, false],
    ['browser-zoom-change', 1180, false],
    ['browser-zoom-return', 1000, true],
  ])
})

describe('full screen', () => {
  const desk = { touchCapable: false, primaryCoarsePointer: false }
  const sized = (layoutWidth: number, layoutHeight: number, pointer = {}): Viewport => ({
    ...tablet,
    layoutWidth,
    layoutHeight,
    ...pointer,
  })
  it.each([
    ['a narrow window, whatever is asked for', sized(700, 900, desk), false, true],
    ['a phone on its side', sized(800, 390), false, true],
    ['a desk', sized(1280, 900, desk), null, false],
    ['a desk, when asked for', sized(1280, 900, desk), true, true],
    ['a large tablet', sized(1366, 1024), null, true],
    ['a large tablet, unless asked not to', sized(1366, 1024), false, false],
  ])('%s', (_, viewport, chosen, expected) => expect(isFullScreen(viewport, chosen)).toBe(expected))
})

it('shows a whole portrait page in a low window', () => {
  const zoom = editorCardZoom({ width: 1000, height: 700 }, 'portrait')
  expect(zoom).toBe(0.44) // (700 - 100) / 1360
})
