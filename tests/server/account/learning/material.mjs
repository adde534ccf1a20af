// What learning keeps of a workspace, and what a change of material does to it.
import { canonical } from '../canonical.mjs'
import { conditionsOf, definitionsOf, questionOf, quizRevision } from './definitions.mjs'

/**
 * @typedef {object} Learning
 * @property {Map<string, {conditions: string | null, changedAt: number, interruptedRun: string | null}>} routes
 *   those that devices know the definitions of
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
    for (const name of ['routes', 'issued', 'questions', 'runs', 'tests', 'opened', 'reviews']) {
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
  watchRoute(workspace, route)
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

const conditionsNow = (workspace, route) => (route ? conditionsOf(route, cardsOf(workspace)) : null)

/** From now on changes of the route count: somebody may study by it. */
export function watchRoute(workspace, route) {
  const { routes } = learningOf(workspace)
  if (routes.has(route.id)) return
  routes.set(route.id, { conditions: conditionsNow(workspace, route), changedAt: 0, interruptedRun: null })
}

function checkRoute(workspace, routeId, revision) {
  const learning = learningOf(workspace)
  const known = learning.routes.get(routeId)
  const conditions = known && conditionsNow(workspace, workspace.living('route', routeId))
  if (!known || known.conditions === conditions) return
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

const names = (route, cardId) =>
  [...route.data.sections.flatMap((section) => section.items), ...route.data.unsectionedItems].some(
    (item) => item.cardId === cardId,
  )

/** What is learned of an entity: the cards of a route in their sections, the questions of a card. */
function lessonsOf(entity) {
  if (entity?.action !== 'upsert') return null
  const { quizPolicy, sections = [], unsectionedItems, bundle } = entity.data
  if (entity.kind === 'card') return canonical(bundle.quizzes)
  const cards = (items) => items.map(({ cardId }) => cardId)
  return canonical([quizPolicy, sections.map(({ id, items }) => [id, cards(items)]), cards(unsectionedItems)])
}

/** An entity got a new version: devices may have to learn by it, and runs by the old questions may have to end. */
export function recorded(workspace, entity, before) {
  // A new card counts once its route lists it.
  const teaches = entity.kind === 'route' || (entity.kind === 'card' && before)
  if (teaches && lessonsOf(entity) !== lessonsOf(before)) {
    workspace.learningPosition = workspace.reviewPosition = entity.revision
  }
  if (entity.kind === 'route') checkRoute(workspace, entity.id, entity.revision)
  // A review record holds only for the version of the card that it names.
  const hasQuestions = [entity, before].some((version) => version?.data?.bundle?.recallItems?.length)
  if (entity.kind === 'card' && hasQuestions) workspace.reviewPosition = entity.revision
  if (entity.kind !== 'card' || !before) return
  for (const routeId of learningOf(workspace).routes.keys()) {
    const route = workspace.living('route', routeId)
    if (route && names(route, entity.id)) checkRoute(workspace, routeId, entity.revision)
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
