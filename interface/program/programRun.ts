import { clonePlain } from '@/document/clone'
import type { QuizAnswer } from '@/learning/quizAttempt'
import type { ProgramAction, ProgramItem, ProgramRun, ProgramSection } from './types'

// One study of a module: its sections in order, item by item. Everything here answers a new run.

const notesKinds = ['notes', 'notes_check', 'notes_ai']
export const isNotes = (section: ProgramSection) => notesKinds.includes(section.kind)
export const isDone = ({ status }: { status: string }) => status === 'completed' || status === 'skipped'

export const waitMessage = 'Действие сохранено. Оно продолжится после подключения к сети.'
export const stepUnavailable = 'Этот шаг программы сейчас недоступен.'

export function findItem(run: Pick<ProgramRun, 'sections'>, itemId: string | null) {
  for (const section of run.sections) {
    const item = section.items.find(({ id }) => id === itemId)
    if (item) return { section, item }
  }
  return null
}

const aiStepOf = (run: ProgramRun, itemId: string) =>
  run.current_item_id === itemId ? run.current_ai : (run.aiSteps[itemId] ?? null)

/** The run as it looks with this item open. */
export function focusRun(run: ProgramRun, itemId: string): ProgramRun {
  const found = findItem(run, itemId)
  if (!found) throw new Error(stepUnavailable)
  const { section, item } = found
  return {
    ...run,
    current_section_id: section.id,
    current_item_id: item.id,
    current_quiz: item.quiz,
    current_recall: item.recall,
    current_card: null,
    current_ai: aiStepOf(run, item.id),
    instruction: run.current_section_id === section.id ? run.instruction : null,
  }
}

/** Only the server can tell what the AI says about this item. */
export function mustWaitForServer(run: ProgramRun, itemId: string): boolean {
  return findItem(run, itemId)?.section.kind === 'notes_ai' && !run.aiSteps[itemId] && !aiStepOf(run, itemId)
}

/** Opens a section at its first unfinished item, which becomes the learner's place. */
function enter(run: ProgramRun, section: ProgramSection): void {
  const item = section.items.find((each) => !isDone(each))
  section.status = 'active'
  if (item) item.status = 'active'
  run.progress_section_id = section.id
  run.progress_item_id = item?.id ?? null
}

function confirmQuiz(item: ProgramItem, answer: QuizAnswer, at: string): void {
  const { quiz } = item
  if (!quiz || item.quiz_confirmed_at) throw new Error('Ответ уже подтверждён.')
  const selected = [...answer.selectedItemIds].sort()
  const wellFormed = answer.responseKind === 'unknown' ? selected.length === 0 : selected.length > 0
  if (!wellFormed || !selected.every((id) => item.answers.some((option) => option.id === id))) {
    throw new Error('Выберите варианты ответа или «Не знаю».')
  }
  quiz.items = quiz.items.map((option) => {
    const known = item.answers.find(({ id }) => id === option.id)
    const isCorrect = known?.is_correct === true
    const isSelected = selected.includes(option.id)
    const selectedState = isCorrect ? 'correct_selected' : 'incorrect_selected'
    return {
      ...option,
      explanation: known?.explanation ?? null,
      is_correct: isCorrect,
      is_selected: isSelected,
      feedback_state: isSelected ? selectedState : isCorrect ? 'missed_correct' : 'neutral',
    }
  })
  quiz.confirmed_at = at
  quiz.response_kind = answer.responseKind
  quiz.selected_item_ids = selected
  quiz.is_correct =
    answer.responseKind === 'selected' &&
    item.answers.every(({ id, is_correct }) => is_correct === selected.includes(id))
  item.quiz_confirmed_at = at
}

/** Answers the quiz of the current item, or completes the item. */
export function advanceRun(before: ProgramRun, itemId: string, at: string, answer?: QuizAnswer): ProgramRun {
  const run = clonePlain(before)
  const found = findItem(run, itemId)
  const isOpen =
    run.status === 'active' && !run.blocking_review && !run.transition && !run.waiting_for_sync && found !== null
  if (!isOpen || run.progress_item_id !== itemId) throw new Error(stepUnavailable)
  const { section, item } = found
  if (answer) {
    confirmQuiz(item, answer, at)
    return focusRun(run, itemId)
  }

  if (section.kind === 'test' && !item.quiz_confirmed_at) throw new Error('Подтвердите ответ.')
  if (mustWaitForServer(run, itemId)) throw new Error(waitMessage)
  const ai = aiStepOf(run, itemId)
  if (ai?.required && !ai.completed) throw new Error('Сначала получите рекомендации ИИ.')
  item.status = 'completed'
  item.completed_at = at
  if (item.recall) item.recall_seen_at = at

  if (section.items.some((each) => !isDone(each))) {
    enter(run, section)
    return run
  }
  section.status = 'completed'
  const next = run.sections.find(({ status }) => status === 'pending' || status === 'active')
  const followsNotes = next?.kind === 'test' && (section.kind === 'notes' || section.kind === 'notes_check')
  if (next && next.section_key === section.section_key && next.kind !== 'notes_ai' && !followsNotes) {
    enter(run, next)
  } else {
    run.waiting_for_sync = true
    run.progress_section_id = null
    run.progress_item_id = null
  }
  return run
}

/** Goes on where a review had stopped the run, or ends it. */
export function resumeRun(before: ProgramRun): ProgramRun {
  const run: ProgramRun = { ...clonePlain(before), waiting_for_sync: false, transition: null, blocking_review: null }
  const section = run.sections.find((each) => !isDone(each))
  if (section) {
    run.status = 'active'
    enter(run, section)
  } else {
    run.status = 'completed'
    run.progress_section_id = null
    run.progress_item_id = null
  }
  return run
}

const resumeLabels: Partial<Record<ProgramSection['kind'], string>> = {
  notes: 'Перейти к конспекту',
  test: 'Начать тест',
  learning: 'Начать следующую тему',
}

export function resumeAction(cycleId: string, run: ProgramRun): ProgramAction {
  const section = run.sections.find(({ id }) => id === run.progress_section_id)
  return {
    kind: 'resume_module_program_study',
    label: resumeLabels[section?.kind ?? 'notes_ai'] ?? 'Продолжить работу с конспектом',
    available: true,
    context: section?.title ?? null,
    target: {
      cycle_id: cycleId,
      module_id: run.module_id,
      program_study_run_id: run.id,
      ...(section && { section_id: section.id }),
      ...(run.progress_item_id && { item_id: run.progress_item_id }),
    },
  }
}
