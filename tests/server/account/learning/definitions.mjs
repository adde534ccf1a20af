// What a route asks of a learner: the definitions that devices study and test by, each with its checksum.
import { canonical, checksum, withChecksum } from '../canonical.mjs'
import { sha256 } from '../ids.mjs'

const isActive = (quiz) => quiz.isActive !== false

/** A quiz of a card as attempts keep it: the question stays as it was asked. */
export const questionOf = (quiz, card) => ({
  quiz_id: quiz.id,
  prompt: quiz.prompt,
  card_id: card.id,
  card_title: card.data.bundle.title,
  context: quiz.context ?? null,
  items: quiz.items.map((item) => ({
    id: item.id,
    text: item.text,
    explanation: item.explanation ?? null,
    is_correct: item.isCorrect === true,
  })),
})

/** Names a question by all that a learner could see of it, for attempts that come without their question. */
export function quizRevision(question) {
  const { kind = 'card', nodeId, groupId } = question.context ?? {}
  const items = question.items.map((item) => [item.id, item.text, item.explanation ?? '', item.is_correct])
  return sha256(JSON.stringify([question.quiz_id, question.prompt, [kind, nodeId ?? groupId ?? null], items]))
}

/** Its sections with their items, then the loose items under no section. Items of missing cards are left out. */
function partsOf(route, cardOf) {
  const itemsOf = (items = []) =>
    items.flatMap((item) => {
      const card = cardOf(item.cardId)
      return card ? [{ item, card }] : []
    })
  const { sections = [], unsectionedItems } = route.data
  return [
    ...sections.map((section) => ({ section, entries: itemsOf(section.items) })),
    { section: null, entries: itemsOf(unsectionedItems) },
  ]
}

function studyDefinition(route, parts) {
  const { title, description = null, archiveKey = null, isDefault, quizPolicy, sections = [] } = route.data
  const entries = parts.flatMap(({ section, entries }) => entries.map((entry) => ({ ...entry, section })))
  const questions = (card) =>
    (card.data.bundle.quizzes ?? []).filter(isActive).map((quiz) => {
      const snapshot = questionOf(quiz, card)
      return { snapshot, checksum: checksum(snapshot) }
    })
  return withChecksum({
    route: {
      id: route.id,
      deckId: route.deckId,
      title,
      description,
      archiveKey,
      isDefault: isDefault === true,
      estimatedMinutes: null,
      sortOrder: 0,
      quizPolicy,
      sections: sections.map((section, sortOrder) => ({
        id: section.id,
        title: section.title,
        description: section.description ?? null,
        archiveKey: section.archiveKey ?? null,
        studyRouteId: route.id,
        sortOrder,
      })),
      items: entries.map(({ item, card, section }, sortOrder) => ({
        id: item.id,
        studyRouteId: route.id,
        studyRouteSectionId: section?.id ?? null,
        cardId: card.id,
        sortOrder,
        titleOverride: item.titleOverride ?? null,
        card: { id: card.id, deckId: card.deckId, title: card.data.bundle.title },
      })),
    },
    quizzes: Object.fromEntries(
      entries.map(({ item, card }) => [item.id, quizPolicy === 'disabled' ? [] : questions(card)]),
    ),
  })
}

function testDefinition(route, parts, kind) {
  const { title, quizPolicy } = route.data
  return withChecksum({
    routeId: route.id,
    routeTitle: title,
    kind,
    canSkip: kind === 'route_test' && quizPolicy === 'optional',
    sections: parts
      .filter(({ section, entries }) => section || entries.length > 0)
      .map(({ section, entries }) => ({
        id: section?.id ?? 'without-section',
        title: section?.title ?? 'Без секции',
        card_ids: entries.map(({ card }) => card.id),
      })),
    questions: parts.flatMap(({ section, entries }) =>
      entries.flatMap(({ card }) =>
        (card.data.bundle.quizzes ?? []).filter(isActive).map((quiz) => {
          const place = { id: section?.id ?? null, title: section?.title ?? 'Без секции' }
          const snapshot = { ...questionOf(quiz, card), route_section: place }
          return { snapshot, definitionChecksum: checksum(snapshot) }
        }),
      ),
    ),
  })
}

/** `cardOf` answers the living card of an id, or nothing. */
export function definitionsOf(route, cardOf) {
  const parts = partsOf(route, cardOf)
  return {
    study: studyDefinition(route, parts),
    test: testDefinition(route, parts, 'route_test'),
    diagnostic: testDefinition(route, parts, 'diagnostic'),
  }
}

const revisions = new WeakMap()

/** Routes are compared at every edit of a card: each card's questions are hashed once. */
function revisionsOf(card) {
  const { bundle } = card.data
  if (!revisions.has(bundle)) {
    const questions = (bundle.quizzes ?? []).filter(isActive).map((quiz) => questionOf(quiz, card))
    revisions.set(bundle, questions.map(quizRevision))
  }
  return revisions.get(bundle)
}

/** All that must not change under a learner: policy, sections, questions. Titles and loose cards may. */
export function conditionsOf(route, cardOf) {
  const parts = partsOf(route, cardOf)
  const quizzes = parts.flatMap(({ entries }) => entries.flatMap(({ card }) => revisionsOf(card)))
  const sections = parts.flatMap(({ section, entries }) =>
    section ? [[section.id, entries.map(({ card }) => card.id)]] : [],
  )
  return canonical([route.data.quizPolicy, sections, quizzes.sort()])
}
