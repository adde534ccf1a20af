import type { LocalLibraryAdapter } from '@/material/localLibrary'
import type { CardSnapshot } from '@/material/types'
import { errorCode } from '@/shared/errors'
import { LearningRouteUpdated, routeUpdatedProblems } from './learningRouteUpdated'
import {
  attemptView,
  questionDefinition,
  type AttemptView,
  type QuestionSnapshot,
  type QuizAnswer,
} from './quizAttempt'
import { secondsIso } from './reviewScheduler'
import {
  applyStudyAction,
  createStudyRun,
  currentItem,
  neighbourCards,
  studyView,
  type StudyAction,
  type StudyItem,
  type StudyRoute,
  type StudyRouteItem,
  type StudyRun,
  type StudyView,
} from './studyEngine'
import type { SendLearning } from './testsAdapter'

type StoredAttempt = Omit<StudyItem['attempts'][number], 'definition'> & {
  definition: QuestionSnapshot
  definitionChecksum?: string
}

/** A study run as the server's history keeps it. */
export interface StudyEntry {
  id: string
  data: {
    structure?: StudyRoute | null
    routeTitle?: string | null
    startedAt: string
    lastOpenedAt: string
    completedAt: string | null
    items: {
      id: string
      routeItemId?: string | null
      cardId: string | null
      sectionId?: string | null
      openedAt: string | null
      attempts?: StoredAttempt[]
      currentStep?: string | null
      currentQuizPosition?: number | null
    }[]
  }
}

export interface StudyStateAnswer {
  interrupted?: boolean
  resumeOnly?: boolean
  state?: StudyRun | null
  entry?: StudyEntry | null
  progress?: {
    activeRunId?: string | null
    currentRunItemId?: string | null
    currentRouteItemId?: string | null
  } | null
  definition?: {
    route: StudyRoute
    quizzes: Record<string, { snapshot: QuestionSnapshot; checksum: string }[]>
    checksum: string
  } | null
  problem?: string | null
  utc: number
  deckId: string
  workRevision: number
  serverRevision?: number | null
}

export function restoreStudyRun(answer: StudyStateAnswer): StudyRun | null {
  if (answer.state) return answer.state
  const { entry, progress, definition } = answer
  if (!entry) return null
  const { data } = entry
  const route = data.structure ?? definition?.route
  if (!route) return null

  const stored = data.items.filter((item) => item.cardId !== null)
  const routeItemOf = (item: (typeof stored)[number]) =>
    item.routeItemId ?? route.items.find(({ cardId }) => cardId === item.cardId)?.id ?? item.id
  const items = stored.map((item): StudyItem => ({
    id: item.id,
    routeItemId: routeItemOf(item),
    cardId: item.cardId!,
    sectionId: item.sectionId === 'without-section' ? null : (item.sectionId ?? null),
    openedAt: item.openedAt,
    lastOpenedAt: item.openedAt,
    attempts: (item.attempts ?? []).map((attempt) => ({
      ...attempt,
      definition: questionDefinition(attempt.definition, attempt.definitionChecksum ?? ''),
    })),
  }))

  const place = Math.max(
    0,
    progress?.currentRunItemId
      ? stored.findIndex((item) => item.id === progress.currentRunItemId)
      : items.findIndex((item) => item.routeItemId === progress?.currentRouteItemId),
  )
  const current = items[place]
  if (!current) return null
  const { currentStep, currentQuizPosition } = stored[place]!
  const onQuiz = currentStep === 'quiz' || currentStep === 'feedback'
  const attempt = onQuiz ? current.attempts.find(({ position }) => position === currentQuizPosition) : undefined

  const routeItems = new Map(route.items.map((item) => [item.id, item]))
  return {
    id: entry.id,
    route: {
      ...route,
      title: data.routeTitle ?? route.title,
      items: items.map(
        (item, sortOrder): StudyRouteItem =>
          routeItems.get(item.routeItemId) ?? {
            id: item.routeItemId,
            studyRouteId: route.id,
            studyRouteSectionId: item.sectionId,
            cardId: item.cardId,
            sortOrder,
            titleOverride: null,
            card: null,
          },
      ),
    },
    items,
    currentItemId: current.id,
    currentAttemptId: attempt?.id ?? null,
    startedAt: data.startedAt,
    lastOpenedAt: data.lastOpenedAt,
    completedAt: data.completedAt,
  }
}

/** The fields of an action that the server replays it from. */
function actionFields(run: StudyRun, action: StudyAction) {
  if (action.type === 'openItem') return { routeItemId: action.routeItemId }
  if (!('attemptId' in action)) return {}
  const { attemptId } = action
  if (action.type !== 'confirmQuiz') return { attemptId }
  const attempt = findAttempt(run, attemptId)!
  return {
    attemptId,
    response_kind: action.answer.responseKind,
    selected_item_ids: attempt.confirmation!.selectedItemIds,
    client_confirmation_id: action.key,
    checksum: attempt.definition.checksum,
  }
}

const findAttempt = (run: StudyRun, id: string) =>
  run.items.flatMap((item) => item.attempts).find((attempt) => attempt.id === id)

export interface StudyAdapterOptions {
  send: SendLearning
  library: Pick<LocalLibraryAdapter, 'getViewCard'>
  learningChanged(): void
  newId(): string
  newOperation(): string
  /** Set while a program's notes are studied: such a run is always resumed. */
  participationId?: string
}

