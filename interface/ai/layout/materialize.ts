import { gridCell, standardGrid, standardPage } from '@/document/page'
import type { CardDocument, CardNode } from '@/document/types'
import { clampIntoPage, type Box } from '@/editor/model/blockGeometry'
import { clone } from '@/editor/model/bundleEdit'
import { stableKey } from '@/shared/stableKey'
import { panelInset } from './surface'
import type { Candidate, LayoutInput, Sample } from './types'

function take(node: CardNode, { x, y, w, h }: Box) {
  const offset = node.type === 'shape' ? 0 : 0.5
  Object.assign(node, { x: x - offset, y: y - offset, w, h })
}

function takeSample(node: CardNode, { wrapMode, rows, columns }: Sample) {
  if (node.type === 'text' && wrapMode) node.style.wrapMode = wrapMode
  if (node.type !== 'table') return
  rows?.forEach((height, index) => (node.content.rows[index]!.height = height))
  columns?.forEach((width, index) => (node.content.columns[index]!.width = width))
}

/** The document in an arrangement. Only places, sizes and how words and tables are broken change. */
export function materialize(document: CardDocument, input: LayoutInput, candidate: Candidate): CardDocument {
  const result = clone(document)
  if (candidate.orientation !== result.card.orientation) {
    result.card = { ...standardPage(candidate.orientation), background: result.card.background }
    result.grid = standardGrid(result.card)
    for (const node of result.nodes) {
      const { width, height } = result.card
      if (node.type === 'drawing') Object.assign(node, { w: width / gridCell, h: height / gridCell })
      else if (node.hidden) clampIntoPage(result, node)
    }
  }
  const nodes = new Map(result.nodes.map((node) => [node.id, node]))
  for (const block of input.blocks) {
    if (block.locked) continue
    const { box, sample } = candidate.places.get(block.id)!
    const parts = block.nodeIds.map((id) => nodes.get(id)!)
    if (block.rigid) {
      for (const node of parts) {
        node.x += box.x - block.source.x
        node.y += box.y - block.source.y
      }
      continue
    }
    const inset = block.panel ? panelInset : 0
    const content = { x: box.x + inset, y: box.y + inset, w: box.w - 2 * inset, h: box.h - 2 * inset }
    for (const node of parts) {
      take(node, node.id === block.panel?.backingId ? box : content)
      if (sample) takeSample(node, sample)
    }
  }
  return result
}

/** All of a block that no arrangement may change. */
function keptPart(node: CardNode): unknown {
  if (node.locked) return node
  const { x: _x, y: _y, w, h, z, ...kept } = node
  if (node.type === 'image') return { ...kept, w, h, z }
  if (node.type === 'text') return { ...kept, style: { ...node.style, wrapMode: undefined } }
  if (node.type !== 'table') return { ...kept, z }
  const rows = node.content.rows.map((row) => ({ ...row, height: undefined }))
  const columns = node.content.columns.map((column) => ({ ...column, width: undefined }))
  return { ...kept, z, content: { ...node.content, rows, columns } }
}

/** A fault in the search must never reach what the card says. */
export function checkKept(before: CardDocument, after: CardDocument) {
  const kept = ({ nodes }: CardDocument) => stableKey(nodes.map(keptPart))
  if (kept(before) !== kept(after)) throw new Error('Layout modified immutable content')
}
