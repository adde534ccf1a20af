// What a program makes of each action of its learner: the same that devices predict, by the same rules.
import { view } from '../ai.mjs'
import { engines } from '../engines.mjs'
import { addRating, checkedRating, reviewOf, reviewRecords } from '../learning/reviews.mjs'
import { actionOf, beginRun } from '../learning/study.mjs'
import { checkNote, isCurrentNote, notesResult, noteVersions, startFinalCheck } from './noteChecks.mjs'
import { currentModule, noteCompletion, projectionOf } from './prepared.mjs'

/** Thrown for what the program can't do any more; devices know the codes. */
class Outdated extends Error {}
const require = (holds, code) => {
  if (!holds) throw new Outdated(code)
}

/** The questions of learned cards, as the review offers them. */
export function reviewQueueOf({ home }, learnedCards) {
  const entries = Object.entries(learnedCards).flatMap(([id, at]) => {
    const card = home.living('card', id)
    return card ? reviewRecords(home, card, { eligible: true, all: true, learnedAt: at }) : []
  })
  return { entries, versions: { algorithm: 1, parameters: 1 } }
}

/** The questions that a checkpoint may ask, as they were last answered. */
export const reviewCandidatesOf = ({ home, data }, { learnedCards }) =>
  data.reviewCandidates.map((item) => {
    const { state, timeline } = reviewOf(home, item.id)
    const dueAt = state.dueAt ?? learnedCards[item.cardId] ?? null
    return { ...item, state: { ...state, dueAt }, history: timeline }
  })

function reviewContextOf(program, document) {
  const { reviewQueue, learnedCards } = document
  const items = reviewCandidatesOf(program, document).map((item) => ({ ...item, actions: [] }))
  const members = reviewQueue.entries.filter(({ kind }) => kind === 'review_state').map(({ id }) => id)
  return { items, members, learned: learnedCards }
}

/** A run is always shown at the learner's place. */
const settled = (run) =>
  run && {
    ...run,
    current_section_id: run.progress_section_id,
    current_item_id: run.progress_item_id,
    current_ai: run.aiSteps[run.progress_item_id] ?? null,
  }

const opening = {
  resume_module_diagnostic: ['test_session_id'],
  resume_final_assessment: ['test_session_id'],
  resume_required_review: ['checkpoint_id'],
  resume_module_program_study: ['module_id', 'program_study_run_id'],
  open_notes_result_route: ['study_route_id'],
}

/** An action reduced to what opens it. */
function destinationOf(action) {
  const names = ['cycle_id', ...(opening[action.kind] ?? Object.keys(action.target))]
  const target = Object.fromEntries(Object.entries(action.target).filter(([name]) => names.includes(name)))
  return { ...action, target }
}

function openTest(document, prepared, at) {
  if (document.tests.some(({ id }) => id === prepared.id)) return
  const test = structuredClone(prepared)
  test.data.startedAt = test.data.snapshot.lastOpenedAt = at
  document.tests.push(test)
}

const isAsPrepared = (test, expected) =>
  !expected || (expected.sessionId === test?.id && expected.checksum === test.checksum)

function openDiagnostic({ prepared }, document, moduleId, { at, preparedDiagnostic }) {
  const { steps, primary_action: action } = document.route
  const step = steps.find(({ id }) => id === moduleId)
  const fits = (each) => each.moduleId === moduleId && each.moduleVersion === step?.module_version
  const test = prepared.diagnostics.find(fits)?.test
  require(test && isAsPrepared(test, preparedDiagnostic), 'program_diagnostic_definition_changed')
  openTest(document, test, at)
  step.diagnostic_session_id = test.id
  for (const each of step.steps) if (each.kind === 'module_diagnostic') each.status = 'in_progress'
  if (action?.target.module_id === moduleId) {
    const target = { ...action.target, test_session_id: test.id }
    Object.assign(action, { kind: 'resume_module_diagnostic', label: 'Продолжить диагностику модуля', target })
  }
  return test.id
}

