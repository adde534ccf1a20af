import { ref, shallowRef, type ShallowRef } from 'vue'
import { errorCode, errorText } from '@/shared/errors'
import type { ToastType } from '@/shared/ui'
import { LearningRouteUpdated } from '../learningRouteUpdated'
import { useSlow } from './useSlow'

/** Nothing more can be done here: what the screen still shows would mislead. */
const closing: Record<string, string> = {
  local_forbidden: 'Учебные данные недоступны',
  learning_changes_pending: 'Учебные данные недоступны',
  program_step_over: 'Программа изменилась',
}

/**
 * What a study run and a test have in common: every step is stored before it is shown, one at a time, and an answer that
 * comes after the screen went on to something else is dropped.
 */
export function useStoredSteps<View>(
  view: ShallowRef<View | null>,
  show: (next: View) => void,
  toast: (text: string, type: ToastType) => void,
) {
  const loading = ref(true)
  const busy = ref(false)
  const error = ref('')
  const errorTitle = ref('')
  const update = shallowRef<LearningRouteUpdated | null>(null)
  const updateError = ref('')
  let generation = 0
  let background: Promise<void> = Promise.resolve()

  /** Answers a question to ask after every wait: is the screen still where it was? */
  function watchPlace() {
    const mine = generation
    return () => mine === generation
  }

  function fail(failure: unknown, fallback: string) {
    if (failure instanceof LearningRouteUpdated) update.value = failure
    else toast(errorText(failure, fallback), 'error')
  }

  async function load(
    read: (isHere: () => boolean) => Promise<void>,
    fallback: string,
    titles: Record<string, string> = {},
  ) {
    generation += 1
    const isHere = watchPlace()
    loading.value = true
    error.value = errorTitle.value = ''
    update.value = null
    try {
      await read(isHere)
    } catch (failure) {
      if (!isHere()) return
      if (failure instanceof LearningRouteUpdated) update.value = failure
      else {
        errorTitle.value = titles[errorCode(failure) ?? ''] ?? ''
        error.value = errorText(failure, fallback)
      }
    } finally {
      if (isHere()) loading.value = false
    }
  }

  /** Stores something behind the learner's back; the next step waits for it. */
  function storeQuietly<Stored>(work: Promise<Stored>, accept: (stored: Stored) => void, fallback: string) {
    const isHere = watchPlace()
    background = work.then(
      (stored) => {
        if (isHere()) accept(stored)
      },
      (failure) => {
        if (isHere()) fail(failure, fallback)
      },
    )
  }

  /** A second click while the first is being stored does nothing. */
  async function step(action: () => Promise<View | void>, fallback: string): Promise<boolean> {
    if (busy.value) return false
    const isHere = watchPlace()
    busy.value = true
    try {
      await background
      const next = await action()
      if (!isHere()) return false
      if (next) show(next)
      return true
    } catch (failure) {
      if (isHere()) fail(failure, fallback)
      return false
    } finally {
      busy.value = false
    }
  }

  /** Begins anew after the route changed. */
  async function restart<Started>(
    begin: (changed: LearningRouteUpdated) => Promise<Started>,
    fallback: string,
  ): Promise<Started | undefined> {
    if (!update.value || busy.value) return undefined
    const isHere = watchPlace()
    busy.value = true
    updateError.value = ''
    try {
      return await begin(update.value)
    } catch (failure) {
      if (isHere()) updateError.value = errorText(failure, fallback)
      return undefined
    } finally {
      busy.value = false
    }
  }

  /** The material changed, perhaps in another window. `titles`: further failures after which nothing can be done here. */
  async function refresh(read: () => Promise<View>, accept: (next: View) => void, titles: Record<string, string> = {}) {
    const isHere = watchPlace()
    try {
      const next = await read()
      if (isHere() && !busy.value) accept(next)
    } catch (failure) {
      if (!isHere()) return
      if (failure instanceof LearningRouteUpdated) update.value = failure
      const title = { ...closing, ...titles }[errorCode(failure) ?? '']
      if (!title) return
      view.value = null
      errorTitle.value = title
      error.value = errorText(failure)
    }
  }

  const state = { loading, busy, slow: useSlow(busy), error, errorTitle, update, updateError }
  return { state, watchPlace, load, storeQuietly, step, restart, refresh, stop: () => void (generation += 1) }
}