export function createStudyAdapter(options: StudyAdapterOptions) {
  const { send, library, learningChanged, newId, newOperation, participationId } = options
  const attemptRoutes = new Map<string, string>()

  async function show(run: StudyRun): Promise<StudyView<CardSnapshot>> {
    for (const { id } of run.items.flatMap((item) => item.attempts)) attemptRoutes.set(id, run.route.id)
    const item = currentItem(run)
    const view = studyView(run, item ? await existingCard(item.cardId) : null)
    // The neighbours are read while the learner reads this card: the next step then shows at once.
    for (const id of neighbourCards(run)) void library.getViewCard(id).catch(() => undefined)
    return view
  }

  /** A card deleted since the run began leaves an empty step: the learner must be able to go past it. */
  async function existingCard(id: string): Promise<CardSnapshot | null> {
    try {
      return await library.getViewCard(id)
    } catch (failure) {
      if (errorCode(failure) === 'local_missing') return null
      throw failure
    }
  }

  const read = (route: string) => send<StudyStateAnswer>({ type: 'study_state', route })

  const refuseChangedRoute = (routeId: string, { interrupted, problem }: StudyStateAnswer) => {
    if (interrupted || routeUpdatedProblems.includes(problem ?? '')) throw new LearningRouteUpdated('study', routeId)
  }

  async function commit(run: StudyRun, action: string, answer: StudyStateAnswer, fields: Record<string, unknown>) {
    const { deckId, workRevision, serverRevision = null, utc } = answer
    const payload = { deckId, routeId: run.route.id, at: secondsIso(utc), ...fields }
    const change = { id: run.id, action, state: run, workRevision, serverRevision, payload }
    await send({ type: 'commit_study', operation: newOperation(), change })
    learningChanged()
  }

  async function startRoute(routeId: string, restart = false) {
    const answer = await read(routeId)
    if (answer.interrupted && !restart) throw new LearningRouteUpdated('study', routeId)
    if (answer.resumeOnly && answer.state) return show(answer.state)
    const existing = restoreStudyRun(answer)
    if (!existing && answer.progress?.activeRunId) {
      throw new Error('Карточки активного прохождения недоступны на устройстве.')
    }
    if (existing && (participationId || (!existing.completedAt && !restart))) return show(existing)
    if (!answer.definition) throw new Error('Прохождение маршрута недоступно.')

    const { route, quizzes, checksum } = answer.definition
    const definition = {
      route,
      quizzes: Object.fromEntries(
        Object.entries(quizzes).map(([item, list]) => [
          item,
          list.map((quiz) => questionDefinition(quiz.snapshot, quiz.checksum)),
        ]),
      ),
    }
    const run = createStudyRun(definition, secondsIso(answer.utc), newId)
    await commit(run, 'create', answer, {
      expectedActiveId: existing && !existing.completedAt ? existing.id : null,
      checksum,
      items: Object.fromEntries(
        run.items.map((item) => [
          item.routeItemId,
          { id: item.id, attemptIds: item.attempts.map((attempt) => attempt.id) },
        ]),
      ),
    })
    return show(run)
  }

  async function getSession(routeId: string) {
    const answer = await read(routeId)
    refuseChangedRoute(routeId, answer)
    const run = restoreStudyRun(answer)
    return run ? show(run) : startRoute(routeId)
  }

  async function change(routeId: string, makeAction: (run: StudyRun) => StudyAction): Promise<StudyRun> {
    const answer = await read(routeId)
    refuseChangedRoute(routeId, answer)
    if (answer.problem) throw new Error('Прохождение изменилось на сервере. Откройте конфликты в библиотеке.')
    const run = restoreStudyRun(answer)
    if (!run) throw new Error('Прохождение маршрута недоступно.')
    const action = makeAction(run)
    const next = applyStudyAction(run, action, secondsIso(answer.utc))
    if (next !== run) await commit(next, action.type, answer, actionFields(next, action))
    return next
  }

  const act = async (routeId: string, action: StudyAction) => show(await change(routeId, () => action))

  async function actOnAttempt(attemptId: string, makeAction: (run: StudyRun) => StudyAction): Promise<AttemptView> {
    const routeId = attemptRoutes.get(attemptId)
    if (!routeId) throw new Error('Квиз недоступен в этом прохождении.')
    const attempt = findAttempt(await change(routeId, makeAction), attemptId)
    if (!attempt) throw new Error('Квиз недоступен в этом прохождении.')
    return attemptView(attempt)
  }

  const start = (attemptId: string) => actOnAttempt(attemptId, () => ({ type: 'startQuiz', attemptId }))

  return {
    sessions: {
      startRoute,
      getSession,
      openItem: (routeId: string, routeItemId: string) => act(routeId, { type: 'openItem', routeItemId }),
      openQuiz: (routeId: string, attemptId: string) => act(routeId, { type: 'openQuiz', attemptId }),
      next: (routeId: string) => act(routeId, { type: 'next' }),
      previous: (routeId: string) => act(routeId, { type: 'previous' }),
      skipQuizzes: (routeId: string) => act(routeId, { type: 'skip' }),
      getContextCard: (_routeId: string, cardId: string) => library.getViewCard(cardId),
    },
    quizzes: {
      start,
      confirm: (attemptId: string, answer?: QuizAnswer) =>
        answer
          ? actOnAttempt(attemptId, (run) => ({
              type: 'confirmQuiz',
              attemptId,
              answer,
              key: findAttempt(run, attemptId)?.confirmation?.id ?? newOperation(),
            }))
          : start(attemptId),
    },
    openQuizContext: (attemptId: string) => actOnAttempt(attemptId, () => ({ type: 'contextQuiz', attemptId })),
  }
}
