import { computed, effectScope, proxyRefs, ref, shallowRef } from 'vue'
import { useUiStore } from '@/shared/ui'
import { useApplying } from './applying'
import { useAvailability } from './availability'
import { AiClient } from './client'
import { hasTarget, type AiSession, type Core, type Notify } from './core'
import { useFollowing } from './following'
import { holdOperations } from './heldOperations'
import { useHistory } from './history'
import { placeOf, useLaunching } from './launch'
import { sameLinkContext, sameTarget } from './operations'
import { useStarts } from './starts'
import { AiStorage } from './storage'
import { isActive, type AiOperation, type AiTarget, type DisplayContext, type Integration } from './types'
import { useWithdrawing } from './withdrawing'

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
      following.scheduleStatus()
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
    following.scheduleAvailability()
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
    following.scheduleStatus()
    following.scheduleAvailability()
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

  /* ---- Requests and their answers ---- */

  const following = useFollowing(core, { held, access, starts, history, open, selected })
  const answers = useApplying(core, { held, access, loading, selected, matchesCurrentTarget, fail })
  const withdrawing = useWithdrawing(core, held, history)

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
    refresh: following.refresh,
    reloadOperation: (id: string) => held.reload(id),

    historyLoading: history.loading,
    historyError: history.error,
    historyLoaded: computed(() => history.state.value.loaded),
    olderHistory: history.older,
    loadMoreHistory: history.loadMore,
    retryHistory: history.retry,

    matchesCurrentTarget,
    contextFor,
    candidatesFor: answers.candidatesFor,
    editCandidate: answers.editCandidate,
    isApplied: answers.isApplied,
    apply: answers.apply,
    applying: answers.applying,
    applicationMessages: answers.messages,
    applicationResults: answers.results,
    cancel: withdrawing.cancel,
    cancellationMessages: withdrawing.messages,
    busyIds: withdrawing.busyIds,
    removeFromHistory: withdrawing.removeFromHistory,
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
      following.end()
      access.end()
      stopScope()
    },
  })
}
