import { onScopeDispose, shallowRef, type Ref } from 'vue'
import type { TextStyle } from '@/document/types'
import { placeCaretAtEnd } from '../text/richTextDom'
import { readSelection, showSelection } from '../text/selectedText'
import { TextHistory, type TextState } from '../text/textHistory'
import { isNodeType, type EditorSession } from './session'

/** What a text block remembers of its formatting goes back and forth with the text. */
const lookOf = ({ align, color, highlightColor, blockFormat, inlineFormat, listFormat, selectedAlign }: TextStyle) => ({
  align,
  color,
  highlightColor,
  blockFormat,
  inlineFormat,
  listFormat,
  selectedAlign,
})
type Look = ReturnType<typeof lookOf> | null

/** The steps of the text being written, from opening its block to leaving it. */
export function useTextSteps(
  session: EditorSession,
  root: Readonly<Ref<HTMLElement | null>>,
  caret: () => Range | null,
  restored: (look: Look) => void,
) {
  const canRedo = shallowRef(false)
  const history = new TextHistory<Look>(read)
  let formatting = false

  function read(element = root.value): TextState<Look> | null {
    if (!element) return null
    const place = element === root.value ? caret() : null
    const node = session.editingNode.value
    return {
      root: element,
      html: element.innerHTML,
      selection: place && readSelection(element, place),
      look: isNodeType(node, 'text') ? lookOf(node.style) : null,
      cardStep: session.history.position,
    }
  }

  function beforeChange(...change: Parameters<typeof history.beforeChange>) {
    history.beforeChange(...change)
    canRedo.value = false
  }

  function onBeforeInput(event: InputEvent) {
    const { inputType, target, data } = event
    // The web view has one undo for all fields: from the title it would go on into the text.
    if (inputType.startsWith('history') && (target as HTMLElement).matches('.card-rich-text'))
      return event.preventDefault()
    if (target !== root.value || formatting) return
    if (/^insert(Composition)?Text$/.test(inputType)) beforeChange('typing', data === ' ')
    else beforeChange(inputType.startsWith('delete') ? 'deleting' : 'other')
  }

  function onKey({ key }: KeyboardEvent) {
    if (/^(Arrow|Home|End|Page)/.test(key)) history.endStep()
  }

  document.addEventListener('beforeinput', onBeforeInput, true)
  document.addEventListener('keydown', onKey, true)
  document.addEventListener('pointerdown', history.endStep, true)
  onScopeDispose(() => {
    document.removeEventListener('beforeinput', onBeforeInput, true)
    document.removeEventListener('keydown', onKey, true)
    document.removeEventListener('pointerdown', history.endStep, true)
  })
  session.onLeave(() => {
    history.clear()
    canRedo.value = false
  })

  return {
    canRedo,
    joinLast: () => history.joinLast(),
    /** Runs a change of the text that isn't typed; it is one step. */
    during(change: () => void) {
      beforeChange('other')
      formatting = true
      change()
      formatting = false
    },
    /** Takes the text a step back or forth; false when there is none. */
    go(direction: 'undo' | 'redo'): boolean {
      const states = history[direction](session.history.position)
      for (const { root, html, selection, look } of states) {
        root.innerHTML = html
        root.focus({ preventScroll: true })
        if (selection) showSelection(root, selection)
        else placeCaretAtEnd(root)
        restored(look)
      }
      canRedo.value = history.canRedo()
      return states.length > 0
    },
  }
}
