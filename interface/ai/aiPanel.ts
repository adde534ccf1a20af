import { computed, effectScope, proxyRefs, ref, shallowRef, watch } from 'vue'
import { useUiStore } from '@/shared/ui'
import { coverageActions, type AiAction } from './actions'
import { useAvailability } from './availability'
import { AiClient } from './client'
import { hasTarget, onePerKey, type AiSession, type Core, type Notify } from './core'
import { holdOperations } from './heldOperations'
import { useHistory } from './history'
import { placeOf, useLaunching } from './launch'
import { aiMessage } from './messages'
import { sameLinkContext, sameTarget } from './operations'
import { useStarts } from './starts'
import { AiStorage } from './storage'
import {
  isActive,
  isRefusal,
  type AiOperation,
  type AiTarget,
  type AppliedCandidate,
  type Candidate,
  type DisplayContext,
  type Integration,
  type Payload,
} from './types'

const watchingMs = 5_000
const restingMs = 30_000

/** Their answers are applied in the form the server gave them. */
const keepsPayload = new Set<AiAction>([
  'suggest_card_links',
  'suggest_improvement',
  'suggest_card_layout',
  'generate_card_content',
  'suggest_card_table',
  'fill_table_cell',
])

export interface AiPanelOptions {
  storage?: AiStorage
  notify?: Notify
  now?: () => number
}

export type AiPanelStore = ReturnType<typeof createAiPanel>

/** Requests to the assistant, their answers, and what the open screen lets it do. Lives as long as the account's screens. */
export function createAiPanel(session: AiSession, options: AiPanelOptions = {}) {
  const scope = effectScope()
  return scope.run(() => build(session, options, () => scope.stop()))!
}

