import { computed, ref, shallowRef } from 'vue'
import type { DeckStudy, DeckView } from '@/desktop/localLibraryTypes'
import { errorCode, errorMessage } from '@/shared/errors'
import type { ToastType } from '@/shared/ui'
import { LearningRouteUpdated } from './learningRouteUpdated'
import type { LocalLearning } from './localLearning'
import type { QuizAnswer } from './quizAttempt'
import { useContextCard } from './session/useContextCard'
import { useSlow } from './session/useSlow'
import type { TestView } from './testEngine'

const closing = ['local_forbidden', 'learning_changes_pending']

/** One test on the screen: every answer is stored before it is shown. */
export function useTestScreen(learning: LocalLearning, toast: (text: string, type: ToastType) => void) {
  const { library, tests, previewRoute } = learning
  const view = shallowRef<TestView | null>(null)
  const deck = shallowRef<DeckView | null>(null)
  const structure = shallowRef<DeckStudy | null>(null)
  const loading = ref(true)
  const busy = ref(false)
  const error = ref('')
  const errorTitle = ref('')
  const update = shallowRef<LearningRouteUpdated | null>(null)
  const updateError = ref('')
  const context = useContextCard((id) => library.getViewCard(id))
  let generation = 0

  const attempt = computed(() => (view.value?.testStep === 'result' ? null : (view.value?.activeAttempt ?? null)))

  function fail(failure: unknown, fallback: string) {
    if (failure instanceof LearningRouteUpdated) update.value = failure
    else toast(errorMessage(failure) || fallback, 'error')
  }

  /** The moment a question was first seen is stored behind the learner's back; the next action waits for it. */
  let starting: Promise<void> = Promise.resolve()
  async function start(shown: TestView, attemptId: string) {
    const mine = generation
    try {
      const started = await tests.startAttempt(shown.id, attemptId)
      if (mine === generation && view.value === shown) view.value = started
    } catch (failure) {
      if (mine === generation) fail(failure, 'Не удалось открыть вопрос')
    }
  }

  function show(next: TestView) {
    view.value = next
    void context.show(attempt.value?.card.id)
    if (next.testStep === 'quiz' && next.status === 'active' && attempt.value) starting = start(next, attempt.value.id)
  }

  async function load(id: string) {
    const mine = ++generation
    loading.value = true
    error.value = errorTitle.value = ''
    update.value = null
    try {
      const next = await tests.get(id)
      if (mine !== generation) return
      const route = await previewRoute(next.studyRouteId).catch(() => null)
      if (route) {
        const read = await Promise.all([
          library.getDeck(route.deckId),
          library.getDeckStudy(route.deckId, { structureOnly: true }),
        ])
        if (mine !== generation) return
        deck.value = read[0]
        structure.value = read[1]
      }
      show(next)
    } catch (failure) {
      if (mine !== generation) return
      if (failure instanceof LearningRouteUpdated) update.value = failure
      else error.value = errorMessage(failure) || 'Не удалось загрузить тест'
    } finally {
      if (mine === generation) loading.value = false
    }
  }

  async function step(action: (id: string) => Promise<TestView>, fallback: string): Promise<boolean> {
    if (busy.value || !view.value) return false
    const mine = generation
    busy.value = true
    try {
      await starting
      const next = await action(view.value.id)
      if (mine !== generation) return false
      show(next)
      return true
    } catch (failure) {
      if (mine === generation) fail(failure, fallback)
      return false
    } finally {
      busy.value = false
    }
  }

  const isLast = computed(() => view.value !== null && view.value.currentPosition >= view.value.total)
  const advance = () =>
    step((id) => {
      if (view.value?.testStep === 'quiz') return tests.skip(id)
      return isLast.value ? tests.complete(id) : tests.next(id)
    }, 'Не удалось перейти к вопросу')

  async function recordContext() {
    const shown = view.value
    const open = attempt.value
    if (!shown || !open || open.contextUsed || shown.testStep !== 'quiz') return
    await step((id) => tests.contextOpened(id, open.id), 'Не удалось открыть карточку')
  }

  /** Answers the new test, which replaces the page. */
  async function restart(): Promise<string | undefined> {
    const changed = update.value
    if (!changed || busy.value) return undefined
    busy.value = true
    updateError.value = ''
    try {
      const start = changed.mode === 'diagnostic' ? tests.startDiagnostic : tests.start
      return (await start(changed.routeId, true)).id
    } catch (failure) {
      updateError.value = errorMessage(failure) || 'Не удалось начать тест'
      return undefined
    } finally {
      busy.value = false
    }
  }

  async function refresh() {
    const shown = view.value
    if (busy.value || loading.value || !shown || shown.status !== 'active') return
    const mine = generation
    try {
      const next = await tests.get(shown.id)
      if (mine === generation && !busy.value && view.value === shown) view.value = next
    } catch (failure) {
      if (mine !== generation) return
      if (failure instanceof LearningRouteUpdated) update.value = failure
      else if (closing.includes(errorCode(failure) ?? '')) {
        view.value = null
        errorTitle.value = 'Учебные данные недоступны'
        error.value = errorMessage(failure)
      }
    }
  }

  return {
    view, deck, structure, attempt, loading, busy, slow: useSlow(busy), error, errorTitle, update, updateError, context, isLast,
    load, advance, recordContext, restart, refresh,
    confirm: (answer: QuizAnswer) =>
      step((id) => tests.confirm(id, attempt.value!.id, answer), 'Не удалось проверить ответ'),
    openAttempt: (attemptId: string) => step((id) => tests.openAttempt(id, attemptId), 'Не удалось открыть вопрос'),
    stop: () => (generation += 1),
  } // prettier-ignore
}
