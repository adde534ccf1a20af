import type { CardDocument, CardNode } from '@/document/types'
import { richTextToPlain, sanitizeRichText } from '@/document/richText'
import { stableKey } from '@/shared/stableKey'
import { keepsDiagram, keepsText } from './compactGuards'

export const compactLimits = {
  model_calls: 1,
  retries: 0,
  fallback_models: 0,
  max_blocks: 2,
  max_output_tokens: 1024,
  max_output_bytes: 8192,
  min_fit_ratio: 0.7,
}
const mostVariants = 2

export interface CompactBlock {
  id: string
  type: 'text' | 'diagram'
  content: string
  operations: string[]
  measurements: { w: number; requiredHeight: number }
  target: { w: number; maxHeight?: number; gridStepPx?: number }
}

export interface CompactRequest {
  format: 'card-smart-layout-request'
  version: 2
  command: 'suggest_card_layout'
  level: 'compact'
  sourceHash: string
  policyHash: string
  target: { cardId: string; key: string; documentHash: string }
  context: { title: string; description: string }
  blocks: CompactBlock[]
  baseline: { passed: boolean; problems: string[] }
  limits: typeof compactLimits
}

export interface CompactChange {
  id: string
  type: 'text' | 'diagram'
  content: string
}

/** Recognises a card or a policy within one search; nothing is kept safe by it. */
export function layoutHash(value: unknown): string {
  let fnv = 2166136261
  let other = 5381
  for (const unit of stableKey(value).split('')) {
    const code = unit.charCodeAt(0)
    fnv = Math.imul(fnv ^ code, 16777619)
    other = Math.imul(other, 33) ^ code
  }
  return `layout:${(fnv >>> 0).toString(16)}${(other >>> 0).toString(16)}`
}

export const contentOf = (node: CardNode): string | undefined =>
  node.type === 'text' ? node.content.html : node.type === 'diagram' ? node.content.source : undefined

const isChange = (value: unknown): value is CompactChange => {
  const { id, type, content } = (value ?? {}) as Record<string, unknown>
  return typeof id === 'string' && typeof type === 'string' && typeof content === 'string'
}

/** The card with shortened blocks, or nothing when they lose what they must keep. */
function applyCompactChanges(document: CardDocument, changes: readonly CompactChange[]): CardDocument | undefined {
  const left = new Map(changes.map((change) => [change.id, change]))
  if (left.size !== changes.length) return undefined
  let kept = true
  const nodes = document.nodes.map((node): CardNode => {
    const change = left.get(node.id)
    if (!change) return node
    left.delete(node.id)
    const { content } = change
    if (node.locked || node.type !== change.type) kept = false
    else if (node.type === 'text' && keepsText(node.content.html, content)) {
      return { ...node, content: { ...node.content, html: sanitizeRichText(content) } }
    } else if (node.type === 'diagram' && keepsDiagram(node.content.source, content)) {
      return { ...node, content: { ...node.content, source: content } }
    }
    kept = false
    return node
  })
  return kept && !left.size ? { ...document, nodes } : undefined
}

/** How much of a text was changed: letters taken out and put in, over its length. */
function editDegree(before: string, after: string): number {
  let row = new Uint32Array(after.length + 1)
  for (const letter of before) {
    const next = new Uint32Array(after.length + 1)
    for (let at = 1; at <= after.length; at++) {
      next[at] = after[at - 1] === letter ? row[at - 1]! + 1 : Math.max(row[at]!, next[at - 1]!)
    }
    row = next
  }
  return (before.length + after.length - 2 * row[after.length]!) / Math.max(1, before.length)
}

const plain = ({ type, content }: Omit<CompactChange, 'id'>) => (type === 'text' ? richTextToPlain(content) : content)

/**
 * The cards an answer allows, the one that changes least first. An answer that is too large is refused whole, a variant
 * when it changes other blocks than it was asked for or fails a guard. Half a variant may do already.
 */
export function compactedDocuments(
  document: CardDocument,
  { blocks }: Pick<CompactRequest, 'blocks'>,
  variants: readonly unknown[],
): CardDocument[] {
  const bytes = new TextEncoder().encode(JSON.stringify(variants)).length
  if (variants.length > mostVariants || bytes > compactLimits.max_output_bytes) return []
  const asked = new Map(blocks.map((block) => [block.id, block]))
  const found = variants.flatMap((changes) => {
    if (!Array.isArray(changes) || !changes.every(isChange) || changes.length !== asked.size) return []
    if (changes.some(({ id, type }) => asked.get(id)?.type !== type)) return []
    if (!applyCompactChanges(document, changes)) return []
    const parts = changes.length > 1 ? [...changes.map((change) => [change]), changes] : [changes]
    return parts.flatMap((part) => {
      const degrees = part.map((change) => editDegree(plain(asked.get(change.id)!), plain(change)))
      const result = applyCompactChanges(document, part)!
      // A block that came back as it was is no reason to look again.
      if (degrees.some((degree) => !degree)) return []
      return { result, count: part.length, degree: Math.max(...degrees), hash: layoutHash(part) }
    })
  })
  found.sort((a, b) => a.count - b.count || a.degree - b.degree || (a.hash < b.hash ? -1 : 1))
  return found
    .filter(({ hash }, index) => found.findIndex((other) => other.hash === hash) === index)
    .map(({ result }) => result)
}
