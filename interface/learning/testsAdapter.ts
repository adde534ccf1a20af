import type { LocalLibraryAdapter } from '@/material/localLibrary'
import { isRoute } from '@/material/routes'
import type { StudyRoute } from '@/material/types'
import { LearningRouteUpdated, routeUpdatedProblems, type AssessmentKind } from './learningRouteUpdated'
import { questionDefinition, type QuestionSnapshot, type QuizAnswer } from './quizAttempt'
import { secondsIso } from './reviewScheduler'
import {
  applyTestAction,
  createTest,
  mustSkipBeforeLeaving,
  newSelectionSeed,
  testResult,
  testView,
  withoutSection,
  type TestAction,
  type TestAttempt,
  type TestDefinition,
  type TestState,
  type TestView,
} from './testEngine'

export type SendLearning = <Answer>(request: Record<string, unknown>) => Promise<Answer>

interface DefinitionAnswer {
  kind: AssessmentKind
  routeId: string
  routeTitle: string
  canSkip: boolean
  checksum: string
  sections: { id: string; title: string; card_ids: string[] }[]
  questions: { snapshot: QuestionSnapshot; definitionChecksum: string }[]
}

interface StartAnswer {
  definition?: DefinitionAnswer | null
  deckId?: string | null
  activeId?: string | null
  interrupted?: boolean
  utc: number
}

/** A test as the server's history keeps it. */
export interface TestEntry {
  id: string
  data: Partial<Omit<TestState, 'id' | 'attempts'>> & {
    routeId: string
    kind: AssessmentKind
    interruptedReason?: string | null
    snapshot?: TestSnapshot | null
  }
}

interface TestSnapshot {
  definitionRevisionId?: string | null
  canSkip: boolean
  selectionSeed: string | null
  currentPosition: number
  lastOpenedAt: string
  resultRouteId: string | null
  sections: { id: string; title: string; card_ids?: string[]; cardIds?: string[] }[]
  attempts: (Omit<TestAttempt, 'definition'> & { definition: QuestionSnapshot; definitionChecksum?: string })[]
}

interface StateAnswer {
  state?: TestState | null
  entry?: TestEntry | null
  deckId: string
  workRevision: number
  serverRevision?: number | null
  problem?: string | null
  timezone?: string | null
  utc: number
}

export interface ResultRoute {
  data: { status: 'existing' | 'created' | 'no_cards'; route_id: string | null }
}

function testDefinition(definition: DefinitionAnswer): TestDefinition {
  const { kind, routeId, routeTitle, canSkip, checksum } = definition
  return {
    kind,
    routeId,
    routeTitle,
    canSkip: Boolean(canSkip),
    checksum,
    sections: definition.sections.map(({ id, title, card_ids }) => ({ id, title, cardIds: card_ids })),
    questions: definition.questions.map(({ snapshot, definitionChecksum }) => ({
      ...questionDefinition(snapshot, definitionChecksum),
      sectionId: snapshot.route_section?.id ?? null,
      sectionTitle: snapshot.route_section?.title ?? withoutSection,
    })),
  }
}

export function testFromEntry({ id, data }: TestEntry): TestState {
  const { snapshot } = data
  if (!snapshot) throw new Error('Расширенная история тестирования недоступна.')
  return {
    ...(data as unknown as TestState),
    id,
    checksum: snapshot.definitionRevisionId ?? '',
    canSkip: Boolean(snapshot.canSkip),
    selectionSeed: snapshot.selectionSeed,
    currentPosition: snapshot.currentPosition,
    lastOpenedAt: snapshot.lastOpenedAt,
    resultRouteId: snapshot.resultRouteId,
    sections: snapshot.sections.map(({ id: section, title, card_ids, cardIds }) => ({
      id: section,
      title,
      cardIds: cardIds ?? card_ids ?? [],
    })),
    attempts: snapshot.attempts.map((attempt) => ({
      ...attempt,
      definition: questionDefinition(attempt.definition, attempt.definitionChecksum ?? ''),
    })),
  }
}

/** The fields of an action that the server replays it from. */
export function testActionFields(state: TestState, action: TestAction) {
  if (!('attemptId' in action)) return {}
  const { attemptId } = action
  if (action.type !== 'confirm') return { attemptId }
  const attempt = state.attempts.find(({ id }) => id === attemptId)!
  return {
    attemptId,
    client_confirmation_id: action.key,
    response_kind: action.answer.responseKind,
    selected_item_ids: attempt.confirmation!.selectedItemIds,
    checksum: attempt.definition.checksum,
  }
}

