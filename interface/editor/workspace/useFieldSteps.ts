import type { MathfieldElement } from 'mathlive'
import { shallowRef } from 'vue'
import type { EditorSession } from './session'

/** Code, diagrams and formulas are written in fields with an undo of their own, which the toolbar's buttons use too. */
export function useFieldSteps(session: EditorSession) {
  const canRedo = shallowRef(false)
  session.onLeave(() => (canRedo.value = false))

  function focusedField(): HTMLTextAreaElement | MathfieldElement | null {
    const field = document.activeElement
    if (!field?.matches('textarea, math-field') || !session.page.value?.contains(field)) return null
    return field as HTMLTextAreaElement | MathfieldElement
  }

  return {
    canRedo,
    /** Call after every change of a field. */
    noteInput() {
      const field = focusedField()
      canRedo.value = !!field && ('canRedo' in field ? field.canRedo() : document.queryCommandEnabled('redo'))
    },
    /** False when the field has nothing to take back or repeat. */
    go(direction: 'undo' | 'redo'): boolean {
      const field = focusedField()
      // The web view's undo would go on into what was typed elsewhere.
      if (!field || !(direction === 'undo' ? session.history.isTyped(session.editingNodeId.value) : canRedo.value))
        return false
      if ('executeCommand' in field) field.executeCommand(direction)
      else document.execCommand(direction)
      return true
    },
  }
}
