import { shallowRef, watch, type Ref } from 'vue'
import { clonePlain } from '@/document/clone'
import { characterCount } from '@/document/bundle'
import { coverageActions, textActions, wholeCardActions, type AiAction } from './actions'
import type { AvailabilityState } from './availability'
import { pruneTarget, type StartBody } from './client'
import { hasTarget, type Core } from './core'
import type { HeldOperations } from './heldOperations'
import { aiMessage, assignmentMessage } from './messages'
import { sameTarget } from './operations'
import { confirmFirst, type Starts } from './starts'
import type { OfflineDraft } from './storage'
import type {
  ActionContext,
  Admission,
  AiOperation,
  AiTarget,
  Availability,
  Integration,
  Snapshot,
  TextSelection,
} from './types'

const noRight = 'Нет права на использование AI для этой цели.'
const fewUnits = 'Недостаточно AI-единиц для этого действия.'
export const alreadyStarting = 'Это действие уже запускается.'
const sourceClosed = 'Откройте исходную цель.'
const cardChanged = 'Исходная карточка изменилась. Выберите действие заново.'

export type AskConfirm = (question: string) => Promise<boolean>

interface Parts {
  held: HeldOperations
  access: AvailabilityState
  starts: Starts
  loading: Ref<boolean>
  draft: Ref<OfflineDraft | null>
  fail(text: string): void
}

export const actionContextOf = (integration: Integration): ActionContext =>
  integration.actionContext ??
  (integration.target.kind === 'deck' || integration.target.kind === 'section'
    ? { kind: integration.target.kind }
    : { kind: 'unsupported' })

/** The place that a draft was made for. */
export const placeOf = ({ deck_id, card_id, route_id, section_id }: AiTarget) =>
  JSON.stringify([deck_id ?? null, card_id ?? null, route_id ?? null, section_id ?? null])

