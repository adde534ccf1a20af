import { watch } from 'vue'

const doubleClickMs = 600

/** The second press of a double click falls upon the question that has just appeared, and must not pass it by. */
export function useFreshQuestion(questionId: () => string | undefined) {
  let appeared = 0
  watch(questionId, () => (appeared = performance.now()), { flush: 'sync' })
  return () => performance.now() - appeared < doubleClickMs
}
