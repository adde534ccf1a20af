import { reactive } from 'vue'
import { errorText } from '@/shared/errors'

/** What a dialog shows while its input is being stored, and when that failed. */
export function useSaving() {
  const saving = reactive({
    busy: false,
    error: '',
    reset: () => void Object.assign(saving, { busy: false, error: '' }),
    async run(failure: string, store: () => Promise<unknown>) {
      Object.assign(saving, { busy: true, error: '' })
      try {
        await store()
      } catch (error) {
        saving.error = errorText(error, failure)
      } finally {
        saving.busy = false
      }
    },
  })
  return saving
}