function openFinal(program, document, { at, preparedFinal, finalAi, aiInputs, ...payload }, push) {
  const { route } = document
  const { final: finalTest } = program.prepared
  const isPrepared = route.cycle.status === 'final_due' && isAsPrepared(finalTest, preparedFinal)
  require(isPrepared, 'program_final_definition_changed')
  const assessment = route.final_assessment
  const isNew = !document.tests.some(({ id }) => id === finalTest.id)
  if (isNew && program.rules.checksNotes && (assessment.ai.included || finalAi?.enabled)) {
    const isCurrent = ([card, version]) => isCurrentNote(program, card, version, payload)
    require(Object.entries(aiInputs ?? {}).every(isCurrent), 'program_ai_snapshot_changed')
    assessment.ai.card_versions = noteVersions(program)
    startFinalCheck(program, push, assessment)
  }
  openTest(document, finalTest, at)
  const action = route.primary_action
  if (action.kind === 'start_final_assessment') {
    const target = { ...action.target, test_session_id: finalTest.id }
    Object.assign(action, { kind: 'resume_final_assessment', label: 'Продолжить итоговую проверку', target })
  }
  assessment.test_status = 'active'
  const step = route.steps.find(({ kind }) => kind === 'final_assessment')
  Object.assign(step, { session_id: finalTest.id, status: 'in_progress' })
  return finalTest.id
}

function openStudy(rules, program, document, moduleId, { preparedStudy }) {
  const started = rules.startPreparedStudy(projectionOf(program, document), moduleId)
  const isPrepared = started && (!preparedStudy || preparedStudy.runId === started.run.id)
  require(isPrepared, 'program_study_definition_changed')
  document.route = started.route
  document.study = settled(started.run)
  return started.run.id
}

/** Goes where an action leads: starts what isn't started yet. Answers the destination. */
function follow({ rules, program, document, payload, push }, next) {
  const { route } = document
  route.primary_action = structuredClone(next)
  if (next.available) {
    if (next.kind === 'start_module_diagnostic') openDiagnostic(program, document, next.target.module_id, payload)
    if (next.kind === 'start_final_assessment') openFinal(program, document, payload, push)
    if (next.kind === 'start_module_program_study') openStudy(rules, program, document, next.target.module_id, payload)
  }
  const destination = destinationOf(document.route.primary_action)
  document.route.primary_action = document.route.resume_destination = destination
  return destination
}

/** Leaves a pause or an open review behind and goes on. */
function goOn(context) {
  const { rules, program, document } = context
  const { route, next } = rules.nextDestination(projectionOf(program, document), document.route)
  const { study } = document
  const resumed = study?.status === 'review_due' ? rules.resumeRun(study) : study && { ...study, transition: null }
  Object.assign(document, { route: { ...route, transition: null }, study: settled(resumed), review: null })
  return { next, destination: follow(context, next) }
}

/** Puts a pause, and the review it may offer, where devices look for them. */
function pause({ rules, deferrals }, document, boundary) {
  if (!boundary) return
  const { route, transition, checkpoint } = boundary
  if (checkpoint) {
    checkpoint.can_defer = !rules.mustReview
    // The route's transition is the same one.
    Object.assign(transition.review_offer, { can_defer: !rules.mustReview, consecutive_deferrals: deferrals })
  }
  document.route = route
  if (checkpoint) document.review = { ...checkpoint, transition }
  if (document.study) document.study = { ...document.study, transition }
}

function openCycle(program, document, at) {
  const route = structuredClone(program.prepared.route)
  route.cycle.started_at = route.cycles[0].started_at = at
  Object.assign(document, { route, tests: [], study: null, review: null, notesStudy: null })
  program.deferrals = 0
  program.resolved.clear()
}

function startCycle({ program, document, payload, at }) {
  require(!document.route, 'program_cycle_changed')
  const expected = payload.preparedCycleId ?? program.prepared.route.cycle.id
  require(expected === program.prepared.route.cycle.id, 'program_cycle_definition_changed')
  openCycle(program, document, at)
}

function repeatCycle({ program, document, payload, at }) {
  const { following } = program
  const expected = payload.preparedCycleId ?? following?.route.cycle.id
  require(following && expected === following.route.cycle.id, 'program_cycle_definition_changed')
  Object.assign(program, { prepared: following, following: null })
  // A device that didn't know of it has to learn what it can do offline.
  if (!payload.preparedCycleId) program.material++
  openCycle(program, document, at)
}

function startUpdatedModule({ program, document, payload }) {
  const { route } = document
  const step = route.steps.find(({ id }) => id === payload.moduleId)
  require(step?.update_pending, 'program_module_updated')
  const { moduleVersion } = program.prepared.diagnostics.find(({ moduleId }) => moduleId === step.id)
  const begun = { diagnostic_session_id: null, program_study_run_id: null, status: 'diagnostic_due' }
  Object.assign(step, begun, { module_version: moduleVersion, update_pending: false, updated_deck_id: null })
  route.primary_action = {
    kind: 'start_module_diagnostic',
    label: 'Начать диагностику модуля',
    available: true,
    target: { cycle_id: route.cycle.id, module_id: step.id },
  }
  return { sessionId: openDiagnostic(program, document, step.id, payload) }
}

