import { partWithin } from '@/document/drawing'
import { defaultShapeLine, type Point } from '@/document/geometry'
import { cellBounds } from '@/document/page'
import { shapePaint } from '@/document/render/shapes'
import type { CardDocument, CardNode, ShapeNode } from '@/document/types'

export interface Box {
  x: number
  y: number
  w: number
  h: number
}

export const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(high, value))

/** Shapes may reach the page's edge, everything else stays on the grid inside the margin. */
const boundsFor = (document: CardDocument, node: CardNode) => cellBounds(document, node.type)

export const snapStep = (nodes: readonly CardNode[]) => (nodes.every((node) => node.type === 'shape') ? 0.5 : 1)

export const snap = (value: number, step: number) => Math.round(value / step) * step

/** The box as drawn, in cells of the page: everything but shapes sits half a cell in. */
export function pageBox(node: CardNode): Box {
  const offset = node.type === 'shape' || node.type === 'drawing' ? 0 : 0.5
  return { x: node.x + offset, y: node.y + offset, w: node.w, h: node.h }
}

export function unionBox(nodes: readonly CardNode[]): Box {
  const boxes = nodes.map(pageBox)
  const x = Math.min(...boxes.map((box) => box.x))
  const y = Math.min(...boxes.map((box) => box.y))
  return {
    x,
    y,
    w: Math.max(1, Math.max(...boxes.map((box) => box.x + box.w)) - x),
    h: Math.max(1, Math.max(...boxes.map((box) => box.y + box.h)) - y),
  }
}

export const overlaps = (a: Box, b: Box) => a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h

export const isWithin = (inner: Box, outer: Box) =>
  inner.x >= outer.x &&
  inner.y >= outer.y &&
  inner.x + inner.w <= outer.x + outer.w &&
  inner.y + inner.h <= outer.y + outer.h

export function clampIntoPage(document: CardDocument, node: CardNode) {
  const { columns, rows } = boundsFor(document, node)
  node.w = clamp(node.w, Math.min(1, columns), columns)
  node.h = clamp(node.h, Math.min(1, rows), rows)
  node.x = clamp(node.x, 0, columns - node.w)
  node.y = clamp(node.y, 0, rows - node.h)
}

/** The largest part of the offset that keeps every block on the page; all blocks move together. */
export function clampOffset(document: CardDocument, nodes: readonly CardNode[], offset: Point): Point {
  let { x, y } = offset
  for (const node of nodes) {
    const { columns, rows } = boundsFor(document, node)
    x = clamp(x, -node.x, Math.max(-node.x, columns - node.x - node.w))
    y = clamp(y, -node.y, Math.max(-node.y, rows - node.y - node.h))
  }
  return { x, y }
}

const COPY_OFFSET = 2

/** A copy stands two cells right and down of its source, or left and up where the page ends. */
export function copyOffset(document: CardDocument, nodes: readonly CardNode[]): Point {
  const along = (free: (node: CardNode) => { before: number; after: number }) => {
    const after = Math.min(...nodes.map((node) => free(node).after))
    const before = Math.min(...nodes.map((node) => free(node).before))
    if (after >= COPY_OFFSET) return COPY_OFFSET
    if (before >= COPY_OFFSET) return -COPY_OFFSET
    return Math.max(0, Math.floor(after))
  }
  return {
    x: along((node) => ({ before: node.x, after: boundsFor(document, node).columns - node.x - node.w })),
    y: along((node) => ({ before: node.y, after: boundsFor(document, node).rows - node.y - node.h })),
  }
}

/**
 * Moves one block. A text pushed past the bottom edge gets shorter instead, down to the height its words need, so a
 * roomy block can always be brought to the very end of the page.
 */
