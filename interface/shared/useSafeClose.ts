import { onBeforeUnmount } from 'vue'
import { useUiStore } from './ui'

const dialogs = new Set<() => Promise<boolean>>()

/**
 * Closes a dialog, but asks first when that would throw away what took a while to put together. Answers whether it was
 * closed.
 */
export function useSafeClose(
  worthAsking: () => boolean,
  close: () => void,
  message = 'Выбранные карточки и введённый текст пропадут.',
) {
  const ui = useUiStore()
  let asking = false
  const closeSafely = async () => {
    if (asking) return false
    asking = true
    const agreed =
      !worthAsking() ||
      (await ui.askConfirm({
        title: 'Закрыть без сохранения?',
        message,
        okText: 'Закрыть',
        cancelText: 'Продолжить',
        variant: 'danger',
      }))
    asking = false
    if (agreed) close()
    return agreed
  }
  dialogs.add(closeSafely)
  onBeforeUnmount(() => dialogs.delete(closeSafely))
  return closeSafely
}

/** For whoever takes the user to another screen unasked: it would take the dialogs of this one away. */
export async function closeDialogsSafely() {
  for (const closeSafely of dialogs) if (!(await closeSafely())) return false
  return true
}
