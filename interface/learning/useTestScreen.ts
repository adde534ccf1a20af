import { computed, shallowRef } from 'vue'
import { useProfile } from '@/profile/profile'
import type { DeckStudy, DeckView } from '@/material/types'
import type { ToastType } from '@/shared/ui'
import type { QuizAnswer } from './quizAttempt'
import { useContextCard } from './session/useContextCard'
import { useFreshQuestion } from './session/useFreshQuestion'
import { useStoredSteps } from './session/useStoredSteps'
import { startWhenReady } from './startWhenReady'
import type { TestView } from './testEngine'

/** One test on the screen: every answer is stored before it is shown. */
export function useTestScreen(toast: (text: string, type: ToastType) => void) {
  const profile = useProfile()
  const { library, learning } = profile
  const { tests, previewRoute } = learning
  const view = shallowRef<TestView | null>(null)
  const deck = shallowRef<DeckView | null>(null)
  const structure = shallowRef<DeckStudy | null>(null)
  const context = useContextCard((id) => library.getViewCard(id))
  const steps = useStoredSteps(view, show, toast)
  const { busy, loading } = steps.state

  const attempt = computed(() => (view.value?.testStep === 'result' ? null : (view.value?.activeAttempt ?? null)))
  const isFresh = useFreshQuestion(() => attempt.value?.id)

  function show(next: TestView) {
    view.value = next
    const open = attempt.value
    void context.show(open?.card.id)
    if (next.testStep !== 'quiz' || next.status !== 'active' || !open) return
    const accept = (started: TestView) => {
      if (view.value === next) view.value = started
    }
    steps.storeQuietly(tests.startAttempt(next.id, open.id), accept, 'Не удалось открыть вопрос')
  }

  const load = (id: string) =>
    steps.load(async (isHere) => {
      const next = await tests.get(id)
      if (!isHere()) return
      const route = await previewRoute(next.studyRouteId).catch(() => null)
      if (route) {
        const read = await Promise.all([
          library.getDeck(route.deckId),
          library.getDeckStudy(route.deckId, { structureOnly: true }),
        ])
        if (!isHere()) return
        deck.value = read[0]
        structure.value = read[1]
      }
      show(next)
    }, 'Не удалось загрузить тест')

  async function step(action: (id: string) => Promise<TestView>, fallback: string): Promise<boolean> {
    return view.value !== null && steps.step(() => action(view.value!.id), fallback)
  }

  const isLast = computed(() => view.value !== null && view.value.currentPosition >= view.value.total)
  async function advance() {
    if (view.value?.testStep === 'quiz' && isFresh()) return false
    return step((id) => {
      if (view.value?.testStep === 'quiz') return tests.skip(id)
      return isLast.value ? tests.complete(id) : tests.next(id)
    }, 'Не удалось перейти к вопросу')
  }

  async function recordContext() {
    const shown = view.value
    const open = attempt.value
    if (!shown || !open || open.contextUsed || shown.testStep !== 'quiz') return
    await step((id) => tests.contextOpened(id, open.id), 'Не удалось открыть карточку')
  }

  /** Answers the new test, which replaces the page. */
  const restart = () =>
    steps.restart(async ({ mode, routeId }) => {
      const start = mode === 'diagnostic' ? tests.startDiagnostic : tests.start
      return (await start(routeId, true)).id
    }, 'Не удалось начать тест')

  async function refresh() {
    const shown = view.value
    if (busy.value || loading.value || !shown || shown.status !== 'active') return
    // After a change of its questions the server has to tell what becomes of the test.
    const read = () => tests.get(shown.id)
    const say = () => toast('Вопросы изменились, обновляем тест…', 'info')
    await steps.refresh(
      () => startWhenReady(profile, { plan: { deck: deck.value?.id }, start: read, say }),
      (next) => {
        if (view.value === shown) view.value = next
      },
    )
  }

  return {
    ...steps.state, view, deck, structure, attempt, context, isLast,
    load, advance, recordContext, restart, refresh,
    confirm: (answer: QuizAnswer) =>
      step((id) => tests.confirm(id, attempt.value!.id, answer), 'Не удалось проверить ответ'),
    openAttempt: (attemptId: string) => step((id) => tests.openAttempt(id, attemptId), 'Не удалось открыть вопрос'),
    stop: steps.stop,
  } // prettier-ignore
}
