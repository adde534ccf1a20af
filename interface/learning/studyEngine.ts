import type { QuizPolicy } from '@/material/types'
import {
  attemptView,
  confirmAttempt,
  newAttempt,
  type AttemptView,
  type QuestionDefinition,
  type QuizAnswer,
  type QuizAttempt,
} from './quizAttempt'

export interface StudyRouteItem {
  id: string
  studyRouteId: string
  studyRouteSectionId: string | null
  cardId: string
  sortOrder: number
  titleOverride: string | null
  card: unknown
}

/** A route as a study run keeps it. */
export interface StudyRoute {
  id: string
  title: string
  sections: { id: string; title: string }[]
  items: StudyRouteItem[]
  quizPolicy: QuizPolicy
  quizzesCount?: number
  diagnosticQuizzesCount?: number
  itemsCount?: number
  access?: { allowed: boolean; decision: unknown }
  [key: string]: unknown
}

export interface StudyItem {
  id: string
  routeItemId: string
  cardId: string
  sectionId: string | null
  openedAt: string | null
  lastOpenedAt: string | null
  attempts: QuizAttempt[]
}

export interface StudyRun {
  id: string
  route: StudyRoute
  items: StudyItem[]
  currentItemId: string
  currentAttemptId: string | null
  startedAt: string
  lastOpenedAt: string
  completedAt: string | null
}

export interface StudyDefinition {
  route: StudyRoute
  quizzes: Record<string, QuestionDefinition[]>
}

export type StudyAction =
  | { type: 'next' | 'previous' | 'skip' }
  | { type: 'openItem'; routeItemId: string }
  | { type: 'openQuiz'; attemptId: string }
  | { type: 'startQuiz'; attemptId: string }
  | { type: 'contextQuiz'; attemptId: string }
  | { type: 'confirmQuiz'; attemptId: string; answer: QuizAnswer; key: string }

interface Step {
  item: StudyItem
  attempt: QuizAttempt | null
}

// Section by section: first its cards, then the questions of those cards.
function stepsOf(run: StudyRun): Step[] {
  const sections = new Map<string | null, StudyItem[]>()
  for (const item of run.items) {
    const section = sections.get(item.sectionId)
    if (section) section.push(item)
    else sections.set(item.sectionId, [item])
  }
  return [...sections.values()].flatMap((items) => [
    ...items.map((item) => ({ item, attempt: null })),
    ...(run.route.quizPolicy === 'disabled'
      ? []
      : items.flatMap((item) => item.attempts.map((attempt) => ({ item, attempt })))),
  ])
}

const isDone = (run: StudyRun, { item, attempt }: Step) =>
  attempt ? attempt.confirmation !== null || run.route.quizPolicy !== 'required' : item.openedAt !== null

const indexOfCurrent = (run: StudyRun, steps: Step[]) =>
  steps.findIndex(
    ({ item, attempt }) => item.id === run.currentItemId && (attempt?.id ?? null) === run.currentAttemptId,
  )

export function createStudyRun(definition: StudyDefinition, at: string, newId: () => string): StudyRun {
  const { route, quizzes } = definition
  const id = newId()
  const items = route.items.map((routeItem, index): StudyItem => ({
    id: newId(),
    routeItemId: routeItem.id,
    cardId: routeItem.cardId,
    sectionId: routeItem.studyRouteSectionId,
    openedAt: index === 0 ? at : null,
    lastOpenedAt: index === 0 ? at : null,
    attempts: (quizzes[routeItem.id] ?? []).map((question, place) => newAttempt(newId(), place + 1, question)),
  }))
  const first = items[0]
  if (!first) throw new Error('В маршруте не осталось доступных карточек.')
  return {
    id,
    route: {
      ...route,
      quizzesCount: items.reduce((count, item) => count + item.attempts.length, 0),
      diagnosticQuizzesCount: 0,
      itemsCount: items.length,
      access: { allowed: true, decision: null },
    },
    items,
    currentItemId: first.id,
    currentAttemptId: null,
    startedAt: at,
    lastOpenedAt: at,
    completedAt: null,
  }
}

