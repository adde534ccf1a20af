import { onBeforeUnmount, onMounted } from 'vue'
import { dialogStack } from '@/shared/dialogStack'

const fields = 'input, select, textarea, [contenteditable], [role="menu"], [role="listbox"], [role="combobox"]'
const pressable = 'a[href], button, summary, [role="button"]'

/**
 * Keys of a session work wherever the keyboard isn't needed by a control or a dialog. A button that was clicked keeps
 * the focus, but it needs only the keys that press it.
 */
export function useSessionKeys(handle: (key: string) => boolean | void) {
  const onKey = (event: KeyboardEvent) => {
    if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey || event.repeat) return
    if (dialogStack.top()) return
    const presses = event.key === ' ' || event.key === 'Enter'
    const taken = presses ? `${fields}, ${pressable}` : fields
    if (event.target instanceof Element && event.target.closest(taken)) return
    if (handle(event.key)) event.preventDefault()
  }
  onMounted(() => window.addEventListener('keydown', onKey))
  onBeforeUnmount(() => window.removeEventListener('keydown', onKey))
}
