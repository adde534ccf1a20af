import { errorCode } from '@/shared/errors'
import type { QuestionContext } from '@/document/types'
import {
  isoSeconds,
  isReviewDue,
  isFromFuture,
  replayReviewState,
  secondsIso,
  type NewRating,
  type ReplayableItem,
  type ReviewAction,
  type ReviewRating,
  type ReviewState,
} from './reviewScheduler'

export interface ReviewQuery {
  deckId?: string
  routeId?: string
  cardId?: string
  includeAll?: boolean
  programParticipationId?: string
}

/** A recall item as the native half keeps it: with everything its present state is worked out from. */
export interface RecallItem extends ReplayableItem {
  cardId: string
  cardTitle: string
  deckTitle: string
  sourceDeckId?: string | null
  prompt: string
  answer: string
  context?: QuestionContext | null
}

export interface QueueItem {
  id: string
  cardId: string
  cardTitle: string
  deckTitle: string
  prompt: string
  answer: string
  context: QuestionContext
  reviewState: ReviewState
}

export interface ReviewQueue {
  items: QueueItem[]
  /** Questions that wait besides these: one session holds only so many. */
  left: number
  sessionId: string | null
  completed: number
  pending: number
  lastDueAt: string | null
}

export type ResumeMode = 'scheduled' | 'extra'

export interface ReviewSummary {
  available: number
  due: number
  resumeMode: ResumeMode | null
}

/** A rating the learner gave, kept until it is stored. */
export interface PendingRating {
  recallItemId: string
  rating: ReviewRating
  clientSessionId: string
  requestId: string
  expectedStateVersion: number
}

export interface SavedRating {
  recallItemId: string
  rating: ReviewRating
  reviewState: ReviewState
}

interface QueueAnswer {
  items: RecallItem[]
  utc: number
  sessionId: string | null
  resumeMode: ResumeMode | null
  localOnly: boolean
}

interface AnswerBasis {
  saved?: SavedRating | null
  item: RecallItem
  utc: number
  deviceId: string
  deviceSequence: number
  localOnly: boolean
}

export type SendReview = <Answer>(request: Record<string, unknown>) => Promise<Answer>

const queueLimit = 50
const extraQueueLimit = 500
const commitRounds = 3
/** Seconds. A session stays open when the window closes in the middle, and no interval of days fits into one. */
const longestSession = 86_400
const inOneSitting = ({ actionUtc }: ReviewAction, now: number) => Math.abs(now - actionUtc) < longestSession

const known = (item: RecallItem, { utc, localOnly }: QueueAnswer | AnswerBasis): RecallItem => {
  const isKnown = ({ sync, actionUtc }: ReviewAction) => sync !== null || !isFromFuture(actionUtc, utc)
  return { ...item, localOnly, actions: item.actions.filter(isKnown) }
}

const answeredInSession = (action: ReviewAction, confirmed: Set<string>) =>
  action.sync === null || confirmed.has(action.id) || Boolean(action.sync.review)

function queueItem(item: RecallItem, reviewState: ReviewState): QueueItem {
  const { id, cardId, cardTitle, deckTitle, prompt, answer } = item
  return { id, cardId, cardTitle, deckTitle, prompt, answer, context: item.context ?? { kind: 'card' }, reviewState }
}

export function buildReviewQueue(answer: QueueAnswer, query: ReviewQuery): ReviewQueue {
  const offered: QueueItem[] = []
  let completed = 0
  let pending = 0
  let last: { sequence: number; dueAt: string | null } | undefined
  for (const item of answer.items) {
    const replay = replayReviewState(known(item, answer))
    if (!answer.localOnly) pending += replay.pending.length
    const answered =
      answer.sessionId &&
      item.actions.findLast(
        (action) =>
          action.sessionId === answer.sessionId &&
          inOneSitting(action, answer.utc) &&
          answeredInSession(action, replay.confirmed),
      )
    if (answered) {
      completed += 1
      if (!last || answered.deviceSequence > last.sequence) {
        last = { sequence: answered.deviceSequence, dueAt: replay.state.dueAt }
      }
    } else if (query.includeAll || isReviewDue(replay.state, answer.utc)) {
      offered.push(queueItem(item, replay.state))
    }
  }

  const due = ({ reviewState }: QueueItem) => (reviewState.dueAt ? isoSeconds(reviewState.dueAt) : answer.utc)
  offered.sort((a, b) => due(a) - due(b) || (a.id < b.id ? -1 : 1))
  const limit = query.programParticipationId ? Infinity : query.includeAll ? extraQueueLimit : queueLimit
  return {
    items: offered.slice(0, limit),
    left: Math.max(0, offered.length - limit),
    sessionId: answer.sessionId,
    completed,
    pending,
    lastDueAt: last?.dueAt ?? null,
  }
}

