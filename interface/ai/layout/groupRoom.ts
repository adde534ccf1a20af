import { gridCell } from '@/document/page'
import type { CardDocument, CardNode } from '@/document/types'
import { isLine, overlaps, pageBox } from '@/editor/model/blockGeometry'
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

/**
 * Blocks that only move together keep their sizes, so words that are cut off there would stay so. They get the height
 * they need as far as nothing else of the group is in the way.
 */
export function withRoomInGroups(document: CardDocument, { blocks }: LayoutInput, seen: Observation): CardDocument {
  const grouped = new Map(
    blocks.filter(({ rigid, locked }) => rigid && !locked).flatMap(({ nodeIds }) => nodeIds.map((id) => [id, nodeIds])),
  )
  let changed = false
  const nodes = document.nodes.map((node) => {
    const h = grouped.has(node.id) ? neededHeight(node, seen) : node.h
    if (h <= node.h) return node
    const others = document.nodes.filter((other) => {
      const isNear = other !== node && grouped.get(node.id)!.includes(other.id)
      return isNear && other.type !== 'shape' && !isLine(other) && !overlaps(pageBox(other), pageBox(node))
    })
    if (others.some((other) => overlaps(pageBox(other), pageBox({ ...node, h })))) return node
    changed = true
    return { ...node, h }
  })
  return changed ? { ...document, nodes } : document
}
