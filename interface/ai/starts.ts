import { computed, ref, shallowRef } from 'vue'
import type { StartAnswer, StartBody } from './client'
import { statusOf, type Core } from './core'
import { isRecord, recordOf } from './foreign'
import type { HeldOperations } from './heldOperations'
import { aiMessage, codeOf, refusals } from './messages'
import type { PendingStart } from './storage'
import type { AiOperation, DisplayContext, RequestDecision } from './types'

export type Starts = ReturnType<typeof useStarts>

const unconfirmedText = 'Не удалось подтвердить запуск. Повторите запрос с тем же ключом.'

interface SendOptions {
  /** The server is asked what became of the start before anything is sent again. */
  recover: boolean
  /** A start that the server has never heard of is sent now. */
  restart: boolean
}

/**
 * Sends the starts of operations so that each happens once. A start is written down with its key before it is sent, and
 * repeated with that key until the server has said what became of it, over lost answers and restarts.
 */
export function useStarts(
  core: Core,
  held: HeldOperations,
  on: { error(text: string): void; accepted(operation: AiOperation, record: PendingStart, recovered: boolean): void },
) {
  const { client, storage } = core
  const pending = shallowRef<PendingStart[]>(storage.pendingStarts)
  const inFlight = ref<string | null>(null)
  const recovering = ref(false)
  const unconfirmed = computed(() => pending.value.some(({ body }) => body.idempotency_key !== inFlight.value))

  const readPending = () => (pending.value = storage.pendingStarts)

  function forget(key: string) {
    storage.forgetPendingStart(key)
    readPending()
  }

  const isExpired = ({ expiresAt }: PendingStart) => Date.parse(expiresAt) <= core.now()

  function expire(key: string) {
    forget(key)
    on.error(refusals.ai_request_expired!)
  }

  function settle(record: PendingStart, answer: StartAnswer, recovered: boolean) {
    const key = record.body.idempotency_key
    if (answer.id === undefined) {
      if (answer.key !== undefined && answer.key !== key) return
      forget(key)
      held.admissionReader()(answer.admission)
      on.error(
        answer.state === 'closed'
          ? 'Запрос закрыт. Исходная цель недоступна.'
          : aiMessage(answer.code ?? answer.reason ?? ''),
      )
      return
    }
    const decision = answer.request_decision
    if (decision?.key !== undefined && decision.key !== key) return
    if (record.contentIdentity) storage.keepRevisions(answer.id, [record.contentIdentity])
    forget(key)
    held.admissionReader()(decision?.admission)
    on.accepted(answer, record, recovered)
  }

  async function send(record: PendingStart, { recover, restart }: SendOptions) {
    const key = record.body.idempotency_key
    try {
      let answer = recover
        ? await client.recover(record.body.target.workspace_id, key)
        : await client.start(record.body)
      if (!core.alive()) return
      if (answer.state === 'unknown') {
        if (answer.key !== undefined && answer.key !== key) return
        // Kept, it would hold up every other start for good.
        if (isExpired(record)) return expire(key)
        if (!restart || !core.follows()) return
        answer = await client.start(record.body)
        if (!core.alive() || answer.state === 'unknown') return
      }
      settle(record, answer, recover)
    } catch (failure) {
      if (!core.alive()) return
      const decision = decisionOf(failure)
      if (codeOf(failure) === 'ai_request_expired') return expire(key)
      if (decision?.state === 'rejected' && decision.key === key) {
        forget(key)
        held.admissionReader()(decision.admission)
        on.error(aiMessage(decision.reason || failure))
        return
      }
      if (statusOf(failure) === 413) {
        // Turned away at the door: the same bytes would be for as long as the key lasts.
        forget(key)
        on.error(refusals.ai_input_too_large!)
        return
      }
      inFlight.value = null
      on.error(unconfirmedText)
    }
  }

  async function alone(key: string, work: () => Promise<void>) {
    inFlight.value = key
    try {
      await held.duringStart(work)
    } finally {
      if (inFlight.value === key) inFlight.value = null
    }
  }

  /** Answers why it could not begin. */
  async function begin(body: StartBody, context: DisplayContext, section: string, contentIdentity?: string) {
    const { workspace_id } = body.target
    if (!workspace_id) return 'Рабочее пространство недоступно.'
    const { key, expires_at } = await client.requestKey(workspace_id)
    if (!core.alive()) return undefined
    readPending()
    if (unconfirmed.value) return confirmFirst
    const record: PendingStart = {
      body: { ...body, target: { ...body.target, workspace_id }, idempotency_key: key },
      expiresAt: expires_at,
      context,
      section,
      contentIdentity,
    }
    if (!storage.keepPendingStart(record)) return 'Не удалось сохранить запрос на устройстве.'
    const draft = storage.draft
    if (draft?.action === body.type) storage.keepDraft(null)
    await alone(key, async () => {
      readPending()
      await send(record, { recover: false, restart: true })
    })
    return undefined
  }

  /** Finds out what became of the starts that were never confirmed. */
  async function retry(restart = true) {
    if (!core.follows() || recovering.value || inFlight.value) return
    readPending()
    if (!pending.value.length) return
    recovering.value = true
    try {
      for (const record of pending.value) {
        if (!core.follows()) break
        await alone(record.body.idempotency_key, () => send(record, { recover: true, restart }))
      }
      if (core.alive()) await held.listActive()
    } finally {
      recovering.value = false
    }
  }

  return { pending, recovering, unconfirmed, readPending, begin, retry }
}

export const confirmFirst = 'Подтвердите отправку предыдущего запроса.'

function decisionOf(failure: unknown): RequestDecision | undefined {
  const { data, request_decision: own } = recordOf(failure)
  const decision = recordOf(data).request_decision ?? own
  return isRecord(decision) ? (decision as RequestDecision) : undefined
}
