import { newIdentifier } from '@/document/identifiers'
import { gridCell, gridRows, standardGrid, standardPage } from '@/document/page'
import { bringToFront, byStackingOrder } from '@/document/stacking'
import type { CardBundle, CardDocument, CardNode, DrawingNode, DrawingStroke, TableNode } from '@/document/types'
import { strokeBounds } from '@/document/drawing'
import { clone } from './bundleEdit'
import { clampIntoPage, clampOffset, copyOffset, isWithin, overlaps, pageBox, snapStep } from './blockGeometry'
import type { Point } from '@/document/geometry'

/** These functions change the draft document they are given. */

/**
 * Where a new block hides nothing: in the middle of the page, else below, beside or above another block, else wherever
 * there is room. Without room it goes to the middle.
 */
export function freePlace({ grid, card, nodes }: CardDocument, { w, h }: { w: number; h: number }): Point {
  const [columns, rows] = [grid.columns, gridRows(card)]
  const middle = { x: Math.floor((columns - w) / 2), y: Math.floor((rows - h) / 2) }
  const shown = nodes.filter((node) => node.type !== 'drawing' && !node.hidden)
  // A coloured ground hides nothing when something more lies on it.
  const isGround = (node: CardNode) =>
    node.type === 'shape' && shown.some((other) => other.type !== 'shape' && isWithin(pageBox(other), pageBox(node)))
  const taken = shown.filter((node) => !isGround(node))
  const isFree = ({ x, y }: Point) =>
    x >= 0 && y >= 0 && x + w <= columns && y + h <= rows && !taken.some((node) => overlaps(node, { x, y, w, h }))
  const gap = 1
  const beside = taken.flatMap((node) => {
    const [left, top] = [Math.floor(node.x), Math.floor(node.y)]
    return [
      { x: left, y: Math.ceil(node.y + node.h) + gap },
      { x: Math.ceil(node.x + node.w) + gap, y: top },
      { x: left, y: top - h - gap },
      { x: left - w - gap, y: top },
    ]
  })
  const found = [middle, ...beside].find(isFree)
  if (found) return found
  for (let y = 0; y + h <= rows; y++) for (let x = 0; x + w <= columns; x++) if (isFree({ x, y })) return { x, y }
  return middle
}

/** Adds blocks above everything else. */
export function insertBlock(document: CardDocument, node: CardNode, at?: Point | null): string {
  node.w = Math.min(node.w, document.grid.columns)
  node.h = Math.min(node.h, gridRows(document.card))
  Object.assign(node, at ?? freePlace(document, node))
  clampIntoPage(document, node)
  // Exactly over another block it would look as if that one had been replaced.
  for (let steps = 0; steps < 8 && document.nodes.some((each) => each.x === node.x && each.y === node.y); steps++) {
    const offset = copyOffset(document, [node])
    node.x += offset.x
    node.y += offset.y
  }
  document.nodes.push(node)
  bringToFront(document.nodes, [node])
  return node.id
}

/** Lays the page's drawing over everything else. */
export function insertDrawing({ nodes }: CardDocument, drawing: DrawingNode) {
  nodes.push(drawing)
  bringToFront(nodes, [drawing])
}

/**
 * New ink never disappears under a picture: the drawing then comes to the front. A marker that its author put behind the
 * words stays there, where it is seen as well.
 */
export function keepInSight(document: CardDocument, drawing: DrawingNode, ink: readonly DrawingStroke[]) {
  const area = strokeBounds(ink, document.card)
  if (!area) return
  const { left, top, right, bottom } = area
  const box = { x: left / gridCell, y: top / gridCell, w: (right - left) / gridCell, h: (bottom - top) / gridCell }
  const order = byStackingOrder(document.nodes)
  const above = order.slice(order.indexOf(drawing) + 1)
  if (above.some((node) => hidesInk(node) && overlaps(pageBox(node), box))) bringToFront(document.nodes, [drawing])
}

function hidesInk(node: CardNode) {
  if (node.hidden || node.type === 'text' || node.type === 'formula') return false
  return node.type !== 'shape' || node.style.fill !== 'transparent'
}

