import { normalizeDescription } from '@/document/bundle'
import type { CardBundle, CardNode } from '@/document/types'
import type { CellAddress, TextSelection } from '../types'

/** The card that a request is about, with what its deck says of itself. */
export interface CardSource {
  bundle: CardBundle
  deckTitle: string
  deckDescription: string
}

export interface Chosen {
  node?: CardNode | null
  cell?: CellAddress | null
  selection?: TextSelection | null
}

/** As the save will leave it, so that an answer still fits the saved card. */
export const titleOf = ({ title }: CardBundle) => title.trim()

/** The names are those that the server reads. */
export const metadataOf = ({ bundle, deckTitle, deckDescription }: CardSource) => ({
  deck_title: deckTitle,
  deck_description: deckDescription,
  card_title: titleOf(bundle),
  card_description: normalizeDescription(bundle.description),
})
