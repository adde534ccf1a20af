import { ref, shallowRef } from 'vue'
import type { Core } from './core'
import type { HeldOperations } from './heldOperations'
import { newestFirst } from './operations'
import { isActive, type AiOperation, type AiTarget } from './types'

const pageSize = 10
const loadError = 'Не удалось получить историю ответов. Повторите загрузку.'

interface Scope {
  section: string
  workspace_id: string
  root_deck_id: string
}

interface State {
  ids: ReadonlySet<string>
  page: number
  last: number
  anchor: string | null
  tail: AiOperation | null
  loaded: boolean
}

const fresh = (): State => ({ ids: new Set(), page: 0, last: 1, anchor: null, tail: null, loaded: false })
const keyOf = (scope: Scope) => JSON.stringify([scope.section, scope.workspace_id, scope.root_deck_id])

export type History = ReturnType<typeof useHistory>

/** Earlier requests of the deck that is open, page by page. Each deck's pages stay loaded while others are looked at. */
export function useHistory(core: Core, held: HeldOperations, isHidden: (id: string) => boolean) {
  const scope = shallowRef<Scope | null>(null)
  const state = shallowRef<State>(fresh())
  const loading = ref(false)
  const error = ref('')
  const older = shallowRef({ visible: false, hidden: false })
  const saved = new Map<string, State>()
  let failed: (() => Promise<void>) | null = null
  let again = false

  const key = () => (scope.value ? keyOf(scope.value) : '')

  const includes = ({ section, workspace_id, history_target, target }: AiOperation) => {
    const root = history_target?.root_deck_id ?? target?.root_deck_id ?? target?.deck_id
    const { value } = scope
    return (
      !!value &&
      root === value.root_deck_id &&
      (!section || section === value.section) &&
      (!workspace_id || workspace_id === value.workspace_id)
    )
  }

  const join = (ids: Iterable<string>) => (state.value = { ...state.value, ids: new Set([...state.value.ids, ...ids]) })

  function bind(section: string, target: AiTarget | null | undefined) {
    const { workspace_id, root_deck_id } = target ?? {}
    const next = workspace_id && root_deck_id ? { section, workspace_id, root_deck_id } : null
    if (next && keyOf(next) === key()) return
    if (scope.value) saved.set(key(), state.value)
    scope.value = next
    state.value = (next && saved.get(keyOf(next))) ?? fresh()
    older.value = { visible: false, hidden: false }
    error.value = ''
    if (next) join(held.list.value.filter(includes).map(({ id }) => id))
  }

  const read = (current: Scope, page: number, anchor: string | null, withResults = true) =>
    core.client.list({
      ...current,
      per_page: pageSize,
      ...(anchor && { anchor_id: anchor }),
      page,
      include_result: withResults ? 1 : 0,
    })

  async function run(work: (current: Scope, stillBound: () => boolean) => Promise<void>) {
    const current = scope.value
    if (!current || loading.value || !core.session.online) return
    const bound = keyOf(current)
    const stillBound = () => core.alive() && key() === bound
    loading.value = true
    try {
      await work(current, stillBound)
      if (stillBound()) {
        failed = null
        error.value = ''
      }
    } catch {
      if (stillBound()) {
        failed = () => run(work)
        error.value = loadError
      }
    } finally {
      loading.value = false
      if (again && core.alive()) {
        again = false
        void reload()
      }
    }
  }

  /** Takes in one page; answers its operations. */
  async function loadPage(current: Scope, page: number, anchor: string | null, stillBound: () => boolean) {
    const since = held.moment()
    const { data, meta } = await read(current, page, anchor)
    if (!stillBound()) return []
    for (const operation of data) if (!held.changedSince(operation.id, since)) held.merge(operation)
    join(data.map(({ id }) => id))
    state.value = {
      ...state.value,
      page: meta.current_page,
      last: meta.last_page,
      anchor: meta.anchor_id,
      tail: data.at(-1) ?? state.value.tail,
      loaded: true,
    }
    return data
  }

  /** Reads the shown pages again, from the newest request on. */
  async function reload() {
    if (loading.value) {
      again = true
      return
    }
    await run(async (current, stillBound) => {
      const tail = state.value.tail
      const since = held.moment()
      const seen = new Set<string>()
      let page = 0
      let reached = false
      do {
        const data = await loadPage(current, ++page, page === 1 ? null : state.value.anchor, stillBound)
        if (!stillBound()) return
        for (const operation of data) {
          seen.add(operation.id)
          reached ||= operation.id === tail?.id || (!!tail && newestFirst(operation, tail) > 0)
        }
      } while (tail && !reached && page < state.value.last)
      // What the server no longer lists was removed on another device.
      const whole = page >= state.value.last
      const end = state.value.tail
      for (const operation of held.list.value.filter(includes)) {
        const covered = whole || (!!end && newestFirst(operation, end) < 0)
        if (covered && !isActive(operation) && !seen.has(operation.id) && !held.changedSince(operation.id, since)) {
          held.drop(operation.id)
        }
      }
    })
    await checkOlder()
  }

  async function loadMore(skipHidden: boolean) {
    await run(async (current, stillBound) => {
      let data: AiOperation[]
      do data = await loadPage(current, state.value.page + 1, state.value.anchor, stillBound)
      while (
        skipHidden &&
        stillBound() &&
        state.value.page < state.value.last &&
        data.every((operation) => isHidden(operation.id) && !isActive(operation))
      )
    })
    await checkOlder()
  }

  /** Whether "more" would show anything, or only what the user has hidden. */
  async function checkOlder() {
    const current = scope.value
    const { page, last, anchor, loaded } = state.value
    if (!current || !loaded || page >= last) return void (older.value = { visible: false, hidden: false })
    const found = { visible: false, hidden: false }
    const bound = key()
    try {
      for (let next = page + 1; next <= last && !found.visible; next++) {
        const { data } = await read(current, next, anchor, false)
        if (!core.alive() || key() !== bound) return
        for (const { id } of data) found[isHidden(id) ? 'hidden' : 'visible'] = true
      }
    } catch {
      found.visible = true
    }
    if (core.alive() && key() === bound && state.value.page === page) older.value = found
  }

  return {
    scope,
    state,
    loading,
    error,
    older,
    includes,
    bind,
    join,
    reload,
    loadMore,
    checkOlder,
    retry: async () => (failed ? failed() : reload()),
    hasFailed: () => failed !== null,
    clear() {
      state.value = fresh()
    },
  }
}
