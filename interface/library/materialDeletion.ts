import { computed, readonly, ref } from 'vue'
import type { ProcessStep } from '@/shared/ProcessProgressModal.vue'
import { stepState } from '@/shared/processSteps'
import { errorText } from '@/shared/errors'

export type DeletionStage = 'deleting' | 'refreshing' | 'success' | 'error'

export interface DeletionState {
  title: string
  stage: DeletionStage
  failedStep?: 'deleting' | 'refreshing'
  error: string
}

/** Removes one material and shows the list without it; one deletion at a time. */
export function useMaterialDeletion() {
  const state = ref<DeletionState | null>(null)
  const busy = computed(() => state.value?.stage === 'deleting' || state.value?.stage === 'refreshing')

  /** Answers whether the material is gone. A `refresh` that answers false has failed. */
  async function run(title: string, remove: () => Promise<unknown>, refresh: () => Promise<boolean | void>) {
    if (busy.value) return false
    let step: 'deleting' | 'refreshing' = 'deleting'
    state.value = { title, stage: step, error: '' }
    try {
      await remove()
      step = 'refreshing'
      state.value = { title, stage: step, error: '' }
      if ((await refresh()) === false) throw new Error('Не удалось обновить список материалов.')
      state.value = { title, stage: 'success', error: '' }
    } catch (error) {
      const text = errorText(error, 'Не удалось удалить материал.')
      state.value = { title, stage: 'error', failedStep: step, error: text }
    }
    return step === 'refreshing'
  }

  const close = () => {
    if (!busy.value) state.value = null
  }
  return { state: readonly(state), busy, run, close }
}

export const deletionTexts = ({ stage, failedStep }: DeletionState) => {
  if (stage === 'deleting') return { title: 'Удаляем материал', description: '' }
  if (stage === 'refreshing') return { title: 'Обновляем список', description: '' }
  if (stage === 'success') {
    return { title: 'Материал удалён', description: 'Удаление завершено. Список материалов обновлён.' }
  }
  return failedStep === 'refreshing'
    ? {
        title: 'Материал удалён, но список не обновился',
        description: 'Удаление завершено. Нажмите «Обновить» над списком, чтобы увидеть его таким, какой он теперь.',
      }
    : {
        title: 'Не удалось подтвердить удаление',
        description: 'Проверьте список материалов перед повторной попыткой.',
      }
}

export function deletionSteps({ stage, failedStep }: DeletionState): ProcessStep[] {
  const position = { deleting: 0, refreshing: 1, success: 2, error: failedStep === 'refreshing' ? 1 : 0 }[stage]
  const state = (step: number) => stepState(step, position, stage === 'error')
  return [
    { id: 'deleting', title: 'Удаление материала', description: 'Убираем материал из библиотеки', state: state(0) },
    { id: 'refreshing', title: 'Обновление списка', description: 'Загружаем актуальные материалы', state: state(1) },
  ]
}
