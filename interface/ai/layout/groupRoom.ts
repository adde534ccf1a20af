import { gridCell } from '@/document/page'
import type { CardDocument, CardNode } from '@/document/types'
import { isWithin, overlaps, pageBox } from '@/editor/model/blockGeometry'
import { isInFigure } from './figures'
import type { Observation } from './observation'
import type { LayoutInput } from './types'

function neededHeight(node: CardNode, { texts, overflowing }: Observation): number {
  const excess = overflowing.get(node.id)
  if (!excess) return node.h
  if (node.type === 'text') return Math.max(node.h, Math.ceil(texts.get(node.id) ?? 0))
  // Rows share the height of their table, so all of them grow with the one that lacks room.
  const rows = node.type === 'table' ? node.content.rows.length : 1
  return node.h + Math.ceil((excess.pixels * rows) / gridCell)
}

/** In a figure, only lines that stay where they are get more room, and none beyond the shape that they stand on. */
function growsInPlace(node: CardNode, h: number, figure: readonly CardNode[]): boolean {
  if (node.locked || (node.type !== 'text' && node.type !== 'code')) return false
  const [before, after] = [pageBox(node), pageBox({ ...node, h })]
  return figure
    .filter((other) => other.type === 'shape')
    .map(pageBox)
    .every((shape) =>
      isWithin(before, shape) ? isWithin(after, shape) : overlaps(before, shape) || !overlaps(after, shape),
    )
}

/**
 * Blocks that only move together keep their sizes, so words that are cut off there would stay so. They get the height
 * they need as far as nothing else of the group is in the way.
 */
export function withRoomInGroups(
  document: CardDocument,
  { blocks, figures }: LayoutInput,
  seen: Observation,
): CardDocument {
  const grouped = new Map(
    blocks
      .filter(({ rigid, locked, nodeIds }) => rigid && (!locked || isInFigure(figures, nodeIds[0]!)))
      .flatMap(({ nodeIds }) => nodeIds.map((id) => [id, nodeIds])),
  )
  let changed = false
  const nodes = document.nodes.map((node) => {
    const h = grouped.has(node.id) ? neededHeight(node, seen) : node.h
    if (h <= node.h) return node
    const group = document.nodes.filter((other) => other !== node && grouped.get(node.id)!.includes(other.id))
    if (isInFigure(figures, node.id) && !growsInPlace(node, h, group)) return node
    const others = group.filter((other) => other.type !== 'shape' && !overlaps(pageBox(other), pageBox(node)))
    if (others.some((other) => overlaps(pageBox(other), pageBox({ ...node, h })))) return node
    changed = true
    return { ...node, h }
  })
  return changed ? { ...document, nodes } : document
}