function mapAttempts(run: StudyRun, change: (attempt: QuizAttempt, item: StudyItem) => QuizAttempt): StudyRun {
  return {
    ...run,
    items: run.items.map((item) => {
      const attempts = item.attempts.map((attempt) => change(attempt, item))
      return attempts.every((attempt, index) => attempt === item.attempts[index]) ? item : { ...item, attempts }
    }),
  }
}

const skipped = (attempt: QuizAttempt, at: string) =>
  attempt.confirmation || attempt.skippedAt ? attempt : { ...attempt, skippedAt: at }

function moveTo(run: StudyRun, target: Step, at: string): StudyRun {
  const leaving = run.route.quizPolicy === 'optional' ? run.currentAttemptId : null
  const moved = mapAttempts(run, (attempt) => {
    if (attempt.id === target.attempt?.id) {
      return attempt.confirmation || !attempt.skippedAt ? attempt : { ...attempt, skippedAt: null }
    }
    return attempt.id === leaving ? skipped(attempt, at) : attempt
  })
  return {
    ...moved,
    items: moved.items.map((item) =>
      item.id === target.item.id ? { ...item, openedAt: item.openedAt ?? at, lastOpenedAt: at } : item,
    ),
    currentItemId: target.item.id,
    currentAttemptId: target.attempt?.id ?? null,
    lastOpenedAt: at,
  }
}

function completeRun(run: StudyRun, at: string): StudyRun {
  const attempts = run.items.flatMap((item) => item.attempts)
  if (run.route.quizPolicy === 'required' && !attempts.every((attempt) => attempt.confirmation)) {
    throw new Error('Подтвердите все обязательные квизы.')
  }
  const done = mapAttempts(run, (attempt) => skipped(attempt, at))
  return {
    ...done,
    items: done.items.map((item) => (item.openedAt ? item : { ...item, openedAt: at, lastOpenedAt: at })),
    lastOpenedAt: at,
    completedAt: at,
  }
}

function skipSection(run: StudyRun, steps: Step[], current: Step, at: string): StudyRun {
  if (run.route.quizPolicy !== 'optional' || !current.attempt) throw new Error('Сейчас нет тестов для пропуска.')
  const { sectionId } = current.item
  const left = mapAttempts(run, (attempt, item) => (item.sectionId === sectionId ? skipped(attempt, at) : attempt))
  const lastOfSection = steps.findLastIndex(({ item }) => item.sectionId === sectionId)
  const next = steps[lastOfSection + 1]
  if (next) return moveTo(left, next, at)
  return completeRun(moveTo(left, steps[lastOfSection]!, at), at)
}

function open(run: StudyRun, steps: Step[], currentIndex: number, action: StudyAction, at: string): StudyRun {
  const targetIndex = steps.findIndex(({ item, attempt }) =>
    action.type === 'openItem'
      ? !attempt && item.routeItemId === action.routeItemId
      : action.type === 'openQuiz' && attempt?.id === action.attemptId && item.openedAt !== null,
  )
  const target = steps[targetIndex]
  if (!target) throw new Error('Шаг недоступен в этом прохождении.')
  if (targetIndex <= currentIndex) return moveTo(run, target, at)

  let opened = run
  if (action.type === 'openItem') {
    const place = run.items.indexOf(target.item)
    opened = {
      ...run,
      items: run.items.map((item, index) =>
        index < place && !item.openedAt ? { ...item, openedAt: at, lastOpenedAt: at } : item,
      ),
    }
  }
  const before = stepsOf(opened).slice(0, targetIndex)
  if (!before.every((step) => isDone(opened, step))) throw new Error('Сначала пройдите обязательные шаги маршрута.')
  if (run.route.quizPolicy === 'optional') {
    const passed = new Set(before.map(({ attempt }) => attempt?.id))
    opened = mapAttempts(opened, (attempt) => (passed.has(attempt.id) ? skipped(attempt, at) : attempt))
  }
  return moveTo(opened, target, at)
}