function build(session: AiSession, options: AiPanelOptions, stopScope: () => void) {
  const storage = options.storage ?? new AiStorage(session.userId, session.workspaceId)
  const notify: Notify = options.notify ?? ((...toast) => useUiStore().showToast(...toast))
  const now = options.now ?? Date.now
  const integration = shallowRef<Integration>()
  let ended = false
  const core: Core = {
    session,
    client: new AiClient(session.send),
    storage,
    integration,
    notify,
    now,
    alive: () => !ended,
    follows: () => !ended && session.online && !document.hidden,
  }

  const open = ref(false)
  const loading = ref(false)
  const offline = computed(() => !session.online)
  const offlineDraft = shallowRef(storage.draft)
  const error = ref('')
  const selectedId = ref<string | null>(null)

  /* ---- Parts ---- */

  const contexts = shallowRef<ReadonlyMap<string, DisplayContext>>(new Map())
  const hiddenResponses = shallowRef<ReadonlySet<string>>(new Set(storage.hidden))
  const held = holdOperations(core, {
    merged(operation) {
      if (history.includes(operation)) history.join([operation.id])
      // What is gone must not be read here either.
      if (operation.content_unavailable_reason && contexts.value.has(operation.id)) {
        contexts.value = new Map([...contexts.value].filter(([id]) => id !== operation.id))
      }
      scheduleStatus()
    },
    finished: () => void access.check(true),
  })
  const access = useAvailability(core, held, () => {
    const { value: availability } = access.availability
    const { value: current } = integration
    if (current && availability?.permissions.history !== false) {
      history.bind(current.section, availability?.history_target ?? availability?.target)
    } else history.bind('', null)
    if (!loading.value && !visible.value) open.value = false
    scheduleAvailability()
  })
  const history = useHistory(core, held, (id) => hiddenResponses.value.has(id))
  const starts = useStarts(core, held, { error: fail, accepted })
  const launching = useLaunching(core, { held, access, starts, loading, draft: offlineDraft, fail })

  function fail(text: string) {
    error.value = text
    if (!text) return
    if (starts.unconfirmed.value) {
      notify(text, 'error', 10_000, { label: 'Повторить', run: () => starts.retry() })
    } else notify(text, 'error', 4_000)
  }

  function accepted(operation: AiOperation, record: { context?: DisplayContext }, recovered: boolean) {
    if (record.context) contexts.value = new Map([...contexts.value, [operation.id, record.context]])
    held.merge(operation, { announce: !hasTarget(integration.value) })
    if (matchesCurrentTarget(operation)) selectedId.value = operation.id
    if (operation.request_decision?.reused && !recovered && isActive(operation)) {
      notify('Этот запрос уже выполняется', 'info')
    }
  }

  /* ---- What is shown ---- */

  const viewingBackground = computed(
    () =>
      !hasTarget(integration.value) &&
      !history.scope.value &&
      (held.announced.value.size > 0 || launching.underWay.value.length > 0 || starts.unconfirmed.value),
  )

  /** Kept while the panel leads to the card of an answer, or the conversation would vanish on the way. */
  const keptOpen = shallowRef<ReadonlySet<string> | null>(null)

  const visible = computed(() => {
    const { value: availability } = access.availability
    const permissions = availability?.permissions
    if (keptOpen.value && open.value) return true
    if (viewingBackground.value) return true
    if (offline.value) return hasTarget(integration.value)
    if (history.scope.value && permissions?.history !== false) return true
    if (!hasTarget(integration.value)) return false
    return !!permissions?.history || (!!availability?.effective && !!(permissions?.generate ?? permissions?.admin))
  })

  const currentOperations = computed(() => {
    const list = held.list.value
    const { value: current } = integration
    if (keptOpen.value && !history.scope.value) return list.filter(({ id }) => keptOpen.value!.has(id))
    if (viewingBackground.value) return list.filter(({ id }) => held.announced.value.has(id))
    if (history.scope.value) {
      return list.filter((each) => history.includes(each) && (history.state.value.ids.has(each.id) || isActive(each)))
    }
    const target = access.availability.value?.target
    if (target) return list.filter((operation) => sameTarget(operation.target, target))
    return list.filter((operation) => !!current?.target.card_id && operation.target?.card_id === current.target.card_id)
  })

  const selected = computed(() => {
    if (loading.value) return undefined
    const list = currentOperations.value
    return (
      list.find(({ id }) => id === selectedId.value) ??
      list.find((operation) => operation.outcome === 'success' && operation.result_available) ??
      list[0]
    )
  })

  function matchesCurrentTarget(operation: AiOperation): boolean {
    const { value: current } = integration
    if (!current || (operation.section && operation.section !== current.section)) return false
    if (operation.type === 'suggest_card_links' && !sameLinkContext(operation.link_context, current.linkContext)) {
      return false
    }
    const target = access.availability.value?.target ?? current.target
    if (sameTarget(operation.target, target)) return true
    const byCard = (operation.target?.kind ?? 'card') === 'card' && (current.target.kind ?? 'card') === 'card'
    const unknown = !operation.target?.logical_card_id || !target.logical_card_id
    return byCard && unknown && !!operation.target?.card_id && operation.target.card_id === current.target.card_id
  }

  /* ---- Which screen is worked on ---- */

  let pageContext: Integration | undefined

  async function activate(next: Integration, openPanel = false) {
    const before = integration.value
    loading.value = true
    integration.value = next
    access.forget()
    if (!starts.unconfirmed.value) error.value = ''
    if (before?.section !== next.section || before.target.deck_id !== next.target.deck_id) history.bind('', null)
    const answer = await access.check(openPanel)
    if (!core.alive() || integration.value !== next) return
    if (!answer) history.bind('', null)
    loading.value = false
    if (openPanel && visible.value) open.value = true
    if (!visible.value) open.value = false
    if (answer && open.value) void access.checkLinkPrice()
    if (answer && history.scope.value && !history.state.value.loaded) void history.reload()
    continueNavigation(next)
    scheduleStatus()
    scheduleAvailability()
  }

  function setPageContext(context: Integration) {
    pageContext = context
    if (!integration.value?.snapshot) void activate(context)
  }

  function clearPageContext(context: Integration) {
    if (pageContext === context) pageContext = undefined
    detach(context)
  }

  function detach(context: Integration) {
    if (integration.value !== context) return
    loading.value = open.value
    // Another screen usually takes over at once.
    void Promise.resolve().then(() => {
      if (!core.alive() || integration.value !== context) return
      if (pageContext) return void activate(pageContext)
      integration.value = undefined
      access.forget()
      history.bind('', null)
      loading.value = false
      if (!visible.value) open.value = false
    })
  }

  async function show() {
    open.value = true
    if (!core.session.online) return
    void access.checkLinkPrice()
    await history.reload()
  }

  /** Finished answers that were only shown for want of a target have been seen. */
  function close() {
    open.value = false
    keptOpen.value = null
    navigation = null
    const active = held.list.value.filter(isActive).map(({ id }) => id)
    held.announced.value = new Set(active)
  }

  /* ---- Following ---- */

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
    const expiries = starts.pending.value.map(({ expiresAt }) => Date.parse(expiresAt) - now()).filter((ms) => ms > 0)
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
    if (!core.follows() || !integration.value) return
    const { value: availability } = access.availability
    const moments = [
      ...Object.values(availability?.action_availability ?? {}).map((action) => action?.retry_at),
      availability?.workspace_allowance?.next_grant_at,
    ]
    const waits = moments.map((moment) => Date.parse(moment ?? '') - now()).filter((ms) => ms > 0)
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
    () => session.online,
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
    if (!storage.isPendingKey(event.key)) return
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

  /* ---- Answers ---- */

  const edited = shallowRef<ReadonlyMap<string, Payload>>(new Map())
  const applying = ref<string | null>(null)
  const applicationMessages = shallowRef<ReadonlyMap<string, string>>(new Map())
  const applicationResults = shallowRef<ReadonlyMap<string, AppliedCandidate[]>>(new Map())
  /** What was taken over, each with the contents that the card had without it. */
  const applied = shallowRef<ReadonlyMap<string, readonly string[]>>(new Map())

  const candidatesFor = (operation: AiOperation): Candidate[] =>
    (operation.suggestions ?? [])
      .filter(({ payload }) => payload)
      .map(({ id, payload }) => ({ id, payload: edited.value.get(id) ?? payload }))

  function isForThisContent({ id }: AiOperation): boolean {
    const identity = integration.value?.contentIdentity
    const known = storage.revisionsOf(id)
    return !known.length || (identity !== undefined && known.includes(identity))
  }

  /** Whoever took it back with "undo" may apply it again. */
  const isTakenBack = (id: string) => applied.value.get(id)!.includes(integration.value?.contentIdentity ?? '')

  const isApplied = (id: string, operation: AiOperation) =>
    (applied.value.has(id) && !isTakenBack(id)) || integration.value?.isApplied?.(id, operation) === true

  const say = (operation: AiOperation, text: string) =>
    (applicationMessages.value = new Map([...applicationMessages.value, [operation.id, text]]))

  const changedWarning = 'Исходная редакция карточки изменилась. Запустите команду для текущей редакции.'

  async function apply(chosen: Candidate[], extra?: Record<string, unknown>, operation = selected.value) {
    const { value: current } = integration
    if (!operation || loading.value || !session.writable || !current?.apply || applying.value) return
    if (!matchesCurrentTarget(operation)) return
    current.settle?.()
    const known = new Map((operation.suggestions ?? []).map((candidate) => [candidate.id, candidate]))
    if (!chosen.every(({ id }) => known.has(id))) return
    const unchanged = () => isForThisContent(operation)
    if (!unchanged()) return notify(changedWarning, 'warning')

    applying.value = operation.id
    say(operation, '')
    try {
      const before = current.contentIdentity
      const stillThere = () => {
        const now = held.find(operation.id)
        return (
          core.alive() &&
          integration.value === current &&
          !!now &&
          now.result_available !== false &&
          !now.content_unavailable_reason &&
          sameTarget(now.target, operation.target)
        )
      }
      // Without the server an answer that is already here may be used as long as the card is the same.
      const confirm = async () => {
        if (!(await held.reload(operation.id))) throw new Error('Не удалось проверить ответ. Повторите применение.')
        return stillThere() && unchanged()
      }
      if (!(await confirm())) return
      await access.check(true)
      if (!stillThere() || !unchanged()) return
      const candidates = keepsPayload.has(operation.type) ? chosen.map(({ id }) => known.get(id)!) : chosen
      const answer = await current.apply(held.find(operation.id)!, candidates, extra, confirm)
      if (!core.alive() || !answer) return
      const results = answer === true ? chosen.map(({ id }) => ({ id, added: true })) : answer.candidates
      noteApplied(operation, results, answer !== true, before)
    } catch (failure) {
      if (core.alive()) applyFailed(operation, aiMessage(failure))
    } finally {
      applying.value = null
    }
  }

  function applyFailed(operation: AiOperation, text: string) {
    if (operation.repeat_scope?.table_cell) say(operation, text)
    else fail(text)
  }

  function noteApplied(operation: AiOperation, results: AppliedCandidate[], each: boolean, before?: string) {
    const without = before === undefined ? [] : [...storage.revisionsOf(operation.id), before]
    const added = results.filter((result) => result.added).map(({ id }) => [id, without] as const)
    applied.value = new Map([...applied.value, ...added])
    if (each) applicationResults.value = new Map([...applicationResults.value, [operation.id, results]])
    const refused = results.filter(({ added }) => !added)
    if (refused.length) {
      const reasons = [...new Set(refused.flatMap(({ reason }) => reason ?? []))].join(' ')
      say(operation, `Не добавлено: ${refused.length}. ${reasons}`)
    }
    if (operation.type === 'suggest_card_layout') notify('Оформление применено. Сохраните карточку.', 'success')
    // The card is now another one than requests were made for, but only by an answer: the others still fit it.
    const identity = integration.value?.contentIdentity
    for (const { id } of held.list.value) {
      const known = storage.revisionsOf(id)
      if (!identity || !before || known.includes(identity) || !known.includes(before)) continue
      storage.keepRevisions(id, [...known, identity])
    }
  }

  /* ---- Cancelling, removing, hiding ---- */

  const cancellationMessages = shallowRef<ReadonlyMap<string, string>>(new Map())
  const busyIds = shallowRef<ReadonlySet<string>>(new Set())
  const once = onePerKey<void>()

  const exclusively = (operation: AiOperation, work: () => Promise<void>) =>
    once(operation.id, async () => {
      busyIds.value = new Set([...busyIds.value, operation.id])
      try {
        await work()
      } finally {
        busyIds.value = new Set([...busyIds.value].filter((id) => id !== operation.id))
      }
    })

  const cancel = (operation: AiOperation) =>
    exclusively(operation, async () => {
      const answer = (text: string) =>
        (cancellationMessages.value = new Map([...cancellationMessages.value, [operation.id, text]]))
      answer('')
      try {
        const cancelled = await core.client.cancel(operation.id)
        if (cancelled) held.merge(cancelled)
        await held.listActive()
      } catch {
        const unconfirmed = 'Не удалось подтвердить отмену. Обновите состояние.'
        if (!(await held.reload(operation.id))) return void answer(unconfirmed)
        const current = held.find(operation.id)
        if (!current || !isActive(current)) return
        const tooLate = current.status === 'running' || !current.can_cancel
        answer(tooLate ? 'Запрос уже выполняется, отменить его нельзя' : unconfirmed)
      }
    })

  const removeFromHistory = (operation: AiOperation) =>
    exclusively(operation, async () => {
      if (!operation.can_remove_from_history) return
      try {
        await core.client.removeFromHistory(operation.id)
      } catch {
        await held.reload(operation.id)
        if (held.find(operation.id)) {
          return notify('Не удалось удалить запись из истории AI. Повторите попытку.', 'error')
        }
      }
      const listed = history.includes(operation)
      held.remove(operation.id)
      storage.forgetRevisions(operation.id)
      if (listed) {
        history.clear()
        await history.reload()
      }
    })

  function setHidden(id: string, hidden: boolean) {
    const ids = new Set(hiddenResponses.value)
    if (hidden) ids.add(id)
    else ids.delete(id)
    hiddenResponses.value = ids
    storage.hidden = [...ids]
    void history.checkOlder()
  }

  /* ---- Going to the card of an answer ---- */

  let navigation: { operation: string; target: AiTarget } | null = null
  /** Asks the panel to bring an answer into sight. */
  const focusRequest = shallowRef<{ operation: string } | null>(null)

  function beginSourceNavigation(operation: AiOperation) {
    navigation = { operation: operation.id, target: operation.target ?? {} }
    keptOpen.value = new Set(currentOperations.value.map(({ id }) => id))
    selectedId.value = operation.id
  }

  function cancelSourceNavigation() {
    navigation = null
    keptOpen.value = null
  }

  function continueNavigation(next: Integration) {
    const { value: kept } = keptOpen
    if (!navigation || !next.snapshot) {
      if (kept && history.scope.value && !navigation) keptOpen.value = null
      return
    }
    if (navigation.target.card_id !== next.target.card_id) return
    const operation = held.find(navigation.operation)
    navigation = null
    keptOpen.value = null
    if (!operation) return
    history.join([operation.id])
    next.revealTarget?.(operation)
    focusRequest.value = { operation: operation.id }
  }

  const contextFor = (operation: AiOperation): DisplayContext =>
    contexts.value.get(operation.id) ??
    (matchesCurrentTarget(operation) ? (integration.value?.describeTarget?.(operation.target ?? undefined) ?? {}) : {})

  return proxyRefs({
    session,
    open,
    loading,
    offline,
    offlineDraft,
    integration,
    availability: access.availability,
    availabilityError: access.error,
    operations: held.list,
    statusError: held.statusError,
    selected,
    currentOperations,
    viewingBackground,
    visible,
    error,
    underWay: launching.underWay,
    startUnconfirmed: starts.unconfirmed,
    recoveringStart: starts.recovering,
    launchBlockReason: computed(launching.blockReason),
    launchUnavailable: launching.unavailable,
    isIncluded: launching.isIncluded,
    start: launching.start,
    retryStart: () => starts.retry(),
    runDraft: (confirm: Parameters<typeof launching.start>[2]) => {
      const { value: draft } = offlineDraft
      return draft ? launching.start(draft.action, draft.parameters, confirm, undefined, draft) : undefined
    },
    /** Whether the draft was made for what is open now. */
    draftFits: computed(
      () =>
        !!offlineDraft.value && !!integration.value && offlineDraft.value.target === placeOf(integration.value.target),
    ),

    setPageContext,
    clearPageContext,
    activate,
    detach,
    show,
    close,
    refresh,
    reloadOperation: (id: string) => held.reload(id),

    historyLoading: history.loading,
    historyError: history.error,
    historyLoaded: computed(() => history.state.value.loaded),
    olderHistory: history.older,
    loadMoreHistory: history.loadMore,
    retryHistory: history.retry,

    matchesCurrentTarget,
    contextFor,
    candidatesFor,
    editCandidate: (id: string, payload: Payload) => (edited.value = new Map([...edited.value, [id, payload]])),
    isApplied,
    apply,
    applying,
    applicationMessages,
    applicationResults,
    cancel,
    cancellationMessages,
    busyIds,
    removeFromHistory,
    hiddenResponses,
    isHidden: (operation: AiOperation) => !isActive(operation) && hiddenResponses.value.has(operation.id),
    hideResponse: (id: string) => setHidden(id, true),
    restoreResponse: (id: string) => setHidden(id, false),
    beginSourceNavigation,
    cancelSourceNavigation,
    focusRequest,
    client: core.client,
    storage,

    end() {
      ended = true
      open.value = false
      clearTimeout(statusTimer)
      clearTimeout(availabilityTimer)
      access.end()
      window.removeEventListener('storage', onStorage)
      document.removeEventListener('visibilitychange', onVisibility)
      stopScope()
    },
  })
}

/** Nothing of such an answer can be put anywhere. */
export const isReadOnly = (operation: AiOperation): boolean =>
  operation.type === 'evaluate_card' ||
  coverageActions.has(operation.type) ||
  isRefusal(operation) ||
  !operation.suggestions?.length
