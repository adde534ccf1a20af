/** Letters by their place on the keyboard: shortcuts work in the Russian layout too. */
export const letterOf = (event: KeyboardEvent) =>
  /^Key[A-Z]$/.test(event.code) ? event.code.slice(3).toLowerCase() : event.key.toLowerCase()

const fields = 'textarea, math-field, input:not([type=checkbox], [type=radio], [type=range], [type=color])'

/** The web view binds no keys to its own undo, and binds "select all" everywhere. */
export function installFieldKeys() {
  document.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.altKey || !(event.ctrlKey || event.metaKey)) return
    const target = event.target instanceof HTMLElement ? event.target : null
    const inText = target !== null && (target.isContentEditable || target.matches(fields))
    const letter = letterOf(event)
    if (inText && (letter === 'z' || letter === 'y')) {
      event.preventDefault()
      document.execCommand(letter === 'z' && !event.shiftKey ? 'undo' : 'redo')
    } else if (!inText && letter === 'a') {
      // It would mark the labels of buttons, and what is pasted next would miss its place.
      event.preventDefault()
    }
  })
  document.addEventListener('input', endRunAfterPause)
}

let pause: ReturnType<typeof setTimeout> | undefined

/** The web view takes back all that was typed since the caret was last placed: after a rest it is placed anew. */
function endRunAfterPause({ target, isComposing }: Event & { isComposing?: boolean }) {
  clearTimeout(pause)
  if (isComposing || !(target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement)) return
  pause = setTimeout(() => {
    const { selectionStart, selectionEnd, selectionDirection } = target
    if (selectionStart !== null && document.activeElement === target) {
      target.setSelectionRange(selectionStart, selectionEnd, selectionDirection ?? undefined)
    }
  }, 700)
}
