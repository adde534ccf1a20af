import type { CardDocument, CardNode } from '../../interface/document/types'

/** A card as archives hold it: images by key, places without identifiers. */
export interface DeckCard {
  key: string
  title: string
  document: Omit<CardDocument, 'nodes'> & { nodes: (CardNode & { assetKey?: string })[] }
}
export const cards: DeckCard[]
