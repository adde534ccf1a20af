import type { Point } from './geometry'
import { standardPage } from './page'
import { colors, opacities, strokeWidths } from './palette'
import { strokeWidthPixels } from './tokens'
import type { DrawingStroke, StrokeWidthToken } from './types'

/**
 * Strokes are stored in a frame of 4096 × 4096 units that belongs to the portrait page and turns with it: a landscape page
 * shows the same drawing rotated a quarter turn.
 */
const drawingFrame = 4096
export const maxStrokes = 2048
export const maxDrawingPoints = 24_000

const portrait = standardPage('portrait')

export interface DrawingPage {
  width: number
  height: number
}

export interface Bounds {
  left: number
  top: number
  right: number
  bottom: number
}

function turned(page: DrawingPage): boolean {
  return page.width > page.height
}

function toPagePoint(x: number, y: number, page: DrawingPage): Point {
  return turned(page)
    ? { x: ((drawingFrame - y) * page.width) / drawingFrame, y: (x * page.height) / drawingFrame }
    : { x: (x * page.width) / drawingFrame, y: (y * page.height) / drawingFrame }
}

export function pagePoints(stroke: DrawingStroke, page: DrawingPage): Point[] {
  const points: Point[] = []
  for (let i = 0; i + 1 < stroke.points.length; i += 2) {
    points.push(toPagePoint(stroke.points[i]!, stroke.points[i + 1]!, page))
  }
  return points
}

/** Page coordinates as they are stored: whole units, no point twice in a row. */
export function storedPoints(points: readonly Point[], page: DrawingPage): number[] {
  const stored: number[] = []
  for (const point of points) {
    const across = (point.x * drawingFrame) / page.width
    const down = (point.y * drawingFrame) / page.height
    const x = unit(turned(page) ? down : across)
    const y = unit(turned(page) ? drawingFrame - across : down)
    if (stored.length === 0 || stored.at(-2) !== x || stored.at(-1) !== y) stored.push(x, y)
  }
  return stored
}

function unit(value: number): number {
  return Math.min(drawingFrame, Math.max(0, Math.round(value)))
}

/** How far the middle of a stroke must stay from the edges of the frame, so that its ink stays on the page. */
export function strokeMargins(width: StrokeWidthToken): Point {
  const pixels = strokeWidthPixels(width, 'medium')
  return {
    x: Math.ceil((pixels * drawingFrame) / (2 * portrait.width)),
    y: Math.ceil((pixels * drawingFrame) / (2 * portrait.height)),
  }
}

export function isValidStroke(stroke: unknown): stroke is DrawingStroke {
  const { color, width, opacity, points } = (stroke ?? {}) as Record<string, unknown>
  return (
    typeof color === 'string' &&
    color !== 'transparent' &&
    Object.hasOwn(colors, color) &&
    typeof width === 'string' &&
    Object.hasOwn(strokeWidths, width) &&
    (opacity === undefined || (typeof opacity === 'string' && Object.hasOwn(opacities, opacity))) &&
    Array.isArray(points) &&
    points.length >= 2 &&
    points.length % 2 === 0 &&
    points.length <= 2 * maxDrawingPoints &&
    points.every((value) => Number.isInteger(value) && value >= 0 && value <= drawingFrame)
  )
}

export function keepsMargins(stroke: DrawingStroke): boolean {
  const margins = strokeMargins(stroke.width)
  return stroke.points.every((value, index) => {
    const margin = index % 2 ? margins.y : margins.x
    return value >= margin && value <= drawingFrame - margin
  })
}

export function hitsStroke(stroke: DrawingStroke, point: Point, page: DrawingPage, tolerance = 0): boolean {
  const points = pagePoints(stroke, page)
  const reach = strokeWidthPixels(stroke.width, 'medium') / 2 + tolerance
  if (points.length === 1) return distanceToSegment(point, points[0]!, points[0]!) <= reach
  return points.some((end, index) => index > 0 && distanceToSegment(point, points[index - 1]!, end) <= reach)
}

function distanceToSegment(point: Point, from: Point, to: Point): number {
  const dx = to.x - from.x
  const dy = to.y - from.y
  const length = dx * dx + dy * dy
  const share = length && Math.min(1, Math.max(0, ((point.x - from.x) * dx + (point.y - from.y) * dy) / length))
  return Math.hypot(point.x - from.x - share * dx, point.y - from.y - share * dy)
}

/** The inked area in page coordinates, or nothing without strokes. */
export function strokeBounds(strokes: readonly DrawingStroke[], page: DrawingPage): Bounds | undefined {
  let bounds: Bounds | undefined
  for (const stroke of strokes) {
    const half = strokeWidthPixels(stroke.width, 'medium') / 2
    for (const { x, y } of pagePoints(stroke, page)) {
      bounds ??= { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity }
      bounds.left = Math.min(bounds.left, x - half)
      bounds.top = Math.min(bounds.top, y - half)
      bounds.right = Math.max(bounds.right, x + half)
      bounds.bottom = Math.max(bounds.bottom, y + half)
    }
  }
  return bounds
}

export interface StrokeMove {
  dx?: number
  dy?: number
  /** Radians, clockwise on the screen, around `center`. */
  angle?: number
  center?: Point
}

