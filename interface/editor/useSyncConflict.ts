import { ref, shallowRef, watch } from 'vue'
import type { CardConflict, EditorGateway } from '@/material/types'
import { errorText } from '@/shared/errors'
import { useUiStore } from '@/shared/ui'

const questions = {
  local: {
    title: 'Сохранить мою версию?',
    message:
      'При следующей синхронизации ваша версия карточки заменит версию на сервере и станет доступна на других устройствах.',
    okText: 'Сохранить мою версию',
  },
  server: {
    title: 'Применить серверную версию?',
    message:
      'Версия с сервера заменит рабочую версию карточки на этом устройстве. Спорные локальные правки будут сброшены.',
    okText: 'Применить серверную версию',
  },
}
export type ConflictChoice = keyof typeof questions

interface ConflictHost {
  gateway: () => EditorGateway
  /** The stored card that is open; its key is another one after each opening. */
  card: () => { key: number; id: string } | null
  /** Whether `error` is in sight; else it is told in passing. */
  shown: () => boolean
  settled: (choice: ConflictChoice) => Promise<void>
}

/** The open card was changed on this device and on the server: the learner chooses a version. */
export function useSyncConflict({ gateway, card, shown, settled }: ConflictHost) {
  const ui = useUiStore()
  const conflict = shallowRef<CardConflict | null>(null)
  const resolving = ref(false)
  const error = ref('')

  watch(
    () => [card()?.key, gateway().syncConflictRevision()] as const,
    async ([key]) => {
      const id = card()?.id
      const found = id
        ? await gateway()
            .getSyncConflict(id)
            .catch(() => null)
        : null
      if (card()?.key === key) conflict.value = found
    },
  )

  async function resolve(choice: ConflictChoice) {
    const current = conflict.value
    if (!current || !(await ui.askConfirm({ ...questions[choice], cancelText: 'Отмена' }))) return
    resolving.value = true
    error.value = ''
    try {
      await gateway().resolveSyncConflict(current, choice)
      conflict.value = null
      await settled(choice)
    } catch (failure) {
      const message = errorText(failure, 'Не удалось применить версию.')
      if (shown()) error.value = message
      else ui.showToast(message, 'error')
    } finally {
      resolving.value = false
    }
  }

  return { conflict, resolving, error, resolve }
}