export function movedBlock(document: CardDocument, start: CardNode, offset: Point, textHeight: () => number): Box {
  const { columns, rows } = boundsFor(document, start)
  const x = clamp(start.x + offset.x, 0, Math.max(0, columns - start.w))
  const wanted = Math.max(0, start.y + offset.y)
  if (start.type !== 'text') return { x, y: clamp(wanted, 0, Math.max(0, rows - start.h)), w: start.w, h: start.h }
  if (wanted + start.h <= rows) return { x, y: wanted, w: start.w, h: start.h }
  const least = clamp(textHeight(), 1, start.h)
  const y = Math.min(wanted, rows - least)
  return { x, y, w: start.w, h: Math.min(start.h, rows - y) }
}

/** Rows by which a block can grow without leaving the page or reaching a block that it doesn't touch yet. */
export function roomAround(document: CardDocument, node: CardNode): { above: number; below: number } {
  const box = pageBox(node)
  const bottom = box.y + box.h
  const column = document.nodes
    .filter((other) => other.id !== node.id && !other.hidden && other.type !== 'drawing')
    .map(pageBox)
    .filter((other) => other.x < box.x + box.w && box.x < other.x + other.w)
  const upTo = column.filter(({ y, h }) => y + h <= box.y).map(({ y, h }) => box.y - y - h)
  const downTo = column.filter(({ y }) => y >= bottom).map(({ y }) => y - bottom)
  const { rows } = boundsFor(document, node)
  const room = (...limits: number[]) => Math.max(0, Math.floor(Math.min(...limits)))
  return { above: room(node.y, ...upTo), below: room(rows - node.y - node.h, ...downTo) }
}

export type Corner = 'resize-start' | 'resize-top-right' | 'resize-bottom-left' | 'resize-end'

/** Drags one corner; the opposite one stays. `ratio` (width / height) keeps an image's proportions. */
export function resizedBlock(
  document: CardDocument,
  start: CardNode,
  corner: Corner,
  offset: Point,
  ratio: number | null,
): Box {
  const { columns, rows } = boundsFor(document, start)
  const left = corner === 'resize-start' || corner === 'resize-bottom-left'
  const top = corner === 'resize-start' || corner === 'resize-top-right'
  const right = start.x + start.w
  const bottom = start.y + start.h
  const mostWide = left ? right : columns - start.x
  const mostHigh = top ? bottom : rows - start.y
  let w = clamp(start.w + (left ? -offset.x : offset.x), 1, mostWide)
  let h = clamp(start.h + (top ? -offset.y : offset.y), 1, mostHigh)
  if (ratio) {
    if (Math.abs(offset.x) >= Math.abs(offset.y)) h = Math.max(1, Math.round(w / ratio))
    else w = Math.max(1, Math.round(h * ratio))
    if (w > mostWide) [w, h] = [mostWide, Math.max(1, Math.round(mostWide / ratio))]
    if (h > mostHigh) [w, h] = [Math.min(mostWide, Math.max(1, Math.round(mostHigh * ratio))), mostHigh]
  }
  return { x: left ? right - w : start.x, y: top ? bottom - h : start.y, w, h }
}

export const isLine = (node: CardNode): node is ShapeNode & { shape: 'line' | 'arrow' } =>
  node.type === 'shape' && (node.shape === 'line' || node.shape === 'arrow')

/** The two ends of a line in page cells. */
export function lineEnds(node: ShapeNode): { start: Point; end: Point } {
  const line = node.line ?? defaultShapeLine
  const at = (x: number, y: number) => ({ x: node.x + (x / 100) * node.w, y: node.y + (y / 100) * node.h })
  return { start: at(line.x1, line.y1), end: at(line.x2, line.y2) }
}

/** Whether nothing but its outline is drawn. */
export const isHollow = (node: CardNode) => node.type === 'shape' && shapePaint(node).fill === 'none'

/** Whether an area of the page, in cells, takes in some of the block. Of a line or a frame only the stroke counts. */
export function reaches(area: Box, node: CardNode): boolean {
  if (!isLine(node)) return overlaps(area, pageBox(node)) && !(isHollow(node) && isWithin(area, pageBox(node)))
  const { start, end } = lineEnds(node)
  return (
    partWithin(start, end, { left: area.x, top: area.y, right: area.x + area.w, bottom: area.y + area.h }) !== undefined
  )
}
