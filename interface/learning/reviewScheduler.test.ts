import { describe, expect, it } from 'vitest'
import {
  isoSeconds,
  isReviewDue,
  nextReviewState,
  ratingNumber,
  replayRatings,
  replayReviewState,
  secondsIso,
  type ReplayableItem,
  type ReviewRating,
  type ReviewState,
} from './reviewScheduler'

const fresh: ReviewState = {
  version: 0,
  state: 'new',
  dueAt: null,
  stability: 0,
  difficulty: 0,
  elapsedDays: 0,
  scheduledDays: 0,
  reps: 0,
  lapses: 0,
  lastReviewedAt: null,
}
const start = isoSeconds('2026-03-01T10:00:00.000Z')
const day = 86_400

function rate(ratings: [ReviewRating, number][], from = fresh) {
  let state = from
  let at = start
  const steps = []
  for (const [rating, days] of ratings) {
    at += days * day
    state = nextReviewState(state, rating, secondsIso(at))
    steps.push(state)
  }
  return steps
}

// A small generator, so that the random histories are the same in every run.
function random(seed: number) {
  return () => {
    seed = (seed * 1664525 + 1013904223) >>> 0
    return seed / 2 ** 32
  }
}

describe('nextReviewState', () => {
  it.each([
    ['again', 0.212, 6.4133, 0, 'learning', '2026-03-01T10:10:00.000Z'],
    ['hard', 1.2931, 5.11217, 1, 'review', '2026-03-02T10:00:00.000Z'],
    ['good', 2.3065, 2.1181, 2, 'review', '2026-03-03T10:00:00.000Z'],
    ['easy', 8.2956, 1, 8, 'review', '2026-03-09T10:00:00.000Z'],
  ] as const)('schedules a first "%s"', (rating, stability, difficulty, days, name, dueAt) => {
    const next = nextReviewState(fresh, rating, secondsIso(start))
    expect(next.stability).toBeCloseTo(stability, 10)
    expect(next.difficulty).toBeCloseTo(difficulty, 4)
    expect(next).toMatchObject({ scheduledDays: days, state: name, dueAt, reps: 1, lapses: rating === 'again' ? 1 : 0 })
  })

  // Reference values published for the algorithm with its default parameters. The reference spends ten minutes on
  // first steps where this scheduler already gives days, so each rating is made at the reference's own time.
  it('agrees with the published intervals', () => {
    const published: [ReviewRating, number][] = [
      ['good', 0],
      ['good', 2],
      ['good', 11],
      ['good', 46],
      ['good', 163],
      ['good', 498],
      ['again', 0],
      ['again', 0],
      ['good', 2],
      ['good', 4],
      ['good', 7],
      ['good', 12],
      ['good', 21],
    ]
    const steps = rate(published.map(([rating], index) => [rating, published[index - 1]?.[1] ?? 0]))
    published.forEach(([, interval], index) => {
      if (interval) expect(steps[index]!.scheduledDays).toBe(interval)
    })
  })

  it('agrees with the published memory state', () => {
    const last = rate([
      ['again', 0],
      ['good', 0],
      ['good', 1],
      ['good', 3],
      ['good', 8],
      ['good', 21],
    ]).at(-1)!
    expect(last.stability).toBeCloseTo(53.62691, 4)
    expect(last.difficulty).toBeCloseTo(6.3574867, 4)
  })

  it('keeps its promises over 1,000 random histories', () => {
    const next = random(7)
    for (let run = 0; run < 1000; run++) {
      let state = fresh
      let at = start
      for (let step = 0; step < 12; step++) {
        at += Math.floor(next() * (next() < 0.3 ? day : 40 * day))
        const options = (['again', 'hard', 'good', 'easy'] as const).map((r) =>
          nextReviewState(state, r, secondsIso(at)),
        )
        const [again, hard, good, easy] = options as [ReviewState, ReviewState, ReviewState, ReviewState]
        expect(again.stability).toBeLessThanOrEqual(hard.stability)
        expect(hard.stability).toBeLessThanOrEqual(good.stability)
        expect(good.stability).toBeLessThanOrEqual(easy.stability)
        expect(again.difficulty).toBeGreaterThanOrEqual(easy.difficulty)
        for (const option of options) {
          expect(option.stability).toBeGreaterThan(0)
          expect(isoSeconds(option.dueAt!)).toBeGreaterThan(at)
        }
        state = options[Math.floor(next() * 4)]!
      }
    }
  })

  it('counts whole elapsed days and refuses a state of other parameters', () => {
    const [first] = rate([['good', 0]])
    expect(nextReviewState(first!, 'good', secondsIso(start + 47 * 3600)).elapsedDays).toBe(1)
    expect(() => nextReviewState(fresh, 'good', secondsIso(start), 2)).toThrow('review_algorithm_incompatible')
  })

  it('treats an item without a due time as due only while it is new', () => {
    expect(isReviewDue(fresh, start)).toBe(true)
    expect(isReviewDue({ ...fresh, state: 'review' }, start)).toBe(false)
  })
})

