// What is prepared for a learner: one cycle, and the next one once it is completed. Its authors may change it any time.
import { engines } from '../engines.mjs'
import { newId } from '../ids.mjs'
import { noteVersions } from './noteChecks.mjs'

/** What the rules work with: the document and what was prepared for the cycle. */
export const projectionOf = ({ prepared }, document) => ({
  ...document,
  preparedDiagnostics: prepared.diagnostics,
  preparedStudies: prepared.studies,
  preparedNotes: prepared.notes,
  preparedFinal: null,
  preparedRestorations: prepared.restorations,
})

/** Keys are ids, too. */
const replaceIds = (value, ids) =>
  JSON.parse(JSON.stringify(value).replace(/(?<=")[0-9A-Z]{26}(?=")/g, (id) => ids.get(id) ?? id))

/** New ids for what a learner works on. */
function newIds(tests, studies) {
  const own = [
    ...tests.flatMap((test) => [test.id, ...test.data.snapshot.attempts.map(({ id }) => id)]),
    ...studies.flatMap(({ id, sections }) => [
      ...[id, ...sections.map((section) => section.id)],
      ...sections.flatMap(({ items }) => items.map((item) => item.id)),
    ]),
  ]
  return new Map(own.map((id) => [id, newId()]))
}

/** The next pass through the same material: everything the learner works on gets ids of its own. */
function prepareNext(program, { cycle, cycles }) {
  const { diagnostics, studies, final, route } = program.prepared
  const ids = newIds([...diagnostics.map(({ test }) => test), final], studies).set(route.cycle.id, newId())
  const next = replaceIds({ ...program.prepared, previous: null }, ids)
  next.previous = cycle.id
  next.route.cycles = [next.route.cycles[0], ...structuredClone(cycles)]
  next.route.final_assessment.ai.card_versions = program.rules.checksNotes ? noteVersions(program) : {}
  program.following = next
  program.material++
}

/** Other questions and lessons for all that the learner hasn't begun. */
export function renewPrepared(program) {
  const { document, prepared } = program
  const begun = new Set([document.study?.id, ...(document.tests ?? []).map(({ id }) => id)])
  const isOpen = ({ id }) => !begun.has(id)
  const tests = [...prepared.diagnostics.map(({ test }) => test), prepared.final].filter(isOpen)
  const ids = newIds(tests, prepared.studies.filter(isOpen))
  if (!document.route) ids.set(prepared.route.cycle.id, newId())
  program.prepared = replaceIds(prepared, ids)
  if (program.following && document.route) prepareNext(program, document.route)
}

/** A completed cycle is followed by the next one, which devices can begin offline. */
export function noteCompletion(program, { route }) {
  const isOver = route?.cycle.status === 'completed' && route.cycle.id === program.prepared.route.cycle.id
  if (isOver && !program.following) prepareNext(program, route)
}

export const currentModule = (route) =>
  route?.steps.find(({ kind, order }) => kind === 'module' && order === route.cycle.current_module_order)

/** Offers the learner's present module anew, as after a change of its material. */
export async function updateModule(program) {
  const rules = await engines()
  const { document, prepared } = program
  const { route } = document
  const step = currentModule(route)
  if (!step) throw new Error('The learner is in no module.')
  const { deckId } = program.data.bindings.modules.find(({ id }) => id === step.id)
  const isOwn = ({ moduleId }) => moduleId === step.id
  const diagnostic = prepared.diagnostics.find(isOwn)
  const study = prepared.studies.find(isOwn)
  const ids = newIds([diagnostic.test], [study])
  const version = step.module_version + 1
  Object.assign(diagnostic, replaceIds(diagnostic, ids), { moduleVersion: version })
  Object.assign(study, replaceIds(study, ids), { moduleVersion: version })
  prepared.route.steps.find(({ id }) => id === step.id).module_version = version

  Object.assign(step, { update_pending: true, updated_deck_id: deckId })
  for (const each of step.steps) Object.assign(each, { status: 'locked', recovery_action: null })
  Object.assign(route, { transition: null, primary_action: null, resume_destination: null })
  // Its questions are no longer the module's.
  const tests = document.tests.filter(({ id }) => id !== step.diagnostic_session_id)
  Object.assign(document, { tests, study: null, review: null })
  document.route = rules.nextDestination(projectionOf(program, document), route).route
}

/** A module that was closed can be entered. */
export async function openModule(program) {
  const rules = await engines()
  const open = { availability: 'available', learning_route_availability: 'available', unavailable_reason: null }
  const isClosed = ({ availability }) => availability === 'unavailable'
  for (const step of program.prepared.route.steps.filter(isClosed)) Object.assign(step, open)
  const { document } = program
  const closed = document.route?.steps.filter(isClosed) ?? []
  for (const step of closed) Object.assign(step, open)
  const waits = closed.find(({ id }) => id === document.route.primary_action?.target.module_id)
  if (!waits) return
  const finished = document.route.steps.findLast(({ status }) => status === 'completed')
  const { route, next } = rules.completeModule(projectionOf(program, document), document.route, finished.id)
  document.route = { ...route, transition: null, primary_action: next, resume_destination: null }
  if (document.study) document.study = { ...document.study, transition: null }
}
