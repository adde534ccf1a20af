import { borderWidthPixels, opacityFraction, radiusPixels, tokenHex } from '../tokens'
import type { ShapeNode } from '../types'
import { defaultShapeLine, type Point } from '../geometry'

export interface ShapePaint {
  fill: string
  stroke: string
  strokeWidth: number
  opacity: number
  dashes?: string
  cap: 'round' | 'butt'
}

export interface ShapeLineDrawing {
  from: Point
  to: Point
  /** Filled heads, as polygon points. */
  heads: string[]
  openStart: boolean
  openEnd: boolean
  open: { size: number; refX: number; refY: number; path: string }
}

export function shapePaint({ shape, style }: ShapeNode): ShapePaint {
  const strokeWidth = borderWidthPixels(style.strokeWidth, 'thin')
  const dashes = {
    solid: undefined,
    dashed: `${3 * strokeWidth} ${Math.max(6, 2.5 * strokeWidth)}`,
    dotted: `0 ${Math.max(5, 2.5 * strokeWidth)}`,
  }[style.strokeStyle ?? 'solid']
  const { start, end } = markers(shape, style)
  return {
    fill: tokenHex(style.fill) ?? 'none',
    stroke: tokenHex(style.stroke) ?? 'none',
    strokeWidth,
    opacity: opacityFraction(style.opacity, 'solid'),
    dashes,
    cap: style.strokeStyle === 'dotted' || (start !== 'arrow' && end !== 'arrow') ? 'round' : 'butt',
  }
}

function markers(shape: ShapeNode['shape'], style: ShapeNode['style']) {
  const linear = shape === 'line' || shape === 'arrow'
  return {
    start: linear ? (style.startMarker ?? 'none') : 'none',
    end: linear ? (style.endMarker ?? (shape === 'arrow' ? 'arrow' : 'none')) : 'none',
  }
}

export function cornerRadius({ style }: ShapeNode): number {
  return radiusPixels(style.radius, 'square')
}

/** A line that stops short of its filled heads, so that their tips stay sharp at any width. */
export function lineDrawing(node: ShapeNode, width: number, height: number): ShapeLineDrawing {
  const line = node.line ?? defaultShapeLine
  const start = { x: (line.x1 / 100) * width, y: (line.y1 / 100) * height }
  const end = { x: (line.x2 / 100) * width, y: (line.y2 / 100) * height }
  const stroke = borderWidthPixels(node.style.strokeWidth, 'thin')
  const size = Math.min(42, Math.max(26, 24 + 3 * stroke))
  const marks = markers(node.shape, node.style)

  const length = Math.hypot(end.x - start.x, end.y - start.y) || 1
  const along = { x: (end.x - start.x) / length, y: (end.y - start.y) / length }
  const heads: string[] = []
  const head = (tip: Point, direction: 1 | -1): Point => {
    const back = size - stroke
    const base = { x: tip.x - direction * along.x * back, y: tip.y - direction * along.y * back }
    const half = 0.33 * size
    const corners = [
      tip,
      { x: base.x - along.y * half, y: base.y + along.x * half },
      { x: base.x + along.y * half, y: base.y - along.x * half },
    ]
    heads.push(corners.map(({ x, y }) => `${x.toFixed(2)},${y.toFixed(2)}`).join(' '))
    return base
  }
  const spread = Math.max(2.2 * stroke, 0.34 * size)
  const middle = size / 2
  return {
    from: marks.start === 'arrow' ? head(start, -1) : start,
    to: marks.end === 'arrow' ? head(end, 1) : end,
    heads,
    openStart: marks.start === 'open-arrow',
    openEnd: marks.end === 'open-arrow',
    open: {
      size,
      refX: size - stroke,
      refY: middle,
      path: `M ${stroke} ${middle - spread} L ${size - stroke} ${middle} L ${stroke} ${middle + spread}`,
    },
  }
}
