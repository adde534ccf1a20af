import { afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { installTouchPointers } from './touchPointers'

let target: HTMLElement
let seen: string[]

beforeAll(() => {
  installTouchPointers()
  for (const type of ['pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const) {
    window.addEventListener(type, ({ clientX, pointerType }) => seen.push(`${type} ${pointerType} ${clientX}`))
  }
})
beforeEach(() => {
  seen = []
  target = document.body.appendChild(document.createElement('div'))
})
afterEach(() => target.remove())

/** One event for the fingers at these places; answers whether the web view may scroll and click. */
function touch(type: string, changed: Record<number, number>, held = Object.keys(changed).length) {
  const event = new Event(type, { bubbles: true, cancelable: true })
  const changedTouches = Object.entries(changed).map(([id, clientX]) => ({
    identifier: Number(id),
    clientX,
    clientY: 50,
    target,
  }))
  Object.assign(event, { changedTouches, touches: Array.from({ length: held }) })
  return target.dispatchEvent(event)
}

it('tells of a drag as of one with the mouse, and keeps the web view from scrolling with it', () => {
  touch('touchstart', { 1: 10 })
  expect(touch('touchmove', { 1: 14 })).toBe(true) // still a tap
  expect(touch('touchmove', { 1: 40 })).toBe(false)
  expect(touch('touchstart', { 2: 300 }, 2)).toBe(true) // a resting hand
  expect(touch('touchmove', { 1: 60 })).toBe(false)
  touch('touchend', { 1: 60 }, 1)
  touch('touchend', { 2: 300 }, 0)
  expect(seen).toEqual(['pointerdown touch 10', 'pointermove touch 40', 'pointermove touch 60', 'pointerup touch 60'])
})

it('leaves two fingers to the web view', () => {
  touch('touchstart', { 1: 10 })
  touch('touchstart', { 2: 90 }, 2)
  expect(touch('touchmove', { 1: 0, 2: 150 }, 2)).toBe(true)
  expect(seen).toEqual(['pointerdown touch 10', 'pointercancel touch 10'])
  touch('touchend', { 1: 0, 2: 150 }, 0)
})

it('leaves a drag along a list to the list, unless what it began on is dragged itself', () => {
  const list = target
  Object.assign(list.style, { overflowX: 'auto' })
  Object.defineProperties(list, { scrollWidth: { value: 900 }, clientWidth: { value: 100 } })
  touch('touchstart', { 1: 10 })
  expect(touch('touchmove', { 1: 60 })).toBe(true)
  expect(seen.at(-1)).toBe('pointercancel touch 60')
  touch('touchend', { 1: 60 }, 0)

  target = list.appendChild(document.createElement('div'))
  target.style.setProperty('touch-action', 'none')
  touch('touchstart', { 1: 10 })
  expect(touch('touchmove', { 1: 60 })).toBe(false)
  touch('touchend', { 1: 60 }, 0)
  list.remove()
})
