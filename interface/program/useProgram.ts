import { computed, onBeforeUnmount, ref, shallowRef, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { useProfile } from '@/profile/profile'
import { errorCode, errorText } from '@/shared/errors'
import { useUiStore } from '@/shared/ui'
import { waitMessage } from './programRun'
import type { ProgramAction, ProgramRouteView } from './types'

export function usePrograms() {
  const { programs } = useProfile()
  if (!programs) throw new Error('Learning programs need an account.')
  return programs
}

const isRefreshing = (error: unknown) => errorCode(error) === 'program_refreshing'
const PATIENCE = 15_000

/** While the program's next version comes in, nothing can be done with it. Nothing was done either, so it is tried again. */
async function onceRefreshed(work: () => Promise<unknown>) {
  for (const end = Date.now() + PATIENCE; ; await new Promise((done) => setTimeout(done, 300))) {
    try {
      return await work()
    } catch (error) {
      if (!isRefreshing(error) || Date.now() > end) throw error
    }
  }
}

/** Opens the screens that the actions of a program lead to. */
export function useProgramActions(
  id: () => string,
  route: () => ProgramRouteView | null,
  reload: () => unknown,
  /** The screen, once read again, says by itself what went wrong. */
  isExplained: (error: unknown) => boolean = () => false,
) {
  const programs = usePrograms()
  const router = useRouter()
  const ui = useUiStore()
  const busy = ref(false)

  async function openDestination({ kind, target }: ProgramAction) {
    const participationId = id()
    const cycle = target.cycle_id ?? route()?.cycle.id
    if (kind === 'open_program_review') {
      await router.push({ name: 'program.review.queue', params: { participationId } })
    } else if (target.test_session_id) {
      const params = { testSessionId: target.test_session_id }
      await router.push({ name: 'test.session', params, query: { programParticipationId: participationId } })
    } else if (target.checkpoint_id) {
      const params = { participationId, checkpoint: target.checkpoint_id }
      await router.push({ name: 'program.review', params, query: { cycle } })
    } else if (target.program_study_run_id && target.module_id) {
      const params = { participationId, run: target.program_study_run_id }
      await router.push({ name: 'program.study', params, query: { cycle, module: target.module_id } })
    } else if (target.study_route_id && route()?.program.template_deck_id) {
      const params = { deckId: route()!.program.template_deck_id! }
      const query = { routeId: target.study_route_id, programParticipationId: participationId }
      await router.push({ name: 'deck.study', params, query })
    } else {
      await reload()
    }
  }

  /** One thing at a time; a failure is told. */
  async function run(work: () => Promise<unknown>, fallback: string) {
    if (busy.value) return
    busy.value = true
    try {
      await onceRefreshed(work)
    } catch (error) {
      await reload()
      const text = errorText(error, fallback)
      if (!isExplained(error)) ui.showToast(text, text === waitMessage ? 'info' : 'error', 5000)
    } finally {
      busy.value = false
    }
  }

  async function perform(action: ProgramAction, fallback = 'Не удалось открыть следующий этап') {
    if (busy.value || !programs.canPerform(action)) return
    const agreed =
      action.kind !== 'repeat_program' ||
      (await ui.askConfirm({
        title: 'Начать новое прохождение?',
        message:
          'AI-проверки в повторном прохождении добровольны. ' +
          'Перед платной проверкой вы увидите, сколько единиц спишется с общего баланса.',
        okText: 'Начать прохождение',
        cancelText: 'Отмена',
      }))
    if (!agreed) return
    await run(async () => {
      const destination = await programs.perform(id(), action)
      await (destination ? openDestination(destination) : reload())
    }, fallback)
  }
  return { busy, run, perform, openDestination }
}

/** Reads something of a program, and again whenever the program may have changed. What is shown stays meanwhile. */
export function useProgramRead<T>(
  read: () => Promise<T>,
  key: () => unknown,
  fallback: string,
  /** While an action runs, the program is on its way to what comes next: the screen waits for the end. */
  isActing: () => boolean = () => false,
) {
  const programs = usePrograms()
  const value = shallowRef<T | null>(null)
  const loading = ref(true)
  const error = ref('')
  let newest = 0

  async function load(background = false) {
    const mine = ++newest
    loading.value = !background
    try {
      const answer = await read()
      if (mine !== newest) return
      value.value = answer
      error.value = ''
    } catch (failure) {
      // Its next version is on the way: what is shown holds until it has come.
      const holds = background && value.value !== null && isRefreshing(failure)
      if (mine !== newest || holds) return
      value.value = null
      error.value = errorText(failure, fallback)
    } finally {
      if (mine === newest) loading.value = false
    }
  }
  watch(key, () => void load(), { immediate: true })
  let seen = programs.revision
  watch([() => programs.revision, isActing], ([revision, acts]) => {
    if (acts || revision === seen) return
    seen = revision
    void load(true)
  })
  onBeforeUnmount(() => (newest = -1))

  /** Shows what an action has answered, which is newer than anything still being read. */
  function set(answer: T) {
    newest++
    value.value = answer
  }
  return { value, loading, error, load, set }
}

/** The participation that the address names. */
export function useParticipation() {
  const route = useRoute()
  return computed(() => String(route.params.participationId ?? ''))
}
