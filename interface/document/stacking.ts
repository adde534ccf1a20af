import type { CardNode, DrawingNode } from './types'

export function byStackingOrder<Node extends { z: number }>(nodes: readonly Node[]): Node[] {
  return [...nodes].sort((a, b) => a.z - b.z)
}

/** Gives the chosen nodes the places above all others, in the order they already have among themselves. */
export function bringToFront(nodes: readonly CardNode[], chosen: readonly CardNode[]): void {
  let z = Math.max(0, ...nodes.map((node) => node.z))
  const ids = new Set(chosen.map((node) => node.id))
  for (const node of byStackingOrder(nodes)) if (ids.has(node.id)) node.z = ++z
}

/** A page has one drawing layer: the front-most visible one takes over the strokes of all the others. */
export function mergeDrawings(nodes: readonly CardNode[]): CardNode[] {
  const drawings = byStackingOrder(nodes.filter((node): node is DrawingNode => node.type === 'drawing'))
  if (drawings.length < 2) return [...nodes]
  const kept = drawings.findLast((drawing) => drawing.hidden !== true) ?? drawings.at(-1)!
  const merged: DrawingNode = { ...kept, strokes: drawings.flatMap((drawing) => drawing.strokes ?? []) }
  if (drawings.some((drawing) => drawing.locked)) merged.locked = true
  return nodes.filter((node) => node.type !== 'drawing' || node === kept).map((node) => (node === kept ? merged : node))
}
