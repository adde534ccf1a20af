/** Small views for tests: a case names only what it is about. */

import { LibraryIndex } from '@/material/libraryIndex'
import { readSnapshot } from '@/material/records'
import type { DeckCardView, DeckView, StudyRoute } from '@/material/types'

export function deckView(more: Partial<DeckView> = {}, can: Partial<DeckView['capabilities']> = {}): DeckView {
  const deck = { id: 'deck', lineId: 'line', title: 'Колода', kind: more.kind ?? 'deck', createdAt: 0, cardIds: [] }
  const index = new LibraryIndex(readSnapshot({ decks: [deck] }), { canWrite: true, installation: false })
  const view = index.source('deck')!
  return {
    ...view,
    cardsCount: 3,
    recallItemsCount: 1,
    quizzesCount: 1,
    ...more,
    capabilities: { ...view.capabilities, ...can },
  }
}

/** Sections by id with the ids of their cards; `-` stands for the cards outside every section. */
export function studyRoute(sections: Record<string, string[]>, more: Partial<StudyRoute> = {}): StudyRoute {
  const items = Object.entries(sections).flatMap(([section, cards]) => cards.map((card) => ({ section, card })))
  return {
    id: 'route',
    archiveKey: null,
    deckId: 'deck',
    title: 'Маршрут',
    description: null,
    quizPolicy: 'optional',
    isDefault: false,
    implicit: false,
    sortOrder: 0,
    estimatedMinutes: null,
    sections: Object.keys(sections)
      .filter((id) => id !== '-')
      .map((id, sortOrder) => ({
        id,
        archiveKey: null,
        studyRouteId: 'route',
        title: id,
        description: null,
        sortOrder,
      })),
    items: items.map(({ section, card }, sortOrder) => ({
      id: `item-${card}`,
      cardId: card,
      studyRouteId: 'route',
      studyRouteSectionId: section === '-' ? null : section,
      sortOrder,
      titleOverride: null,
      card: null,
    })),
    itemsCount: items.length,
    quizzesCount: 0,
    diagnosticQuizzesCount: 0,
    access: { allowed: true, decision: null },
    ...more,
  }
}

export const deckCards = (...ids: string[]) =>
  ids.map((id, position) => ({ id, compositionSortOrder: position }) as DeckCardView)
