// Study runs: every step a device sends is taken again here, by the same rules.
import { engines } from '../engines.mjs'
import { applied, conflict, rejected } from '../push.mjs'
import { activeOf, issuedDefinition, learningOf } from './material.mjs'

/** Attempts keep the question as devices get it beside the form that the rules work with. */
export const keepQuestion = ({ questionDefinition }, snapshot, checksum) => ({
  ...questionDefinition(snapshot, checksum),
  snapshot,
})

/** The step of a payload as the rules take it. */
export const actionOf = (type, payload) => ({
  type,
  ...(payload.routeItemId && { routeItemId: payload.routeItemId }),
  ...(payload.attemptId && { attemptId: payload.attemptId }),
  answer: { responseKind: payload.response_kind, selectedItemIds: payload.selected_item_ids },
  key: payload.client_confirmation_id,
})

/** A step the rules refuse can't have been taken on a device: it is no conflict, but a fault. */
export async function refusable(step) {
  try {
    return await step()
  } catch (failure) {
    if (failure.constructor !== Error) throw failure
    return rejected('validation', { fields: { step: [failure.message] } })
  }
}

/** What is said to a step of a run or test that went on elsewhere, or ended. */
export function outOfStep(entry, { baseRevision }) {
  if (!entry) return rejected('missing')
  if (entry.interruptedReason === 'learning_route_updated') return rejected('learning_route_updated')
  if (baseRevision !== null && baseRevision < entry.revision) return conflict('active_attempt_changed')
  return null
}

/** Whether an answer was given to the question that the attempt asks. */
export const sameQuestion = (attempts, payload) =>
  payload.checksum === undefined ||
  attempts.some(({ id, definition }) => id === payload.attemptId && definition.checksum === payload.checksum)

/** The run as the device made it, with the ids it chose; null when they don't fit the definition. */
export function beginRun(rules, id, definition, payload) {
  const quizzes = Object.fromEntries(
    Object.entries(definition.quizzes).map(([item, list]) => [
      item,
      list.map(({ snapshot, checksum }) => keepQuestion(rules, snapshot, checksum)),
    ]),
  )
  const ids = [id]
  for (const item of definition.route.items) {
    const { id: runItem, attemptIds = [] } = payload.items?.[item.id] ?? {}
    if (!runItem || attemptIds.length !== quizzes[item.id].length) return null
    ids.push(runItem, ...attemptIds)
  }
  return rules.createStudyRun({ route: definition.route, quizzes }, payload.at, () => ids.shift())
}

async function create({ workspace, envelope }) {
  const { id, payload } = envelope
  const learning = learningOf(workspace)
  const rules = await engines()
  if (learning.runs.has(id)) return conflict('already_exists')
  const definition = issuedDefinition(workspace, payload.routeId, payload.checksum)
  if (!definition?.route) return rejected('stale_learning_definition')
  const active = activeOf(learning.runs, payload.routeId)
  if (active && active.id !== payload.expectedActiveId) return conflict('active_attempt_changed')
  const state = beginRun(rules, id, definition, payload)
  if (!state) return rejected('validation')

  if (active) Object.assign(active, { status: 'interrupted', revision: workspace.touchLearning() })
  const revision = workspace.touchLearning()
  const { routeId, deckId } = payload
  const structure = definition.route
  const run = { id, routeId, deckId, structure, state, status: 'active', interruptedReason: null, revision }
  learning.runs.set(id, run)
  const route = learning.routes.get(routeId)
  if (route) route.interruptedRun = null
  return applied(revision)
}

async function step({ workspace, envelope }) {
  const { action, payload } = envelope
  const run = learningOf(workspace).runs.get(envelope.id)
  const refusal = outOfStep(run, envelope)
  if (refusal) return refusal
  if (run.status !== 'active') return conflict('active_attempt_changed')
  if (
    !sameQuestion(
      run.state.items.flatMap((item) => item.attempts),
      payload,
    )
  ) {
    return rejected('stale_learning_definition')
  }
  const { applyStudyAction } = await engines()
  run.state = applyStudyAction(run.state, actionOf(action, payload), payload.at)
  if (run.state.completedAt) run.status = 'completed'
  run.revision = workspace.touchLearning()
  return applied(run.revision)
}

export const studyRun = (push) => refusable(() => (push.envelope.action === 'create' ? create(push) : step(push)))
