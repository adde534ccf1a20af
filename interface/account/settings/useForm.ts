import { reactive, ref } from 'vue'
import { HttpError, errorText } from '@/native/bridge'
import { useUiStore } from '@/shared/ui'

/** The fields that the server refused, each with its first reason. */
export function fieldErrors(error: unknown): Record<string, string> {
  const errors = error instanceof HttpError ? (error.data as { errors?: Record<string, string[]> | null }).errors : null
  return Object.fromEntries(Object.entries(errors ?? {}).flatMap(([field, [text]]) => (text ? [[field, text]] : [])))
}

/** One form that is sent to the account server: what is wrong with its fields, and whether it is on its way. */
export function useForm<Field extends string>() {
  const errors = reactive<Partial<Record<Field, string>>>({})
  const busy = ref(false)

  /** `wrong` has a text for every field that can't be sent as it is. */
  async function submit(wrong: Partial<Record<Field, string | false>>, send: () => Promise<unknown>, failure: string) {
    for (const field of Object.keys(errors)) delete errors[field as keyof typeof errors]
    const found = Object.entries(wrong).filter(([, text]) => text)
    Object.assign(errors, Object.fromEntries(found))
    if (found.length || busy.value) return
    busy.value = true
    try {
      await send()
    } catch (error) {
      Object.assign(errors, fieldErrors(error))
      useUiStore().showToast(errorText(error, failure), 'error')
    } finally {
      busy.value = false
    }
  }

  return { errors, busy, submit }
}
