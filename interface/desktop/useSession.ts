import { computed, onBeforeUnmount, onMounted, ref, shallowRef, watch } from 'vue'
import { useRoute } from 'vue-router'
import { failIncidentEvent, startIncidentEvent } from '@/incident/trail'
import { errorCode, errorText, events, session, subscriptions, type SessionStatus } from '@/native/bridge'

export type HeldStatus = SessionStatus | { state: 'unresolved' }

const statusEveryMs = 2000
const checkEveryMs = 60_000

interface Followers {
  /** Awaited before anything is made of an answer. */
  prepare(status: SessionStatus): Promise<unknown>
  /** Another status, never the same one again. */
  apply(status: SessionStatus): void
  /** After every check: whether the account server accepts this device. */
  connected(): void
  disconnected(): void
  /** The user came back to the window. */
  returned(): void
}

const sameUser = (before: HeldStatus, now: SessionStatus) =>
  before.state === 'ready' &&
  now.state === 'ready' &&
  now.can_read_own &&
  before.profile.device_id === now.profile.device_id

/**
 * Who uses the device, and whether the account server can be reached. A status that was asked for before the user acted
 * never replaces what the action answered.
 */
export function useSession(followers: Followers) {
  const route = useRoute()
  const status = shallowRef<HeldStatus>({ state: 'unresolved' })
  const online = ref(false)
  const checked = ref(false)
  const busy = ref(false)
  let generation = 0
  let closing = false
  let checkRunning = false
  let checking = Promise.resolve()
  let checkRequested = false

  const hasAccount = computed(() => {
    const { value } = status
    return (
      value.state === 'ready' || value.state === 'revalidation' || (value.state === 'local' && !!value.account_notice)
    )
  })

  function accept(answer: SessionStatus) {
    // The page follows the identity: an unchanged answer must not rebuild it every two seconds.
    if (JSON.stringify(answer) === JSON.stringify(status.value)) return
    if (!sameUser(status.value, answer)) online.value = checked.value = false
    status.value = answer
    followers.apply(answer)
  }

  /** Takes what the account server made of the session. */
  function acceptFromServer(answer: SessionStatus) {
    accept(answer)
    checked.value = true
    online.value = answer.state === 'ready'
    if (online.value) followers.connected()
    else followers.disconnected()
  }

  async function read() {
    const asked = generation
    const begin = () => startIncidentEvent({ operation: 'profile_open', phase: 'read_local' })
    // The trail is short: a question repeated every two seconds would push out what the user did.
    const end = status.value.state === 'unresolved' ? begin() : undefined
    try {
      const answer = await session.status()
      await followers.prepare(answer)
      if (asked !== generation) return end?.('cancelled')
      end?.('ok')
      accept(answer)
      // Only the server knows whether an account is good, lost, or just couldn't be opened here.
      if (hasAccount.value && !checked.value && !checkRunning) void check()
    } catch (error) {
      if (asked !== generation) return end?.('cancelled')
      if (status.value.state !== 'locked') failIncidentEvent(end ?? begin(), error)
      accept({ state: 'locked', can_login: false, reason: 'Не удалось открыть локальный профиль.' })
    }
  }

  async function revalidate() {
    const asked = generation
    try {
      const answer = await session.revalidate()
      await followers.prepare(answer)
      if (asked === generation) acceptFromServer(answer)
    } catch (error) {
      if (asked !== generation) return
      checked.value = true
      // No fault of the connection: synchronisation tells of the full disk, and goes on once there is room.
      online.value = errorCode(error) === 'local_no_space' && status.value.state === 'ready'
      if (online.value) followers.connected()
      else followers.disconnected()
      await read()
    }
  }

  /** Ends with the answer. Before the first one, whoever asks waits for that. */
  async function check() {
    if (closing) return
    if (!checkRunning || checked.value) checkRequested = true
    if (!checkRunning) checking = answerChecks()
    await checking
  }

  async function answerChecks() {
    checkRunning = true
    while (checkRequested && !closing && !busy.value) {
      checkRequested = false
      const asked = generation
      await read()
      if (asked === generation && hasAccount.value && !closing) await revalidate()
    }
    checkRunning = false
  }

  /** Does what the user asked of the account, one thing at a time. `fail` gets the text of what went wrong. */
  async function act(work: () => Promise<unknown>, fail: (message: string) => void) {
    if (closing || busy.value) return
    generation += 1
    busy.value = true
    try {
      await work()
    } catch (error) {
      await read()
      fail(errorText(error))
    } finally {
      busy.value = false
      if (checkRequested) void check()
    }
  }

  const poll = () => {
    if (!closing && !busy.value && !checkRunning) void read()
  }
  const onSettings = () => route.name === 'profile.settings'
  const unreachable = () => hasAccount.value && checked.value && !online.value
  const focused = () => {
    if (onSettings() || unreachable()) return void check()
    poll()
    if (online.value && !closing) followers.returned()
  }
  const networkChanged = () => void check()
  watch(onSettings, (shown) => shown && status.value.state === 'ready' && void check())

  const subscribed = subscriptions()
  const timers: ReturnType<typeof setInterval>[] = []
  onMounted(() => {
    void check()
    timers.push(setInterval(poll, statusEveryMs), setInterval(networkChanged, checkEveryMs))
    window.addEventListener('focus', focused)
    window.addEventListener('online', networkChanged)
    window.addEventListener('offline', networkChanged)
    subscribed.add(events.sleep((sleeping) => !sleeping && void check()))
  })
  onBeforeUnmount(() => {
    generation += 1
    closing = true
    timers.forEach(clearInterval)
    window.removeEventListener('focus', focused)
    window.removeEventListener('online', networkChanged)
    window.removeEventListener('offline', networkChanged)
    subscribed.dispose()
  })

  return {
    status,
    online,
    checked,
    busy,
    check,
    read,
    act,
    accept,
    acceptFromServer,
    isReady: () => status.value.state === 'ready',
    setClosing: (value: boolean) => (closing = value),
  }
}

export type Session = ReturnType<typeof useSession>
