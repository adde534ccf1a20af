import type { CardReference } from './types'

export function normalizeReference(reference: unknown): CardReference | undefined {
  const { kind, cardId, lineId, cardKey } = (reference ?? {}) as Record<string, unknown>
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
  if (kind === 'direct' && text(cardId)) return { kind, cardId: text(cardId) }
  if (kind === 'line_card' && text(lineId) && text(cardKey)) {
    return { kind, lineId: text(lineId).toUpperCase(), cardKey: text(cardKey) }
  }
  return undefined
}

export function referenceKey(reference: CardReference): string {
  if (reference.kind === 'direct') return `direct:${reference.cardId.trim()}`
  const cardKey = encodeURIComponent(reference.cardKey.trim()).replace(
    /[!'()*]/g,
    (sign) => '%' + sign.charCodeAt(0).toString(16).toUpperCase(),
  )
  return `line:${reference.lineId.trim().toUpperCase()}:card:${cardKey}`
}
