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

/** On a full or broken disk nothing can be saved for long, and the window must be able to go all the same. */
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
    await steps.settleWrites().catch(async (error: unknown) => {
      if (!(await mayLoseUnsaved(error))) throw error
      givenUp = true
    })
    const asks = givenUp || hasDirtyEditor()
    const confirmed = givenUp || steps.agreed?.() || (await requestEditorClose('window')) === 'closed'
    // While that question stood open, the native half may have offered force, and the user kept the window. Whoever
    // answers the question afterwards wants it closed after all.
    if (confirmed && asks && !(await desktopWindow.acknowledgeClose(requestId))) {
      steps.recover?.()
      await desktopWindow.requestClose()
      return false
    }
    if (confirmed) await steps.prepare?.()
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
