import type { CardBundle, CardDocument } from '@/document/types'
import { compactedDocuments, layoutHash, type CompactRequest } from './compactAnswer'
import type { PageChoice } from './layoutInput'
import { evidenceOf, newBudget, runCardLayout } from './runCardLayout'

const mostPreviews = 12

export interface CompactedCard {
  document: CardDocument
  remainingProblems: number
}

const previews = new Map<string, CompactedCard | undefined>()

/** The card with the first variant of an answer that was drawn and found good, or else the best that only helps. */
export async function compactedCard(
  bundle: CardBundle,
  request: CompactRequest,
  variants: readonly unknown[],
  orientation: PageChoice,
): Promise<CompactedCard | undefined> {
  const key = layoutHash([bundle.id, bundle.document, request.blocks, variants, orientation])
  if (previews.has(key)) return previews.get(key)
  const found = await search(bundle, request, variants, orientation)
  previews.set(key, found)
  if (previews.size > mostPreviews) previews.delete(previews.keys().next().value!)
  return found
}

async function search(
  bundle: CardBundle,
  request: CompactRequest,
  variants: readonly unknown[],
  orientation: PageChoice,
) {
  const documents = compactedDocuments(bundle.document, request, variants)
  if (!documents.length) return undefined
  const budget = newBudget()
  // Compared with the card as its author left it, not with its shortened text in the old places.
  const safetyBaseline = await evidenceOf(bundle)
  let partial: CompactedCard | undefined
  for (const document of documents) {
    if (performance.now() > budget.end) break
    const options = { level: 'recompose', orientation, budget, safetyBaseline } as const
    const found = await runCardLayout({ ...bundle, document }, options)
    if (found.document) return { document: found.document, remainingProblems: 0 }
    const { partialDocument, remainingProblems } = found
    if (partialDocument && remainingProblems < (partial?.remainingProblems ?? Infinity)) {
      partial = { document: partialDocument, remainingProblems }
    }
  }
  return partial
}
