import { computed, ref, shallowRef } from 'vue'
import { onePerKey, statusOf, type Core } from './core'
import { isIncomplete, mergeOperation, sameTarget, withoutTarget } from './operations'
import { isActive, type Admission, type AiOperation, type AiTarget } from './types'

export const statusErrorText = 'Не удалось получить статус. Это не означает остановку операции.'

export type HeldOperations = ReturnType<typeof holdOperations>

/** Every operation the panel knows of, followed until it is finished. */
export function holdOperations(core: Core, on: { merged(operation: AiOperation): void; finished(): void }) {
  const { client, storage, session } = core
  const list = shallowRef<AiOperation[]>([])
  /** Operations that are shown where nothing is open to work on. */
  const announced = shallowRef<ReadonlySet<string>>(new Set())
  const admission = shallowRef<Admission | null>(null)
  const statusError = ref('')
  const unresolved = new Set(storage.followed)
  const removed = new Set<string>()

  /** Tells whether an operation changed while a list was on its way. */
  const changes = new Map<string, number>()
  let moment = 0
  const changedSince = (id: string, since: number) => (changes.get(id) ?? 0) > since

  const find = (id: string) => list.value.find((operation) => operation.id === id)
  const watched = computed(() => list.value.filter((each) => isActive(each) || isIncomplete(each)).map(({ id }) => id))
  const ownActive = computed(
    () => list.value.filter((each) => isActive(each) && each.actor_user_id === session.userId).length,
  )

  const follow = () =>
    (storage.followed = [...new Set([...unresolved, ...list.value.filter(isActive).map(({ id }) => id)])])

  function drop(id: string) {
    list.value = list.value.filter((operation) => operation.id !== id)
    unresolved.delete(id)
    follow()
  }

  function merge(operation: AiOperation, { announce = false } = {}) {
    if (operation.history_removed || removed.has(operation.id)) return drop(operation.id)
    const next = mergeOperation(list.value, operation)
    if (!next) return
    list.value = next
    changes.set(operation.id, ++moment)
    if (announce || isActive(operation)) announced.value = new Set([...announced.value, operation.id])
    on.merged(operation)
    follow()
  }

  /* ---- Admission: how many requests are under way ---- */

  let issued = 0
  let recorded = 0
  let startsInFlight = 0
  let startGeneration = 0

  /** Answers how to record what a request begun now will say: a start or a later answer makes it worthless. */
  function admissionReader() {
    const ticket = ++issued
    const generation = startGeneration
    const quiet = startsInFlight === 0
    return (value: Admission | null | undefined) => {
      if (!value || ticket < recorded || !(quiet || generation === startGeneration)) return
      recorded = ticket
      admission.value = value
    }
  }

  async function duringStart<T>(work: () => Promise<T>): Promise<T> {
    startGeneration++
    startsInFlight++
    try {
      return await work()
    } finally {
      startsInFlight--
    }
  }

  /* ---- Reading from the server ---- */

  const onceReloading = onePerKey<boolean>()

  /** Answers false when the server could not be asked. */
  async function reload(id: string, { announce = false } = {}): Promise<boolean> {
    return onceReloading(id, async () => {
      try {
        const operation = await client.show(id)
        if (!core.alive()) return false
        const waited = unresolved.delete(id)
        if (operation) merge(operation, { announce: announce || waited })
        else drop(id)
        return true
      } catch (failure) {
        if (!core.alive()) return false
        if (statusOf(failure) === 403 || statusOf(failure) === 404) {
          drop(id)
          return true
        }
        unresolved.add(id)
        follow()
        return false
      }
    })
  }

  const onceListing = onePerKey<boolean>()

  async function listActive(): Promise<boolean> {
    return onceListing(`${startGeneration}/${startsInFlight}`, async () => {
      try {
        let after: string | null | undefined
        do {
          const record = admissionReader()
          const since = moment
          const page = await client.active(session.workspaceId, after)
          if (!core.alive()) return false
          record(page.meta?.admission)
          for (const operation of page.data)
            if (!changedSince(operation.id, since)) merge(operation, { announce: true })
          after = page.meta?.after
        } while (after && core.follows())
        return true
      } catch {
        if (core.alive()) statusError.value = statusErrorText
        return false
      }
    })
  }

  const finishedIds = () => new Set(list.value.filter((each) => !isActive(each)).map(({ id }) => id))

  async function refresh(ids: Iterable<string>, { withActive = false } = {}) {
    const before = finishedIds()
    const known = new Set(list.value.map(({ id }) => id))
    const reads = [...new Set(ids)].map((id) => reload(id))
    const answers = await Promise.all(withActive ? [...reads, listActive()] : reads)
    if (!core.alive()) return
    const finished = [...finishedIds()].some((id) => known.has(id) && !before.has(id))
    // What has finished makes room for others, whose number is told with the list.
    if (finished && !withActive) answers.push(await listActive())
    statusError.value = answers.every(Boolean) ? '' : statusErrorText
    if (finished) on.finished()
  }

  let gone: AiTarget | undefined

  function forgetTarget(target: AiTarget) {
    gone = target
    list.value = withoutTarget(list.value, target)
  }

  /** A card that was taken for deleted is there after all: its answers are read again. */
  function recallTarget(target: AiTarget) {
    if (!sameTarget(gone, target)) return
    gone = undefined
    const ids = list.value.filter((each) => sameTarget(each.target, target)).map(({ id }) => id)
    list.value = list.value.filter(({ id }) => !ids.includes(id))
    for (const id of ids) void reload(id)
  }

  return {
    list,
    announced,
    admission,
    statusError,
    watched,
    ownActive,
    unresolved,
    find,
    merge,
    drop,
    /** For good: a late answer must not bring it back. */
    remove(id: string) {
      removed.add(id)
      drop(id)
    },
    forgetTarget,
    recallTarget,
    moment: () => moment,
    changedSince,
    admissionReader,
    duringStart,
    reload,
    listActive,
    refresh,
  }
}
