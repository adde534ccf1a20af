import { normalizeDescription } from '@/document/bundle'
import { normalizeDocument, prepareDocumentForSave } from '@/document/normalize'
import { cleanCardReferences, refreshCardLinks } from '@/document/references'
import type { CardBundle } from '@/document/types'

/** A card as the editor opens it. */
export const editable = (bundle: CardBundle): CardBundle => ({
  ...bundle,
  // Cards from elsewhere may come without one.
  description: normalizeDescription(bundle.description ?? ''),
  document: cleanCardReferences(normalizeDocument(bundle.document)),
})

/** A card as the editor saves it. */
export function savable(bundle: CardBundle): CardBundle {
  const document = prepareDocumentForSave(bundle.document)
  return { ...bundle, document, links: refreshCardLinks(document) }
}
