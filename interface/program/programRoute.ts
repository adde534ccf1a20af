import { clonePlain } from '@/document/clone'
import { resumeAction, resumeRun } from './programRun'
import type { ProgramAction, ProgramProjection, ProgramRoute, ProgramStep } from './types'

// Where a learner goes next. The rules answer a new route and leave the one they got.

const isModule = (step: ProgramStep) => step.kind === 'module'
export const findStep = (route: ProgramRoute, id: string | undefined) => route.steps.find((step) => step.id === id)
const stepOfKind = (route: ProgramRoute, kind: ProgramStep['kind']) => route.steps.find((step) => step.kind === kind)
const isAvailable = (step: ProgramStep) => step.availability === undefined || step.availability === 'available'
const isOpen = (step: ProgramStep) => isModule(step) && (step.status !== 'completed' || step.update_pending === true)

export interface Onward {
  route: ProgramRoute
  next: ProgramAction
}

const action = (
  route: ProgramRoute,
  kind: ProgramAction['kind'],
  label: string,
  target: ProgramAction['target'] = {},
): ProgramAction => ({ kind, label, available: true, target: { cycle_id: route.cycle.id, ...target } })

export const reviewAction = (route: ProgramRoute, checkpointId: string) =>
  action(route, 'resume_required_review', 'Повторить сейчас', { checkpoint_id: checkpointId })

const notesAction = (route: ProgramRoute, routeId: string) =>
  action(route, 'open_notes_result_route', 'Перейти к итоговой работе с конспектом', { study_route_id: routeId })

/** Modules and notes are done: only the final assessment is left. */
export function finalDue(before: ProgramRoute): Onward {
  const route = clonePlain(before)
  route.cycle.notes_phase = 'completed'
  route.cycle.status = 'final_due'
  route.summary.current_step = route.summary.total_steps
  const step = stepOfKind(route, 'final_assessment')
  if (step) step.status = 'available'
  return { route, next: action(route, 'start_final_assessment', 'Начать итоговую проверку') }
}

/** How a module is entered or gone on with. Marks its diagnostic available when it can start. */
function enterModule(projection: ProgramProjection, route: ProgramRoute, step: ProgramStep): ProgramAction {
  const target = { module_id: step.id }
  if (step.update_pending) {
    const deck = step.updated_deck_id
    return {
      ...action(route, 'start_updated_module', 'Начать', { ...target, ...(deck && { deck_id: deck }) }),
      context: step.title,
      available: Boolean(deck),
    }
  }
  if (step.status === 'diagnostic_due') {
    const session = step.diagnostic_session_id
    if (session) {
      const label = 'Продолжить диагностику модуля'
      return action(route, 'resume_module_diagnostic', label, { ...target, test_session_id: session })
    }
    if (preparedDiagnosticOf(projection, step)) {
      const diagnostic = step.steps?.find(({ kind }) => kind === 'module_diagnostic')
      if (diagnostic) diagnostic.status = 'available'
      return action(route, 'start_module_diagnostic', 'Начать диагностику модуля', target)
    }
  }
  const { study } = projection
  return study?.status === 'active' && study.module_id === step.id
    ? resumeAction(route.cycle.id, study)
    : action(route, 'start_module_program_study', 'Продолжить обучение', target)
}

export function completeModule(projection: ProgramProjection, before: ProgramRoute, moduleId: string): Onward {
  const route = clonePlain(before)
  const { cycle, summary } = route
  const finished = findStep(route, moduleId)
  if (finished && finished.status !== 'completed') {
    finished.status = 'completed'
    summary.completed_modules++
  }
  const open = route.steps.filter(isOpen)
  const step = open.find((each) => each.update_pending || isAvailable(each))
  if (step) {
    cycle.current_module_order = step.order
    summary.current_step = step.order ?? summary.completed_modules + 1
    if (!step.update_pending) step.status = 'diagnostic_due'
    return { route, next: enterModule(projection, route, step) }
  }
  const blocked = open[0]
  if (blocked) {
    const label = blocked.unavailable_reason || 'Модуль временно недоступен'
    const next = action(route, 'start_module_diagnostic', label, { module_id: blocked.id })
    return { route, next: { ...next, available: false } }
  }

  cycle.current_module_order = null
  summary.current_step = summary.total_modules + 1
  const notesRoute = projection.preparedNotes?.routeId
  if (!notesRoute) return finalDue(route)
  cycle.notes_phase = 'route_due'
  const notes = stepOfKind(route, 'final_notes')
  if (notes) Object.assign(notes, { status: 'available', route_id: notesRoute })
  return { route, next: notesAction(route, notesRoute) }
}

function preparedDiagnosticOf({ preparedDiagnostics }: ProgramProjection, step: ProgramStep) {
  return preparedDiagnostics?.find((each) => each.moduleId === step.id && each.moduleVersion === step.module_version)
}

/** A diagnostic that can start without the server: what to send with the action, and where it leads. */
export function openPreparedDiagnostic(projection: ProgramProjection, next: ProgramAction) {
  const step = findStep(projection.route, next.target.module_id)
  const isNext = next.kind === 'start_module_diagnostic' && next.available
  const prepared = isNext && step && preparedDiagnosticOf(projection, step)
  if (!prepared) return null
  const { moduleId, moduleVersion, test } = prepared
  const destination: ProgramAction = {
    ...next,
    kind: 'resume_module_diagnostic',
    label: 'Продолжить диагностику модуля',
    target: { ...next.target, test_session_id: test.id },
  }
  const preparedDiagnostic = { sessionId: test.id, checksum: test.checksum }
  return { input: { moduleId, moduleVersion, preparedDiagnostic }, destination }
}

/** The same for the final assessment. */
export function openPreparedFinal({ preparedFinal }: ProgramProjection, next: ProgramAction) {
  if (next.kind !== 'start_final_assessment' || !preparedFinal) return null
  const { id, checksum } = preparedFinal
  const destination: ProgramAction = {
    ...next,
    kind: 'resume_final_assessment',
    label: 'Продолжить итоговую проверку',
    target: { ...next.target, test_session_id: id },
  }
  return { input: { preparedFinal: { sessionId: id, checksum } }, destination }
}

function onward(projection: ProgramProjection, route: ProgramRoute): Onward {
  const { study, review } = projection
  if (study?.status === 'review_due') {
    const resumed = resumeRun(study)
    return resumed.status === 'completed'
      ? completeModule(projection, route, study.module_id)
      : { route, next: resumeAction(route.cycle.id, resumed) }
  }
  const planned = route.transition?.next ?? review?.continuation
  if (planned) return { route, next: planned }

  const current = route.primary_action
  if (current && current.kind !== 'resume_required_review') return { route, next: current }
  if (route.cycle.status === 'final_due') return finalDue(route)
  const notesRoute = stepOfKind(route, 'final_notes')?.route_id
  if (route.cycle.notes_phase === 'route_due' && notesRoute) return { route, next: notesAction(route, notesRoute) }
  const step = route.steps.find((each) => isOpen(each) && (each.update_pending || isAvailable(each)))
  if (step) return { route, next: enterModule(projection, route, step) }
  const fallback = current ?? action(route, 'return_to_program_route', '')
  return { route, next: { ...fallback, available: false } }
}

/** Where the learner goes once the review or the pause is over; it becomes the route's primary action. */
export function nextDestination(projection: ProgramProjection, before: ProgramRoute): Onward {
  const { route, next } = onward(projection, clonePlain(before))
  return { route: { ...route, primary_action: next }, next }
}
