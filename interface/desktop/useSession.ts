import { onBeforeUnmount, onMounted, shallowRef } from 'vue'
import { failIncidentEvent, startIncidentEvent } from '@/incident/trail'
import { events, session, subscriptions, type SessionStatus } from './bridge'

export type HeldStatus = SessionStatus | { state: 'unresolved' }

const statusEveryMs = 2000
const checkEveryMs = 60_000

/** Who uses the device. A status that was asked for before the user acted never replaces what the action answered. */
export function useSession(apply: (status: SessionStatus) => void) {
  const status = shallowRef<HeldStatus>({ state: 'unresolved' })
  let generation = 0
  let closing = false
  let checkRunning = false
  let checkRequested = false

  function accept(answer: SessionStatus) {
    // The page follows the identity: an unchanged answer must not rebuild it every two seconds.
    if (JSON.stringify(answer) === JSON.stringify(status.value)) return
    status.value = answer
    apply(answer)
  }

  async function read() {
    const asked = generation
    const begin = () => startIncidentEvent({ operation: 'profile_open', phase: 'read_local' })
    // The trail is short: a question repeated every two seconds would push out what the user did.
    const end = status.value.state === 'unresolved' ? begin() : undefined
    try {
      const answer = await session.status()
      if (asked !== generation) return end?.('cancelled')
      end?.('ok')
      accept(answer)
    } catch (error) {
      if (asked !== generation) return end?.('cancelled')
      if (status.value.state !== 'locked') failIncidentEvent(end ?? begin(), error)
      accept({ state: 'locked', can_login: false, reason: 'Не удалось открыть локальный профиль.' })
    }
  }

  async function check() {
    if (closing) return
    checkRequested = true
    if (checkRunning) return
    checkRunning = true
    while (checkRequested && !closing) {
      checkRequested = false
      await read()
    }
    checkRunning = false
  }

  const poll = () => {
    if (!closing && !checkRunning) void read()
  }

  const subscribed = subscriptions()
  const timers: ReturnType<typeof setInterval>[] = []
  onMounted(() => {
    void check()
    timers.push(
      setInterval(poll, statusEveryMs),
      setInterval(() => void check(), checkEveryMs),
    )
    window.addEventListener('focus', poll)
    subscribed.add(events.sleep((sleeping) => !sleeping && void check()))
  })
  onBeforeUnmount(() => {
    generation += 1
    closing = true
    timers.forEach(clearInterval)
    window.removeEventListener('focus', poll)
    subscribed.dispose()
  })

  return { status, check, setClosing: (value: boolean) => (closing = value) }
}
