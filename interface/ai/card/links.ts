import { parseFragment } from '@/document/richText'
import { refreshCardLinks, registerCardReference } from '@/document/references'
import type { CardBundle, CardNode, CardReference } from '@/document/types'
import { isBlocked } from '@/editor/model/selection'
import { findCell, setCellHtml } from '@/editor/model/tableOperations'
import { isRecord, textOf } from '../foreign'
import { refusals } from '../messages'
import type { Candidate } from '../types'
import { fingerprint } from './fingerprint'
import { linkSpan } from './textEdit'
import { indexHtml, indexText, sliceOf, spanOfRange, type Span, type TextIndex } from './textIndex'

/** Words of the card that an answer makes a link. */
export interface LinkPlace extends Span {
  node_id: string
  row_id?: string
  column_id?: string
  prefix?: string
  suffix?: string
  source_fingerprint?: string
}

export interface ProposedLink {
  reference_key: string
  title: string
  quote: string
  reason: string
  source: LinkPlace
}

const optionalText = (value: unknown) => (typeof value === 'string' ? value : undefined)
const numberOf = (value: unknown) => (typeof value === 'number' ? value : -1)

export function proposedLink({ payload }: Candidate): ProposedLink | undefined {
  const link = payload?.card_link
  if (!isRecord(link) || !isRecord(link.source) || typeof link.source.node_id !== 'string') return undefined
  const { source } = link
  return {
    reference_key: textOf(link.reference_key),
    title: textOf(link.title),
    quote: textOf(link.quote),
    reason: textOf(link.reason),
    source: {
      node_id: link.source.node_id,
      row_id: optionalText(source.row_id),
      column_id: optionalText(source.column_id),
      start: numberOf(source.start),
      end: numberOf(source.end),
      prefix: optionalText(source.prefix),
      suffix: optionalText(source.suffix),
      source_fingerprint: optionalText(source.source_fingerprint),
    },
  }
}

/** "direct:ID" or "line:LINE:card:KEY", as links are named everywhere. */
export function referenceOfKey(key: string): CardReference | undefined {
  const direct = /^direct:(.+)$/.exec(key)
  if (direct) return { kind: 'direct', cardId: direct[1]! }
  const line = /^line:([^:]+):card:(.+)$/.exec(key)
  if (!line) return undefined
  try {
    return { kind: 'line_card', lineId: line[1]!, cardKey: decodeURIComponent(line[2]!) }
  } catch {
    return undefined
  }
}

function htmlAt({ document }: CardBundle, { node_id, row_id, column_id }: LinkPlace): [CardNode, string] | undefined {
  const node = document.nodes.find(({ id }) => id === node_id)
  if (node?.type === 'text') return [node, node.content.html]
  const cell = node?.type === 'table' && row_id && column_id ? findCell(node, row_id, column_id) : undefined
  return node && cell && [node, cell.html ?? cell.text]
}

const equalOrAbsent = (expected: string | undefined, found: string) => expected === undefined || expected === found

const surroundings = (html: string, { start, end, prefix = '', suffix = '' }: LinkPlace) => {
  const index = indexHtml(html)
  const before = sliceOf(index, { start: Math.max(0, start - [...prefix].length), end: start })
  const after = sliceOf(index, { start: end, end: end + [...suffix].length })
  return { index, before, after }
}

/** Whether the words are that very link already. */
export function isLinked(bundle: CardBundle, link: ProposedLink): boolean {
  const place = htmlAt(bundle, link.source)
  const reference = referenceOfKey(link.reference_key)
  if (!place || !reference) return false
  const root = parseFragment(place[1])
  const anchors = [...root.querySelectorAll('a')].filter((anchor) => {
    const marker = anchor.getAttribute('data-card-ref')
    const same =
      reference.kind === 'direct'
        ? anchor.getAttribute('data-card-id') === reference.cardId
        : bundle.document.meta.cardReferences?.some(
            (entry) =>
              entry.marker === marker &&
              entry.reference.kind === 'line_card' &&
              entry.reference.lineId === reference.lineId.toUpperCase() &&
              entry.reference.cardKey === reference.cardKey,
          )
    return same && indexText(anchor).text.trim() === link.quote
  })
  const [anchor, ...more] = anchors
  if (!anchor || more.length) return false
  const index = indexText(root)
  const range = root.ownerDocument.createRange()
  range.selectNodeContents(anchor)
  const start = spanOfRange(index, range)?.start
  return start === link.source.start || start === onlyPlaceOf(index, link)
}

/** Where the quoted words stand after the text before them has changed; undefined when that is not certain. */
function onlyPlaceOf(index: TextIndex, { quote, source: { prefix = '', suffix = '' } }: ProposedLink) {
  const before = [...prefix].length
  const whole = [...prefix, ...quote, ...suffix]
  const places = index.characters.flatMap((_, start) =>
    whole.every((character, offset) => index.characters[start + offset] === character) ? [start + before] : [],
  )
  return places.length === 1 ? places[0] : undefined
}

/** Why a link can't be put into the text. */
export function linkProblem(bundle: CardBundle, link: ProposedLink): string | undefined {
  const place = htmlAt(bundle, link.source)
  const changed = 'Исходный текст изменился. Запустите «Предложи ссылки» заново.'
  if (!place || isBlocked(bundle.document, [place[0]]) || !referenceOfKey(link.reference_key)) return changed
  const { source } = link
  const { index, before, after } = surroundings(place[1], source)
  if (source.source_fingerprint && source.source_fingerprint !== fingerprint(index.text)) return changed
  if (/\{\{|\}\}/.test(link.quote)) return 'Фрагмент содержит защищённый маркер.'
  if (sliceOf(index, source) !== link.quote) return changed
  if (!equalOrAbsent(source.prefix, before) || !equalOrAbsent(source.suffix, after)) {
    return 'Не удалось подтвердить исходный фрагмент.'
  }
  try {
    linkSpan(place[1], source, { href: '#' }, link.quote)
    return undefined
  } catch {
    return 'Фрагмент уже связан или защищён от изменения.'
  }
}

export const overlap = ({ source: a }: ProposedLink, { source: b }: ProposedLink) =>
  a.node_id === b.node_id && a.row_id === b.row_id && a.column_id === b.column_id && a.start < b.end && b.start < a.end

export function insertLinks(draft: CardBundle, candidates: readonly Candidate[]) {
  const links = candidates.flatMap((candidate) => proposedLink(candidate) ?? [])
  for (const [position, link] of links.entries()) {
    const problem = linkProblem(draft, link)
    if (problem) throw new Error(problem)
    if (links.slice(position + 1).some((other) => overlap(link, other)))
      throw new Error(refusals.ai_link_ranges_conflict)
  }
  // From the end on: places before it stay where they are.
  for (const link of [...links].sort((a, b) => b.source.start - a.source.start)) {
    const [node, html] = htmlAt(draft, link.source)!
    const reference = referenceOfKey(link.reference_key)!
    const marker = `card-ref-${crypto.randomUUID().replaceAll('-', '')}`
    const key = registerCardReference(draft.document, reference, marker)
    const name = reference.kind === 'direct' ? 'data-card-id' : 'data-card-ref'
    const next = linkSpan(html, link.source, { href: `#${key}`, [name]: key }, link.quote)
    if (node.type === 'text') node.content.html = next
    else if (node.type === 'table') setCellHtml(node, link.source.row_id!, link.source.column_id!, next)
  }
  draft.links = refreshCardLinks(draft.document)
}
