import { computed, ref, shallowRef } from 'vue'
import { errorText } from '@/shared/errors'
import { AnsweredElsewhere, ratingToSend } from './reviewAdapter'
import type { PendingRating, QueueItem, ReviewAdapter, ReviewQuery, ReviewQueue } from './reviewAdapter'
import type { ReviewRating } from './reviewScheduler'
import { useSlow } from './session/useSlow'

export interface ReviewSessionOptions {
  review: ReviewAdapter
  /** Reads the questions once all that belongs to them is here. */
  begin?(query: ReviewQuery, read: () => Promise<ReviewQueue | undefined>): Promise<ReviewQueue | undefined>
  newId(): string
  /** Another window rated the question that is on the screen. */
  onAnsweredElsewhere(): void
}

/** The state of one review session; the screen only draws it. */
export function useReviewSession({ review, begin, newId, onAnsweredElsewhere }: ReviewSessionOptions) {
  const items = shallowRef<QueueItem[]>([])
  const left = ref(0)
  const completed = ref(0)
  const pending = ref(0)
  const lastDueAt = ref<string | null>(null)
  const loading = ref(true)
  const rating = ref(false)
  const revealed = ref(false)
  const loadError = ref('')
  const ratingError = ref('')
  const current = computed<QueueItem | undefined>(() => items.value[0])

  let query: ReviewQuery = {}
  let sessionId = ''
  let kept: PendingRating | null = null
  let ended = false
  let generation = 0

  function forgetQuestion() {
    revealed.value = false
    ratingError.value = ''
    kept = null
  }

  /** The questions, once those of cards edited here are back from the server; none when nobody waits any more. */
  function readComplete(next: ReviewQuery, mine: number) {
    // A session that nobody sees would hide its questions.
    const read = async () => (mine === generation ? review.queue(next) : undefined)
    return begin ? begin(next, read) : read()
  }

  /** Answers false when the learner didn't wait for it. */
  async function load(next: ReviewQuery = query): Promise<boolean> {
    const mine = ++generation
    query = next
    loading.value = true
    loadError.value = ''
    try {
      const queue = await readComplete(next, mine)
      if (!queue || mine !== generation) return false
      sessionId = queue.sessionId ?? newId()
      items.value = queue.items
      left.value = queue.left
      completed.value = queue.completed
      pending.value = queue.pending
      lastDueAt.value = queue.lastDueAt
      ended = false
      forgetQuestion()
      await endWhenDone()
    } catch (error) {
      if (mine !== generation) return false
      items.value = []
      loadError.value = errorText(error, 'Не удалось загрузить очередь')
    } finally {
      if (mine === generation) loading.value = false
    }
    return mine === generation
  }

  /** The library changed: the question stays on the screen while it is still the same one. */
  async function refresh() {
    if (ended || loading.value || rating.value || loadError.value) return
    const mine = generation
    const shown = current.value
    try {
      const queue = await review.queue(query)
      if (mine !== generation || rating.value || current.value !== shown) return
      pending.value = queue.pending
      const copy = shown && queue.items.find((item) => item.id === shown.id)
      if (shown && (!copy || copy.prompt !== shown.prompt || copy.answer !== shown.answer)) return void (await load())
      if (!copy && queue.items.length) return void (await load())
      left.value = queue.left
      if (copy) items.value = [copy, ...queue.items.filter((item) => item.id !== copy.id)]
    } catch (error) {
      if (mine !== generation) return
      items.value = []
      loadError.value = errorText(error)
    }
  }

  async function rate(value: ReviewRating) {
    const item = current.value
    if (!item || !revealed.value || rating.value || loading.value) return
    const mine = generation
    rating.value = true
    ratingError.value = ''
    kept = ratingToSend(kept, item, value, sessionId, newId)
    try {
      const saved = await review.rate(query, kept)
      let rest = items.value.filter((each) => each.id !== item.id)
      // The questions of a card that was edited meanwhile are back only once the server has it.
      if (!rest.length && !left.value) {
        loading.value = true
        rest = (await readComplete(query, mine).catch(() => undefined))?.items ?? []
      }
      if (mine !== generation) return
      loading.value = false
      pending.value += 1
      lastDueAt.value = saved.reviewState.dueAt
      completed.value += 1
      items.value = rest
      forgetQuestion()
      await endWhenDone()
    } catch (error) {
      if (mine !== generation) return
      if (error instanceof AnsweredElsewhere) {
        kept = null
        onAnsweredElsewhere()
        await load()
      } else {
        ratingError.value = errorText(error, 'Не удалось сохранить ответ')
      }
    } finally {
      rating.value = false
    }
  }

  async function finish() {
    if (!ended && sessionId) await review.finish(query, sessionId)
    ended = true
  }

  /**
   * Whoever has answered everything may just close the window. A session left open would hide its questions on the day
   * they are due again. Leaving tries once more, and tells when it fails.
   */
  async function endWhenDone() {
    if (!items.value.length && completed.value) await finish().catch(() => undefined)
  }

  const stop = () => (generation += 1)

  return {
    items, left, current, completed, pending, lastDueAt, loading, rating, slow: useSlow(rating), revealed, loadError, ratingError,
    load, refresh, rate, finish, stop,
  } // prettier-ignore
}