/** Another window or device has rated the question since it was shown. */
export class AnsweredElsewhere extends Error {
  constructor() {
    super('Очередь повторения обновилась.')
  }
}

export function createReviewAdapter(send: SendReview, learningChanged: () => void) {
  async function summary(deckId: string): Promise<ReviewSummary> {
    const answer = await send<QueueAnswer>({ type: 'queue', query: { deckId }, remember: false })
    const due = answer.items.filter((item) =>
      isReviewDue(replayReviewState(known(item, answer)).state, answer.utc),
    ).length
    const available = answer.items.length
    // Extra practice left open must not take the place of what is due.
    const resumes = available > 0 && !(due && answer.resumeMode === 'extra')
    return { available, due, resumeMode: resumes ? answer.resumeMode : null }
  }

  const queue = async (query: ReviewQuery) =>
    buildReviewQueue(await send<QueueAnswer>({ type: 'queue', query, remember: true }), query)

  async function rateOnce(query: ReviewQuery, pending: PendingRating): Promise<SavedRating> {
    const { recallItemId: id, requestId: operation, rating } = pending
    const basis = await send<AnswerBasis>({ type: 'answer_basis', query, id, operation })
    if (basis.saved) {
      if (basis.saved.rating === rating && basis.saved.recallItemId === id) return basis.saved
      throw new Error('Идентификатор оценки уже использован с другим ответом.')
    }
    const item = known(basis.item, basis)
    const shown = replayReviewState(item).state
    if (shown.version !== pending.expectedStateVersion) {
      throw new AnsweredElsewhere()
    }
    const { deviceId, deviceSequence, utc } = basis
    const extra: NewRating = { id: operation, actionUtc: utc, deviceId, deviceSequence, rating }
    const replay = replayReviewState(item, extra)
    if (!replay.projected.has(operation)) {
      throw new Error('Для сохранения оценки обновите данные повторения через интернет.')
    }
    const saved = await send<SavedRating>({
      type: 'commit',
      query,
      id,
      operation,
      session: pending.clientSessionId,
      rating,
      // The native half checks the rating against the state it was given in.
      basis: { ...basis, reviewState: shown },
      result: { reviewedAt: secondsIso(utc), reviewState: replay.state },
    })
    learningChanged()
    return saved
  }

  /** Another write may slip in between reading the basis and storing the rating: then it starts over. */
  async function rate(query: ReviewQuery, pending: PendingRating): Promise<SavedRating> {
    for (let round = 1; ; round += 1) {
      try {
        return await rateOnce(query, pending)
      } catch (error) {
        if (round === commitRounds || errorCode(error) !== 'local_conflict') throw error
      }
    }
  }

  const finish = (query: ReviewQuery, session: string) => send<void>({ type: 'finish', query, session })

  return { summary, queue, rate, finish }
}

export type ReviewAdapter = ReturnType<typeof createReviewAdapter>

/**
 * The rating to send for a press of a button. A failed attempt is sent again under its own id, so that it can't be
 * stored twice; but only while it is the same answer to the same question.
 */
export function ratingToSend(
  kept: PendingRating | null,
  item: QueueItem,
  rating: ReviewRating,
  clientSessionId: string,
  newRequestId: () => string,
): PendingRating {
  const same = kept?.recallItemId === item.id && kept.rating === rating && kept.clientSessionId === clientSessionId
  if (same) return kept
  return {
    recallItemId: item.id,
    rating,
    clientSessionId,
    requestId: newRequestId(),
    expectedStateVersion: item.reviewState.version ?? 0,
  }
}
