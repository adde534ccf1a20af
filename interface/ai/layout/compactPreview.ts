import type { CardBundle, CardDocument } from '@/document/types'
import { compactedDocuments, layoutHash, type CompactRequest } from './compactAnswer'
import type { PageChoice } from './layoutInput'
import { evidenceOf, newBudget, runCardLayout } from './runCardLayout'

const mostPreviews = 12

/** What became of an answer with shortened texts. */
export type CompactedCard =
  | { outcome: 'accepted' | 'accepted-partial'; document: CardDocument; remainingProblems: number }
  | { outcome: 'no-verified-fit' | 'guard-rejected' }

const previews = new Map<string, CompactedCard>()

/** The card with the first variant of an answer that was drawn and found good, or else the best that only helps. */
export async function compactedCard(
  bundle: CardBundle,
  request: CompactRequest,
  variants: readonly unknown[],
  orientation: PageChoice,
): Promise<CompactedCard> {
  const key = layoutHash([bundle.id, bundle.document, request.blocks, variants, orientation])
  const known = previews.get(key)
  if (known) return known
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
): Promise<CompactedCard> {
  const documents = compactedDocuments(bundle.document, request, variants)
  if (!documents.length) return { outcome: 'guard-rejected' }
  const budget = newBudget()
  // Compared with the card as its author left it, not with its shortened text in the old places.
  const safetyBaseline = await evidenceOf(bundle)
  let partial: Extract<CompactedCard, { remainingProblems: number }> | undefined
  for (const document of documents) {
    if (performance.now() > budget.end) break
    const options = { level: 'recompose', orientation, budget, safetyBaseline } as const
    const found = await runCardLayout({ ...bundle, document }, options)
    if (found.document) return { outcome: 'accepted', document: found.document, remainingProblems: 0 }
    const { partialDocument, remainingProblems } = found
    if (partialDocument && remainingProblems < (partial?.remainingProblems ?? Infinity)) {
      partial = { outcome: 'accepted-partial', document: partialDocument, remainingProblems }
    }
  }
  return partial ?? { outcome: 'no-verified-fit' }
}
