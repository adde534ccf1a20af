import { onBeforeUnmount } from 'vue'
import { dialogStack } from './dialogStack'

/**
 * Keys go to the page itself once the element that had the keyboard is gone, as the button of a removed row is. The dialog
 * on top still gets them.
 */
export function useStrayKeys(dialog: () => HTMLElement | undefined, onKeydown: (event: KeyboardEvent) => void) {
  const listener = (event: KeyboardEvent) => {
    const panel = dialog()
    if (event.target !== document.body || !panel || dialogStack.top() !== panel) return
    if (event.key === 'Tab') panel.focus({ preventScroll: true })
    onKeydown(event)
  }
  document.addEventListener('keydown', listener)
  onBeforeUnmount(() => document.removeEventListener('keydown', listener))
}
