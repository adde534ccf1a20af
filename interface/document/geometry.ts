import { gridCell } from './page'
import type { ShapeLine, ShapeNode } from './types'

export interface Point {
  x: number
  y: number
}

export const defaultShapeLine: ShapeLine = { x1: 0, y1: 100, x2: 100, y2: 0 }

function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value))
}

/** The largest box with the image's proportions that leaves a cell free on every side of the page. */
export function fitImageSize(
  image: { width: number; height: number },
  page: { width: number; height: number },
  cell = gridCell,
): { w: number; h: number } {
  const columns = Math.floor(page.width / cell) - 2
  const rows = Math.floor(page.height / cell) - 2
  const scale = Math.min(columns / Math.max(1, image.width), rows / Math.max(1, image.height))
  return {
    w: clamp(Math.round(image.width * scale), 1, columns),
    h: clamp(Math.round(image.height * scale), 1, rows),
  }
}

/** The shape as drawn by a drag between two cell positions. */
export function shapeFromDrag(
  shape: ShapeNode,
  start: Point,
  end: Point,
  columns: number,
  rows: number,
  { minimum = 1, minimumLine = minimum }: { minimum?: number; minimumLine?: number } = {},
): ShapeNode {
  const linear = shape.shape === 'line' || shape.shape === 'arrow'
  const span = (from: number, to: number, count: number) => {
    const least = Math.min(from, to)
    const length = Math.abs(to - from)
    if (linear) {
      const size = Math.min(count, Math.max(length, minimumLine))
      return { start: clamp(least - (size - length) / 2, 0, count - size), size }
    }
    const size = Math.min(count, length || minimum)
    return { start: clamp(least, 0, count - size), size }
  }
  const across = span(start.x, end.x, columns)
  const down = span(start.y, end.y, rows)
  const drawn: ShapeNode = { ...shape, x: across.start, y: down.start, w: across.size, h: down.size }
  if (!linear) return drawn

  const percent = (value: number, { start, size }: { start: number; size: number }) => ((value - start) / size) * 100
  drawn.line =
    start.x === end.x && start.y === end.y
      ? { ...defaultShapeLine }
      : {
          x1: percent(start.x, across),
          y1: percent(start.y, down),
          x2: percent(end.x, across),
          y2: percent(end.y, down),
        }
  return drawn
}
