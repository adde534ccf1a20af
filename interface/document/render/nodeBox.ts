import type { CardNode } from '../types'

export interface NodeBox {
  left: number
  top: number
  width: number
  height: number
  zIndex: number
}

/** Where a node lies on the page, in page pixels. Ordinary blocks keep half a cell of margin, shapes and drawings none. */
export function nodeBox(node: CardNode, step: number, zIndex = node.z): NodeBox {
  if (node.type === 'shape' || node.type === 'drawing') {
    return {
      left: node.x * step,
      top: node.y * step,
      width: Math.max(1, node.w) * step,
      height: Math.max(1, node.h) * step,
      zIndex,
    }
  }
  return {
    left: (Math.round(node.x) + 0.5) * step,
    top: (Math.round(node.y) + 0.5) * step,
    width: Math.max(1, Math.round(node.w)) * step,
    height: Math.max(1, Math.round(node.h)) * step,
    zIndex,
  }
}

export function nodeBoxStyle(node: CardNode, step: number, zIndex = node.z): Record<string, string> {
  const box = nodeBox(node, step, zIndex)
  return {
    left: `${box.left}px`,
    top: `${box.top}px`,
    width: `${box.width}px`,
    height: `${box.height}px`,
    zIndex: String(box.zIndex),
  }
}
