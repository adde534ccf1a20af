import { newCardBundle, newImageNode, newShapeNode, newTextNode } from '@/document/factories'
import type { CardBundle, CardNode, ShapeKind } from '@/document/types'

/** Small cards for tests: only what a case names differs from a plain text block. */
export function sampleCard(nodes: readonly CardNode[] = [], change: Partial<CardBundle> = {}): CardBundle {
  const bundle = newCardBundle({ id: 'card', deckId: 'deck', title: 'Карточка' })
  bundle.document.nodes = [...nodes]
  return { ...bundle, ...change }
}

export const textBlock = (id: string, place: Partial<CardNode> = {}): CardNode => {
  const node = { ...newTextNode(), id, x: 0, y: 0, w: 10, h: 4, z: 1, ...place } as CardNode & { type: 'text' }
  node.content = { format: 'html', html: `<p>${id}</p>` }
  return node
}

export const shapeBlock = (id: string, place: Partial<CardNode> = {}, kind: ShapeKind = 'rectangle'): CardNode =>
  ({ ...newShapeNode(kind), id, x: 0, y: 0, w: 4, h: 4, z: 1, ...place }) as CardNode

export const imageBlock = (id: string, assetId: string): CardNode => ({ ...newImageNode(assetId), id })

export const localImage = (id: string, size = 10) => ({
  id,
  name: `${id}.png`,
  mimeType: 'image/png',
  url: `blob:${id}`,
  source: 'local' as const,
  width: 100,
  height: 50,
  file: new File([new Uint8Array(size)], `${id}.png`, { type: 'image/png' }),
})
