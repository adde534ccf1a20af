import { ref, shallowRef, type Ref } from 'vue'
import type { AiAction } from './actions'
import type { AvailabilityState } from './availability'
import type { Core } from './core'
import type { HeldOperations } from './heldOperations'
import { aiMessage } from './messages'
import { sameTarget } from './operations'
import type { AiOperation, AppliedCandidate, Candidate, Payload } from './types'

const changedWarning = 'Исходная редакция карточки изменилась. Запустите команду для текущей редакции.'

/** Their answers are applied in the form the server gave them. */
const keepsPayload = new Set<AiAction>([
  'suggest_card_links',
  'suggest_improvement',
  'suggest_card_layout',
  'generate_card_content',
  'suggest_card_table',
  'fill_table_cell',
])

interface Parts {
  held: HeldOperations
  access: AvailabilityState
  loading: Ref<boolean>
  selected: Readonly<Ref<AiOperation | undefined>>
  matchesCurrentTarget(operation: AiOperation): boolean
  fail(text: string): void
}

/** Takes answers over into the open card, and knows which of them it has. */
export function useApplying(core: Core, { held, access, loading, selected, matchesCurrentTarget, fail }: Parts) {
  const { integration, storage, notify } = core
  const edited = shallowRef<ReadonlyMap<string, Payload>>(new Map())
  const applying = ref<string | null>(null)
  const messages = shallowRef<ReadonlyMap<string, string>>(new Map())
  const outcomes = shallowRef<ReadonlyMap<string, AppliedCandidate[]>>(new Map())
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
    (messages.value = new Map([...messages.value, [operation.id, text]]))

  async function apply(chosen: Candidate[], extra?: Record<string, unknown>, operation = selected.value) {
    const { value: current } = integration
    if (!operation || loading.value || !core.session.writable || !current?.apply || applying.value) return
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
    if (each) outcomes.value = new Map([...outcomes.value, [operation.id, results]])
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

  return {
    candidatesFor,
    editCandidate: (id: string, payload: Payload) => (edited.value = new Map([...edited.value, [id, payload]])),
    isApplied,
    apply,
    applying,
    messages,
    results: outcomes,
  }
}
