import type { RouteLocationRaw } from 'vue-router'
import { isRecord, recordOf, recordsOf, textOf } from '../foreign'
import type { AiOperation, Payload } from '../types'

/** Cards, sections and sources that the words of an answer name by keys. */
export interface Reference {
  key: string
  title: string
  to?: RouteLocationRaw
  url?: string
}

export type ReferencePart = string | Reference

/** Only pages of the web: an answer must not lead anywhere else. */
function safeUrl(value: unknown): string | undefined {
  try {
    const url = new URL(textOf(value))
    return url.protocol === 'https:' || url.protocol === 'http:' ? url.href : undefined
  } catch {
    return undefined
  }
}

function routeOf(entry: Payload, operation: AiOperation): RouteLocationRaw | undefined {
  const target = recordOf(entry.target ?? entry)
  const deckId = textOf(target.deck_id) || textOf(operation.target?.deck_id)
  const cardId = textOf(target.card_id)
  const sectionId = textOf(target.section_id)
  if (!deckId) return undefined
  if (cardId) return { name: 'card.view', params: { deckId, cardId } }
  const routeId = textOf(target.route_id) || textOf(operation.target?.route_id)
  return sectionId ? { name: 'deck', params: { deckId }, query: { ...(routeId && { routeId }), sectionId } } : undefined
}

export function coverageReport({ result }: AiOperation): Payload | undefined {
  const report = result?.deck_assessment ?? result?.section_assessment
  return isRecord(report) ? report : undefined
}

export function referencesOf(operation: AiOperation): Reference[] {
  const report = coverageReport(operation)
  const reference = (key: string) => (entry: Payload) => ({
    key: textOf(entry[key]),
    title: textOf(entry.title) || 'Без названия',
    to: routeOf(entry, operation),
    url: safeUrl(entry.url),
  })
  const assessment = recordOf(operation.result?.assessment)
  const found = report
    ? [
        ...recordsOf(report.cards).map(reference('card_key')),
        ...recordsOf(report.sections).map(reference('section_key')),
      ]
    : [
        ...recordsOf(assessment.sources),
        ...recordsOf(assessment.aspects).flatMap(({ sources }) => recordsOf(sources)),
      ].map(reference('key'))
  return found.filter(({ key }) => key)
}

const escape = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

/** Cuts a text at the keys in it. Keys that only this answer knows never reach the reader. */
export function referenceParts(text: string, references: readonly Reference[], temporary = false): ReferencePart[] {
  const byKey = new Map(references.map((reference) => [reference.key, reference]))
  const keys = [...byKey.keys()].sort((a, b) => b.length - a.length).map(escape)
  if (temporary) keys.push('card_\\d+', 'section_\\d+')
  if (!keys.length) return [text]
  const edge = '[\\p{L}\\p{N}_-]'
  const pattern = new RegExp(`(?<!${edge})\`?(${keys.join('|')})\`?(?!${edge})`, 'gu')
  const parts: ReferencePart[] = []
  let written = 0
  for (const match of text.matchAll(pattern)) {
    const key = match[1]!
    const unknown = { key, title: key.startsWith('card_') ? 'Недоступная карточка' : 'Недоступная секция' }
    if (match.index > written) parts.push(text.slice(written, match.index))
    parts.push(byKey.get(key) ?? unknown)
    written = match.index + match[0].length
  }
  if (written < text.length) parts.push(text.slice(written))
  return parts
}

export const plainReferences = (text: string, references: readonly Reference[], temporary = false) =>
  referenceParts(text, references, temporary)
    .map((part) => (typeof part === 'string' ? part : part.title))
    .join('')
