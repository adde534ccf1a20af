import { useUiStore } from './ui'

/** Closes a dialog, but asks first when that would throw away what took a while to put together. */
export function useSafeClose(
  worthAsking: () => boolean,
  close: () => void,
  message = 'Выбранные карточки и введённый текст пропадут.',
) {
  const ui = useUiStore()
  let asking = false
  return async () => {
    if (asking) return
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
  }
}
