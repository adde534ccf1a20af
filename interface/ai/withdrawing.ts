import { shallowRef } from 'vue'
import { onePerKey, type Core } from './core'
import type { HeldOperations } from './heldOperations'
import type { History } from './history'
import { isActive, type AiOperation } from './types'

/** Takes back what was asked for: cancels a request that waits, or removes a finished one from the history. */
export function useWithdrawing(core: Core, held: HeldOperations, history: History) {
  const messages = shallowRef<ReadonlyMap<string, string>>(new Map())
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
      const answer = (text: string) => (messages.value = new Map([...messages.value, [operation.id, text]]))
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
          return core.notify('Не удалось удалить запись из истории AI. Повторите попытку.', 'error')
        }
      }
      const listed = history.includes(operation)
      held.remove(operation.id)
      core.storage.forgetRevisions(operation.id)
      if (listed) {
        history.clear()
        await history.reload()
      }
    })

  return { cancel, removeFromHistory, messages, busyIds }
}
