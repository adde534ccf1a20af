// The one place where review intervals are computed. Pure functions: time comes in as an argument.

export type ReviewRating = 'again' | 'hard' | 'good' | 'easy'
export type ReviewStateName = 'new' | 'learning' | 'review' | 'relearning'

export interface ReviewState {
  version: number
  state: ReviewStateName
  dueAt: string | null
  stability: number
  difficulty: number
  elapsedDays: number
  scheduledDays: number
  reps: number
  lapses: number
  lastReviewedAt: string | null
}

export interface TimelineEntry {
  id: string
  actionId?: string | null
  recallItemId: string
  reviewedAt: string
  rating: ReviewRating
  scheduledDaysBefore: number
  scheduledDaysAfter: number
  stateBefore: ReviewStateName
  stateAfter: ReviewStateName
  before: ReviewState | null
  order?: string | null
}

export interface ReviewReceipt {
  state?: ReviewState
  fromUtc?: number
  timeline?: TimelineEntry[]
}

// A rating that may still lack its place in the server's timeline.
export interface NewRating {
  id: string
  actionUtc: number
  deviceId: string
  deviceSequence: number
  rating: ReviewRating
}

export interface ReviewAction extends NewRating {
  sessionId: string
  recallRevision: string
  sync: { review?: ReviewReceipt | null; status?: string } | null
}

export interface ReplayableItem {
  id: string
  recallRevision: string
  state: ReviewState
  history: TimelineEntry[]
  actions: ReviewAction[]
  /** Of a library without an account. */
  localOnly?: boolean
}

export interface Replay {
  state: ReviewState
  projected: Map<string, ReviewState>
  history: TimelineEntry[]
  confirmed: Set<string>
  pending: ReviewAction[]
}

const w = [
  0.212, 1.2931, 2.3065, 8.2956, 6.4133, 0.8334, 3.0194, 0.001, 1.8722, 0.1666, 0.796, 1.4835, 0.0614, 0.2629, 1.6483,
  0.6014, 1.8729, 0.5425, 0.0912, 0.0658, 0.1542,
] as const
const decay = -w[20]
const factor = Math.exp(Math.log(0.9) / decay) - 1
const retention = 0.9
const daySeconds = 86_400
const firstStepSeconds = 600
const maximumDays = 36_500
const grades = { again: 1, hard: 2, good: 3, easy: 4 } as const

const clamp = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high)
const clampStability = (value: number) => clamp(value, 0.001, maximumDays)
const initialDifficulty = (grade: number) => w[4] - Math.exp(w[5] * (grade - 1)) + 1
// The same for every answer, and slow to compute for a hundred thousand.
const easiest = initialDifficulty(4)
const growthBase = Math.exp(w[8])
const intervalFactor = retention ** (1 / decay) - 1

export const isoSeconds = (iso: string) => Math.floor(Date.parse(iso) / 1000)
export const secondsIso = (seconds: number) => new Date(seconds * 1000).toISOString()

function nextMemoryState(state: Memory, grade: number, days: number) {
  const stability = clampStability(state.stability)
  const difficulty = clamp(state.difficulty, 1, 10)

  let next: number
  if (days === 0) {
    const increase = Math.exp(w[17] * (grade - 3 + w[18])) * stability ** -w[19]
    next = stability * (grade > 1 ? Math.max(increase, 1) : increase)
  } else {
    const forgotten = 1 - (1 + (factor * days) / stability) ** decay
    if (grade === 1) {
      next = Math.min(
        w[11] * difficulty ** -w[12] * ((stability + 1) ** w[13] - 1) * Math.exp(w[14] * forgotten),
        stability / Math.exp(w[17] * w[18]),
      )
    } else {
      const hardPenalty = grade === 2 ? w[15] : 1
      const easyBonus = grade === 4 ? w[16] : 1
      const growth = growthBase * (11 - difficulty) * stability ** -w[9] * (Math.exp(w[10] * forgotten) - 1)
      next = stability * (1 + growth * hardPenalty * easyBonus)
    }
  }

  const shifted = difficulty + ((10 - difficulty) * (-w[6] * (grade - 3))) / 9
  const reverted = w[7] * (easiest - shifted) + shifted
  return { stability: clampStability(next), difficulty: clamp(reverted, 1, 10) }
}

type Memory = Pick<ReviewState, 'state' | 'stability' | 'difficulty'>

/** What an item's memory is after a rating, and when it is due again: in days, or soon for zero. */
function rate(memory: Memory, rating: ReviewRating, elapsedDays: number) {
  const grade = grades[rating]
  const first = memory.state === 'new' || memory.stability <= 0
  const { stability, difficulty } = first
    ? { stability: clampStability(w[grade - 1]!), difficulty: clamp(initialDifficulty(grade), 1, 10) }
    : nextMemoryState(memory, grade, Math.max(elapsedDays, 0))
  const scheduledDays =
    first && rating === 'again' ? 0 : clamp(Math.round((stability / factor) * intervalFactor), 1, maximumDays)
  const state: ReviewStateName = rating !== 'again' ? 'review' : first ? 'learning' : 'relearning'
  return { state, stability, difficulty, scheduledDays }
}

const dueSeconds = (now: number, days: number) => now + (days === 0 ? firstStepSeconds : days * daySeconds)

/** Each rating as one number: the seconds of its time, times four, plus its grade. Statistics hold a hundred thousand. */
export type Ratings = number[]

