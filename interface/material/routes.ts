/** Study routes as the pages show them, and as an edit sends them back. */

import { newEntityId } from '@/native/identifiers'
import type { LibraryIndex } from './libraryIndex'
import type {
  CardRecord,
  RouteInput,
  RouteRecord,
  RouteStructure,
  RouteStructureItem,
  StudyRoute,
  StudyRouteItem,
} from './types'

/** A short test takes this many questions of each section. */
const DIAGNOSTIC_QUIZZES = 3

export function routeView(record: RouteRecord, index: LibraryIndex, sortOrder: number, isDefault: boolean): StudyRoute {
  const { id, structure } = record
  const quizzesOf = (items: RouteStructureItem[]) =>
    items.reduce((total, { cardId }) => total + (index.cards.get(cardId)?.quizzesCount ?? 0), 0)
  const groups = [
    // Steps of deleted cards may linger in the stored route; nothing could be shown or saved for them.
    ...structure.sections.map((section) => ({ section: section.id as string | null, items: section.items ?? [] })),
    { section: null, items: structure.unsectionedItems ?? [] },
  ].map((group) => ({ ...group, items: group.items.filter(({ cardId }) => index.cards.has(cardId)) }))
  const items = groups
    .flatMap((group) => group.items.map((item) => ({ ...item, section: group.section })))
    .map((item, position): StudyRouteItem => ({
      id: item.id,
      cardId: item.cardId,
      studyRouteId: id,
      studyRouteSectionId: item.section,
      sortOrder: position,
      titleOverride: null,
      card: null,
    }))
  const quizzes = groups.map((group) => quizzesOf(group.items))
  return {
    id,
    archiveKey: structure.archiveKey ?? null,
    deckId: record.deckId,
    title: structure.title,
    description: structure.description ?? null,
    quizPolicy: structure.quizPolicy ?? 'optional',
    isDefault,
    // Stored routes start at revision 1.
    implicit: record.revision < 1,
    sortOrder,
    estimatedMinutes: null,
    sections: structure.sections.map((section, position) => ({
      id: section.id,
      archiveKey: section.archiveKey ?? null,
      studyRouteId: id,
      title: section.title,
      description: section.description ?? null,
      ...(section.requirements !== undefined && { requirements: section.requirements }),
      sortOrder: position,
    })),
    items,
    itemsCount: items.length,
    quizzesCount: quizzes.reduce((total, count) => total + count, 0),
    diagnosticQuizzesCount: quizzes.reduce((total, count) => total + Math.min(DIAGNOSTIC_QUIZZES, count), 0),
    access: { allowed: true, decision: null },
  }
}

/**
 * A deck can be studied before anybody has made a route for it. Without an account the device keeps what was learned on
 * that route, and finds it by these ids (see `installation::default_route`).
 */
export const implicitRoute = (deckId: string, members: CardRecord[], installation: boolean): RouteRecord => ({
  id: installation ? deckId : `system-stateless:${deckId}`,
  deckId,
  revision: 0,
  isDefault: true,
  structure: {
    title: 'Все карточки',
    quizPolicy: 'optional',
    ...(installation && { archiveKey: 'default' }),
    sections: [],
    unsectionedItems: members.map(({ id }) => ({ id: installation ? id : `system-card:${id}`, cardId: id })),
  },
})

/** Whether this is the route with the id. What was learned without an account names a deck's default route so. */
export const isRoute = ({ id, deckId, isDefault }: StudyRoute, wanted: string) =>
  id === wanted || (isDefault && deckId === wanted)

/**
 * Which of the present routes was chosen before a wait for the server. It names a deck's default route when it gets the
 * deck's cards, and may name one made from a test's mistakes anew; that one keeps its sections.
 */
export function routeNow(chosen: StudyRoute, routes: StudyRoute[]): StudyRoute | undefined {
  if (chosen.isDefault) return routes.find(({ isDefault }) => isDefault)
  const sections = new Set(chosen.sections.map(({ id }) => id))
  return (
    routes.find(({ id }) => id === chosen.id) ??
    routes.find((route) => route.sections.some(({ id }) => sections.has(id)))
  )
}

/** Without an account no server adds a deck's other cards to its default route (see `installation::completed_route`). */
export function completedRoute(record: RouteRecord, members: CardRecord[]): RouteRecord {
  const { sections, unsectionedItems = [] } = record.structure
  const steps = [...sections.flatMap((section) => section.items ?? []), ...unsectionedItems]
  const listed = new Set(steps.map(({ cardId }) => cardId))
  const others = members.filter(({ id }) => !listed.has(id)).map(({ id }) => ({ id, cardId: id }))
  return { ...record, structure: { ...record.structure, unsectionedItems: [...unsectionedItems, ...others] } }
}

export function routeStructure(input: RouteInput, members: CardRecord[], existing?: StudyRoute): RouteStructure {
  const itemIds = new Map(existing?.items.map((item) => [item.cardId, item.id]))
  const item = (cardId: string): RouteStructureItem => ({ id: itemIds.get(cardId) ?? newEntityId(), cardId })
  const sectionKeys = new Map(existing?.sections.map((section) => [section.id, section.archiveKey]))
  const placed = new Set(input.sections.flatMap((section) => section.cardIds))
  const withKey = (archiveKey?: string | null) => (archiveKey ? { archiveKey } : {})
  return {
    title: input.title,
    description: input.description,
    quizPolicy: input.quizPolicy,
    ...withKey(existing?.archiveKey),
    sections: input.sections.map((section) => ({
      id: section.sectionId ?? newEntityId(),
      ...withKey(section.sectionId ? sectionKeys.get(section.sectionId) : null),
      title: section.title,
      description: section.description,
      ...(section.requirements !== undefined && { requirements: section.requirements }),
      items: section.cardIds.map(item),
    })),
    ...(existing?.isDefault && {
      isDefault: true,
      unsectionedItems: members.filter((card) => !placed.has(card.id)).map((card) => item(card.id)),
    }),
  }
}