// Answers the same run object when there is nothing to store.
export function applyStudyAction(run: StudyRun, action: StudyAction, at: string): StudyRun {
  if (run.completedAt) throw new Error('Маршрут уже завершён.')
  const steps = stepsOf(run)
  const index = indexOfCurrent(run, steps)
  const current = steps[index]
  if (!current) throw new Error('Текущий шаг маршрута недоступен.')

  switch (action.type) {
    case 'next': {
      if (run.route.quizPolicy !== 'optional' && current.attempt && !current.attempt.confirmation) {
        throw new Error('Сначала подтвердите ответ на тест.')
      }
      const next = steps[index + 1]
      return next ? moveTo(run, next, at) : completeRun(run, at)
    }
    case 'previous': {
      const previous = steps[index - 1]
      if (!previous) throw new Error('Шага в этом направлении нет.')
      return moveTo(run, previous, at)
    }
    case 'skip':
      return skipSection(run, steps, current, at)
    case 'openItem':
    case 'openQuiz':
      return open(run, steps, index, action, at)
    default: {
      const attempt = current.attempt
      if (!attempt || attempt.id !== action.attemptId) throw new Error('Квиз недоступен на текущем шаге.')
      let next = attempt
      if (action.type === 'startQuiz') {
        if (!attempt.startedAt) next = { ...attempt, startedAt: at }
      } else if (action.type === 'contextQuiz') {
        if (!attempt.confirmation && !attempt.contextUsed) next = { ...attempt, contextUsed: true }
      } else if (action.type === 'confirmQuiz') {
        next = confirmAttempt(attempt, action.answer, action.key, at)
      }
      return next === attempt ? run : mapAttempts(run, (each) => (each === attempt ? next : each))
    }
  }
}

export interface QuizStepView {
  id: string
  studyRouteItemId: string
  position: number
  prompt: string
  state: 'confirmed' | 'skipped' | 'pending'
  available: boolean
}

export interface StudyView<Card = unknown> {
  route: StudyRoute
  sections: StudyRoute['sections']
  items: StudyRouteItem[]
  mainCard: Card | null
  /** What the next step shows, unless that is a question. */
  nextCardId: string | null
  progress: {
    activeRunId: string | null
    currentRouteItemId: string
    completedAt: string | null
  }
  /** The route's items whose cards were opened. */
  opened: string[]
  quizSteps: QuizStepView[]
  navigation: { position: number; total: number }
  studyStep: 'card' | 'quiz' | 'feedback'
  activeAttempt: AttemptView | null
}

export function currentItem(run: StudyRun): StudyItem | undefined {
  return run.items.find(({ id }) => id === run.currentItemId)
}

/** The cards one step ahead and one step back. */
export function neighbourCards(run: StudyRun): string[] {
  const steps = stepsOf(run)
  const index = indexOfCurrent(run, steps)
  return [steps[index + 1], steps[index - 1]].flatMap((step) => step?.item.cardId ?? [])
}

export function studyView<Card>(run: StudyRun, mainCard: Card | null): StudyView<Card> {
  const steps = stepsOf(run)
  const index = indexOfCurrent(run, steps)
  const current = steps[index]
  const item = current?.item ?? currentItem(run)
  const attempt = current?.attempt ?? null
  const completed = run.completedAt !== null
  const firstOpen = steps.findIndex((step) => !isDone(run, step))
  const reachable = firstOpen < 0 ? steps.length : firstOpen
  return {
    route: run.route,
    sections: run.route.sections,
    items: run.route.items,
    mainCard,
    nextCardId: steps[index + 1]?.attempt ? null : (steps[index + 1]?.item.cardId ?? null),
    progress: {
      activeRunId: completed ? null : run.id,
      currentRouteItemId: item?.routeItemId ?? '',
      completedAt: run.completedAt,
    },
    opened: run.items.flatMap(({ routeItemId, openedAt }) => (openedAt ? routeItemId : [])),
    quizSteps: steps.flatMap((step, place) =>
      step.attempt
        ? [
            {
              id: step.attempt.id,
              studyRouteItemId: step.item.routeItemId,
              position: step.attempt.position,
              prompt: step.attempt.definition.prompt,
              state: step.attempt.confirmation ? 'confirmed' : step.attempt.skippedAt ? 'skipped' : 'pending',
              available: place <= index || place <= reachable,
            } as const,
          ]
        : [],
    ),
    navigation: { position: index + 1, total: steps.length },
    studyStep: completed || !attempt ? 'card' : attempt.confirmation ? 'feedback' : 'quiz',
    activeAttempt: completed || !attempt ? null : attemptView(attempt),
  }
}