/** Puts a skipped topic back into a study that is at another topic, which devices leave to the server. */
function restoreAhead({ prepared }, { route, study }, { moduleId, sectionKey }) {
  const step = route.steps.find(({ id }) => id === moduleId)
  const parts = step.steps.filter((part) => part.section_key === sectionKey)
  const isOffered = parts.some(({ recovery_action: action }) => action?.available)
  if (!isOffered || study?.id !== step.program_study_run_id || study.status !== 'active' || study.transition)
    return null
  for (const part of parts) Object.assign(part, { status: 'pending', recovery_action: null })
  const isOwn = (section) => section.section_key === sectionKey
  const source = prepared.studies.find(({ id }) => id === study.id).sections
  const [lesson, test] = ['learning', 'test'].map((kind) => source.find((each) => isOwn(each) && each.kind === kind))
  // A topic without notes has nothing left in the study: it comes after those that stand before it.
  const topics = source.map((section) => section.section_key)
  const isBefore = (section) => topics.indexOf(section.section_key) < topics.indexOf(sectionKey)
  const sections = [...study.sections]
  const end = sections.findLastIndex(sections.some(isOwn) ? isOwn : isBefore) + 1
  sections.splice(end, 0, structuredClone(test))
  sections.splice(sections.findIndex(isOwn), 0, structuredClone(lesson))
  return { route, run: { ...study, sections } }
}

function studyStep(context) {
  const { document, payload } = context
  const { study } = document
  require(study?.id === payload.runId, 'program_study_definition_changed')
  require(study.progress_item_id === payload.itemId, 'program_study_item_not_current')
  return study
}

async function completeStudy({ rules, program, document, payload, at }) {
  const study = studyStep({ document, payload })
  const run = rules.advanceRun(study, payload.itemId, at)
  const { section, item } = rules.findItem(run, payload.itemId)
  if (section.kind === 'learning' || section.kind === 'notes') {
    document.learnedCards = { [item.card_id]: at, ...document.learnedCards }
    document.reviewQueue = reviewQueueOf(program, document.learnedCards)
  }
  document.study = settled(run)
  const projection = projectionOf(program, document)
  const context = reviewContextOf(program, document)
  const outcome = await rules.completeSection(projection, run, payload.itemId, at, context)
  document.study = settled(outcome.run)
  pause(program, document, outcome.boundary)
  return { runId: run.id }
}

/** With its notes graded as well, the program is completed. Answers whether that is so now. */
export function concludeFinal(rules, program, document) {
  const result = notesResult(document.route.final_assessment)
  if (!result) return false
  const test = document.tests.findLast(({ data }) => data.kind === 'program_final')
  const route = rules.finalResult(projectionOf(program, document), rules.testFromEntry(test), true)
  const final = { ...route.final_result, ...result }
  Object.assign(route.cycles[0], { final_result: final })
  route.final_assessment.ai_complete = true
  document.route = { ...route, final_result: final }
  return true
}

async function testAction({ rules, program, document, payload, at }) {
  const test = document.tests.find(({ id }) => id === payload.sessionId)
  require(test && test.revision === payload.testRevision, 'program_test_changed')
  const state = rules.applyTestAction(rules.testFromEntry(test), actionOf(payload.testAction, payload), at)
  const { snapshot } = test.data
  const { status, startedAt, completedAt, currentPosition, lastOpenedAt } = state
  const attempts = state.attempts.map((attempt, index) => ({ ...snapshot.attempts[index], ...attempt }))
  Object.assign(test.data, { status, startedAt, completedAt })
  Object.assign(snapshot, { currentPosition, lastOpenedAt })
  snapshot.attempts = attempts.map((attempt, index) => ({
    ...attempt,
    definition: snapshot.attempts[index].definition,
  }))
  test.revision++
  if (status === 'completed') {
    const projection = projectionOf(program, document)
    if (test.data.kind === 'program_final') {
      document.route = rules.finalResult(projection, state)
      concludeFinal(rules, program, document)
    } else {
      const context = reviewContextOf(program, document)
      pause(program, document, await rules.completeDiagnostic(projection, state, at, context))
    }
  }
  return { testSessionId: test.id, testRevision: test.revision }
}

