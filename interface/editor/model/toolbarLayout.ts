import { clamp, type Box } from './blockGeometry'

const button = 35
const divider = 11
const padding = 12
/** Arrows beside menu buttons, which don't shrink. */
const slack = 18
const smallest = 0.84

/**
 * How many groups of tools move into the overflow menu, last group first, and how much the rest shrinks. Shrinking a
 * little comes before hiding anything; `largest` is how much they may grow for fingers.
 */
export function fitToolbar(groups: readonly number[], room: number, largest = 1): { level: number; scale: number } {
  for (let level = 0; level <= groups.length; level++) {
    const shown = groups.slice(0, groups.length - level)
    const tools = shown.reduce((sum, count) => sum + count, 0) + (level ? 1 : 0)
    const dividers = Math.max(0, shown.length - 1 + (level ? 1 : 0)) * divider
    const scale = Math.floor(((room - dividers - padding - slack) / (tools * button)) * 100) / 100
    if (scale >= smallest) return { level, scale: Math.min(largest, scale) }
  }
  return { level: groups.length, scale: smallest }
}

/** A stretch from top to bottom. */
export interface Span {
  from: number
  to: number
}

export interface BarPlace {
  direction: 'horizontal' | 'vertical'
  left: number
  top: number
  /** The bar scrolls when it is longer than its place. */
  length: number
}

export const barThickness = (touch: boolean) => (touch ? 46 : 42)
const gap = 8
/** How far a bar may reach past the end of its block before it stands up beside it. */
const overhang = 60

/**
 * Puts the block's toolbar above the block, below it when there is no room, and beside a block narrower than the bar.
 * All boxes are in pixels of the page area; `visible` is the part of it that can be seen.
 */
export function placeBlockBar(
  block: Box,
  length: number,
  visible: Box,
  turned: BarPlace['direction'] | null,
  {
    touch = false,
    row = false,
  }: { touch?: boolean; /** It lies above or below whatever its length. */ row?: boolean } = {},
): BarPlace {
  const thickness = barThickness(touch)
  const needed = thickness + gap
  const above = block.y - visible.y >= needed
  const below = visible.y + visible.h - block.y - block.h >= needed
  const left = block.x - visible.x
  const right = visible.x + visible.w - block.x - block.w
  const beside = Math.max(left, right) >= needed && !row && (block.w + overhang < length || (!above && !below))
  const direction = turned ?? (beside ? 'vertical' : 'horizontal')
  if (direction === 'horizontal') {
    const size = Math.min(length, visible.w)
    const top = above ? block.y - needed : below ? block.y + block.h + gap : visible.y
    return { direction, length: size, top, left: clamp(block.x, visible.x, visible.x + visible.w - size) }
  }
  const size = Math.min(length, visible.h)
  const onLeft = left >= needed || left > right
  return {
    direction,
    length: size,
    left: clamp(onLeft ? block.x - needed : block.x + block.w + gap, visible.x, visible.x + visible.w - thickness),
    top: clamp(block.y, visible.y, Math.max(visible.y, visible.y + visible.h - size)),
  }
}

/**
 * How far the page moves up so that a block, its bar and `caret`, the line being written, stand clear of an on-screen
 * keyboard. `room` is what the keyboard leaves of the page's surroundings; all heights are in pixels of the page area.
 */
export function keyboardShift(block: Span, caret: Span | null, room: Span): number {
  const margin = 8
  const bar = barThickness(true) + gap
  const whole = { from: block.from - bar, to: block.to }
  const space = room.to - room.from - 2 * margin
  // Of a block too tall to be seen whole, the line being written counts; its bar stays at the top of the room.
  const shown = whole.to - whole.from > space && caret ? { from: caret.from - bar, to: caret.to } : whole
  const up = shown.to - (room.to - margin)
  const atMost = shown.from - (room.from + margin)
  return Math.round(Math.min(atMost, Math.max(up, Math.min(0, atMost))))
}
