import { clonePlain } from '@/document/clone'
import { testFromEntry } from '@/learning/testsAdapter'
import { testResult, type TestState } from '@/learning/testEngine'
import { makeCheckpoint, makeTransition, withTransition } from './checkpoints'
import { completeModule, findStep, type Onward } from './programRoute'
import { findItem, isDone, isNotes, resumeAction, resumeRun } from './programRun'
import type {
  Checkpoint,
  PreparedStudy,
  ProgramAction,
  ProgramProjection,
  ProgramRoute,
  ProgramRun,
  ProgramSection,
  ProgramStep,
  ReviewContext,
  Transition,
} from './types'

// What finishing one piece of a module's work does to the program, and how the next one starts.

export interface Boundary {
  route: ProgramRoute
  transition: Transition
  /** The review that has to be done or put off first. */
  checkpoint: Checkpoint | null
}

export function programTest(projection: ProgramProjection, id: string | null | undefined): TestState | null {
  if (!id) return null
  const entry = projection.tests?.find((test) => test.id === id)
  return projection.localTests?.[id] ?? (entry?.data.snapshot ? testFromEntry(entry) : null)
}

/** Topics in which the diagnostic found nothing to learn. */
function knownSections(test: TestState): string[] {
  const sections = testResult({ ...test, kind: 'diagnostic' }).sections ?? []
  return sections.flatMap(({ id, tested, selectedForRoute }) => (id && tested && !selectedForRoute ? [id] : []))
}

const subStep = (step: ProgramStep, kind: string, key: string) =>
  step.steps?.find((each) => each.kind === kind && each.section_key === key)
const isTaught = ({ kind }: ProgramSection) => kind === 'learning' || kind === 'test'

const preparedStudyOf = (projection: ProgramProjection, step: ProgramStep): PreparedStudy | undefined =>
  projection.preparedStudies?.find((each) => each.moduleId === step.id && each.moduleVersion === step.module_version)

/** A module's diagnostic was completed. Null when this test is no module's diagnostic. */
export async function completeDiagnostic(
  projection: ProgramProjection,
  test: TestState,
  at: string,
  context: ReviewContext | null,
): Promise<Boundary | null> {
  let route = clonePlain(projection.route)
  const step = route.steps.find((each) => each.kind === 'module' && each.diagnostic_session_id === test.id)
  const prepared = step && preparedStudyOf(projection, step)
  if (!step || !prepared) return null
  step.status = 'sections_in_progress'
  for (const each of step.steps ?? []) if (each.kind === 'module_diagnostic') each.status = 'completed'

  const known = knownSections(test)
  const target = { cycle_id: route.cycle.id, module_id: step.id }
  for (const key of known) {
    const learning = subStep(step, 'learning', key)
    const testing = subStep(step, 'test', key)
    if (testing) testing.status = 'skipped'
    if (!learning) continue
    learning.status = 'skipped'
    if (learning.availability === 'available') {
      const label = 'Вернуть в маршрут'
      learning.recovery_action = {
        kind: 'restore_section',
        label,
        available: true,
        target: { ...target, section_key: key },
      }
    }
  }

  const isOver = prepared.sections.every((section) => isTaught(section) && known.includes(section.section_key))
  let next: ProgramAction = {
    kind: 'start_module_program_study',
    label: 'Продолжить обучение',
    available: true,
    target,
  }
  if (isOver) ({ route, next } = completeModule(projection, route, step.id))
  const completed = {
    kind: 'diagnostic',
    title: isOver ? 'Диагностика и модуль завершены' : 'Диагностика завершена',
    module_id: step.id,
    summary: isOver
      ? 'По результатам диагностики дополнительная работа не требуется.'
      : 'Маршрут учитывает результаты диагностики.',
  }
  const place = { moduleId: step.id, kind: 'diagnostic', sectionKey: '' } as const
  const checkpoint = context && (await makeCheckpoint(context, route.cycle.id, place, at))
  const transition = await makeTransition(route, `diagnostic:${test.id}`, completed, next, checkpoint)
  return { route: withTransition(route, transition), transition, checkpoint }
}

function enterRoute(before: ProgramRoute, destination: ProgramAction): ProgramRoute {
  return { ...before, transition: null, resume_destination: destination, primary_action: destination }
}

/** Starts the prepared study of a module without the topics that are known; null when it has to come from the server. */
export function startPreparedStudy(projection: ProgramProjection, moduleId: string | undefined) {
  const route = clonePlain(projection.route)
  const step = findStep(route, moduleId)
  const prepared = step && preparedStudyOf(projection, step)
  if (!step || !prepared) return null
  const diagnostic = programTest(projection, step.diagnostic_session_id)
  if (step.diagnostic_session_id && diagnostic?.status !== 'completed') return null

  const wasRestored = (key: string) => {
    const learning = subStep(step, 'learning', key)
    return learning?.status === 'locked' && !learning.recovery_action
  }
  const known = diagnostic ? knownSections(diagnostic).filter((key) => !wasRestored(key)) : []
  const skipped = new Set([...prepared.skipped, ...known])
  const sections = clonePlain(prepared.sections).filter(
    (section) => !isTaught(section) || !skipped.has(section.section_key),
  )
  const run: ProgramRun = {
    ...resumeRun({
      id: prepared.id,
      module_id: step.id,
      status: 'active',
      sections,
      aiSteps: clonePlain(prepared.ai),
      progress_section_id: null,
      progress_item_id: null,
      current_section_id: null,
      current_item_id: null,
      current_card: null,
      current_quiz: null,
      current_recall: null,
      current_ai: null,
      blocking_review: null,
      transition: null,
      instruction: null,
      waiting_for_sync: false,
      return_action: { kind: 'return_to_program_route' },
    }),
  }
  const destination = resumeAction(route.cycle.id, run)
  Object.assign(step, {
    status: 'sections_in_progress',
    module_version: prepared.moduleVersion + 1,
    program_study_run_id: run.id,
  })
  return {
    run,
    route: enterRoute(route, destination),
    destination,
    input: { runId: run.id, sections: sections.map(({ id }) => id) },
  }
}