/** A question shown with a group that is no longer whole goes back to the whole card. */
export function removeBlocks({ document, recallItems, quizzes }: CardBundle, ids: ReadonlySet<string>) {
  const broken = new Set(document.nodes.filter((node) => ids.has(node.id)).map((node) => node.groupId))
  document.nodes = document.nodes.filter((node) => !ids.has(node.id))
  for (const question of [...recallItems, ...quizzes]) {
    const { context, programTemplateProtected } = question
    if (context.kind === 'group' && broken.has(context.groupId) && !programTemplateProtected)
      question.context = { kind: 'card' }
  }
}

/** Moves blocks by whole steps (half cells when only shapes move). */
export function moveBlocks(document: CardDocument, ids: ReadonlySet<string>, steps: Point) {
  const nodes = document.nodes.filter((node) => ids.has(node.id) && node.type !== 'drawing')
  const step = snapStep(nodes)
  const { x, y } = clampOffset(document, nodes, { x: steps.x * step, y: steps.y * step })
  for (const node of nodes) {
    node.x += x
    node.y += y
  }
}

/** A copy with identifiers of its own; cells follow their columns to the new column ids. */
function copyOfBlock<Node extends CardNode>(node: Node): Node {
  const copy: Node = { ...clone(node), id: newIdentifier('node') }
  if (copy.type === 'table') renameTableParts(copy)
  return copy
}

function renameTableParts(table: TableNode) {
  const columns = new Map(table.content.columns.map((column) => [column.id, newIdentifier('col')]))
  for (const column of table.content.columns) column.id = columns.get(column.id)!
  for (const row of table.content.rows) {
    row.id = newIdentifier('row')
    for (const cell of row.cells) cell.columnId = columns.get(cell.columnId) ?? cell.columnId
  }
}

/** `keepGroups` names the groups that were copied whole: each becomes a new group, other copies stand alone. */
export function placeCopies(document: CardDocument, sources: readonly CardNode[], keepGroups: ReadonlySet<string>) {
  const groups = new Map([...keepGroups].map((id) => [id, newIdentifier('group')]))
  const offset = copyOffset(document, sources)
  const copies = byStackingOrder(sources).map((source) => {
    const copy = copyOfBlock(source)
    copy.x += offset.x
    copy.y += offset.y
    clampIntoPage(document, copy)
    const groupId = source.groupId && groups.get(source.groupId)
    if (groupId) copy.groupId = groupId
    else delete copy.groupId
    delete copy.locked
    return copy
  })
  document.nodes.push(...copies)
  bringToFront(document.nodes, copies)
  return copies
}

export function groupBlocks(document: CardDocument, ids: ReadonlySet<string>) {
  const groupId = newIdentifier('group')
  for (const node of document.nodes) if (ids.has(node.id)) node.groupId = groupId
}

export function ungroupBlocks(document: CardDocument, groupId: string) {
  for (const node of document.nodes) if (node.groupId === groupId) delete node.groupId
}

export type LayerMove = 'bringForward' | 'sendBackward' | 'bringToFront' | 'sendToBack'

export function moveLayer(document: CardDocument, id: string, move: LayerMove) {
  const order = byStackingOrder(document.nodes)
  const from = order.findIndex((node) => node.id === id)
  const [node] = order.splice(from, 1)
  if (!node) return
  const to = { bringForward: from + 1, sendBackward: Math.max(0, from - 1), bringToFront: order.length, sendToBack: 0 }
  order.splice(to[move], 0, node)
  order.forEach((each, index) => (each.z = index + 1))
}

export function layerPlace(document: CardDocument, id: string): { isTop: boolean; isBottom: boolean } {
  const order = byStackingOrder(document.nodes)
  return { isTop: order.at(-1)?.id === id, isBottom: order[0]?.id === id }
}

/** Turns the page over to its other orientation; strokes are stored in a frame that turns with it. */
export function turnPage(document: CardDocument) {
  const orientation = document.card.orientation === 'portrait' ? 'landscape' : 'portrait'
  const page = standardPage(orientation)
  document.card = { ...page, background: document.card.background }
  document.grid = standardGrid(page)
  for (const node of document.nodes) {
    if (node.type === 'drawing') {
      Object.assign(node, { x: 0, y: 0, w: page.width / gridCell, h: page.height / gridCell })
    } else clampIntoPage(document, node)
  }
}