/** Everything that is checked between the press of a button and the request that costs units. */
export function useLaunching(core: Core, { held, access, starts, loading, draft: offlineDraft, fail }: Parts) {
  const { session, storage } = core
  /** Stand in the conversation until the server has answered with the operation. */
  const underWay = shallowRef<AiOperation[]>([])
  let last: Promise<unknown> = Promise.resolve()

  const admissionBlock = () => {
    const admission: Admission | null = held.admission.value
    if (!admission) return ''
    if (admission.reason) return aiMessage(admission.reason)
    const full = (count?: number, limit?: number) =>
      count !== undefined && limit !== undefined && count + underWay.value.length >= limit
    if (full(admission.actor_count, admission.actor_limit)) return aiMessage('ai_actor_pending_limit')
    if (full(admission.workspace_count, admission.workspace_limit)) return aiMessage('ai_workspace_pending_limit')
    return ''
  }

  const blockReason = () => (starts.unconfirmed.value ? confirmFirst : admissionBlock())

  const priceOf = (availability: Availability | undefined, action: AiAction) =>
    availability?.workspace_allowance?.prices?.[action]

  const isIncluded = (availability: Availability | undefined, action: AiAction) =>
    action === 'evaluate_card' && availability?.assessment?.included === true

  const isReady = (availability: Availability | undefined, action: AiAction) =>
    availability?.ready === true &&
    availability.action_readiness?.[action] !== false &&
    availability.action_availability?.[action]?.available !== false

  /** Why an action can't be started now; empty when it can. */
  function unavailable(action: AiAction, repeatOf?: AiOperation): string {
    const integration = core.integration.value
    const availability = access.availability.value
    if (loading.value) return 'Проверяем доступ…'
    if (!integration || !hasTarget(integration)) return sourceClosed
    const blocked = blockReason()
    if (blocked) return blocked
    const target = availability?.target ?? integration.target
    const same = (operation: AiOperation) =>
      operation.type === action &&
      (sameTarget(operation.target, target) ||
        (!!operation.target?.card_id &&
          operation.target.card_id === integration.target.card_id &&
          (operation.target.node_id ?? null) === (integration.target.node_id ?? null)))
    if (underWay.value.some(same)) return alreadyStarting
    if (repeatOf) {
      const problem = repeatProblem(action, repeatOf, integration, target)
      if (problem) return problem
    }
    if (!isReady(availability, action)) return 'Действие временно недоступно.'
    if (availability!.permissions.generate === false || availability!.permissions.target === false) return noRight
    const allowance = availability!.workspace_allowance
    const price = priceOf(availability, action)
    const free = action === 'suggest_card_layout' || isIncluded(availability, action)
    return allowance && !free && typeof price === 'number' && price > allowance.available ? fewUnits : ''
  }

  function repeatProblem(action: AiAction, repeatOf: AiOperation, integration: Integration, target: AiTarget) {
    const coverage = coverageActions.has(action)
    const { repeat_scope: scope } = repeatOf
    if ((scope && scope.version !== 1) || (!coverage && !integration.repeatSnapshot)) {
      return 'Область повтора недоступна. Запустите новую команду.'
    }
    const here = sameTarget(repeatOf.target, target) || repeatOf.target?.card_id === integration.target.card_id
    if (!here) return sourceClosed
    if (action === 'suggest_card_links' && !repeatOf.link_context) {
      return 'Исходный каталог недоступен. Запустите новую команду.'
    }
    return ''
  }

  interface Launch {
    action: AiAction
    parameters: Record<string, unknown>
    confirm: AskConfirm
    repeatOf?: AiOperation
    draft?: OfflineDraft
  }

  /** Answers what the user should know when nothing was started. */
  async function start(
    action: AiAction,
    parameters: Record<string, unknown>,
    confirm: AskConfirm,
    repeatOf?: AiOperation,
    draft?: OfflineDraft,
  ): Promise<string | undefined> {
    const integration = core.integration.value
    if (!integration || !hasTarget(integration)) return undefined
    if (!session.writable) return 'Редактирование материала недоступно.'
    if (draft && (draft.action !== action || draft.target !== placeOf(integration.target))) return undefined
    integration.settle?.()
    starts.readPending()
    const refused = session.online ? unavailable(action, repeatOf) : ''
    if (refused) return refused
    const context = actionContextOf(integration)
    if (wholeCardActions.has(action) && !repeatOf && !draft && context.kind !== 'card') {
      return 'Для работы со всей карточкой снимите выделение текста и выбор блока.'
    }
    if ((action === 'evaluate_card' || action === 'generate_card_content') && !integration.assessmentReady) {
      return assignmentMessage
    }
    fail('')
    try {
      return await launch(integration, { action, parameters, confirm, repeatOf, draft })
    } catch (failure) {
      if (core.alive()) fail(aiMessage(failure))
      return undefined
    }
  }

  async function launch(integration: Integration, asked: Launch): Promise<string | undefined> {
    const { action, repeatOf, draft } = asked
    const identity = integration.contentIdentity
    if (draft?.contentIdentity !== undefined && draft.contentIdentity !== identity) {
      return cardChanged
    }
    // Whatever can't be done with this selection is said before anything is read from the card.
    if (!repeatOf && !draft) {
      const problem = integration.actionUnavailable?.(action) || termProblem(action, integration)
      if (problem) return problem
    }
    if (!session.online && repeatOf) return 'Для запуска AI нужно подключение к серверу.'
    const snapshot = coverageActions.has(action)
      ? undefined
      : clonePlain(
          draft?.snapshot ?? (repeatOf ? integration.repeatSnapshot?.(repeatOf) : integration.snapshot?.(action)),
        )
    const base = draft?.requestTarget ?? repeatOf?.target ?? integration.target
    const requestTarget = wholeCardActions.has(action) ? { ...base, node_id: null } : base

    if (!session.online) {
      const next: OfflineDraft = {
        target: placeOf(integration.target),
        requestTarget: pruneTarget(requestTarget),
        action,
        parameters: asked.parameters,
        snapshot,
        contentIdentity: identity,
      }
      if (!storage.keepDraft(next)) return 'Не удалось сохранить черновик на устройстве.'
      offlineDraft.value = next
      return undefined
    }

    const placeholder = placeholderOf(integration, asked, requestTarget, snapshot)
    underWay.value = [...underWay.value, placeholder]
    try {
      return await request(integration, asked, { snapshot, requestTarget, identity, placeholder })
    } finally {
      underWay.value = underWay.value.filter((operation) => operation !== placeholder)
    }
  }

  function placeholderOf(
    integration: Integration,
    { action, parameters, repeatOf }: Launch,
    target: AiTarget,
    snapshot: Snapshot | undefined,
  ): AiOperation {
    return {
      id: `launch:${crypto.randomUUID()}`,
      type: action,
      status: 'running',
      created_at: new Date(core.now()).toISOString(),
      actor_user_id: session.userId,
      workspace_id: session.workspaceId,
      section: integration.section,
      target: { ...access.availability.value?.target, ...target },
      link_context: repeatOf?.link_context ?? (action === 'suggest_card_links' ? integration.linkContext : null),
      parameters,
      repeat_scope: { version: 1, kind: 'launch', selection: sentSelection(snapshot) ?? null },
      result: null,
    }
  }

  interface Prepared {
    snapshot: Snapshot | undefined
    requestTarget: AiTarget
    identity: string | undefined
    placeholder: AiOperation
  }

  async function request(integration: Integration, asked: Launch, prepared: Prepared): Promise<string | undefined> {
    const { action, repeatOf, draft, confirm } = asked
    let { snapshot } = prepared
    const { requestTarget, identity, placeholder } = prepared
    const linkContext = placeholder.link_context ?? undefined
    const isHere = () => core.alive() && core.integration.value === integration
    const hasChanged = () => integration.contentIdentity !== identity
    const wasIncluded = isIncluded(access.availability.value, action)

    const availability = await freshAvailability(
      integration,
      repeatOf || draft ? requestTarget : undefined,
      linkContext,
      snapshot,
    )
    if (isHere() && hasChanged()) return cardChanged
    if (!isHere() || !availability?.ready || !availability.target) {
      return repeatOf && action === 'suggest_card_links'
        ? 'Исходный каталог недоступен. Запустите новую команду для текущего каталога.'
        : undefined
    }
    if (availability.admission?.reason) return aiMessage(availability.admission.reason)
    if (!isReady(availability, action)) return 'Действие временно недоступно.'
    const coverage = coverageActions.has(action) ? availability.coverage_actions?.[action] : undefined
    if (coverageActions.has(action) && !coverage?.enabled) {
      fail(aiMessage(coverage?.reason ?? ''))
      return undefined
    }

    const price = checkPrice(availability, asked, wasIncluded)
    if ('problem' in price) {
      fail(price.problem)
      return undefined
    }
    const full = isFull(action, snapshot)
    if (snapshot && integration.prepareSnapshot) {
      const aborter = new AbortController()
      const stop = watch(core.integration, () => aborter.abort())
      snapshot = await integration.prepareSnapshot(snapshot, asked.parameters, aborter.signal).finally(stop)
    }
    if (asksForWords(snapshot) && !isAffordable(availability, action)) {
      return 'Недостаточно AI-единиц для умного оформления. Бесплатный поиск уже выполнен.'
    }

    const body: StartBody = {
      type: action,
      target: {
        ...pruneTarget(coverage?.target ?? availability.target),
        ...(!coverage && { node_id: nodeOf(action, snapshot, requestTarget) }),
      },
      parameters: {
        ...(action === 'evaluate_card' && { mode: availability.assessment?.mode }),
        ...(action === 'suggest_card_layout' && { level: 'compact' }),
        ...asked.parameters,
        ...(full && { confirm_full_capacity: true }),
      },
      ...(linkContext && { link_context: linkContext }),
      ...(snapshot && { snapshot }),
      ...(price.quote !== undefined && { quote: price.quote }),
    }

    const context = {
      ...integration.describeTarget?.(requestTarget, sentSelection(snapshot)?.table_cell),
      ...(sentSelection(snapshot) && { selection: sentSelection(snapshot)!.text }),
    }
    const turn = last.then(async () => {
      if (!isHere()) return undefined
      if (hasChanged()) return cardChanged
      if (starts.unconfirmed.value) return confirmFirst
      const reason = held.admission.value?.reason
      if (reason) return aiMessage(reason)
      if (full && !(await confirm(full))) return undefined
      const refused = await starts.begin(body, context, integration.section, identity)
      access.invalidate()
      void held.listActive()
      offlineDraft.value = storage.draft
      return refused
    })
    last = turn.catch(() => undefined)
    return turn
  }

  async function freshAvailability(
    integration: Integration,
    target: AiTarget | undefined,
    linkContext: Integration['linkContext'],
    snapshot: Snapshot | undefined,
  ) {
    if (target) {
      const record = held.admissionReader()
      const answer = await core.client.availability(integration.section, target, linkContext, snapshot)
      record(answer.admission)
      return answer
    }
    await access.check(true)
    if (linkContext) await access.checkLinkPrice()
    return access.availability.value
  }

  return { underWay, blockReason, unavailable, start, isIncluded, isReady }
}

