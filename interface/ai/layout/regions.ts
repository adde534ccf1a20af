import { gridCell } from '@/document/page'
import type { Box } from '@/editor/model/blockGeometry'

/** Where a drawing leaves its box free. Cut into rows, it has room for text beside its narrower parts. */

export interface RegionProfile {
  version: 1
  space: 'grid-local'
  width: number
  height: number
  /** From top to bottom, each from its leftmost to its rightmost paint. Nothing where the drawing hasn't begun or has ended. */
  bands: ({ left: number; right: number } | null)[]
  sourceCount: number
}

const mostBands = 128

/** `shapes` are in cells from the corner of the box. */
export function profileOf(shapes: readonly Box[], width: number, height: number): RegionProfile | undefined {
  if (!shapes.length || !(width > 0) || !(height > 0)) return undefined
  if (shapes.some(({ x, y, w, h }) => ![x, y, w, h].every(Number.isFinite))) return undefined
  const count = Math.min(mostBands, Math.max(1, Math.ceil(height * 4)))
  const spanOf = (boxes: readonly Box[]) => ({
    left: Math.min(...boxes.map(({ x }) => x)),
    right: Math.max(...boxes.map(({ x, w }) => x + w)),
  })
  const bands = Array.from({ length: count }, (_, index) => {
    const top = (index * height) / count
    const touching = shapes.filter(({ y, h }) => y < top + height / count && y + h > top)
    return touching.length ? spanOf(touching) : null
  })
  const first = bands.findIndex(Boolean)
  const last = bands.findLastIndex(Boolean)
  if (first < 0) return undefined
  const whole = spanOf(shapes)
  return {
    version: 1,
    space: 'grid-local',
    width,
    height,
    bands: bands.map((band, index) => band ?? (index > first && index < last ? whole : null)),
    sourceCount: shapes.length,
  }
}

/** The painted rows as boxes on the page. */
export function regionBoxes({ x, y }: Box, { bands, height }: RegionProfile): Box[] {
  const h = height / bands.length
  return bands.flatMap((band, index) =>
    band ? [{ x: x + band.left, y: y + index * h, w: band.right - band.left, h }] : [],
  )
}

const painted = 'path, rect, circle, ellipse, line, polyline, polygon, text, image, foreignObject'
const aside = 'defs, marker, clipPath, mask, symbol, pattern'

function reachOf(shape: Element, scale: number): number | undefined {
  const { display, visibility, opacity, fill, stroke, strokeWidth, markerStart, markerMid, markerEnd } =
    getComputedStyle(shape)
  if (display === 'none' || visibility === 'hidden' || opacity === '0') return undefined
  const isContent = /^(text|image|foreignObject)$/i.test(shape.tagName)
  const hasStroke = !!stroke && stroke !== 'none'
  if (!isContent && !hasStroke && fill === 'none') return undefined
  const isMarked = [markerStart, markerMid, markerEnd].some((marker) => marker && marker !== 'none')
  return Math.max(4, hasStroke ? ((parseFloat(strokeWidth) || 0) * scale) / 2 + 2 : 0, isMarked ? 20 : 0)
}

/** Reads what a drawn diagram really covers of its block. */
export function readRegion(svg: SVGSVGElement, node: Element): RegionProfile | undefined {
  const frame = node.getBoundingClientRect()
  const scale = svg.getBoundingClientRect().width / (svg.viewBox.baseVal.width || 1)
  const shapes = [...svg.querySelectorAll(painted)].flatMap((shape) => {
    const { left, top, width, height } = shape.getBoundingClientRect()
    const reach = shape.closest(aside) || !(width || height) ? undefined : reachOf(shape, scale)
    if (reach === undefined) return []
    return {
      x: (left - frame.left - reach) / gridCell,
      y: (top - frame.top - reach) / gridCell,
      w: (width + 2 * reach) / gridCell,
      h: (height + 2 * reach) / gridCell,
    }
  })
  return profileOf(shapes, frame.width / gridCell, frame.height / gridCell)
}