export const gradeNames = ['again', 'hard', 'good', 'easy'] as const
export const ratedSeconds = (rating: number) => Math.floor(rating / 4)
export const ratedGrade = (rating: number) => rating % 4
export const ratingNumber = (rating: ReviewRating, at: string) => isoSeconds(at) * 4 + grades[rating] - 1

/** Replays the ratings of an item that no server knows, in the order of their times, and answers when it is due. */
export function replayRatings(ratings: Ratings) {
  let memory: Memory & { scheduledDays: number } = { state: 'new', stability: 0, difficulty: 0, scheduledDays: 0 }
  let last: number | null = null
  for (const rating of ratings) {
    const seconds = ratedSeconds(rating)
    memory = rate(
      memory,
      gradeNames[ratedGrade(rating)]!,
      last === null ? 0 : Math.trunc((seconds - last) / daySeconds),
    )
    last = seconds
  }
  return last === null ? null : dueSeconds(last, memory.scheduledDays)
}

export function nextReviewState(
  state: ReviewState,
  rating: ReviewRating,
  at: string,
  algorithmVersion = 1,
  parametersVersion = 1,
): ReviewState {
  if (algorithmVersion !== 1 || parametersVersion !== 1) throw new Error('review_algorithm_incompatible')
  const now = isoSeconds(at)
  const last = state.lastReviewedAt === null ? now : isoSeconds(state.lastReviewedAt)
  const elapsedDays = Math.trunc((now - last) / daySeconds) || 0
  const next = rate(state, rating, elapsedDays)
  return {
    version: state.version + 1,
    dueAt: secondsIso(dueSeconds(now, next.scheduledDays)),
    ...next,
    elapsedDays,
    reps: state.reps + 1,
    lapses: state.lapses + (rating === 'again' ? 1 : 0),
    lastReviewedAt: secondsIso(now),
  }
}

/**
 * Ratings given while the clock ran far ahead would hide their question until that day. Until then they don't count.
 */
export const isFromFuture = (rated: number, now: number) => rated > now + daySeconds

export function isReviewDue(state: ReviewState, now: number): boolean {
  return state.dueAt === null ? state.state === 'new' : isoSeconds(state.dueAt) <= now
}

interface Step {
  id: string
  utc: number
  order: string
  rating: ReviewRating
  actionId?: string | null
}

const byTime = (a: Step, b: Step) => a.utc - b.utc || (a.order < b.order ? -1 : a.order > b.order ? 1 : 0)

function deviceStep(rating: NewRating): Step {
  const sequence = String(rating.deviceSequence).padStart(16, '0')
  return {
    id: rating.id,
    utc: rating.actionUtc,
    order: `1:${rating.deviceId}:${sequence}:${rating.id}`,
    rating: rating.rating,
  }
}

// Joins what the server knows of an item with the ratings this device has recorded but the server hasn't confirmed.
// Ratings made elsewhere meanwhile are replayed together with ours, in time order.
export function replayReviewState(item: ReplayableItem, extra?: NewRating): Replay {
  let current = item.state
  let appliedFrom = -Infinity
  const timeline = new Map(item.history.map((entry) => [entry.id, entry]))
  for (const { sync } of item.actions) {
    const review = sync?.review
    if (!review?.state || review.state.version <= current.version) continue
    current = review.state
    appliedFrom = review.fromUtc ?? -Infinity
    for (const entry of review.timeline ?? []) timeline.set(entry.id, entry)
  }

  const confirmed = new Set<string>()
  for (const { actionId } of timeline.values()) if (actionId) confirmed.add(actionId)
  const pending = item.actions.filter((action) => action.sync === null && !confirmed.has(action.id))
  // A server refuses the rating of a text that has changed since, but takes all that was learned before the account.
  const counts = (action: ReviewAction) => item.localOnly || action.recallRevision === item.recallRevision
  const replayable = pending.filter(counts).map(deviceStep)
  if (extra) replayable.push(deviceStep(extra))
  replayable.sort(byTime)

  const projected = new Map<string, ReviewState>()
  const answer = (state: ReviewState): Replay => ({
    state,
    projected,
    history: [...timeline.values()],
    confirmed,
    pending,
  })
  const first = replayable[0]
  if (!first || first.utc < appliedFrom) return answer(current)

  const later = [...timeline.values()]
    .filter((entry) => entry.before)
    .map((entry) => ({
      id: entry.id,
      utc: isoSeconds(entry.reviewedAt),
      order: entry.order ?? '',
      rating: entry.rating,
      actionId: entry.actionId,
    }))
    .filter((step) => byTime(step, first) > 0)
    .sort(byTime)
  const base = later[0] ? timeline.get(later[0].id)!.before! : current
  if (base.lastReviewedAt !== null && isoSeconds(base.lastReviewedAt) > first.utc) return answer(current)

  let state = base
  for (const step of [...later, ...replayable].sort(byTime)) {
    const before = state
    const reviewedAt = secondsIso(step.utc)
    state = nextReviewState(before, step.rating, reviewedAt)
    projected.set(step.id, state)
    timeline.set(step.id, {
      id: step.id,
      actionId: step.actionId ?? step.id,
      recallItemId: item.id,
      reviewedAt,
      rating: step.rating,
      scheduledDaysBefore: before.scheduledDays,
      scheduledDaysAfter: state.scheduledDays,
      stateBefore: before.state,
      stateAfter: state.state,
      before,
      order: step.order,
    })
  }
  return answer({ ...state, version: current.version + replayable.length })
}
