// Route tests and diagnostics, replayed like study runs.
import { engines } from '../engines.mjs'
import { newId } from '../ids.mjs'
import { applied, conflict, rejected } from '../push.mjs'
import { activeOf, issuedDefinition, learningOf } from './material.mjs'
import { actionOf, keepQuestion, outOfStep, refusable, sameQuestion } from './study.mjs'

export const sectionsOf = (definition) =>
  definition.sections.map(({ id, title, card_ids }) => ({ id, title, cardIds: card_ids }))

/** Pulls name the newest finished test: the only one whose answers an account without extended history may see. */
export function noteLatest(workspace, { id, state: { completedAt } }) {
  const { latestTest } = workspace
  if (!latestTest || completedAt >= latestTest.completedAt) workspace.latestTest = { id, completedAt }
}

async function create({ workspace, envelope }) {
  const { id, payload } = envelope
  const learning = learningOf(workspace)
  const rules = await engines()
  if (learning.tests.has(id)) return conflict('already_exists')
  const definition = issuedDefinition(workspace, payload.routeId, payload.checksum)
  if (definition?.kind !== payload.assessmentKind) return rejected('stale_learning_definition')
  const active = activeOf(learning.tests, payload.routeId, payload.assessmentKind)
  if (active && active.id !== payload.expectedActiveId) return conflict('active_attempt_changed')

  const ids = [id, ...(payload.attemptIds ?? [])]
  const sections = sectionsOf(definition)
  const questions = definition.questions.map(({ snapshot, definitionChecksum }) => ({
    ...keepQuestion(rules, snapshot, definitionChecksum),
    sectionId: snapshot.route_section.id,
    sectionTitle: snapshot.route_section.title,
  }))
  const state = await rules.createTest(
    { ...definition, sections, questions },
    payload.at,
    payload.selectionSeed ?? null,
    () => ids.shift(),
  )
  if (ids.length > 0 || state.attempts.some((attempt) => !attempt.id)) return rejected('validation')

  if (active) {
    const revision = workspace.touchLearning()
    Object.assign(active, { status: 'abandoned', state: { ...active.state, status: 'abandoned' }, revision })
  }
  const revision = workspace.touchLearning()
  const { routeId, deckId } = payload
  learning.tests.set(id, { id, routeId, deckId, state, status: 'active', interruptedReason: null, revision })
  return applied(revision)
}

/** The route made from a test's result, as a route of its own. Answers its record. */
export function makeResultRoute({ service, workspace }, deckId, { id, structure }) {
  const known = workspace.get('route', id)
  if (known) return known
  const sections = structure.sections.map((section) => ({
    ...section,
    items: section.items.filter((item) => workspace.living('card', item.cardId)),
  }))
  return workspace.record({
    kind: 'route',
    id: service.settings.renameResultRoutes ? newId() : id,
    deckId,
    action: 'upsert',
    data: { description: null, quizPolicy: 'optional', ...structure, isDefault: false, sections, unsectionedItems: [] },
  })
}

function resultRoute(push, test) {
  const { payload } = push.envelope
  if (test.status !== 'completed') return conflict('active_attempt_changed')
  const route = makeResultRoute(push, test.deckId, payload.resultRoute)
  test.state = { ...test.state, resultRouteId: route.id }
  test.revision = push.workspace.touchLearning()
  return applied(test.revision, { resultRoute: { route_id: route.id }, resultRouteRevision: route.revision })
}

async function step(push) {
  const { workspace, envelope } = push
  const { action, payload } = envelope
  const test = learningOf(workspace).tests.get(envelope.id)
  const refusal = outOfStep(test, envelope)
  if (refusal) return refusal
  if (action === 'result_route') return resultRoute(push, test)
  if (test.status !== 'active') return conflict('active_attempt_changed')
  if (!sameQuestion(test.state.attempts, payload)) return rejected('stale_learning_definition')
  const { applyTestAction } = await engines()
  test.state = applyTestAction(test.state, actionOf(action, payload), payload.at)
  test.status = test.state.status
  if (test.status === 'completed') noteLatest(workspace, test)
  test.revision = workspace.touchLearning()
  return applied(test.revision)
}

export const testSession = (push) => refusable(() => (push.envelope.action === 'create' ? create(push) : step(push)))
