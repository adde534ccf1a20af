import { onBeforeUnmount, ref, shallowRef } from 'vue'

/**
 * What `read` answers for the filters of a screen. A late answer never takes the place of a newer one. What is `atHand`
 * already needn't be loaded: the screen is drawn once.
 */
export function useList<List>(empty: List, read: (force: boolean) => Promise<List>, atHand?: List) {
  const list = shallowRef(atHand ?? empty)
  const loading = ref(false)
  const loaded = ref(atHand !== undefined)
  const error = shallowRef<unknown>()
  let latest = 0

  /** What is shown stays until the answer is there, and when there is none. */
  async function load(force = false) {
    const current = ++latest
    loading.value = true
    try {
      const answer = await read(force)
      if (current !== latest) return
      list.value = answer
      loaded.value = true
      error.value = undefined
    } catch (failure) {
      if (current === latest) error.value = failure
    } finally {
      if (current === latest) loading.value = false
    }
  }

  function reset() {
    latest += 1
    list.value = empty
    loading.value = loaded.value = false
    error.value = undefined
  }
  onBeforeUnmount(() => (latest += 1))

  return { list, loading, loaded, error, load, reset }
}
