import { computed, onBeforeUnmount, ref, shallowRef } from 'vue'
import { useProfile } from '@/profile/profile'
import type { DeckStudy, DeckView } from '@/material/types'
import type { ReviewSummary } from '@/learning/reviewAdapter'
import { hasDirtyEditor } from '@/shared/closeGuard'
import { errorCode, errorText, isNotFound } from '@/shared/errors'

const REVIEW_HOLDS_MS = 5 * 60_000

/** One deck with its study routes and what is due for review. A later load makes the answers of earlier ones void. */
export function useDeck() {
  const { library, learning, account, work } = useProfile()
  const deck = shallowRef<DeckView | null>(null)
  const study = shallowRef<DeckStudy | null>(null)
  const review = shallowRef<ReviewSummary | null>(null)
  /** `comes`: with what the next synchronisation brings. */
  const reviewProblem = shallowRef<{ text: string; needsDownload: boolean; comes: boolean }>()
  /** Why reviewing is impossible for now. */
  const reviewObstacle = computed(() =>
    reviewArrives.value ? 'Загружаем данные для повторения…' : (reviewProblem.value?.text ?? ''),
  )
  /** Nobody has to do anything about the obstacle. */
  const reviewArrives = computed(() => {
    const { needsDownload = false, comes = false } = reviewProblem.value ?? {}
    const arrives = account && (!account.connectionChecked || (account.online && (comes || work?.working)))
    return Boolean(needsDownload && arrives)
  })
  const error = shallowRef<unknown>()
  const structureError = ref('')
  const loading = ref(false)
  let latest = 0
  let leftTimer: ReturnType<typeof setTimeout> | undefined

  // Questions come due while the page is open, some after ten minutes and many overnight.
  let reviewReadAt = 0
  const refreshReview = () => {
    const age = Math.abs(Date.now() - reviewReadAt)
    if (review.value && !document.hidden && age >= REVIEW_HOLDS_MS) void readReview()
  }
  const timer = setInterval(refreshReview, 60_000)
  window.addEventListener('focus', refreshReview)
  onBeforeUnmount(() => {
    latest += 1
    clearInterval(timer)
    clearTimeout(leftTimer)
    window.removeEventListener('focus', refreshReview)
  })

  /** Takes long in a large deck and keeps other reads waiting: the cards come first. */
  async function readReview() {
    const current = latest
    const view = deck.value
    reviewReadAt = Date.now()
    if (!view?.capabilities.review) {
      review.value = null
      return
    }
    try {
      const summary = await learning.review.summary(view.id)
      if (current !== latest) return
      review.value = summary
      reviewProblem.value = undefined
    } catch (failure) {
      if (current !== latest) return
      review.value = null
      const otherwise = 'Не удалось загрузить повторение'
      const needsDownload = errorCode(failure) === 'review_download_required'
      const awaited = needsDownload && (await work?.awaitedLearning({ deck: view.id, review: true }).catch(() => null))
      if (current !== latest) return
      reviewProblem.value = {
        text: needsDownload ? errorText(failure, otherwise) : otherwise,
        needsDownload,
        comes: Boolean(awaited) && awaited !== 'refused',
      }
    }
  }

  /** Answers whether the deck is there. */
  async function load(deckRef: string): Promise<boolean> {
    const current = ++latest
    clearTimeout(leftTimer)
    loading.value = true
    try {
      const view = await library.getDeck(deckRef)
      if (current !== latest) return false
      deck.value = view
      error.value = undefined
      try {
        const structure = await library.getDeckStudy(deckRef, { structureOnly: true })
        if (current !== latest) return false
        study.value = structure
        structureError.value = ''
      } catch (failure) {
        if (current !== latest) return false
        structureError.value = errorText(failure, 'Не удалось загрузить структуру колоды')
      }
      return true
    } catch (failure) {
      if (current !== latest) return false
      if (isNotFound(failure)) {
        // Another device deleted it while a card is written in here: the page would take the editor along.
        if (deck.value && hasDirtyEditor()) {
          leftTimer = setTimeout(() => void load(deckRef), 1000)
          return false
        }
        deck.value = null
      }
      error.value = failure
      return false
    } finally {
      if (current === latest) loading.value = false
    }
  }

  function reset() {
    latest += 1
    deck.value = study.value = review.value = null
    error.value = undefined
    structureError.value = ''
    reviewProblem.value = undefined
  }

  return { deck, study, review, reviewObstacle, reviewArrives, error, structureError, loading, load, readReview, reset }
}