function termProblem(action: AiAction, integration: Integration): string | undefined {
  if (action !== 'explain_term') return undefined
  const text = integration.describeTarget?.().selection ?? ''
  if (!text) return 'Выделите термин в текстовом блоке или ячейке таблицы'
  return characterCount(text) > 160 ? 'Выделите термин или словосочетание длиной до 160 символов' : undefined
}

const sentSelection = (snapshot: Snapshot | undefined) => snapshot?.selection as TextSelection | undefined

/** The question to ask before more are made than the card has room for. */
function isFull(action: AiAction, snapshot: Snapshot | undefined): string | undefined {
  const count = (key: string) => (Array.isArray(snapshot?.[key]) ? (snapshot[key] as unknown[]).length : 0)
  if (action === 'suggest_recall_questions' && count('recall_items') >= 3) {
    return 'Все места для вопросов заняты. Сгенерировать новые варианты?'
  }
  if (action === 'suggest_card_quizzes' && count('quizzes') >= 2) {
    return 'Все места для тестов заняты. Сгенерировать новые варианты?'
  }
  return undefined
}

function nodeOf(action: AiAction, snapshot: Snapshot | undefined, target: AiTarget): string | null {
  if (action === 'evaluate_card' || action === 'suggest_card_layout' || action === 'suggest_card_links') return null
  if (action === 'suggest_improvement' && snapshot?.version === 4) {
    const [first] = (snapshot.sources ?? []) as { node?: { id: string } }[]
    return snapshot.improvement_scope === 'card' ? null : (first?.node?.id ?? null)
  }
  const selection = sentSelection(snapshot)
  if (textActions.has(action) && selection) return selection.node_id
  return target.node_id ?? null
}

