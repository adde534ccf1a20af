import { ref, watch, type Ref } from 'vue'

const NOTICED = 200

/** True once the work takes long enough to be noticed: a step that is stored at once must not flicker. */
export function useSlow(busy: Ref<boolean>) {
  const slow = ref(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  watch(
    busy,
    (isBusy) => {
      clearTimeout(timer)
      slow.value = false
      if (isBusy) timer = setTimeout(() => (slow.value = true), NOTICED)
    },
    { flush: 'sync' },
  )
  return slow
}
