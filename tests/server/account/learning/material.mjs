// What learning keeps of a workspace, and what a change of material does to it.
import { conditionsOf, definitionsOf, questionOf, quizRevision } from './definitions.mjs'

/**
 * @typedef {object} Learning
 * @property {Map<string, {conditions: string | null, changedAt: number, interruptedRun: string | null}>} routes
 * @property {Map<string, Set<string>>} cardRoutes  card → routes that name it
 * @property {Map<string, {definition: any, at: number}>} issued  definitions that devices got, by checksum
 * @property {Map<string, any>} questions  every question a device ever sent, by its revision
 * @property {Map<string, any>} runs
 * @property {Map<string, any>} tests
 * @property {Map<string, any>} opened  route items opened before the account existed
 * @property {Map<string, any>} reviews  recall item → its ratings and what follows from them
 */

/** @returns {Learning} */
export function learningOf(workspace) {
  const { learning } = workspace
  if (!learning.runs) {
    for (const name of ['routes', 'cardRoutes', 'issued', 'questions', 'runs', 'tests', 'opened', 'reviews']) {
      learning[name] = new Map()
    }
  }
  return learning
}

export const cardsOf = (workspace) => (id) => workspace.living('card', id)

export const activeOf = (entries, route, kind) =>
  [...entries.values()].find(
    (entry) => entry.status === 'active' && entry.routeId === route && (!kind || entry.state.kind === kind),
  )

/** The definitions of a route as they are now. Devices may start with them until the route changes. */
export function issueDefinitions(workspace, route) {
  const learning = learningOf(workspace)
  const definitions = definitionsOf(route, cardsOf(workspace))
  for (const definition of Object.values(definitions)) {
    learning.issued.set(definition.checksum, { definition, at: workspace.sequence })
  }
  const interruptedRunId = learning.routes.get(route.id)?.interruptedRun
  return interruptedRunId
    ? { ...definitions, study: { ...definitions.study, interrupted: true, interruptedRunId } }
    : definitions
}

/** The definition a device started with, unless the route's conditions changed since it got it. */
export function issuedDefinition(workspace, routeId, checksum) {
  const { issued, routes } = learningOf(workspace)
  const found = issued.get(checksum)
  const route = found && (found.definition.route?.id ?? found.definition.routeId)
  return route === routeId && found.at >= (routes.get(routeId)?.changedAt ?? 0) ? found.definition : null
}

function checkRoute(workspace, routeId, revision) {
  const learning = learningOf(workspace)
  const route = workspace.living('route', routeId)
  const conditions = route ? conditionsOf(route, cardsOf(workspace)) : null
  const known = learning.routes.get(routeId)
  if (!known) {
    learning.routes.set(routeId, { conditions, changedAt: 0, interruptedRun: null })
    return
  }
  if (known.conditions === conditions) return
  Object.assign(known, { conditions, changedAt: revision })
  for (const entries of [learning.runs, learning.tests]) {
    for (const entry of entries.values()) {
      if (entry.routeId !== routeId || entry.status !== 'active') continue
      if (entries === learning.runs) known.interruptedRun = entry.id
      entry.status = 'interrupted'
      entry.interruptedReason = 'learning_route_updated'
      entry.revision = workspace.touchLearning()
    }
  }
}

const moved = (workspace, revision, { learning }) => {
  if (learning) workspace.learningPosition = Math.max(workspace.learningPosition, revision)
  workspace.reviewPosition = Math.max(workspace.reviewPosition, revision)
}

const quizzesOf = (entity) =>
  entity?.action === 'upsert'
    ? JSON.stringify((entity.data.bundle.quizzes ?? []).filter((q) => q.isActive !== false))
    : null
const cardIdsOf = ({ data }) =>
  [...(data.sections ?? []).flatMap((section) => section.items ?? []), ...(data.unsectionedItems ?? [])].map(
    (item) => item.cardId,
  )
const layoutOf = (entity) =>
  entity?.action === 'upsert'
    ? JSON.stringify([
        entity.data.quizPolicy,
        (entity.data.sections ?? []).map((section) => [section.id, section.items?.map((item) => item.cardId)]),
        entity.data.unsectionedItems?.map((item) => item.cardId),
      ])
    : null

/** An entity got a new version. */
export function recorded(workspace, entity, before) {
  const learning = learningOf(workspace)
  if (entity.kind === 'card') {
    const changed = quizzesOf(entity) !== quizzesOf(before)
    const recalls = [entity, before].some((version) => version?.data?.bundle?.recallItems?.length > 0)
    if (changed || recalls) moved(workspace, entity.revision, { learning: changed })
    if (changed)
      for (const route of learning.cardRoutes.get(entity.id) ?? []) checkRoute(workspace, route, entity.revision)
  }
  if (entity.kind === 'route' && layoutOf(entity) !== layoutOf(before)) {
    moved(workspace, entity.revision, { learning: true })
    if (before) for (const card of cardIdsOf(before)) learning.cardRoutes.get(card)?.delete(entity.id)
    if (entity.action === 'upsert') {
      for (const card of cardIdsOf(entity)) {
        if (!learning.cardRoutes.has(card)) learning.cardRoutes.set(card, new Set())
        learning.cardRoutes.get(card).add(entity.id)
      }
    }
    checkRoute(workspace, entity.id, entity.revision)
  }
}

/** A device sent a card. Runs and tests from before the account come without their questions and are found by these. */
export function cardReceived(workspace, cardId, bundle) {
  const { questions } = learningOf(workspace)
  for (const quiz of bundle.quizzes ?? []) {
    const question = questionOf(quiz, { id: cardId, data: { bundle } })
    questions.set(quizRevision(question), question)
  }
}
