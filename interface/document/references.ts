import { clonePlain } from './clone'
import { normalizeReference, referenceKey } from './referenceKey'
import { parseFragment, referenceMarker, sanitizeRichText, toHtml } from './richText'
import type {
  CardDocument,
  CardLink,
  CardReference,
  ProgramSourceLink,
  RegisteredReference,
  TableCell,
  TextNode,
} from './types'

/** Every piece of rich text in node order. */
function* richTexts(document: CardDocument): Generator<TextNode['content'] | TableCell> {
  for (const node of document.nodes) {
    if (node.type === 'text') yield node.content
    else if (node.type === 'table') for (const row of node.content.rows) yield* row.cells
  }
}

/** Markers with valid line-card references; the first entry for a marker wins. */
function registeredReferences(document: CardDocument): Map<string, CardReference> {
  const registered = new Map<string, CardReference>()
  const entries: RegisteredReference[] = Array.isArray(document.meta?.cardReferences)
    ? document.meta.cardReferences
    : []
  for (const entry of entries) {
    const reference = normalizeReference(entry?.reference)
    if (reference?.kind === 'line_card' && referenceMarker.test(entry.marker) && !registered.has(entry.marker)) {
      registered.set(entry.marker, reference)
    }
  }
  return registered
}

function keepReferences(document: CardDocument, used: (marker: string) => boolean): void {
  const registered = [...registeredReferences(document)].filter(([marker]) => used(marker))
  if (registered.length || Array.isArray(document.meta.cardReferences)) {
    document.meta.cardReferences = registered.map(([marker, reference]) => ({ marker, reference }))
  } else delete document.meta.cardReferences
}

/** For a document opened in the editor: links to cards nobody registered become plain text, unused entries go. */
export function cleanCardReferences(source: CardDocument): CardDocument {
  const document = clonePlain(source)
  const registered = registeredReferences(document)
  const used = new Set<string>()
  for (const text of richTexts(document)) {
    if (typeof text.html !== 'string') continue
    text.html = sanitizeRichText(text.html)
    if (!text.html.includes('data-card-ref')) continue
    const fragment = parseFragment(text.html)
    for (const anchor of fragment.querySelectorAll('a[data-card-ref]')) {
      const marker = anchor.getAttribute('data-card-ref')!
      if (registered.has(marker)) used.add(marker)
      else for (const attribute of ['data-card-ref', 'href']) anchor.removeAttribute(attribute)
    }
    text.html = toHtml(fragment)
  }
  keepReferences(document, (marker) => used.has(marker))
  return document
}

/** Recomputes the links of a document about to be saved and forgets the registered references none of them uses. */
export function refreshCardLinks(document: CardDocument): CardLink[] {
  const links = extractCardLinks(document)
  const keys = new Set(links.map((link) => link.referenceKey))
  const registered = registeredReferences(document)
  keepReferences(document, (marker) => keys.has(referenceKey(registered.get(marker)!)))
  return links
}

export function extractCardLinks(document: CardDocument): CardLink[] {
  const registered = registeredReferences(document)
  const links = new Map<string, CardLink>()
  for (const text of richTexts(document)) {
    if (!text.html?.includes('data-card-')) continue
    for (const anchor of parseFragment(text.html).querySelectorAll('a')) {
      const label = anchor.textContent?.trim()
      const cardId = anchor.getAttribute('data-card-id')?.trim()
      const marker = anchor.getAttribute('data-card-ref') ?? ''
      const byMarker = anchor.getAttribute('href') === `#${marker}` ? registered.get(marker) : undefined
      const reference = cardId ? directReference(document, cardId) : byMarker
      if (!label || !reference) continue
      const key = referenceKey(reference)
      if (links.has(key)) continue
      links.set(key, {
        id: `link_${key}`,
        label,
        anchorKey: cardId || marker,
        referenceKey: key,
        reference,
        target: reference.kind === 'direct' ? reference.cardId : key,
      })
    }
  }
  return [...links.values()]
}

/** A program's source card may stand in for the card that a link names. */
function directReference(document: CardDocument, cardId: string): CardReference {
  const sources: ProgramSourceLink[] = Array.isArray(document.meta?.programSourceLinks)
    ? document.meta.programSourceLinks
    : []
  const source = sources.find((link) => link?.resolvedCardId === cardId)
  const lineCard = normalizeReference({
    kind: 'line_card',
    lineId: source?.sourceDeckLineId ?? source?.lineageId,
    cardKey: source?.sourceCardKey ?? source?.cardKey,
  })
  return lineCard ?? { kind: 'direct', cardId }
}

/** Answers what an anchor to the reference carries: the card id, or the marker under which the document knows it. */
export function registerCardReference(document: CardDocument, reference: CardReference, marker: string): string {
  const normal = normalizeReference(reference)
  if (normal?.kind === 'direct') return normal.cardId
  const registered = registeredReferences(document)
  if (normal) {
    const key = referenceKey(normal)
    for (const [known, other] of registered) if (referenceKey(other) === key) return known
  }
  if (!normal || !marker || registered.has(marker)) {
    throw new Error('Не удалось зарегистрировать ссылку. Повторите запрос.')
  }
  document.meta.cardReferences = [...(document.meta.cardReferences ?? []), { marker, reference: normal }]
  return marker
}
