import { ref } from 'vue'
import type { Router } from 'vue-router'
import { classifyError } from './classify'
import {
  isScreen,
  validContext,
  type IncidentContext,
  type IncidentEvent,
  type IncidentPhase,
  type IncidentResult,
} from './report'

// The last few steps of the user and the interface, kept in memory for a report that may be needed.
const kept = 12
const keptMs = 300_000
const longest = 2147483647

type Step = Omit<IncidentEvent, 'ageMs'> & { time: number }

let steps: Step[] = []
let generation = 0
let screen: string | undefined
let syncPhase: { phase: IncidentPhase; since: number } | undefined

const clock = () => performance.now()
const wholeMs = (from: number, to: number, most: number) => Math.min(Math.max(0, Math.floor(to - from)), most)

function append(step: Step) {
  steps = [...steps.filter(({ time }) => step.time - time <= keptMs).slice(1 - kept), step]
}

export type EndIncidentEvent = (result: Exclude<IncidentResult, 'started'>, extra?: IncidentContext) => void

/** Records that something began; the answer records, once, how it ended. */
export function startIncidentEvent(context: IncidentContext & { phase: IncidentPhase }): EndIncidentEvent {
  const since = clock()
  const startedIn = generation
  const valid = validContext({ screen, ...context })
  const named = valid.screen !== undefined || valid.operation !== undefined
  const { phase } = context
  if (named) append({ ...valid, phase, result: 'started', time: since })
  let open = named
  return (result, extra = {}) => {
    if (!open || startedIn !== generation) return
    open = false
    const time = clock()
    append({ ...valid, ...validContext(extra), phase, result, durationMs: wholeMs(since, time, longest), time })
  }
}

const isAbort = (error: unknown) => error instanceof DOMException && error.name === 'AbortError'

export function failIncidentEvent(end: EndIncidentEvent, error: unknown) {
  if (isAbort(error)) end('cancelled')
  else end('failed', classifyError(error))
}

export async function runWithIncidentEvent<T>(
  context: IncidentContext & { phase: IncidentPhase },
  work: () => Promise<T>,
  classify: (error: unknown) => IncidentContext = classifyError,
): Promise<T> {
  const end = startIncidentEvent(context)
  try {
    const answer = await work()
    end('ok')
    return answer
  } catch (error) {
    if (isAbort(error)) end('cancelled')
    else end('failed', classify(error))
    throw error
  }
}

export function setRunningSyncPhase(phase?: IncidentPhase) {
  syncPhase = phase && { phase, since: clock() }
}

export const currentScreen = () => screen

export function trailSnapshot() {
  const now = clock()
  return {
    events: steps
      .filter(({ time }) => now - time <= keptMs)
      .map(({ time, ...step }): IncidentEvent => ({ ...step, ageMs: wholeMs(time, now, keptMs) })),
    sync: syncPhase && {
      syncStatus: 'running',
      syncPhase: syncPhase.phase,
      syncElapsedMs: wholeMs(syncPhase.since, now, longest),
    },
  }
}

/** Reports and drafts belong to one account: undefined until the profile is known, null without an account. */
export const incidentAccount = ref<string | null>()
const accountGeneration = ref(0)

export function setIncidentAccount(key: string | null) {
  const before = incidentAccount.value
  if (before === key) return
  if (before !== undefined) {
    steps = []
    generation += 1
    syncPhase = undefined
    accountGeneration.value += 1
  }
  incidentAccount.value = key
}

/** Answers whether the account is still the one of this moment. */
export function accountUnchanged() {
  const taken = accountGeneration.value
  return () => accountGeneration.value === taken
}

/** Every change of the screen is a step of the trail. */
export function instrumentRouter(router: Router) {
  let end: EndIncidentEvent | undefined
  router.beforeEach((to) => {
    end?.('cancelled')
    end = isScreen(to.name) ? startIncidentEvent({ screen: to.name, phase: 'navigate' }) : undefined
  })
  router.afterEach((to, _from, failure) => {
    end?.(failure ? 'cancelled' : 'ok')
    end = undefined
    if (!failure) screen = isScreen(to.name) ? to.name : undefined
  })
  router.onError(() => {
    end?.('failed', { code: 'unexpected_error' })
    end = undefined
  })
}
