import { expect, test, vi } from 'vitest'
import { AnsweredElsewhere, type PendingRating, type QueueItem, type ReviewAdapter } from './reviewAdapter'
import { useReviewSession } from './useReviewSession'

const question = (id: string) => ({ id, prompt: id, answer: '', reviewState: { version: 3 } }) as QueueItem
const stored = { reviewState: { dueAt: '2026-03-01T10:00:00.000Z' } }

async function session() {
  const sent: PendingRating[] = []
  const rate = vi.fn()
  const onAnsweredElsewhere = vi.fn()
  const answered = new Set<string>()
  const queue = vi.fn(async () => {
    const items = ['a', 'b'].filter((id) => !answered.has(id)).map(question)
    return { items, left: 0, sessionId: 's', completed: answered.size, pending: 0 }
  })
  let ids = 0
  const finish = vi.fn(async () => {})
  const review = {
    queue,
    finish,
    rate: async (_query: unknown, rating: PendingRating) => {
      sent.push(rating)
      const saved = await rate()
      answered.add(rating.recallItemId)
      return saved
    },
  } as unknown as ReviewAdapter
  const opened = useReviewSession({ review, newId: () => `id${++ids}`, onAnsweredElsewhere })
  await opened.load({})
  opened.revealed.value = true
  return { ...opened, sent, queue, finished: finish, answers: rate, onAnsweredElsewhere }
}

test('a failed rating is sent again under its own id only while it is the same answer', async () => {
  const { rate, sent, answers, ratingError, current, revealed } = await session()
  answers.mockRejectedValueOnce(new Error('Нет места')).mockRejectedValueOnce(new Error('Нет места'))
  answers.mockResolvedValue(stored)
  await rate('again')
  expect(ratingError.value).toBe('Нет места')
  await rate('again')
  await rate('easy')
  expect(sent.map(({ requestId, rating }) => [requestId, rating])).toEqual([
    ['id1', 'again'],
    ['id1', 'again'],
    ['id2', 'easy'],
  ])
  expect([current.value?.id, revealed.value]).toEqual(['b', false])
})

test('two presses give one rating, and none is given for a question answered elsewhere', async () => {
  const { rate, sent, queue, answers, onAnsweredElsewhere, completed } = await session()
  answers.mockRejectedValueOnce(new AnsweredElsewhere())
  await Promise.all([rate('good'), rate('good')])
  expect(sent).toHaveLength(1)
  expect(onAnsweredElsewhere).toHaveBeenCalledOnce()
  expect(queue).toHaveBeenCalledTimes(2)
  await rate('good')
  expect(sent).toHaveLength(1) // The answer is hidden again.
  expect(completed.value).toBe(0)
})

test('who leaves while the questions are awaited opens no session, and is led nowhere', async () => {
  const queue = vi.fn()
  const finish = vi.fn()
  const review = { queue, finish } as unknown as ReviewAdapter
  let arrive = () => {}
  const session = useReviewSession({
    review,
    begin: async (_, read) => {
      await new Promise<void>((done) => (arrive = done))
      return read()
    },
    newId: () => 'id',
    onAnsweredElsewhere: () => {},
  })
  const loaded = session.load({})
  await session.finish()
  session.stop()
  arrive()
  expect(await loaded).toBe(false)
  expect([queue, finish].map((each) => each.mock.calls.length)).toEqual([0, 0])
})

test('the last answer ends the session, so that a window closed then leaves none behind', async () => {
  const { rate, revealed, answers, finished, finish, refresh, queue } = await session()
  answers.mockResolvedValue(stored)
  await rate('good')
  expect(finished).not.toHaveBeenCalled()
  revealed.value = true
  await rate('good')
  expect(finished).toHaveBeenCalledOnce()
  // Asking for questions again would open another one.
  await refresh()
  await finish()
  expect([queue, finished].map((call) => call.mock.calls.length)).toEqual([2, 1])
})