it('replays bare ratings to the same schedule', () => {
  const next = random(5)
  const names = ['again', 'hard', 'good', 'easy'] as const
  for (let round = 0; round < 50; round += 1) {
    const given = Array.from({ length: 1 + Math.floor(next() * 12) }, (): [ReviewRating, number] => [
      names[Math.floor(next() * 4)]!,
      next() < 0.2 ? 0 : Math.floor(next() * 60),
    ])
    const states = rate(given)
    const ratings = states.map((state, index) => ratingNumber(given[index]![0], state.lastReviewedAt!))
    expect(ratings.map((_, index) => secondsIso(replayRatings(ratings.slice(0, index + 1))!))).toEqual(
      states.map((state) => state.dueAt),
    )
  }
})

describe('replayReviewState', () => {
  const action = (id: string, days: number, rating: ReviewRating, more = {}) => ({
    id,
    rating,
    actionUtc: start + days * day,
    deviceId: 'd',
    deviceSequence: days + 1,
    sessionId: 's',
    recallRevision: 'r1',
    sync: null,
    ...more,
  })
  const item = (more: Partial<ReplayableItem> = {}): ReplayableItem => ({
    id: 'i',
    recallRevision: 'r1',
    state: fresh,
    history: [],
    actions: [],
    ...more,
  })

  it('equals the ratings applied step by step, in any stored order', () => {
    const steps = rate([
      ['good', 0],
      ['hard', 3],
      ['again', 9],
    ])
    const actions = [action('c', 12, 'again'), action('a', 0, 'good'), action('b', 3, 'hard')]
    const replay = replayReviewState(item({ actions }))
    expect(replay.state).toEqual(steps[2])
    expect(replay.projected.get('b')).toEqual(steps[1])
    expect(replay.history).toHaveLength(3)
  })

  it('merges a later rating of another device into time order', () => {
    const [server] = rate([['good', 5]])
    const history = [
      {
        id: 'x',
        actionId: 'elsewhere',
        recallItemId: 'i',
        reviewedAt: secondsIso(start + 5 * day),
        rating: 'good' as const,
        scheduledDaysBefore: 0,
        scheduledDaysAfter: 2,
        stateBefore: 'new' as const,
        stateAfter: 'review' as const,
        before: fresh,
        order: '1:other',
      },
    ]
    const replay = replayReviewState(item({ state: server!, history, actions: [action('a', 0, 'hard')] }))
    const expected = rate([
      ['hard', 0],
      ['good', 5],
    ])[1]!
    expect(replay.state).toEqual({ ...expected, version: 2 })
    expect(replay.confirmed).toEqual(new Set(['elsewhere']))
  })

  it('starts from the newest receipt and leaves what is older than it alone', () => {
    const received = { ...rate([['good', 0]])[0]!, version: 5 }
    const acknowledged = action('a', 0, 'good', { sync: { review: { state: received, fromUtc: start, timeline: [] } } })
    const two = replayReviewState(item({ actions: [acknowledged, action('b', 3, 'good'), action('c', 9, 'good')] }))
    expect(two.state.version).toBe(7)
    const old = replayReviewState(item({ actions: [acknowledged, action('b', -1, 'good')] }))
    expect(old.state).toEqual(received)
    expect(old.pending).toHaveLength(1)
    expect(old.projected.size).toBe(0)
  })

  it('orders equal times by the device sequence as a number and skips ratings of an older question text', () => {
    const at = { actionUtc: start }
    const replay = replayReviewState(
      item({
        actions: [
          action('ten', 0, 'again', { ...at, deviceSequence: 10 }),
          action('nine', 0, 'good', { ...at, deviceSequence: 9 }),
          action('old', 0, 'easy', { recallRevision: 'r0' }),
        ],
      }),
    )
    expect([...replay.projected.keys()]).toEqual(['nine', 'ten'])
    expect(replay.pending).toHaveLength(3)
  })
})
