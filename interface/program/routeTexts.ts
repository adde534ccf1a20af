import { countOf, QUESTION_FORMS } from '@/shared/text'
import type { ProgramAction, ProgramRoute, ProgramStep, ProgramSubStep } from './types'

export const partNames: Record<string, string> = {
  learning: 'Изучение материала',
  test: 'Проверка знаний',
  notes: 'Заполнение «Моего конспекта»',
  notes_check: 'Проверка «Моего конспекта»',
  notes_ai: 'Проверка «Моего конспекта»',
}

export function actionLabel({ kind, label, available }: ProgramAction): string {
  if (!available) return label
  if (kind.startsWith('resume_')) return 'Продолжить'
  return kind.startsWith('start_') ? 'Начать' : label
}

export const grade = (value: number) =>
  value.toLocaleString('ru', { minimumFractionDigits: 1, maximumFractionDigits: 1 })

/** How much of the program is done; the work with the notes counts like a module. */
export function routeProgress({ steps, summary }: ProgramRoute) {
  const notes = steps.find(({ kind }) => kind === 'final_notes')
  const completed = summary.completed_modules + (notes?.status === 'completed' ? 1 : 0)
  const total = summary.total_modules + (notes ? 1 : 0)
  return { completed, total, percent: total ? Math.round((completed / total) * 100) : 0 }
}

const active = new Set([
  'available', 'active', 'in_progress', 'learning_due', 'test_due', 'notes_due', 'due',
]) // prettier-ignore
const finished = new Set(['completed', 'skipped', 'skipped_unavailable'])

export interface Topic {
  key: string
  title: string
  status: string
  steps: ProgramSubStep[]
  recovery: ProgramAction | null
}

const topicTitle = (title = '') => title.replace(/ · (Изучение|Тест|Карточки конспекта|Проверка конспекта)$/, '')

/** The topics of a module, each with its steps. */
export function topicsOf(step: ProgramStep): Topic[] {
  const groups = new Map<string, ProgramSubStep[]>()
  for (const each of step.steps ?? []) {
    if (!each.section_key || each.kind === 'module_diagnostic') continue
    const group = groups.get(each.section_key)
    if (group) group.push(each)
    else groups.set(each.section_key, [each])
  }
  const topics = [...groups].map(([key, steps]): Topic => {
    const statuses = steps.map(({ status }) => status)
    const isDone = statuses.every((status) => finished.has(status))
    const isSkipped = isDone && statuses.every((status) => status !== 'completed')
    const status = isSkipped
      ? 'skipped'
      : isDone
        ? 'completed'
        : (statuses.find((each) => active.has(each)) ?? 'locked')
    const recovery = steps.find((each) => each.recovery_action)?.recovery_action ?? null
    return { key, title: topicTitle(steps[0]!.title), status, steps, recovery }
  })
  if (step.status === 'sections_in_progress' && !topics.some(({ status }) => active.has(status))) {
    const next = topics.find(({ status }) => status === 'locked')
    if (next) next.status = 'available'
  }
  return topics
}

export const currentModule = ({ steps, cycle }: ProgramRoute) =>
  steps.find(({ kind, order }) => kind === 'module' && order === cycle.current_module_order)

/** What the learner does now, in a few words. */
export function currentStepText(route: ProgramRoute, remaining = 0): string {
  const action = route.primary_action
  switch (action?.kind) {
    case 'resume_required_review':
      return `Повторение пройденного${remaining ? ` · осталось ${countOf(remaining, QUESTION_FORMS)}` : ''}`
    case 'start_module_diagnostic':
    case 'resume_module_diagnostic':
    case 'start_updated_module':
      return 'Диагностика'
    case 'start_module_program_study':
    case 'resume_module_program_study':
      return action.context || 'Изучение'
    case 'open_notes_result_route':
      return 'Работа с конспектом'
    case 'start_final_assessment':
    case 'resume_final_assessment':
      return 'Итоговая проверка'
    case 'repeat_program':
      return 'Новое прохождение программы'
    default:
      return action?.label ?? ''
  }
}

export type StepClass = 'muted' | 'done' | 'active' | 'locked'

const due = new Set([
  'available',
  'diagnostic_due',
  'review_due',
  'learning_due',
  'test_due',
  'notes_due',
  'final_due',
  'due',
])
const running = new Set(['active', 'in_progress', 'sections_in_progress', 'route_due'])

export function stepClass(status: string, missing = false): StepClass {
  if (missing || ['skipped_unavailable', 'skipped_not_due', 'deferred'].includes(status)) return 'muted'
  if (['completed', 'stages_completed', 'skipped'].includes(status)) return 'done'
  return due.has(status) || running.has(status) ? 'active' : 'locked'
}

export function stepLabel(status: string, missing = false): string {
  if (missing) return 'Недоступно'
  if (status === 'completed') return 'Готово'
  if (status === 'stages_completed') return 'Этапы пройдены'
  if (status === 'skipped') return 'Уже знакомо'
  if (status === 'abandoned') return 'Прервано'
  if (due.has(status)) return 'Следующий'
  return running.has(status) ? 'Сейчас' : ''
}

/** What an action is about: the title that comes with it, its module, or its own words. */
export function actionContext(route: ProgramRoute, action: ProgramAction): string {
  if (action.context) return action.context
  const step = route.steps.find(({ id }) => id === action.target.module_id)
  if (step) return step.title
  if (action.kind === 'open_notes_result_route') return 'работа с конспектом'
  if (action.kind === 'resume_required_review') return 'повторение пройденного'
  return action.kind === 'start_final_assessment' ? 'итоговая проверка' : action.label
}

/** What the AI missed in one note. */
export interface NoteFeedback {
  cardId: string
  aspects: Record<string, unknown>[]
}

/** The remarks of the final assessment on the notes, those that lack most first. */
export function notesFeedback({ final_assessment: assessment }: ProgramRoute): NoteFeedback[] {
  const items = (assessment?.ai.items ?? []) as {
    card_id?: string
    result?: { assessment?: { aspects?: Record<string, unknown>[] } } | null
  }[]
  return items
    .map(({ card_id: cardId = '', result }) => ({
      cardId,
      aspects: result?.assessment?.aspects?.filter(({ status }) => status !== 'covered') ?? [],
    }))
    .filter(({ aspects }) => aspects.length > 0)
    .sort((a, b) => b.aspects.length - a.aspects.length)
}
