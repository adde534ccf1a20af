import type { AssessmentKind } from './learningRouteUpdated'
import {
  attemptView,
  confirmAttempt,
  newAttempt,
  type AttemptView,
  type QuestionDefinition,
  type QuizAnswer,
  type QuizAttempt,
} from './quizAttempt'

export interface TestSection {
  id: string
  title: string
  cardIds: string[]
}

export interface TestQuestion extends QuestionDefinition {
  sectionId: string | null
  sectionTitle: string
}

export interface TestDefinition {
  kind: AssessmentKind
  routeId: string
  routeTitle: string
  canSkip: boolean
  checksum: string
  sections: TestSection[]
  questions: TestQuestion[]
}

export interface TestAttempt extends QuizAttempt {
  sectionId: string | null
  sectionTitle: string
}

export interface TestState {
  id: string
  kind: AssessmentKind
  routeId: string
  routeTitle: string
  canSkip: boolean
  checksum: string
  sections: TestSection[]
  selectionSeed: string | null
  currentPosition: number
  startedAt: string
  lastOpenedAt: string
  completedAt: string | null
  status: 'active' | 'completed' | 'abandoned'
  resultRouteId: string | null
  attempts: TestAttempt[]
}

export type TestAction =
  | { type: 'startAttempt' | 'contextOpened' | 'openAttempt'; attemptId: string }
  | { type: 'confirm'; attemptId: string; answer: QuizAnswer; key: string }
  | { type: 'next' | 'skip' | 'complete' | 'abandon' }

export const withoutSection = 'Без секции'
/** The section that a definition lists for such questions, which themselves name none. */
const looseSection = 'without-section'

async function sha256(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('')
}

// Three questions a section, the same ones for the same seed, in the order of the definition.
export async function selectDiagnosticQuestions(seed: string, questions: TestQuestion[]): Promise<TestQuestion[]> {
  const ranked = await Promise.all(
    questions.map(async (question) => ({ question, rank: await sha256(`${seed}:${question.quizId}`) })),
  )
  const groups = new Map<string | null, typeof ranked>()
  for (const entry of ranked) {
    const group = groups.get(entry.question.sectionId)
    if (group) group.push(entry)
    else groups.set(entry.question.sectionId, [entry])
  }
  const kept = new Set<TestQuestion>()
  for (const group of groups.values()) {
    group.sort((a, b) => (a.rank < b.rank ? -1 : a.rank > b.rank ? 1 : 0))
    for (const { question } of group.slice(0, 3)) kept.add(question)
  }
  return questions.filter((question) => kept.has(question))
}

export function newSelectionSeed(): string {
  const [value = 0n] = crypto.getRandomValues(new BigUint64Array(1))
  return String(value & 0x7fff_ffff_ffff_ffffn || 1n)
}

const validSeed = (seed: string) => /^[1-9]\d{0,18}$/.test(seed) && BigInt(seed) <= 0x7fff_ffff_ffff_ffffn

export async function createTest(
  definition: TestDefinition,
  at: string,
  selectionSeed: string | null,
  newId: () => string,
): Promise<TestState> {
  const seedFits = (definition.kind === 'diagnostic') === (selectionSeed !== null)
  if (!seedFits || (selectionSeed !== null && !validSeed(selectionSeed))) {
    throw new Error('Некорректный ключ отбора вопросов.')
  }
  const questions =
    selectionSeed === null ? definition.questions : await selectDiagnosticQuestions(selectionSeed, definition.questions)
  if (questions.length === 0) throw new Error('В маршруте нет квизов.')
  return {
    id: newId(),
    kind: definition.kind,
    routeId: definition.routeId,
    routeTitle: definition.routeTitle,
    canSkip: definition.canSkip,
    checksum: definition.checksum,
    sections: definition.sections,
    selectionSeed,
    currentPosition: 1,
    startedAt: at,
    lastOpenedAt: at,
    completedAt: null,
    status: 'active',
    resultRouteId: null,
    attempts: questions.map(({ sectionId, sectionTitle, ...question }, index) => ({
      ...newAttempt(newId(), index + 1, question),
      sectionId,
      sectionTitle,
    })),
  }
}

const isPassed = (attempt: QuizAttempt) => attempt.confirmation !== null || attempt.skippedAt !== null

function actOnAttempt(state: TestState, action: Extract<TestAction, { attemptId: string }>, at: string): TestState {
  const attempt = state.attempts.find(({ id }) => id === action.attemptId)
  if (!attempt) throw new Error('Вопрос недоступен в этой попытке.')
  const replace = (next: TestAttempt): TestState =>
    next === attempt ? state : { ...state, attempts: state.attempts.map((each) => (each === attempt ? next : each)) }

  switch (action.type) {
    case 'openAttempt': {
      if (!isPassed(attempt)) throw new Error('Можно вернуться только к пройденному вопросу.')
      const reopened = attempt.confirmation ? attempt : { ...attempt, skippedAt: null }
      return { ...replace(reopened), currentPosition: attempt.position, lastOpenedAt: at }
    }
    case 'startAttempt':
      return attempt.startedAt ? state : replace({ ...attempt, startedAt: at })
    case 'contextOpened':
      return attempt.confirmation || attempt.contextUsed ? state : replace({ ...attempt, contextUsed: true })
    case 'confirm':
      if (state.attempts.some((other) => other !== attempt && other.confirmation?.id === action.key)) {
        throw new Error('Ключ подтверждения уже использован.')
      }
      return replace(confirmAttempt(attempt, action.answer, action.key, at))
  }
}