/** Brings back a topic that the diagnostic had skipped. Null when it can't be brought back now. */
export function restoreSection(projection: ProgramProjection, moduleId: string | undefined, key: string) {
  const route = clonePlain(projection.route)
  const step = findStep(route, moduleId)
  const learning = step && subStep(step, 'learning', key)
  const testing = step && subStep(step, 'test', key)
  if (!step || !learning?.recovery_action?.available || !testing || projection.review?.current_item) return null
  learning.status = 'locked'
  learning.recovery_action = null
  testing.status = 'locked'
  const input = { moduleId: step.id, moduleVersion: step.module_version, sectionKey: key }
  const runId = step.program_study_run_id
  if (!runId) return { route, run: null, destination: null, input }

  const run = clonePlain(projection.study)
  if (run?.id !== runId || run.status !== 'active' || run.transition) return null
  const current = run.sections.find(({ id }) => id === run.progress_section_id)
  if (!current || !isNotes(current) || current.section_key !== key) return null
  const source =
    projection.preparedRestorations?.[runId] ?? projection.preparedStudies?.find(({ id }) => id === runId)?.sections
  const ofKind = (kind: string) => source?.find((each) => each.section_key === key && each.kind === kind)
  const restored = clonePlain([ofKind('learning'), ofKind('test')])
  const [lesson, test] = restored
  if (!lesson || !test) return null

  current.status = 'pending'
  for (const item of current.items) if (item.id === run.progress_item_id) item.status = 'pending'
  const isTopic = (section: ProgramSection) => section.section_key === key
  run.sections.splice(run.sections.findLastIndex(isTopic) + 1, 0, test)
  run.sections.splice(run.sections.findIndex(isTopic), 0, lesson)
  lesson.status = 'active'
  const [first] = lesson.items
  if (first) first.status = 'active'
  run.progress_section_id = lesson.id
  run.progress_item_id = first?.id ?? null
  learning.status = 'active'
  testing.status = 'pending'
  const destination = resumeAction(route.cycle.id, run)
  return {
    route: { ...route, primary_action: destination, resume_destination: destination },
    run,
    destination,
    input: { ...input, preparedRestore: { runId, sections: [lesson.id, test.id] } },
  }
}

function boundaryOf(run: ProgramRun, section: ProgramSection) {
  const isComplete = run.sections.every((each) => each.section_key !== section.section_key || isDone(each))
  const following = run.sections.find((each) => !isDone(each))
  const changesWork =
    following !== undefined &&
    ((section.kind === 'learning' && following.kind !== 'learning') || (isNotes(section) && following.kind === 'test'))
  return { isComplete, isReached: isComplete || changesWork }
}

/**
 * An item was completed (`run` is already advanced). When that ended a section, the learner gets a pause where the kind
 * of work changes, and after a whole topic a review of what is due.
 */
export async function completeSection(
  projection: ProgramProjection,
  run: ProgramRun,
  itemId: string,
  at: string,
  context: ReviewContext,
): Promise<{ run: ProgramRun; boundary: Boundary | null; topicCompleted: boolean }> {
  const found = findItem(run, itemId)
  if (found?.section.status !== 'completed') return { run, boundary: null, topicCompleted: false }
  const { section, item } = found
  const { isComplete, isReached } = boundaryOf(run, section)
  const cycleId = projection.route.cycle.id
  const teaches = section.kind === 'learning' || section.kind === 'notes'
  const place = { moduleId: run.module_id, kind: 'section', sectionKey: section.section_key } as const
  const checkpoint = isComplete
    ? await makeCheckpoint(context, cycleId, place, at, teaches ? item.card_id : null)
    : null
  const resumed = resumeRun(run)
  if (!isReached) return { run: resumed, boundary: null, topicCompleted: false }

  const onward: Onward =
    resumed.status === 'completed'
      ? completeModule(projection, projection.route, run.module_id)
      : { route: projection.route, next: resumeAction(cycleId, resumed) }
  const partTitle = section.kind === 'learning' ? 'Изучение темы завершено' : 'Работа с конспектом завершена'
  const completed = {
    kind: isComplete ? 'topic' : section.kind,
    title: isComplete ? 'Тема завершена' : partTitle,
    summary: section.title,
    module_id: run.module_id,
    section_key: section.section_key,
  }
  const transition = await makeTransition(projection.route, `study:${itemId}`, completed, onward.next, checkpoint)
  // The module counts as completed only after the review.
  const route = withTransition(checkpoint ? projection.route : onward.route, transition)
  const paused = checkpoint ? blockRun(resumed, checkpoint.id, cycleId) : resumed
  return { run: { ...paused, transition }, boundary: { route, transition, checkpoint }, topicCompleted: isComplete }
}

function blockRun(run: ProgramRun, checkpointId: string, cycleId: string): ProgramRun {
  const isActive = ({ status }: { status: string }) => status === 'active'
  return {
    ...run,
    status: 'review_due',
    blocking_review: { checkpoint_id: checkpointId, cycle_id: cycleId },
    sections: run.sections.map((section) => ({
      ...section,
      status: isActive(section) ? 'pending' : section.status,
      items: section.items.map((item) => (isActive(item) ? { ...item, status: 'pending' } : item)),
    })),
  }
}
