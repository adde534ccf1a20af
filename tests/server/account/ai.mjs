// AI operations: started once for each key, done step by step as devices ask for them.
import { randomUUID } from 'node:crypto'
import { answerOf, types } from './ai/answers.mjs'
import { canonical } from './canonical.mjs'
import { newId } from './ids.mjs'
import { Refusal } from './routing.mjs'

const DAY = 86_400
const ACTOR_LIMIT = 3
const WORKSPACE_LIMIT = 10
const iso = (seconds) => new Date(seconds * 1000).toISOString()
const each = (value) => Object.fromEntries(types.map((type) => [type, value]))

const stateOf = (service) => (service.ai ??= { operations: new Map(), keys: new Map(), failing: 0 })
const isActive = ({ status }) => status === 'queued' || status === 'running'
const operationsOf = (service, workspace) =>
  [...stateOf(service).operations.values()].filter((operation) => operation.workspace_id === workspace.id)

function admissionOf(service, workspace, user) {
  const active = operationsOf(service, workspace).filter(isActive)
  const own = active.filter((operation) => operation.actor_user_id === user.id).length
  const full = active.length >= WORKSPACE_LIMIT ? 'ai_workspace_pending_limit' : null
  return {
    reason: own >= ACTOR_LIMIT ? 'ai_actor_pending_limit' : full,
    actor_count: own,
    actor_limit: ACTOR_LIMIT,
    workspace_count: active.length,
    workspace_limit: WORKSPACE_LIMIT,
  }
}

/** What a request is about, with what the server knows of it. */
function completeTarget(workspace, target = {}) {
  const card = target.card_id ? workspace.living('card', target.card_id) : null
  const gone = ['card', 'deck'].some((kind) => workspace.get(kind, target[`${kind}_id`])?.action === 'deleted')
  if (gone) throw new Refusal(404)
  const root = card?.deckId ?? target.deck_id
  return {
    ...target,
    workspace_id: workspace.id,
    ...(target.card_id && { logical_card_id: target.card_id }),
    ...(root && { root_deck_id: root }),
  }
}

/** The other cards of the deck. */
const neighboursOf = (workspace, { card_id, root_deck_id }) =>
  workspace
    .all('card', root_deck_id)
    .filter(({ id }) => id !== card_id)
    .map(({ id, data }) => ({ id, title: data.bundle?.title ?? data.title ?? '' }))

const historyTarget = ({ workspace_id, root_deck_id }) => (root_deck_id ? { workspace_id, root_deck_id } : null)

/** "target[deck_id]" and its like, as an object. */
const nested = (query, name) =>
  Object.fromEntries(
    [...query].flatMap(([key, value]) => {
      const member = new RegExp(`^${name}\\[(\\w+)\\]$`).exec(key)?.[1]
      return member ? [[member, value]] : []
    }),
  )

const allowanceOf = (service) => ({
  available: 100,
  granted: 250,
  monthly_available: 100,
  purchased_available: 0,
  reserved: 0,
  period_end: iso(service.now() + 30 * DAY),
  next_grant_at: iso(service.now() + 30 * DAY),
  prices: each(1),
  price_version: '1',
})

function availability({ service, workspace, user, query, body }, asked) {
  const target = completeTarget(workspace, asked)
  if (!user.canRead) throw new Refusal(403)
  const coverage = { enabled: true, reason: null, missing_fields: [], target }
  return {
    data: {
      ready: true,
      effective: true,
      section: body.section ?? query.get('section'),
      target,
      history_target: historyTarget(target),
      allowed_actions: types,
      action_readiness: each(true),
      action_availability: each({ available: true, retry_at: null }),
      permissions: { generate: true, target: true, history: true, admin: false },
      temporarily_unavailable: false,
      workspace_allowance: allowanceOf(service),
      estimated_prices: each(1),
      price_comparison: { average_units: 1 },
      admission: admissionOf(service, workspace, user),
      card_links: { enabled: true, reason: null, quote: { version: '1', units: 1 } },
      coverage_actions: { evaluate_deck: coverage, evaluate_section: coverage },
      assessment: { included: false, enabled: true, mode: 'recommendation', quote: null, reason: null },
    },
  }
}

function requestKey({ service, workspace, body }) {
  if (body.workspace_id !== workspace.id) throw new Refusal(403)
  const key = randomUUID()
  const expires = service.now() + DAY
  stateOf(service).keys.set(key, { workspace, expires })
  return { data: { key, expires_at: iso(expires) } }
}

/** What devices see; the rest stays here. */
export const view = ({ snapshot: _, fails: __, ...operation }) => operation