// Answers the same state object when there is nothing to store.
export function applyTestAction(state: TestState, action: TestAction, at: string): TestState {
  const repeated =
    (state.status === 'completed' && (action.type === 'complete' || action.type === 'abandon')) ||
    (state.status === 'abandoned' && action.type === 'abandon')
  if (repeated) return state
  if (state.status !== 'active') throw new Error('Попытка тестирования уже завершена.')
  if ('attemptId' in action) return actOnAttempt(state, action, at)

  const current = state.attempts[state.currentPosition - 1]
  const isLast = state.currentPosition >= state.attempts.length
  const completed = { status: 'completed', completedAt: at, lastOpenedAt: at } as const
  switch (action.type) {
    case 'next':
      if (!current?.confirmation) throw new Error('Сначала подтвердите ответ.')
      if (isLast) throw new Error('Это последний квиз теста.')
      return { ...state, currentPosition: state.currentPosition + 1, lastOpenedAt: at }
    case 'skip': {
      if (state.kind !== 'route_test' || !state.canSkip) throw new Error('Этот тест нельзя пропустить.')
      if (!current || isPassed(current)) throw new Error('Можно пропустить только вопрос без ответа.')
      const skipped = { ...current, startedAt: current.startedAt ?? at, skippedAt: at }
      const attempts = state.attempts.map((each) => (each === current ? skipped : each))
      return isLast
        ? { ...state, attempts, ...completed }
        : { ...state, attempts, currentPosition: state.currentPosition + 1, lastOpenedAt: at }
    }
    case 'complete':
      if (!state.attempts.every(isPassed)) throw new Error('Подтвердите все ответы перед завершением теста.')
      return { ...state, ...completed }
    case 'abandon':
      return { ...state, status: 'abandoned', lastOpenedAt: at }
  }
}

// A skipped question that was reopened and left unanswered is neither answered nor skipped: nothing would lead back
// to it and the test could never end. It has to be skipped again before another question opens.
export function mustSkipBeforeLeaving(state: TestState): boolean {
  const current = state.attempts[state.currentPosition - 1]
  return (
    state.status === 'active' &&
    state.kind === 'route_test' &&
    state.canSkip &&
    current !== undefined &&
    !isPassed(current) &&
    state.attempts.slice(state.currentPosition).some(isPassed)
  )
}

export interface SectionResult {
  id: string | null
  title: string
  correct: number
  total: number
  tested: boolean
  selectedForRoute: boolean
}

export interface TestResult {
  attempts: AttemptView[]
  unknown: number
  skipped: number
  correctIndependent: number
  correctWithContext: number
  incorrectIndependent: number
  incorrectWithContext: number
  resultRouteId: string | null
  sections: SectionResult[] | null
}

const answeredRight = (view: AttemptView) => view.confirmedAt !== null && view.isCorrect

function sectionResults(state: TestState): SectionResult[] {
  return state.sections.map(({ id, title }) => {
    const own = state.attempts.filter((attempt) => (attempt.sectionId ?? looseSection) === (id ?? looseSection))
    const views = own.map(attemptView)
    const correct = views.filter(answeredRight).length
    const total = views.length
    return { id, title, correct, total, tested: total > 0, selectedForRoute: correct * 3 < total * 2 }
  })
}

export function testResult(state: TestState): TestResult {
  const attempts = state.attempts.map(attemptView)
  const count = (holds: (view: AttemptView) => boolean) => attempts.filter(holds).length
  return {
    attempts,
    unknown: count((view) => view.confirmedAt !== null && view.responseKind === 'unknown'),
    skipped: count((view) => view.confirmedAt === null && view.skippedAt !== null),
    correctIndependent: count((view) => answeredRight(view) && !view.contextUsed),
    correctWithContext: count((view) => answeredRight(view) && view.contextUsed),
    incorrectIndependent: count((view) => !answeredRight(view) && !view.contextUsed),
    incorrectWithContext: count((view) => !answeredRight(view) && view.contextUsed),
    resultRouteId: state.resultRouteId,
    sections: state.kind === 'diagnostic' ? sectionResults(state) : null,
  }
}

export interface TestView {
  id: string
  studyRouteId: string
  routeTitle: string
  assessmentKind: AssessmentKind
  programParticipationId: string | null
  status: TestState['status']
  canSkip: boolean
  currentPosition: number
  testStep: 'quiz' | 'feedback' | 'result'
  total: number
  sections: {
    id: string | null
    title: string
    steps: { attemptId: string; position: number; answered: boolean; skipped: boolean }[]
  }[]
  activeAttempt: AttemptView | null
  result: TestResult | null
}

export function testView(state: TestState): TestView {
  const current = state.attempts[state.currentPosition - 1]
  const sections = new Map<string | null, TestView['sections'][number]>()
  for (const attempt of state.attempts) {
    let section = sections.get(attempt.sectionId)
    if (!section) {
      section = { id: attempt.sectionId, title: attempt.sectionTitle, steps: [] }
      sections.set(attempt.sectionId, section)
    }
    section.steps.push({
      attemptId: attempt.id,
      position: attempt.position,
      answered: isPassed(attempt),
      skipped: attempt.skippedAt !== null,
    })
  }
  const completed = state.status === 'completed'
  return {
    id: state.id,
    studyRouteId: state.routeId,
    routeTitle: state.routeTitle,
    assessmentKind: state.kind,
    programParticipationId: null,
    status: state.status,
    canSkip: state.kind === 'route_test' && state.canSkip,
    currentPosition: state.currentPosition,
    testStep: completed ? 'result' : current?.confirmation ? 'feedback' : 'quiz',
    total: state.attempts.length,
    sections: [...sections.values()],
    activeAttempt: current ? attemptView(current) : null,
    result: completed ? testResult(state) : null,
  }
}