/** No arrangement holds the whole card: only a model can help, which costs units. */
function asksForWords(snapshot: Snapshot | undefined): boolean {
  const layout = snapshot?.layout as { request?: unknown; document?: unknown } | undefined
  return !!layout?.request && !layout.document
}

function isAffordable({ workspace_allowance: allowance }: Availability, action: AiAction): boolean {
  const units = allowance?.prices?.[action]
  return !allowance || (!!allowance.price_version && !!units && allowance.available >= units)
}

type Price = { quote?: unknown } | { problem: string }

function checkPrice(
  availability: Availability,
  { action, parameters }: { action: AiAction; parameters: Record<string, unknown> },
  wasIncluded: boolean,
): Price {
  const { assessment, workspace_allowance: allowance, estimated_prices: estimates } = availability
  const included = action === 'evaluate_card' && assessment?.included === true
  const free =
    included ||
    (availability.mode === 'admin_unlimited' &&
      availability.connections?.some(({ adapter }) => adapter === 'codex_host')) ||
    (action === 'suggest_card_layout' && (parameters.level ?? 'compact') !== 'compact')
  if (estimates?.[action] === null && !free) {
    return { problem: 'Ошибка расчёта цены. Проверьте настройки операции.' }
  }
  if (action === 'evaluate_card' && (assessment?.enabled === false || (wasIncluded && !included))) {
    return { problem: 'Доступность проверки изменилась. Проверьте стоимость перед новым запуском.' }
  }
  if (included) return { quote: assessment?.quote ?? undefined }
  const linkQuote = action === 'suggest_card_links' ? availability.card_links?.quote : undefined
  const units = linkQuote?.units ?? allowance?.prices?.[action]
  const affordable = !!allowance?.price_version && !!units && allowance.available >= units
  if (allowance && action !== 'suggest_card_layout' && !affordable) return { problem: fewUnits }
  if (linkQuote) return { quote: linkQuote }
  return allowance?.price_version && units ? { quote: { version: allowance.price_version, units } } : {}
}