async function resolveTransition(context) {
  const { rules, program, document, payload } = context
  const { route, review, study } = document
  const { transition } = route
  const isCurrent = transition?.id === payload.transitionId && transition.revision === payload.revision
  const earlier = program.resolved.get(payload.transitionId)
  if (!isCurrent && earlier) return { transition: { ...earlier, stale: true, transition: earlier } }
  require(isCurrent, 'program_study_item_not_current')
  let destination
  if (payload.decision === 'start_review') {
    require(review?.id === payload.checkpointId && review.current_item, 'program_review_changed')
    document.review = { ...review, transition: null, continuation: transition.next }
    if (study) document.study = { ...study, transition: null }
    destination = destinationOf(rules.reviewAction(route, review.id))
    document.route = { ...route, transition: null, primary_action: destination, resume_destination: destination }
  } else {
    ;({ destination } = goOn(context))
    if (transition.review_offer) program.deferrals++
  }
  const resolved = { ...transition, state: 'resolved', decision: payload.decision, destination }
  program.resolved.set(resolved.id, resolved)
  return { transition: { ...resolved, stale: false, transition: resolved } }
}

async function deferReview(context) {
  const { rules, program, document, payload } = context
  const { review } = document
  // A device may have put off offline what it didn't know to be required.
  require(review?.id === payload.checkpointId && review.current_item, 'program_review_changed')
  const { next, destination } = goOn(context)
  program.deferrals++
  const completed = { kind: 'review', title: 'Повторение отложено', summary: 'Сделанные оценки сохранены.' }
  const boundary = `defer:${review.id}`
  const event = await rules.makeTransition(document.route, boundary, completed, next, null, 'review_deferred')
  const resolved = { ...event, state: 'resolved', decision: 'continue', destination }
  return { transition: { ...resolved, stale: false, transition: resolved } }
}

async function finishReview(rules, program, document) {
  const finished = await rules.finishReview(projectionOf(program, document), document.route, document.review)
  document.route = finished.route
  document.study = settled(finished.study)
  program.deferrals = 0
}

/** Questions that were rated in the ordinary review leave the open checkpoint; without any it is over. */
async function dropRated(rules, program, document) {
  const { review } = document
  if (review?.status !== 'in_progress') return
  const isOpen = (item) => reviewOf(program.home, item.recall_id).state.version === item.state_version
  const items = review.items.filter(isOpen)
  const rated = review.items.length - items.length
  if (rated === 0) return
  const remaining = { items, current_item: items[0] ?? null, remaining_count: items.length }
  document.review = { ...review, ...remaining, unavailable_count: review.unavailable_count + rated }
  if (items.length > 0) return
  const status = review.completed_count > 0 ? 'completed' : 'skipped_not_due'
  Object.assign(document.review, { status, can_defer: false })
  await finishReview(rules, program, document)
}

async function rateCheckpoint({ rules, program, document, payload, push }) {
  const { review } = document
  const item = review?.current_item
  const isCurrent =
    review?.id === payload.checkpointId &&
    item?.id === payload.itemId &&
    item.recall_id === payload.recallId &&
    item.state_version === payload.stateVersion &&
    item.recall_revision === payload.recallRevision
  require(isCurrent, 'program_review_changed')
  const refusal = checkedRating(push, payload)
  require(!refusal, refusal)
  const { review: receipt } = await addRating(program.home, item.recall_id, push.envelope.operationId, payload)
  document.reviewQueue = reviewQueueOf(program, document.learnedCards)

  const items = review.items.filter(({ id }) => id !== item.id)
  const isOver = items.length === 0
  document.review = {
    ...review,
    items,
    current_item: items[0] ?? null,
    remaining_count: items.length,
    completed_count: review.completed_count + 1,
    status: isOver ? 'completed' : 'in_progress',
    can_defer: review.can_defer && !isOver,
  }
  if (isOver) await finishReview(rules, program, document)
  return { reviewReceipt: receipt }
}

async function notesStudy({ rules, program, document, payload, at }) {
  const notes = document.notesStudy
  const isCurrent = notes?.routeId === payload.routeId && (notes.serverRevision ?? 0) === (payload.studyRevision ?? 0)
  require(isCurrent, 'program_notes_route_changed')
  if (payload.studyAction === 'create') {
    const definition = program.definitions.get(payload.checksum)
    require(!notes.state && definition, 'program_notes_route_changed')
    notes.definition = definition
    notes.state = beginRun(rules, payload.runId, notes.definition, payload)
  } else {
    require(notes.state?.id === payload.runId, 'program_notes_route_changed')
    notes.state = rules.applyStudyAction(notes.state, actionOf(payload.studyAction, payload), at)
  }
  require(notes.state, 'program_notes_route_changed')
  notes.serverRevision = (notes.serverRevision ?? 0) + 1
  if (notes.state.completedAt) {
    const context = reviewContextOf(program, document)
    pause(program, document, await rules.completeNotes(projectionOf(program, document), at, context))
  }
  return { notesRunId: notes.state.id, notesRevision: notes.serverRevision }
}