function resultMoment(utc: number, timeZone: string): string {
  const moment = new Date(utc * 1000)
  const date = moment.toLocaleDateString('ru', { timeZone, day: '2-digit', month: '2-digit', year: 'numeric' })
  const time = moment.toLocaleTimeString('ru', {
    timeZone,
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
    hourCycle: 'h23',
  })
  return `${date}, ${time}`
}

export interface TestsAdapterOptions {
  send: SendLearning
  library: Pick<LocalLibraryAdapter, 'getDeck' | 'getDeckStudy' | 'getViewCard'> & {
    deckCardIds(deckId: string): Promise<string[]>
  }
  /** What to do once progress was stored, and once a route was made. */
  learningChanged(): void
  materialChanged(): void
  newId(): string
  newOperation(): string
}

export function createTestsAdapter(options: TestsAdapterOptions) {
  const { send, library, learningChanged, materialChanged, newId, newOperation } = options
  const routeDecks = new Map<string, string>()

  /** `outdated`: also when its route has changed meanwhile. */
  async function load(id: string, outdated = false) {
    const answer = await send<StateAnswer>({ type: 'test_state', id })
    const known = answer.state ?? answer.entry?.data
    if (known && !outdated) {
      const changed =
        Boolean(answer.entry?.data.interruptedReason) || routeUpdatedProblems.includes(answer.problem ?? '')
      if (changed && known.kind !== 'program_final') throw new LearningRouteUpdated(known.kind, known.routeId)
    }
    const state = answer.state ?? (answer.entry ? testFromEntry(answer.entry) : null)
    if (!state) throw new Error('Попытка тестирования недоступна на устройстве.')
    routeDecks.set(state.routeId, answer.deckId)
    return { ...answer, state }
  }

  function show(state: TestState): TestView {
    // The card of the next question is read while the learner answers this one.
    const next = state.attempts[state.currentPosition]?.definition.card.id
    if (next && state.status === 'active') void library.getViewCard(next).catch(() => undefined)
    return testView(state)
  }

  async function commit(
    state: TestState,
    action: string,
    revisions: { workRevision: number; serverRevision?: number | null; expectedActiveWorkRevision?: number },
    payload: Record<string, unknown>,
  ) {
    const change = { id: state.id, action, state, serverRevision: null, ...revisions, payload }
    await send({ type: 'commit_test', operation: newOperation(), change })
    if (action === 'result_route') materialChanged()
    else learningChanged()
  }

  const unconflicted = async (id: string) => {
    const loaded = await load(id)
    if (loaded.problem) throw new Error('Попытка изменилась на сервере. Откройте конфликты в библиотеке.')
    return loaded
  }

  async function act(id: string, makeAction: (state: TestState) => TestAction): Promise<TestView> {
    const { state, deckId, utc, workRevision, serverRevision } = await unconflicted(id)
    const action = makeAction(state)
    const at = secondsIso(utc)
    const next = applyTestAction(state, action, at)
    if (next !== state) {
      const payload = { deckId, routeId: state.routeId, at, ...testActionFields(next, action) }
      await commit(next, action.type, { workRevision, serverRevision: serverRevision ?? null }, payload)
    }
    return show(next)
  }

  async function start(routeId: string, kind: 'route_test' | 'diagnostic', restart: boolean): Promise<TestView> {
    const answer = await send<StartAnswer>({ type: 'test_start', route: routeId, kind })
    if (answer.interrupted && !restart) throw new LearningRouteUpdated(kind, routeId)
    const active = answer.activeId ? await load(answer.activeId, restart) : null
    if (active && !restart) return show(active.state)
    const { definition, deckId, activeId } = answer
    if (!definition || !deckId) throw new Error('Подключитесь к сети, чтобы загрузить условия тестирования.')

    const at = secondsIso(answer.utc)
    const seed = kind === 'diagnostic' ? newSelectionSeed() : null
    const state = await createTest(testDefinition(definition), at, seed, newId)
    await commit(
      state,
      'create',
      { workRevision: 0, ...(active && { expectedActiveWorkRevision: active.workRevision }) },
      {
        deckId,
        routeId,
        at,
        assessmentKind: kind,
        checksum: state.checksum,
        selectionSeed: seed,
        attemptIds: state.attempts.map((attempt) => attempt.id),
        expectedActiveId: activeId ?? null,
      },
    )
    routeDecks.set(routeId, deckId)
    return show(state)
  }

  /** Opening another question must not leave a reopened one behind without an answer. */
  async function openAttempt(id: string, attemptId: string): Promise<TestView> {
    const { state } = await unconflicted(id)
    const leaving = state.attempts[state.currentPosition - 1]?.id !== attemptId
    if (leaving && mustSkipBeforeLeaving(state)) await act(id, () => ({ type: 'skip' }))
    return act(id, () => ({ type: 'openAttempt', attemptId }))
  }

  /** Going on may lead to a question skipped before: it is open again, or it could neither be answered nor left. */
  async function moveOn(id: string, type: 'next' | 'skip'): Promise<TestView> {
    const view = await act(id, () => ({ type }))
    const open = view.status === 'active' ? view.activeAttempt : null
    if (!open?.skippedAt || open.confirmedAt) return view
    return act(id, () => ({ type: 'openAttempt', attemptId: open.id }))
  }

  const confirm = (id: string, attemptId: string, answer: QuizAnswer) =>
    act(id, (state) => ({
      type: 'confirm',
      attemptId,
      answer,
      key: state.attempts.find((attempt) => attempt.id === attemptId)?.confirmation?.id ?? newOperation(),
    }))

  function resultSections(state: TestState, inDeck: Set<string>) {
    const views = testResult(state)
    const selected = new Set(views.sections?.filter((each) => each.selectedForRoute).map((each) => each.id))
    const failed = new Set(
      views.attempts.filter((view) => view.confirmedAt === null || !view.isCorrect).map((view) => view.card.id),
    )
    return state.sections
      .filter((section) => state.kind !== 'diagnostic' || selected.has(section.id))
      .map(({ title, cardIds }) => ({
        id: newId(),
        title,
        description: null,
        items: cardIds
          .filter((card) => inDeck.has(card) && (state.kind === 'diagnostic' || failed.has(card)))
          .map((cardId) => ({ id: newId(), cardId })),
      }))
      .filter((section) => section.items.length > 0)
  }

  async function createResultRoute(id: string): Promise<ResultRoute> {
    const loaded = await load(id)
    const { state, deckId, utc } = loaded
    if (state.resultRouteId) return { data: { status: 'existing', route_id: state.resultRouteId } }
    if (loaded.problem) throw new Error('Попытка изменилась на сервере. Откройте конфликты в библиотеке.')
    const [deck, cards] = await Promise.all([library.getDeck(deckId), library.deckCardIds(deckId)])
    if (!deck.capabilities.manageCustomRoutes) {
      throw new Error('Построение маршрута недоступно для этой колоды.')
    }
    if (state.status !== 'completed') throw new Error('Сначала завершите тестирование.')
    const sections = resultSections(state, new Set(cards))
    if (sections.length === 0) return { data: { status: 'no_cards', route_id: null } }

    const diagnostic = state.kind === 'diagnostic'
    const title = diagnostic ? 'По результатам диагностики' : 'По результатам тестирования'
    const route = {
      id: newId(),
      structure: {
        title: `${title} · ${resultMoment(utc, loaded.timezone ?? 'UTC')}`,
        description: diagnostic
          ? 'Секции, где были ошибки в короткой диагностике.'
          : 'Карточки, в тестах которых были допущены ошибки.',
        quizPolicy: 'optional',
        sections,
      },
    }
    await commit(
      { ...state, resultRouteId: route.id },
      'result_route',
      { workRevision: loaded.workRevision, serverRevision: loaded.serverRevision ?? null },
      { deckId, routeId: state.routeId, at: secondsIso(utc), resultRoute: route },
    )
    return { data: { status: 'created', route_id: route.id } }
  }

  async function previewRoute(routeId: string): Promise<StudyRoute> {
    const deckId = routeDecks.get(routeId)
    const study = deckId ? await library.getDeckStudy(deckId, { structureOnly: true }) : null
    const route = study?.routes.find((each) => isRoute(each, routeId))
    if (!route) throw new Error('Маршрут недоступен на устройстве.')
    return route
  }

  const tests = {
    start: (routeId: string, restart = false) => start(routeId, 'route_test', restart),
    startDiagnostic: (routeId: string, restart = false) => start(routeId, 'diagnostic', restart),
    get: async (id: string) => show((await load(id)).state),
    startAttempt: (id: string, attemptId: string) => act(id, () => ({ type: 'startAttempt', attemptId })),
    contextOpened: (id: string, attemptId: string) => act(id, () => ({ type: 'contextOpened', attemptId })),
    openAttempt,
    confirm,
    next: (id: string) => moveOn(id, 'next'),
    skip: (id: string) => moveOn(id, 'skip'),
    complete: (id: string) => act(id, () => ({ type: 'complete' })),
    abandon: (id: string) => act(id, () => ({ type: 'abandon' })),
    createResultRoute,
  }
  return { tests, previewRoute }
}
