import type { CardSnapshot, DeckStudy, StudyRoute } from '@/material/types'

export interface StatelessPlace {
  route: StudyRoute
  position: number
  cards: CardSnapshot[]
}

/** Where a learner stands in a system deck. Nothing is stored: the address holds the place by lasting keys. */
export function statelessPlace(study: DeckStudy, routeKey?: string, cardKey?: string): StatelessPlace | null {
  const byId = new Map(study.systemCards.map((card) => [card.id, card]))
  const cardsOf = (route: StudyRoute) => route.items.flatMap((item) => byId.get(item.cardId) ?? [])
  const allowed = study.routes
    .filter((route) => route.access.allowed && cardsOf(route).length > 0)
    .sort((a, b) => a.sortOrder - b.sortOrder)
  const route =
    allowed.find((each) => routeKey && each.archiveKey === routeKey) ??
    allowed.find((each) => each.id === study.defaultRoute?.id) ??
    allowed[0]
  if (!route) return null
  const cards = cardsOf(route)
  return {
    route,
    cards,
    position: Math.max(
      0,
      cards.findIndex((card) => cardKey && card.archiveKey === cardKey),
    ),
  }
}
