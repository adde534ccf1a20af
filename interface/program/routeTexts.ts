import { aiMessage, codeOf } from '@/ai/messages'
import { countOf, QUESTION_FORMS } from '@/shared/text'
import type { ProgramAction, ProgramRoute, ProgramStep, ProgramSubStep } from './types'

/** What is done in a part of a topic, by the name that the part has in the program. */
const phases: Record<string, string> = {
  Изучение: 'Изучение материала',
  Тест: 'Проверка знаний',
  'Карточки конспекта': 'Заполнение «Моего конспекта»',
  'Проверка конспекта': 'Проверка «Моего конспекта»',
}
const partOf = new RegExp(` · (${Object.keys(phases).join('|')})$`)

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
  /** Those that followed the topic, as far as the server tells of them. */
  reviews: ProgramSubStep[]
  recovery: ProgramAction | null
}

const topicTitle = (title = '') => title.replace(partOf, '')

/** The topics of a module, each with its steps. */
export function topicsOf(step: ProgramStep): Topic[] {
  const groups = new Map<string, ProgramSubStep[]>()
  const reviews = (step.steps ?? []).filter((each) => each.checkpoint_id)
  for (const each of step.steps ?? []) {
    if (!each.section_key || each.checkpoint_id || each.kind === 'module_diagnostic') continue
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
      : isDone || step.status === 'completed'
        ? 'completed'
        : (statuses.find((each) => active.has(each)) ?? 'locked')
    // Nothing leads back into a module that is over.
    const recovery =
      step.status === 'completed' ? null : (steps.find((each) => each.recovery_action)?.recovery_action ?? null)
    const own = reviews.filter((each) => each.section_key === key)
    return { key, title: topicTitle(steps[0]!.title), status, steps, reviews: own, recovery }
  })
  if (step.status === 'sections_in_progress' && !topics.some(({ status }) => active.has(status))) {
    const next = topics.find(({ status }) => status === 'locked')
    if (next) next.status = 'available'
  }
  return topics
}

/** The module that the next action is about, which may be ahead of the one that was studied last. */
export const currentModule = ({
  steps,
  cycle,
  primary_action: action,
}: Pick<ProgramRoute, 'steps' | 'cycle' | 'primary_action'>) =>
  steps.find(({ id }) => id === action?.target.module_id) ??
  steps.find(({ kind, order }) => kind === 'module' && order === cycle.current_module_order)

/** Where the learner is: names of the module and the section, as far as there are any, and what is done there. */
export interface Position {
  module: string
  section: string
  step: string
}

/** `questions`: how many an open review still has. */
export function positionOf(route: ProgramRoute, questions = 0): Position {
  const { primary_action: action, steps } = route
  const current = currentModule(route)
  const order = steps.filter(({ kind }) => kind === 'module').indexOf(current!) + 1
  const module = current ? `${order}. ${current.title}` : ''
  const at = (step: string, section = ''): Position => ({ module, section, step })
  switch (action?.kind) {
    case 'resume_required_review':
      return at(`Повторение пройденного${questions ? ` · осталось ${countOf(questions, QUESTION_FORMS)}` : ''}`)
    case 'start_module_diagnostic':
    case 'resume_module_diagnostic':
    case 'start_updated_module':
      return at('Диагностика')
    case 'start_module_program_study':
    case 'resume_module_program_study': {
      const topic = current && topicsOf(current).find(({ status }) => active.has(status))
      const part = action.context ?? topic?.steps.find(({ status }) => !finished.has(status))?.title ?? ''
      return at(phases[partOf.exec(part)?.[1] ?? ''] ?? 'Изучение', topicTitle(action.context ?? topic?.title))
    }
    case 'open_notes_result_route':
      return { module: '', section: '', step: 'Работа с конспектом' }
    case 'start_final_assessment':
    case 'resume_final_assessment':
      return { module: '', section: '', step: 'Итоговая проверка' }
    case 'repeat_program':
      return { module: '', section: '', step: 'Новое прохождение программы' }
    default:
      return at(action?.label ?? '')
  }
}

/** The same in one line, for a panel that has room for a hint only. */
export const positionLine = ({ module, section, step }: Position) =>
  ['Прохождение', module && `модуль ${module}`, section && `секция ${section}`, step && `шаг ${step}`]
    .filter(Boolean)
    .join(' · ')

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

export function reviewLabel(status: string): string {
  if (status === 'deferred') return 'Отложено'
  if (status === 'skipped_not_due') return 'Уже повторено в другом режиме'
  return ['active', 'available', 'in_progress'].includes(status) ? 'Сейчас' : stepLabel(status)
}

/** What an action is about: the title that comes with it, its module, or its own words. */
export function actionContext(route: ProgramRoute, action: ProgramAction): string {
  if (action.context) return action.context
  const step = route.steps.find(({ id }) => id === action.target.module_id)
  if (step) return step.title
  if (action.kind === 'open_notes_result_route') return 'работа с конспектом'
  if (action.kind === 'resume_required_review') return 'повторение пройденного'
  return /^(start|resume)_final_assessment$/.test(action.kind) ? 'итоговая проверка' : action.label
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

const tryLater = 'Сервис проверки временно недоступен. Повторите позже.'

/** Why a note wasn't checked. Of a check that comes with the program, its price is none of the learner's business. */
export function checkFailure(error: unknown, included = false): string {
  return included && /financial|units/.test(codeOf(error) ?? '') ? tryLater : aiMessage(error)
}

export const refusedText =
  'Программа изменилась, пока вы занимались. Последние шаги с этого устройства в неё не вошли: продолжите отсюда.'
