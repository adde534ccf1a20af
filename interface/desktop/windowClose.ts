import { hasDirtyEditor, requestEditorClose } from '@/shared/closeGuard'
import { useUiStore } from '@/shared/ui'
import { desktopWindow, errorText } from '@/native/bridge'

export interface CloseSteps {
  /** Waits for saves that are under way; fails when one can't be made. */
  settleWrites(): Promise<unknown>
  /** The user already said, inside the page, that the window may go. */
  agreed?(): boolean
  /** The window will close: nothing new starts from here on. */
  prepare?(): Promise<unknown> | void
  /** The window stays after all. */
  recover?(): void
  failureText?: string
}

/**
 * On a full or broken disk nothing can be saved for long, and a broken screen fails each time it is asked: the window must
 * be able to go all the same.
 */
function mayLoseUnsaved(error: unknown) {
  return useUiStore().askConfirm({
    title: 'Закрыть без сохранения?',
    message: `${errorText(error)} Если закрыть окно сейчас, несохранённые правки карточки будут потеряны.`,
    okText: 'Закрыть без сохранения',
    cancelText: 'Остаться',
    variant: 'danger',
  })
}

/** Answers the native half's question whether this window may close, and then whether it does. */
export async function answerCloseRequest(requestId: number, steps: CloseSteps): Promise<boolean> {
  try {
    // Not ours any more: the native half has begun to ask the user itself.
    if (!(await desktopWindow.acknowledgeClose(requestId))) return false
    let givenUp = false
    const giveUp = async (error: unknown) => {
      if (!givenUp && !(await mayLoseUnsaved(error))) throw error
      return (givenUp = true)
    }
    let asks = false
    const settle = async () => {
      await steps.settleWrites()
      asks = hasDirtyEditor()
      return steps.agreed?.() || (await requestEditorClose('window')) === 'closed'
    }
    const confirmed = await settle().catch(giveUp)
    // While that question stood open, the native half may have offered force, and the user kept the window. Whoever
    // answers the question afterwards wants it closed after all.
    if (confirmed && (asks || givenUp) && !(await desktopWindow.acknowledgeClose(requestId))) {
      steps.recover?.()
      await desktopWindow.requestClose()
      return false
    }
    if (confirmed) await Promise.resolve().then(steps.prepare).catch(giveUp)
    const isHeard = await desktopWindow.finishClose(requestId, confirmed)
    if (confirmed && !isHeard) steps.recover?.()
    return confirmed && isHeard
  } catch (error) {
    steps.recover?.()
    await desktopWindow.finishClose(requestId, false).catch(() => undefined)
    useUiStore().showToast(steps.failureText ?? errorText(error), 'error')
    return false
  }
}
