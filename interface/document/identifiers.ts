export type IdentifierPrefix = 'node' | 'group' | 'col' | 'row' | 'recall' | 'quiz' | 'quiz_item' | 'item' | 'asset'

/** An id inside one card. Ids of cards, decks, assets and saved questions are ULIDs, made elsewhere. */
export function newIdentifier(prefix: IdentifierPrefix): string {
  return `${prefix}_${crypto.randomUUID().replace(/-/g, '').slice(0, 16)}`
}
