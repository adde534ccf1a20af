/** What a dialog saves takes back nothing that other devices changed while it was open. */
import { stableKey } from '@/shared/stableKey'
import type { RouteInput, StudyRoute } from './types'

/** What the user left as it was `shown` stays as it is `now`. */
export const merged = <T>(chosen: T, shown: T, now: T) => (chosen === shown ? now : chosen)

const sectionCards = (route: StudyRoute, section: string) =>
  route.items.filter((item) => item.studyRouteSectionId === section).map((item) => item.cardId)

/** What the user made of the route that was `shown`, with what other devices changed in it meanwhile. */
export function mergedRoute(chosen: RouteInput, shown: StudyRoute, now: StudyRoute): RouteInput {
  const sectionOf = (route: StudyRoute) => new Map(route.items.map((item) => [item.cardId, item.studyRouteSectionId]))
  const before = sectionOf(shown)
  const current = sectionOf(now)
  // Cards of a section that is new are where the user has put them.
  const placed = new Map(
    chosen.sections.flatMap(({ sectionId, cardIds }) => cardIds.map((id) => [id, sectionId ?? ''])),
  )
  const isLeft = (card: string) => (placed.get(card) ?? null) === (before.get(card) ?? null)

  const mergeSection = (section: RouteInput['sections'][number]) => {
    const was = shown.sections.find(({ id }) => id === section.sectionId)
    const is = now.sections.find(({ id }) => id === section.sectionId)
    if (!was) return section
    const cards = sectionCards(shown, was.id)
    const arrived = is ? sectionCards(now, is.id).filter(isLeft) : []
    const stay = (card: string) => !isLeft(card) || current.get(card) === was.id
    const isSame = stableKey(cards) === stableKey(section.cardIds)
    const cardIds = isSame ? arrived : [...new Set([...section.cardIds.filter(stay), ...arrived])]
    if (!is) {
      const isUntouched = isSame && section.title === was.title && section.description === was.description
      return isUntouched ? null : { ...section, cardIds }
    }
    const requirements =
      stableKey(section.requirements) === stableKey(was.requirements) ? is.requirements : section.requirements
    return {
      sectionId: is.id,
      title: merged(section.title, was.title, is.title),
      description: merged(section.description, was.description, is.description),
      ...(requirements !== undefined && { requirements }),
      cardIds,
    }
  }
  const sections = chosen.sections.map(mergeSection).filter((section) => section !== null)
  for (const { id, title, description, requirements } of now.sections) {
    if (shown.sections.some((section) => section.id === id)) continue
    const cardIds = sectionCards(now, id).filter(isLeft)
    sections.push({ sectionId: id, title, description, ...(requirements !== undefined && { requirements }), cardIds })
  }
  const order = now.sections.map(({ id }) => id)
  const place = (id: string | null) => (id && order.includes(id) ? order.indexOf(id) : order.length)
  const isOrdered =
    stableKey(chosen.sections.map((section) => section.sectionId)) === stableKey(shown.sections.map(({ id }) => id))
  if (isOrdered) sections.sort((a, b) => place(a.sectionId) - place(b.sectionId))
  return {
    title: merged(chosen.title, shown.title, now.title),
    description: merged(chosen.description, shown.description, now.description),
    quizPolicy: merged(chosen.quizPolicy, shown.quizPolicy, now.quizPolicy),
    sections,
  }
}
