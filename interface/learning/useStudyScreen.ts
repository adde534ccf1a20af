import { computed, ref, shallowRef } from 'vue'
import { useProfile } from '@/profile/profile'
import { routeNow } from '@/material/routes'
import type { CardSnapshot, DeckStudy, DeckView } from '@/material/types'
import type { ToastType } from '@/shared/ui'
import type { AttemptView, QuizAnswer } from './quizAttempt'
import { useContextCard } from './session/useContextCard'
import { useFreshQuestion } from './session/useFreshQuestion'
import { useStoredSteps } from './session/useStoredSteps'
import { startWhenReady } from './startWhenReady'
import type { StudyView } from './studyEngine'

export interface StudyTarget {
  deckId: string
  routeId?: string
  resume?: boolean
}

type View = StudyView<CardSnapshot>

/** One study run on the screen: every step is stored before it is shown. */
export function useStudyScreen(toast: (text: string, type: ToastType) => void) {
  const profile = useProfile()
  const { library, learning } = profile
  const { study } = learning
  const deck = shallowRef<DeckView | null>(null)
  const structure = shallowRef<DeckStudy | null>(null)
  const view = shallowRef<View | null>(null)
  const selection = shallowRef<QuizAnswer | null>(null)
  const context = useContextCard((id) => study.sessions.getContextCard(routeId(), id))
  const contextsOpened = new Set<string>()
  /** Why it takes longer to begin. */
  const waiting = ref('')
  const steps = useStoredSteps(view, show, toast)
  const { busy, loading, error, update } = steps.state
  /** What the deck on the screen was made of when it was read. */
  let shown: { deckId: string; graph: string } | undefined

  const routeId = () => view.value?.route.id ?? ''
  const attempt = computed(() => view.value?.activeAttempt ?? null)
  const isFresh = useFreshQuestion(() => attempt.value?.id)

  function show(next: View) {
    const previous = attempt.value?.id
    view.value = next
    const open = attempt.value
    void context.show(open?.card.id)
    if (open?.id === previous) return
    selection.value = null
    if (!open || next.studyStep !== 'quiz') return
    const accept = (started: AttemptView) => {
      if (attempt.value?.id === open.id && !attempt.value.confirmedAt) setAttempt(started)
    }
    steps.storeQuietly(study.quizzes.start(open.id), accept, 'Не удалось открыть тест')
  }

  function setAttempt(next: AttemptView) {
    const current = view.value
    if (current) view.value = { ...current, activeAttempt: next }
  }

  /** Deck and structure are two reads: an edit between them would mix two states of the material. */
  async function readDeck(deckId: string) {
    const read = () => Promise.all([library.getDeck(deckId), library.getDeckStudy(deckId)])
    const agree = ([deckNow, studyNow]: Awaited<ReturnType<typeof read>>) =>
      (deckNow.resolvedGraphId ?? deckNow.id) === studyNow.resolvedGraphId
    let answer = await read()
    const again = !agree(answer)
    if (again) answer = await read()
    if (!agree(answer)) throw new Error('Колода обновляется. Повторите загрузку через несколько секунд.')
    const graph = answer[1].resolvedGraphId
    const changed = shown?.deckId === deckId && shown.graph !== graph
    if (again || changed) toast('Колода обновлена, открыта актуальная версия', 'info')
    shown = { deckId, graph }
    return answer
  }

  const load = (target: StudyTarget) =>
    steps.load(
      async (isHere) => {
        waiting.value = ''
        const [deckNow, studyNow] = await readDeck(target.deckId)
        if (!isHere()) return
        deck.value = deckNow
        structure.value = studyNow
        if (studyNow.mode === 'system_stateless') {
          view.value = null
          return
        }
        const before = studyNow.routes.find(({ id }) => id === target.routeId)
        const next = await startWhenReady(profile, {
          plan: { deck: deckNow.id },
          start: async () => {
            const now = await library.getDeckStudy(target.deckId, { structureOnly: true, newest: true })
            // Who left instead of waiting hasn't opened the first card.
            if (!isHere()) return undefined
            structure.value = now
            const { cta, routes } = now
            const chosen = before && routeNow(before, routes)
            const route = chosen?.id ?? target.routeId ?? cta.routeId ?? routes[0]?.id
            if (!route) throw new Error('В маршруте не осталось доступных карточек.')
            const resumes = target.resume || (cta.state === 'resume' && cta.routeId === route)
            return resumes ? study.sessions.getSession(route) : study.sessions.startRoute(route)
          },
          canBeOlder: () => true,
          tellOlder: () => isHere() && toast('Последние правки войдут в обучение после синхронизации', 'info'),
          say: (text) => isHere() && (waiting.value = text),
        })
        if (next && isHere()) show(next)
      },
      'Не удалось загрузить режим обучения',
      { study_download_required: 'Учебные данные ещё не загружены' },
    )

  async function storeAnswer(answer: QuizAnswer) {
    const open = attempt.value
    if (!open) return
    const confirmed = await study.quizzes.confirm(open.id, answer)
    const current = view.value
    if (!current || attempt.value?.id !== open.id) return
    selection.value = null
    view.value = {
      ...current,
      studyStep: 'feedback',
      quizSteps: current.quizSteps.map((quiz) => (quiz.id === open.id ? { ...quiz, state: 'confirmed' } : quiz)),
      activeAttempt: confirmed,
    }
  }
  const confirm = (answer: QuizAnswer) => steps.step(() => storeAnswer(answer), 'Не удалось проверить ответ')

  /** Leaving an open question stores the answer that is already chosen. */
  async function move(action: (route: string) => Promise<View>) {
    if (busy.value || !view.value) return
    if (view.value.studyStep === 'quiz') {
      if (selection.value) {
        if (!(await confirm(selection.value))) return
      } else if (view.value.route.quizPolicy === 'required') {
        return toast('Выберите хотя бы один вариант ответа', 'warning')
      }
    }
    await steps.step(() => action(routeId()), 'Не удалось перейти к шагу')
  }

  async function openContext() {
    const open = attempt.value
    if (!open || contextsOpened.has(open.id)) return
    contextsOpened.add(open.id)
    try {
      const next = await study.openQuizContext(open.id)
      if (attempt.value?.id === open.id) setAttempt(next)
    } catch {
      contextsOpened.delete(open.id)
      toast('Не удалось сохранить открытие контекста', 'error')
    }
  }

  async function restart() {
    const isHere = steps.watchPlace()
    const next = await steps.restart(
      ({ routeId: changed }) => study.sessions.startRoute(changed, true),
      'Не удалось начать изучение',
    )
    if (!next || !isHere()) return
    update.value = null
    error.value = ''
    show(next)
  }

  /** The material changed, perhaps in another window. */
  async function refresh() {
    if (busy.value || loading.value) return
    if (structure.value?.mode === 'system_stateless') return refreshSystemDeck()
    if (!view.value?.progress.activeRunId) return
    const gone = { local_missing: 'Учебные данные недоступны' }
    await steps.refresh(() => study.sessions.getSession(routeId()), show, gone)
  }

  /** The built-in deck comes anew with the application, under the same reference. */
  async function refreshSystemDeck() {
    if (!shown) return
    const { deckId, graph } = shown
    const isHere = steps.watchPlace()
    const now = await library.getDeck(deckId).catch(() => null)
    if (now && isHere() && (now.resolvedGraphId ?? now.id) !== graph) await load({ deckId })
  }

  const { sessions } = study
  return {
    ...steps.state, waiting, deck, structure, view, attempt, selection, context,
    load, confirm, openContext, restart, refresh,
    next: async () => {
      if (view.value?.studyStep !== 'quiz' || selection.value || !isFresh()) await move(sessions.next)
    },
    previous: () => move(sessions.previous),
    openItem: (item: string) => move((route) => sessions.openItem(route, item)),
    openQuiz: (quiz: string) => move((route) => sessions.openQuiz(route, quiz)),
    skip: () => steps.step(() => sessions.skipQuizzes(routeId()), 'Не удалось перейти к шагу'),
    stop: steps.stop,
  } // prettier-ignore
}