/** Where the middle of a stroke may lie on the page. */
function innerBounds(width: StrokeWidthToken, page: DrawingPage): Bounds {
  const margins = strokeMargins(width)
  const corners = [
    toPagePoint(margins.x, margins.y, page),
    toPagePoint(drawingFrame - margins.x, drawingFrame - margins.y, page),
  ] as const
  return {
    left: Math.min(corners[0].x, corners[1].x),
    top: Math.min(corners[0].y, corners[1].y),
    right: Math.max(corners[0].x, corners[1].x),
    bottom: Math.max(corners[0].y, corners[1].y),
  }
}

/** The nearest place where a pen of this width may touch the page. */
export function intoMargins(point: Point, width: StrokeWidthToken, page: DrawingPage): Point {
  const { left, top, right, bottom } = innerBounds(width, page)
  return { x: Math.min(right, Math.max(left, point.x)), y: Math.min(bottom, Math.max(top, point.y)) }
}

/** Moves strokes together. Answers nothing when they would leave the page, or cannot be shifted back onto it. */
export function moveStrokes(
  strokes: readonly DrawingStroke[],
  { dx = 0, dy = 0, angle = 0, center = { x: 0, y: 0 } }: StrokeMove,
  page: DrawingPage,
  shiftInside = false,
): DrawingStroke[] | undefined {
  const sin = Math.sin(angle)
  const cos = Math.cos(angle)
  const moved = strokes.map((stroke) => ({
    stroke,
    inner: innerBounds(stroke.width, page),
    points: pagePoints(stroke, page).map(({ x, y }) => ({
      x: center.x + (x - center.x) * cos - (y - center.y) * sin + dx,
      y: center.y + (x - center.x) * sin + (y - center.y) * cos + dy,
    })),
  }))

  // The shift that brings everything inside must lie in [least, most] on each axis.
  const range = { x: [-Infinity, Infinity], y: [-Infinity, Infinity] } as Record<'x' | 'y', [number, number]>
  for (const { inner, points } of moved) {
    for (const point of points) {
      range.x = [Math.max(range.x[0], inner.left - point.x), Math.min(range.x[1], inner.right - point.x)]
      range.y = [Math.max(range.y[0], inner.top - point.y), Math.min(range.y[1], inner.bottom - point.y)]
    }
  }
  // Stored units are whole: half a unit of rounding is no step over the edge.
  const rounding = Math.max(page.width, page.height) / drawingFrame
  const shift = ([least, most]: [number, number]) =>
    least > most + rounding ? undefined : least > 0 ? least : most < 0 ? most : 0
  const x = shift(range.x)
  const y = shift(range.y)
  if (x === undefined || y === undefined) return undefined
  if (!shiftInside && Math.max(Math.abs(x), Math.abs(y)) > rounding) return undefined

  return moved.map(({ stroke, points }) => {
    const margins = strokeMargins(stroke.width)
    const stored = storedPoints(
      points.map((point) => ({ x: point.x + x, y: point.y + y })),
      page,
    )
    return {
      ...stroke,
      points: stored.map((value, index) => {
        const margin = index % 2 ? margins.y : margins.x
        return Math.min(drawingFrame - margin, Math.max(margin, value))
      }),
    }
  })
}

function insidePolygon(point: Point, polygon: readonly Point[]): boolean {
  let inside = false
  for (let i = 0, j = polygon.length - 1; i < polygon.length; j = i++) {
    const a = polygon[i]!
    const b = polygon[j]!
    if (a.y > point.y !== b.y > point.y && point.x < ((b.x - a.x) * (point.y - a.y)) / (b.y - a.y) + a.x) {
      inside = !inside
    }
  }
  return inside
}

function cross(a: Point, b: Point, c: Point): number {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x)
}

function segmentsCross(a: Point, b: Point, c: Point, d: Point): boolean {
  return cross(a, b, c) * cross(a, b, d) < 0 && cross(c, d, a) * cross(c, d, b) < 0
}

/** A lasso takes a stroke only when the whole of it lies inside. */
export function lassoTakes(stroke: DrawingStroke, lasso: readonly Point[], page: DrawingPage): boolean {
  if (lasso.length < 3) return false
  const points = pagePoints(stroke, page)
  return points.every(
    (point, index) =>
      insidePolygon(point, lasso) &&
      (index === 0 ||
        lasso.every(
          (corner, at) => !segmentsCross(points[index - 1]!, point, corner, lasso[(at + 1) % lasso.length]!),
        )),
  )
}

/** The part of a segment where a stroke of this width stays on the page. */
export function clipSegment(
  from: Point,
  to: Point,
  width: StrokeWidthToken,
  page: DrawingPage,
): { from: Point; to: Point } | undefined {
  return partWithin(from, to, innerBounds(width, page))
}

/** The part of a segment inside a box. */
export function partWithin(from: Point, to: Point, box: Bounds): { from: Point; to: Point } | undefined {
  const dx = to.x - from.x
  const dy = to.y - from.y
  let enter = 0
  let leave = 1
  for (const [step, room] of [
    [-dx, from.x - box.left],
    [dx, box.right - from.x],
    [-dy, from.y - box.top],
    [dy, box.bottom - from.y],
  ] as const) {
    if (step === 0 && room < 0) return undefined
    if (step < 0) enter = Math.max(enter, room / step)
    if (step > 0) leave = Math.min(leave, room / step)
  }
  if (enter > leave) return undefined
  const at = (share: number) => ({ x: from.x + dx * share, y: from.y + dy * share })
  return { from: at(enter), to: at(leave) }
}
