import { onBeforeUnmount, onMounted } from 'vue'
import { dialogStack } from '@/shared/dialogStack'

const controls = 'a[href], button, input, select, textarea, summary, [contenteditable], [role="button"], [role="menu"]'

/** Keys of a session work wherever the keyboard isn't needed by a control or a dialog. */
export function useSessionKeys(handle: (key: string) => boolean | void) {
  const onKey = (event: KeyboardEvent) => {
    if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey || event.repeat) return
    if (dialogStack.top()) return
    if (event.target instanceof Element && event.target.closest(controls)) return
    if (handle(event.key)) event.preventDefault()
  }
  onMounted(() => window.addEventListener('keydown', onKey))
  onBeforeUnmount(() => window.removeEventListener('keydown', onKey))
}
