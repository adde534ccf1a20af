import { onScopeDispose } from 'vue'

const pause = 700
const marks = ['bold', 'italic', 'underline', 'superscript', 'subscript']

/**
 * The web view takes back everything written since the caret was placed in one step. Placing the caret anew where it
 * stands, after a moment's rest, lets undo take back one run of writing at a time.
 */
export function useTypingPauses(root: () => HTMLElement | null) {
  let timer: ReturnType<typeof setTimeout> | undefined

  function onInput(event: Event) {
    clearTimeout(timer)
    const { inputType, isComposing } = event as InputEvent
    if (inputType === 'insertText' && !isComposing) timer = setTimeout(endRun, pause)
  }

  function endRun() {
    const selection = document.getSelection()
    const at = selection?.focusNode
    if (!selection?.isCollapsed || !at || !root()?.contains(at)) return
    // A style chosen for the next word would be forgotten.
    const chosen = marks.map((mark) => document.queryCommandState(mark))
    selection.collapse(at, selection.focusOffset)
    marks.forEach((mark, index) => {
      if (document.queryCommandState(mark) !== chosen[index]) document.execCommand(mark)
    })
  }

  const stop = () => clearTimeout(timer)
  document.addEventListener('input', onInput)
  document.addEventListener('compositionstart', stop)
  onScopeDispose(() => {
    stop()
    document.removeEventListener('input', onInput)
    document.removeEventListener('compositionstart', stop)
  })
}