const repeatScope = (snapshot) =>
  snapshot?.selection || snapshot?.target
    ? {
        version: 1,
        kind: snapshot.target ? 'table_cell' : 'selection',
        table_cell: snapshot.target ?? snapshot.selection.table_cell ?? null,
        selection: snapshot.selection ?? null,
        source_fingerprint: snapshot.source_fingerprint ?? snapshot.selection?.source_fingerprint ?? null,
      }
    : null

/** Puts an operation into the queue. */
export function enqueue(
  service,
  { workspace, user },
  { type, target, parameters = {}, snapshot, section, link_context },
) {
  const complete = completeTarget(workspace, target)
  const operation = {
    id: newId(),
    type,
    status: 'queued',
    outcome: null,
    error_code: null,
    phase: null,
    units_state: 'reserved',
    units_spent: 0,
    unit_price: 1,
    created_at: iso(service.now()),
    workspace_id: workspace.id,
    actor_user_id: user.id,
    section: section ?? 'library',
    target: complete,
    history_target: historyTarget(complete),
    link_context: link_context ?? null,
    parameters,
    result: null,
    result_available: false,
    content_unavailable_reason: null,
    suggestions: [],
    can_cancel: true,
    can_remove_from_history: false,
    history_removed: false,
    repeat_scope: repeatScope(snapshot),
    source: { title: snapshot?.metadata?.card_title ?? '', available: true, reason: null, target: complete },
    request_decision: null,
    snapshot,
    fails: stateOf(service).failing > 0,
  }
  if (operation.fails) stateOf(service).failing--
  stateOf(service).operations.set(operation.id, operation)
  return operation
}

const accepted = (operation, key, reused, admission) => {
  const request_decision = { key, state: 'accepted', reused, admission }
  return { data: { ...view(operation), request_decision }, request_decision }
}

function start({ service, workspace, user, body }) {
  const { idempotency_key: key, ...request } = body
  const known = stateOf(service).keys.get(key)
  const refuse = (status, code) => {
    const admission = admissionOf(service, workspace, user)
    const request_decision = { key, state: 'rejected', reason: code, admission }
    throw new Refusal(status, code, { request_decision })
  }
  if (known?.workspace !== workspace || known.expires <= service.now()) refuse(410, 'ai_request_expired')
  if (known.operation) {
    if (known.text !== canonical(request)) refuse(409, 'ai_idempotency_conflict')
    return accepted(known.operation, key, true, admissionOf(service, workspace, user))
  }
  if (!types.includes(request.type)) refuse(422, 'ai_request_invalid')
  const { reason } = admissionOf(service, workspace, user)
  if (reason) refuse(422, reason)
  if (['card', 'deck'].some((kind) => workspace.get(kind, request.target?.[`${kind}_id`])?.action === 'deleted')) {
    refuse(422, 'ai_target_unavailable')
  }
  known.operation = enqueue(service, { workspace, user }, request)
  known.text = canonical(request)
  return accepted(known.operation, key, false, admissionOf(service, workspace, user))
}

function recover({ service, workspace, user, body }) {
  const key = body.idempotency_key
  const known = stateOf(service).keys.get(key)
  if (known?.workspace !== workspace || !known.operation) return { data: { key, state: 'unknown' } }
  const admission = admissionOf(service, workspace, user)
  const { card_id: card } = known.operation.target
  if (card && workspace.get('card', card)?.action === 'deleted') {
    return { data: { key, state: 'closed', code: 'ai_target_unavailable', admission } }
  }
  return accepted(known.operation, key, true, admission)
}

/** Newest first; pages are counted from the newest operation of the first one, so that later ones don't move them. */
function list({ service, workspace, user, query }) {
  const newest = (a, b) => (`${a.created_at} ${a.id}` < `${b.created_at} ${b.id}` ? 1 : -1)
  const all = operationsOf(service, workspace)
    .filter((operation) => !operation.history_removed)
    .sort(newest)
  if (query.get('active') === '1') {
    const meta = { admission: admissionOf(service, workspace, user), after: null }
    return { data: all.filter(isActive).map(view), meta }
  }
  const root = query.get('root_deck_id')
  const scoped = all.filter(
    (operation) =>
      (!query.get('section') || operation.section === query.get('section')) &&
      (!root || operation.history_target?.root_deck_id === root),
  )
  const anchor = query.get('anchor_id')
  const from = anchor
    ? Math.max(
        0,
        scoped.findIndex(({ id }) => id === anchor),
      )
    : 0
  const shown = scoped.slice(from)
  const size = Number(query.get('per_page')) || 10
  const page = Number(query.get('page')) || 1
  const bare = (operation) => ({ ...view(operation), result: null, suggestions: [] })
  const data = shown.slice((page - 1) * size, page * size).map(query.get('include_result') === '0' ? bare : view)
  const last_page = Math.max(1, Math.ceil(shown.length / size))
  return { data, meta: { current_page: page, last_page, total: shown.length, anchor_id: shown[0]?.id ?? null } }
}

