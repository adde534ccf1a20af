import { expect, test } from 'vitest'
import { buildReviewQueue, createReviewAdapter } from './reviewAdapter'
import { secondsIso, type ReviewRating } from './reviewScheduler'

const start = 1_767_225_600
const hour = 3600
const fresh = {
  version: 0, state: 'new', dueAt: null, stability: 0, difficulty: 0, elapsedDays: 0, scheduledDays: 0, reps: 0,
  lapses: 0, lastReviewedAt: null,
} as const // prettier-ignore

/** A question that was rated in the open session at the start, or not at all. */
const question = (id: string, rating?: ReviewRating) => {
  const action = { id: `${id}-rated`, rating, actionUtc: start, deviceId: 'd', deviceSequence: 1, sessionId: 's' }
  const actions = rating ? [{ ...action, recallRevision: 'r', sync: null }] : []
  return { id, recallRevision: 'r', state: fresh, history: [], actions }
}

test('a session left in the middle hides its answers for the sitting, not on the days they are due again', () => {
  const items = [question('new'), question('soon', 'again'), question('later', 'good')]
  const at = (utc: number) => {
    const answer = { items, utc, sessionId: 's', resumeMode: 'scheduled', localOnly: true }
    const queue = buildReviewQueue(answer as never, {})
    return [
      queue.items
        .map(({ id }) => id)
        .sort()
        .join(),
      queue.completed,
    ]
  }
  expect(at(start + hour)).toEqual(['new', 2])
  expect(at(start + 25 * hour)).toEqual(['new,soon', 0])
  expect(at(start + 49 * hour)).toEqual(['later,new,soon', 0])
  expect(at(start - 49 * hour)).toEqual(['later,new,soon', 0]) // the clock ran ahead and has been set right
  expect(buildReviewQueue({ items, utc: start, sessionId: 's' } as never, {}).lastDueAt).toBe(secondsIso(start + 600))
})

test('one session holds fifty questions, and tells how many wait besides', () => {
  const items = Array.from({ length: 72 }, (_, index) => question(`new ${index}`))
  const queue = buildReviewQueue({ items, utc: start, sessionId: null, localOnly: true } as never, {})
  expect([queue.items.length, queue.left]).toEqual([50, 22])
})

test('extra practice left open is resumed unless something is due', async () => {
  const summaryAt = (utc: number) => {
    const answer = { items: [question('rated', 'good')], utc, sessionId: null, resumeMode: 'extra' }
    return createReviewAdapter((async () => answer) as never, () => {}).summary('deck')
  }
  expect(await summaryAt(start + hour)).toEqual({ available: 1, due: 0, resumeMode: 'extra' })
  expect(await summaryAt(start + 49 * hour)).toEqual({ available: 1, due: 1, resumeMode: null })
})
