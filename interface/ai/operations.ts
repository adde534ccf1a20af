import { coverageActions } from './actions'
import { isRecord, recordsOf, textOf } from './foreign'
import { isActive, isRefusal, type AiOperation, type AiTarget, type LinkContext } from './types'

const kindOf = (target: AiTarget) => target.kind ?? 'card'
const equal = (a: unknown, b: unknown) => (a ?? null) === (b ?? null)

export function sameTarget(a?: AiTarget | null, b?: AiTarget | null): boolean {
  if (!a || !b || kindOf(a) !== kindOf(b)) return false
  if (kindOf(a) !== 'card') {
    const keys = ['workspace_id', 'deck_id', 'scope', 'draft_id', 'route_id', 'section_id'] as const
    return !!a.deck_id && keys.every((key) => equal(a[key], b[key]))
  }
  return (
    !!a.logical_card_id &&
    a.logical_card_id === b.logical_card_id &&
    equal(a.workspace_id, b.workspace_id) &&
    equal(a.root_deck_id, b.root_deck_id) &&
    (a.scope === 'source' || equal(a.draft_id, b.draft_id))
  )
}

export const sameLinkContext = (a?: LinkContext | null, b?: LinkContext | null) =>
  !!a && !!b && a.deck_id === b.deck_id && a.scope === b.scope && equal(a.draft_id, b.draft_id)

/** A finished operation came without its answer and has to be read again. */
export function isIncomplete(operation: AiOperation): boolean {
  const { status, result_available, content_unavailable_reason, result, suggestions, type } = operation
  if (status !== 'completed' || !result_available || content_unavailable_reason) return false
  const lacksPayload = (suggestions ?? []).some(({ payload }) => !payload)
  if (operation.outcome === 'refusal') return !result?.refusal_reason
  if (coverageActions.has(type)) return !result?.deck_assessment && !result?.section_assessment
  if (type === 'evaluate_card') return !result?.assessment
  if (type === 'suggest_card_links') return !result || lacksPayload
  if (type === 'suggest_improvement') return !result?.improvement || lacksPayload
  return !suggestions?.length || lacksPayload
}

const recordMembers = [
  'target',
  'history_target',
  'link_context',
  'parameters',
  'result',
  'repeat_scope',
  'source',
  'request_decision',
] as const

/** An operation as the rest of the assistant may rely on it. Damaged parts are left out; undefined when nothing is left. */
export function readOperation(value: unknown): AiOperation | undefined {
  if (!isRecord(value)) return undefined
  if (![value.id, value.type, value.status, value.created_at].every(textOf)) return undefined
  const operation = { ...value }
  for (const key of recordMembers) if (key in value && !isRecord(value[key])) operation[key] = null
  operation.suggestions = recordsOf(value.suggestions)
    .filter(({ id }) => textOf(id))
    .map(({ payload, ...rest }) => ({ ...rest, payload: isRecord(payload) ? payload : null }))
  return operation as unknown as AiOperation
}

export const newestFirst = (a: AiOperation, b: AiOperation) =>
  a.created_at === b.created_at ? (a.id < b.id ? 1 : -1) : a.created_at < b.created_at ? 1 : -1

const withoutContent = (operation: AiOperation): AiOperation => ({
  ...operation,
  result: null,
  suggestions: [],
  result_available: false,
  content_unavailable_reason: 'target_unavailable',
})

const targetGone = ({ content_unavailable_reason }: AiOperation) => content_unavailable_reason === 'target_unavailable'

/**
 * Takes in what the server says of an operation. Answers may overtake each other, and lists leave out what single reads
 * contain: an older or thinner copy never replaces what is known. Undefined when the news are dropped.
 */
export function mergeOperation(held: readonly AiOperation[], news: AiOperation): AiOperation[] | undefined {
  const known = held.find(({ id }) => id === news.id)
  if (known && !isActive(known) && known.status !== news.status) return undefined
  if (known?.status === 'running' && news.status === 'queued' && news.can_cancel) return undefined

  let next = news
  const thinner = known?.result && !news.result && news.result_available && !news.content_unavailable_reason
  if (thinner) next = { ...news, result: known.result, suggestions: known.suggestions }
  const gone = targetGone(next) || held.some((other) => targetGone(other) && sameTarget(other.target, next.target))
  if (gone) next = withoutContent(next)

  const others = held
    .filter(({ id }) => id !== next.id)
    .map((other) => (gone && sameTarget(other.target, next.target) ? withoutContent(other) : other))
  return [...others, next].sort(newestFirst)
}

export const withoutTarget = (held: readonly AiOperation[], target: AiTarget) =>
  held.map((operation) => (sameTarget(operation.target, target) ? withoutContent(operation) : operation))

/** Nothing of such an answer can be put anywhere. */
export const isReadOnly = (operation: AiOperation): boolean =>
  operation.type === 'evaluate_card' ||
  coverageActions.has(operation.type) ||
  isRefusal(operation) ||
  !operation.suggestions?.length
