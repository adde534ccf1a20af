import { computed, watch, type Ref } from 'vue'
import type { AvailabilityState } from './availability'
import type { Core } from './core'
import type { HeldOperations } from './heldOperations'
import type { History } from './history'
import type { Starts } from './starts'
import type { AiOperation } from './types'

const watchingMs = 5_000
const restingMs = 30_000

interface Parts {
  held: HeldOperations
  access: AvailabilityState
  starts: Starts
  history: History
  open: Readonly<Ref<boolean>>
  selected: Readonly<Ref<AiOperation | undefined>>
}

/** Asks the server what became of the requests, and what may be started now: often while something is under way. */
export function useFollowing(core: Core, { held, access, starts, history, open, selected }: Parts) {
  let statusTimer: ReturnType<typeof setTimeout> | undefined
  let availabilityTimer: ReturnType<typeof setTimeout> | undefined
  let asking = false

  const isWatching = computed(
    () =>
      held.watched.value.length > 0 ||
      held.unresolved.size > 0 ||
      (held.admission.value?.actor_count ?? 0) > held.ownActive.value ||
      starts.unconfirmed.value,
  )

  function scheduleStatus() {
    clearTimeout(statusTimer)
    if (!core.follows()) return
    const expiries = starts.pending.value
      .map(({ expiresAt }) => Date.parse(expiresAt) - core.now())
      .filter((ms) => ms > 0)
    const delay = Math.min(isWatching.value ? watchingMs : restingMs, ...expiries)
    statusTimer = setTimeout(askStatus, delay)
  }

  const watchedIds = () => [...held.unresolved, ...held.watched.value]

  async function askStatus() {
    if (asking || !core.follows()) return
    asking = true
    try {
      const more = (held.admission.value?.actor_count ?? 0) > held.ownActive.value
      if (isWatching.value) await held.refresh(watchedIds(), { withActive: more })
      else await held.listActive()
      if (starts.unconfirmed.value) await starts.retry(false)
    } finally {
      asking = false
      scheduleStatus()
    }
  }

  function scheduleAvailability() {
    clearTimeout(availabilityTimer)
    if (!core.follows() || !core.integration.value) return
    const { value: availability } = access.availability
    const moments = [
      ...Object.values(availability?.action_availability ?? {}).map((action) => action?.retry_at),
      availability?.workspace_allowance?.next_grant_at,
    ]
    const waits = moments.map((moment) => Date.parse(moment ?? '') - core.now()).filter((ms) => ms > 0)
    const delay = Math.min(restingMs, ...waits)
    availabilityTimer = setTimeout(async () => {
      await access.check(true)
      scheduleAvailability()
    }, delay)
  }

  async function refresh() {
    if (!core.follows()) return
    await held.refresh([...watchedIds(), ...(selected.value ? [selected.value.id] : [])], { withActive: true })
    if (starts.unconfirmed.value) await starts.retry(false)
    await access.check(true)
    if (history.hasFailed()) await history.retry()
    else if (open.value) {
      void access.checkLinkPrice()
      await history.reload()
    }
  }

  watch(isWatching, scheduleStatus)
  watch(
    () => core.session.online,
    (online) => {
      clearTimeout(statusTimer)
      clearTimeout(availabilityTimer)
      if (!online) return
      scheduleStatus()
      void begin()
    },
  )

  /** Another window of the application started something, or learned what became of it. */
  const onStorage = (event: StorageEvent) => {
    if (!core.storage.isPendingKey(event.key)) return
    starts.readPending()
    if (starts.unconfirmed.value) void starts.retry(false)
  }
  const onVisibility = () => {
    scheduleStatus()
    scheduleAvailability()
    if (!document.hidden) void refresh()
  }
  window.addEventListener('storage', onStorage)
  document.addEventListener('visibilitychange', onVisibility)

  /** Picks up what was under way when the application was closed, or the connection lost. */
  async function begin() {
    if (!core.follows()) return
    if (starts.pending.value.length) await starts.retry()
    for (const id of [...held.unresolved]) if (core.follows()) await held.reload(id)
    await refresh()
    scheduleStatus()
  }
  void begin()

  return {
    scheduleStatus,
    scheduleAvailability,
    refresh,
    end() {
      clearTimeout(statusTimer)
      clearTimeout(availabilityTimer)
      window.removeEventListener('storage', onStorage)
      document.removeEventListener('visibilitychange', onVisibility)
    },
  }
}
