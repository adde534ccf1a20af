import { computed, nextTick, onScopeDispose, shallowRef, watch, type Ref } from 'vue'
import { gridCell } from '@/document/page'
import { pageBox } from '../model/blockGeometry'
import { keyboardShift, type Span } from '../model/toolbarLayout'
import { keyboardHeight, type Viewport } from '../model/viewport'
import type { EditorSession } from './session'

interface Surroundings {
  viewport: Readonly<Ref<Viewport>>
  stage: Readonly<Ref<HTMLElement | null>>
  /** The page's place in the stage. */
  area: Readonly<Ref<HTMLElement | null>>
}

function caretLine(): DOMRect | undefined {
  const selection = getSelection()
  if (!selection?.rangeCount) return
  const line = selection.getRangeAt(0).getClientRects()[0]
  const around = selection.focusNode instanceof Element ? selection.focusNode : selection.focusNode?.parentElement
  return line ?? around?.getBoundingClientRect()
}

/** Keeps what is being written in sight while an on-screen keyboard covers a part of the page. */
export function useKeyboardRoom(session: EditorSession, { viewport, stage, area }: Surroundings) {
  const shift = shallowRef(0)
  /** The keyboard for formulas is a part of the page. */
  const formulaKeys = shallowRef(0)
  const keyboard = computed(() => Math.max(formulaKeys.value, keyboardHeight(viewport.value)))
  /** How much of the stage lies under the keyboard. */
  const covered = shallowRef(0)

  function place() {
    const field = document.activeElement
    const node = session.editingNode.value
    const box = stage.value?.getBoundingClientRect()
    const { visualOffsetTop, visualHeight, layoutHeight } = viewport.value
    const edge = Math.min(visualOffsetTop + visualHeight, layoutHeight - formulaKeys.value)
    covered.value = keyboard.value && box ? Math.max(0, box.bottom - edge) : 0
    if (!covered.value || !box || !node || !field?.closest(`[data-card-node-id="${node.id}"]`)) {
      shift.value = 0
      return
    }
    const top = area.value!.getBoundingClientRect().top + shift.value
    const { y, h } = pageBox(node)
    const scale = gridCell * session.zoom.value
    const inArea = ({ top: from, bottom: to }: { top: number; bottom: number }): Span => ({
      from: from - top + shift.value,
      to: to - top + shift.value,
    })
    const line = field.matches('[contenteditable]') ? caretLine() : undefined
    const room = { from: box.top - top, to: edge - top }
    shift.value = keyboardShift({ from: y * scale, to: (y + h) * scale }, line ? inArea(line) : null, room)
  }

  const placeSoon = () => nextTick(place)
  watch([keyboard, session.editingNodeId, session.zoom], placeSoon)
  const followFormulaKeys = () => {
    const { visible, boundingRect } = window.mathVirtualKeyboard
    formulaKeys.value = visible ? boundingRect.height : 0
  }
  const onWriting = () => {
    // It comes with the first formula that is written.
    window.mathVirtualKeyboard?.addEventListener('geometrychange', followFormulaKeys)
    if (keyboard.value) placeSoon()
  }
  for (const type of ['selectionchange', 'focusin']) document.addEventListener(type, onWriting)
  onScopeDispose(() => {
    window.mathVirtualKeyboard?.removeEventListener('geometrychange', followFormulaKeys)
    for (const type of ['selectionchange', 'focusin']) document.removeEventListener(type, onWriting)
  })
  return { shift, covered }
}
