import type { CardBundle, CardDocument } from '@/document/types'
import { compactedDocuments, layoutHash, type CompactRequest } from './compactAnswer'
import { compareEvidence } from './evidence'
import { buildLayoutInput, sourceCandidate } from './layoutInput'
import { observe } from './observation'
import { renderedProblems, runCardLayout } from './runCardLayout'

/** Milliseconds after which no other variant is arranged. */
const mostWork = 12_000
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
  orientation: 'auto' | 'preserve',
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
  orientation: 'auto' | 'preserve',
) {
  const deadline = performance.now() + mostWork
  let partial: CompactedCard | undefined
  for (const document of compactedDocuments(bundle.document, request, variants)) {
    if (performance.now() > deadline) break
    const found = await runCardLayout({ ...bundle, document }, { orientation })
    if (found.status === 'unchanged') return { document, remainingProblems: 0 }
    if (found.document) return { document: found.document, remainingProblems: 0 }
    if (!found.partialDocument) continue
    const remainingProblems = await problemsLeft(bundle, found.partialDocument)
    if (remainingProblems !== undefined && remainingProblems < (partial?.remainingProblems ?? Infinity)) {
      partial = { document: found.partialDocument, remainingProblems }
    }
  }
  return partial
}

/** Compared with the card as its author left it, not with its shortened text in the old places. */
async function problemsLeft(bundle: CardBundle, document: CardDocument): Promise<number | undefined> {
  const input = buildLayoutInput(bundle, { orientation: 'preserve' })
  const after = { ...bundle, document }
  const candidate = sourceCandidate(buildLayoutInput(after), 1)
  const before = renderedProblems(bundle, input, sourceCandidate(input, 1), await observe(bundle))
  const comparison = compareEvidence(before, renderedProblems(after, input, candidate, await observe(after)))
  return comparison.safe ? comparison.remaining.length : undefined
}
