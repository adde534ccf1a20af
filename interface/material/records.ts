/** Reads the native half's library answers. Flags that passed through SQLite come as 0 and 1: settled here, once. */

import { normalizeDeck, normalizeProgram } from './serverRecords'
import type {
  CardRecord,
  CardView,
  DeckRecord,
  LibrarySnapshot,
  ProgramMaterials,
  ProgramRecord,
  RouteRecord,
  RouteStructure,
  Thumbnail,
} from './types'

export type Raw = Record<string, any>

const list = (value: unknown): Raw[] => (Array.isArray(value) ? value : [])

// A library has thousands of cards, and the answer belongs to us: the records are completed in place.
export function readCard(raw: Raw): CardRecord {
  raw.downloadOnly = Boolean(raw.downloadOnly)
  raw.tags ??= []
  raw.recallItemsCount ??= 0
  raw.quizzesCount ??= 0
  raw.selectionsCount ??= 0
  raw.orientation ??= 'landscape'
  raw.sortOrder ??= null
  raw.archiveMatchId ??= null
  raw.protected = Boolean(raw.protected)
  return raw as CardRecord
}

/**
 * A whole library comes as a table (see CardTable): with every name written out, most of the time would go into handing
 * the text over.
 */
function readCards(raw: Raw | undefined, materials: DeckRecord[]): CardRecord[] {
  if (!raw?.columns) return list(raw).map(readCard)
  const selections = new Map<string, number>()
  for (const { cardIds } of materials) for (const id of cardIds) selections.set(id, (selections.get(id) ?? 0) + 1)
  const { columns, decks, rows } = raw
  return rows.map((row: unknown[]) => {
    const card: Raw = {}
    for (let at = 0; at < columns.length; at += 1) card[columns[at]] = row[at]
    const [deckTitle, lineId] = decks[card.deckId]
    card.deckTitle = deckTitle
    card.lineId = lineId
    card.selectionsCount = selections.get(card.id)
    return readCard(card)
  })
}

function readDeck(raw: Raw): DeckRecord {
  raw.downloadOnly = Boolean(raw.downloadOnly)
  raw.installerDeck = Boolean(raw.installerDeck)
  raw.cardIds ??= []
  return raw as DeckRecord
}

export function readRoute(raw: Raw): RouteRecord {
  const structure = (raw.structure ?? {}) as RouteStructure
  return {
    id: raw.id,
    deckId: raw.deckId,
    revision: raw.revision ?? 0,
    isDefault: Boolean(raw.isDefault),
    structure: {
      ...structure,
      sections: structure.sections ?? [],
    },
  }
}

export const readProgram = (raw: Raw): ProgramRecord => ({
  summary: normalizeProgram(raw.summary),
  coverCardId: raw.coverCardId ?? null,
})

type Counted = [deck: string, cards: number, recallItems: number | null, quizzes: number | null]

const readCounts = (rows: Counted[]) =>
  new Map(
    rows.map(([deck, cardsCount, recallItems, quizzes]) => [
      deck,
      { cardsCount, recallItemsCount: recallItems ?? 0, quizzesCount: quizzes ?? 0 },
    ]),
  )

/** Also of an overview, which has no cards and routes. */
export function readSnapshot(answer: unknown): LibrarySnapshot {
  const raw = answer as Raw
  const decks = list(raw.decks).map(readDeck)
  return {
    version: raw.version,
    revision: raw.revision ?? 0,
    pendingOperations: raw.pendingOperations ?? 0,
    decks,
    cards: readCards(raw.cards, decks),
    counts: raw.counts && readCounts(raw.counts),
    folders: list(raw.folders).map(({ id, parentId, title }) => ({ id, parentId: parentId ?? null, title })),
    routes: list(raw.routes).map(readRoute),
    catalog: list(raw.catalog).map(normalizeDeck),
    programs: list(raw.programs).map(readProgram),
  }
}

export function readProgramMaterials(answer: unknown): ProgramMaterials {
  const raw = answer as Raw
  return {
    ...readSnapshot(raw),
    program: raw.program
      ? {
          ...readProgram(raw.program),
          notesDeckId: raw.program.bindings?.notesDeckId ?? null,
          route: raw.program.route ?? null,
        }
      : null,
    learningDecks: raw.learningDecks ?? [],
    onlineOnlyDeckIds: raw.onlineOnlyDeckIds ?? [],
    restoringDeckIds: raw.restoringDeckIds ?? [],
  }
}

export const isoTime = (seconds: number) => new Date(seconds * 1000).toISOString()

export const cardView = (card: CardRecord, thumbnail: Thumbnail | null = null): CardView => ({
  ...card,
  createdAt: isoTime(card.createdAt),
  archiveKey: card.cardKey,
  tagsCount: card.tags.length,
  thumbnail,
})