function operationOf({ service, workspace, params }) {
  const operation = stateOf(service).operations.get(params.operation)
  if (!operation) throw new Refusal(404)
  if (operation.workspace_id !== workspace.id) throw new Refusal(403)
  return operation
}

const ended = { can_cancel: false, can_remove_from_history: true }

const failure = {
  code: 'ai_assessment_render_unavailable',
  message: 'Сервис снимков временно недоступен. Повторите запуск позже.',
}

/** Each look takes the work one step further. */
export function advance(operation, neighbours) {
  if (operation.status === 'queued') Object.assign(operation, { status: 'running', can_cancel: false })
  else if (operation.status === 'running' && operation.fails) {
    const error = { error_code: failure.code, error: failure }
    Object.assign(operation, { status: 'failed', units_state: 'released' }, error, ended)
  } else if (operation.status === 'running') {
    const spent = { status: 'completed', units_state: null, units_spent: operation.unit_price }
    Object.assign(operation, spent, ended, answerOf(operation, neighbours))
  }
  return view(operation)
}

function cancel(context) {
  const operation = operationOf(context)
  if (operation.status !== 'queued') throw new Refusal(409, 'ai_cancel_unavailable')
  Object.assign(operation, { status: 'cancelled', units_state: 'released' }, ended)
  return { data: view(operation) }
}

function statistics({ service, workspace, query }) {
  const moment = (name) => Date.parse(query.get(name) ?? '')
  const all = operationsOf(service, workspace).filter((operation) => {
    const at = Date.parse(operation.created_at)
    const filters = ['status', 'type'].every((name) => !query.get(name) || operation[name] === query.get(name))
    return filters && !(at < moment('from')) && !(at >= moment('to'))
  })
  const count = (holds) => all.filter(holds).length
  const withStatus = (status) => count((operation) => operation.status === status)
  const size = 20
  const page = Number(query.get('page')) || 1
  return {
    data: {
      summary: {
        operations: all.length,
        successful: count((operation) => operation.outcome === 'success'),
        failed: withStatus('failed'),
        refused: count((operation) => operation.outcome === 'refusal'),
        queued: withStatus('queued'),
        running: withStatus('running'),
        cancelled: withStatus('cancelled'),
        units_spent: all.reduce((sum, operation) => sum + operation.units_spent, 0),
      },
      operations: all
        .reverse()
        .slice((page - 1) * size, page * size)
        .map(({ id, type, status, outcome, created_at, units_spent }) => ({
          ...{ id, type, status, outcome, created_at, units_spent },
        })),
    },
    meta: { last_page: Math.max(1, Math.ceil(all.length / size)) },
  }
}

const at = '/device-sessions/ai'
const one = `${at}/operations/:operation`
export const routes = [
  [`GET ${at}/availability`, (context) => availability(context, nested(context.query, 'target'))],
  [`POST ${at}/availability`, (context) => availability(context, context.body.target)],
  [`GET ${at}/allowance`, ({ service }) => ({ data: allowanceOf(service) })],
  [`POST ${at}/request-key`, requestKey],
  [`POST ${at}/operations`, start],
  [`POST ${at}/recover`, recover],
  [`GET ${at}/operations`, list],
  [`GET ${at}/statistics`, statistics],
  [
    `GET ${one}`,
    (context) => {
      const operation = operationOf(context)
      return { data: advance(operation, neighboursOf(context.workspace, operation.target)) }
    },
  ],
  [
    `DELETE ${one}/history`,
    (context) => {
      operationOf(context).history_removed = true
    },
  ],
  [`POST ${one}/cancel`, cancel],
  [
    `POST ${one}/layout-preview`,
    (context) => {
      operationOf(context)
      return { status: context.body.image === context.body.source_image ? 'unchanged' : 'saved' }
    },
  ],
  ...['discard-layout', 'confirm-layout'].map((name) => [
    `POST ${one}/${name}`,
    (context) => {
      operationOf(context)
      return { status: 'ok' }
    },
  ]),
  [
    `POST ${one}/check-card-links`,
    (context) => {
      operationOf(context)
      const candidates = (context.body.candidate_ids ?? []).map((id) => ({ id, available: true, reason: null }))
      return { data: { candidates } }
    },
  ],
]

export const actions = {
  /** So many operations, of those that are started next, fail. */
  failAi(service, count = 1) {
    stateOf(service).failing = count
  },
  /** Changes an operation as a test wants it: {status: 'failed', error_code: …}, {result: …}. */
  ai(service, id, patch) {
    const operation = stateOf(service).operations.get(id)
    if (!operation) throw new Error(`no operation ${id}`)
    const finished = !isActive({ ...operation, ...patch })
    const failed = patch.status === 'failed' && { units_state: 'released', units_spent: 0 }
    return view(Object.assign(operation, finished && ended, failed, patch))
  },
}
