/** Counts beside the study routes of a deck and their sections. */

import { UNSECTIONED, type StudyRoute } from '@/material/types'

export type RouteCountKind = 'cards' | 'quizzes' | 'diagnostic-quizzes'

export function routeCount(route: StudyRoute, kind: RouteCountKind, deckCards?: number): number {
  if (kind === 'quizzes') return route.quizzesCount
  if (kind === 'diagnostic-quizzes') return route.diagnosticQuizzesCount
  return route.isDefault && deckCards !== undefined ? deckCards : route.itemsCount
}

/** The cards of one section; `UNSECTIONED` stands for those outside every section. */
export function sectionCount(route: StudyRoute, sectionId: string, deckCards?: number): number {
  if (sectionId !== UNSECTIONED) return route.items.filter((item) => item.studyRouteSectionId === sectionId).length
  const sections = new Set(route.sections.map((section) => section.id))
  const placed = route.items.filter((item) => item.studyRouteSectionId && sections.has(item.studyRouteSectionId))
  // The default route covers the whole deck, also cards that are newer than it.
  if (route.isDefault && deckCards !== undefined) {
    return Math.max(0, deckCards - new Set(placed.map((item) => item.cardId)).size)
  }
  return route.items.length - placed.length
}

export interface SectionEntry {
  id: string
  title: string
  count: number
}

export function sectionEntries(route: StudyRoute, withUnsectioned: boolean, deckCards?: number): SectionEntry[] {
  const sections = [...route.sections]
    .sort((a, b) => a.sortOrder - b.sortOrder)
    .map(({ id, title }) => ({ id, title, count: sectionCount(route, id, deckCards) }))
  return withUnsectioned && route.isDefault
    ? [...sections, { id: UNSECTIONED, title: 'Без секции', count: sectionCount(route, UNSECTIONED, deckCards) }]
    : sections
}
