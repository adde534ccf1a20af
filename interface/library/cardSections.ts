/** Groups the cards of a deck by the sections of a study route. */

import { UNSECTIONED, type DeckCardView, type StudyRoute } from '@/material/types'

export interface CardSectionGroup {
  key: string
  title: string
  description: string | null
  matchingCardsCount: number
  totalCardsCount: number
  cards: DeckCardView[]
}

const OUTSIDE = 'outside'

/** A route can group the list only when a titled section holds a card of the deck. */
export const canGroupBy = (route: StudyRoute | undefined) =>
  Boolean(
    route?.sections.some(
      (section) => section.title.trim() && route.items.some((item) => item.studyRouteSectionId === section.id),
    ),
  )

export function groupCards(
  route: StudyRoute,
  all: DeckCardView[],
  matching: ReadonlySet<string>,
  options: { descending?: boolean; routeId?: string; sectionId?: string } = {},
): CardSectionGroup[] {
  const { descending = false, routeId, sectionId } = options
  const titled = route.sections
    .filter((section) => section.title.trim())
    .sort((a, b) => a.sortOrder - b.sortOrder || (a.id < b.id ? -1 : 1))
  if (descending) titled.reverse()
  const known = new Set(titled.map((section) => section.id))
  const steps = new Map(route.items.map((item) => [item.cardId, item]))

  const groupOf = (card: DeckCardView) => {
    const step = steps.get(card.id)
    if (!step) return route.isDefault ? UNSECTIONED : OUTSIDE
    return step.studyRouteSectionId && known.has(step.studyRouteSectionId) ? step.studyRouteSectionId : UNSECTIONED
  }
  const members = new Map<string, DeckCardView[]>()
  for (const card of all) {
    const key = groupOf(card)
    const cards = members.get(key)
    if (cards) cards.push(card)
    else members.set(key, [card])
  }

  const place = (card: DeckCardView) => steps.get(card.id)?.sortOrder ?? Infinity
  const group = (key: string, title: string, description: string | null = null): CardSectionGroup[] => {
    const inGroup = members.get(key) ?? []
    const cards = inGroup
      .filter((card) => matching.has(card.id))
      .sort((a, b) => {
        const [first, second] = [place(a), place(b)]
        return first === second ? a.compositionSortOrder - b.compositionSortOrder : first - second
      })
    if (descending) cards.reverse()
    return cards.length
      ? [{ key, title, description, matchingCardsCount: cards.length, totalCardsCount: inGroup.length, cards }]
      : []
  }

  const groups = [
    ...titled.flatMap((section) => group(section.id, section.title, section.description)),
    ...group(UNSECTIONED, 'Без секции'),
    ...(routeId || sectionId ? [] : group(OUTSIDE, 'Вне маршрута')),
  ]
  return sectionId ? groups.filter(({ key }) => key === sectionId) : groups
}