function recommendation({ program, document, payload, push }) {
  const { study } = document
  const step = study?.id === payload.runId && study.aiSteps[payload.itemId]
  require(step, 'program_study_item_not_current')
  const { cardId, contentVersion } = payload
  require(isCurrentNote(program, cardId, contentVersion, payload), 'program_ai_snapshot_changed')
  const operation = checkNote(program, push, cardId, 'recommendation')
  study.aiSteps[payload.itemId] = { ...step, status: 'queued', operation_id: operation.id }
  document.study = settled(study)
  return { aiOperation: view(operation) }
}

const handlers = {
  start_cycle: startCycle,
  repeat_cycle: repeatCycle,
  start_diagnostic: ({ program, document, payload }) => ({
    sessionId: openDiagnostic(program, document, payload.moduleId, payload),
  }),
  start_final: ({ program, document, payload, push }) => ({ sessionId: openFinal(program, document, payload, push) }),
  start_study({ rules, program, document, payload }) {
    const { study } = document
    const isRunning = study?.module_id === payload.moduleId && study.status === 'active'
    return { runId: isRunning ? study.id : openStudy(rules, program, document, payload.moduleId, payload) }
  },
  restore_section({ rules, program, document, payload }) {
    const restored =
      rules.restoreSection(projectionOf(program, document), payload.moduleId, payload.sectionKey) ??
      restoreAhead(program, document, payload)
    require(restored, 'program_study_definition_changed')
    document.route = restored.route
    if (restored.run) document.study = settled(restored.run)
    return { runId: restored.run?.id ?? null }
  },
  confirm_study({ rules, document, payload, at }) {
    const answer = { responseKind: payload.responseKind, selectedItemIds: payload.selectedItemIds }
    document.study = settled(rules.advanceRun(studyStep({ document, payload }), payload.itemId, at, answer))
    return { runId: payload.runId }
  },
  complete_study: completeStudy,
  test_action: testAction,
  resolve_transition: resolveTransition,
  defer_review: deferReview,
  rate_checkpoint: rateCheckpoint,
  notes_study: notesStudy,
  recommendation,
  finish_final({ rules, program, document }) {
    // Chosen offline; meanwhile the notes were graded, and the program ended with that.
    if (document.route.final_assessment.ai_complete) return
    const final = document.tests.findLast(({ data }) => data.kind === 'program_final')
    require(final?.data.status === 'completed', 'program_test_changed')
    document.route = rules.finalResult(projectionOf(program, document), rules.testFromEntry(final), true)
  },
  retry_final_ai({ program, document, push }) {
    startFinalCheck(program, push, document.route.final_assessment)
  },
  start_updated_module: startUpdatedModule,
}

/** Answers the changed document with what the receipt says beside it, or the code of a refusal. */
export async function answer(action, sent, document, { program, push }) {
  const rules = await engines()
  const at = sent.at ?? new Date(push.service.now() * 1000).toISOString()
  const payload = { ...sent, at }
  const { route } = document
  try {
    require((payload.cycleId ?? null) === (route?.cycle.id ?? null), 'program_cycle_changed')
    const step = payload.moduleId && route?.steps.find(({ id }) => id === payload.moduleId)
    require(!payload.moduleId || step?.module_version === payload.moduleVersion, 'program_module_updated')
    const isOutdated = currentModule(route)?.update_pending && action !== 'start_updated_module'
    require(!isOutdated, 'program_module_updated')
    require(handlers[action], 'validation')
    await dropRated(rules, program, document)
    const extras = await handlers[action]({ rules, program, document, payload, at, push })
    // Open as soon as the route has come to them: devices don't wait for the pause before them to be over.
    if (document.route.cycle.notes_phase === 'route_due')
      document.notesStudy ??= structuredClone(program.prepared.notes)
    noteCompletion(program, document)
    return { ...document, ...extras }
  } catch (failure) {
    if (failure instanceof Outdated) return failure.message
    // The rules refuse a step that isn't the learner's next one.
    if (failure.constructor === Error) return 'program_study_item_not_current'
    throw failure
  }
}
