import { letterOf } from '@/shared/fieldKeys'

/** What a key press in the editor means; nothing for keys that belong to the element they were pressed in. */
export type Shortcut =
  | { kind: 'save' | 'undo' | 'redo' | 'group' | 'ungroup' | 'duplicate' | 'remove' }
  | { kind: 'move'; x: number; y: number }
  | { kind: 'write'; letter: string }

const arrows: Record<string, readonly [number, number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

export function shortcutOf(event: KeyboardEvent): Shortcut | null {
  if (event.defaultPrevented || event.isComposing || event.altKey) return null
  const target = event.target instanceof HTMLElement ? event.target : null
  const command = event.ctrlKey || event.metaKey
  const letter = letterOf(event)
  const inBlockList = target?.closest('.block-list')
  if (!inBlockList && target?.closest('[data-editor-shortcuts-ignore], [role="menu"], [role="listbox"]')) return null
  if (command && letter === 's') return { kind: 'save' }

  const field = target?.closest('input, textarea, select, math-field') != null
  const text = target?.isContentEditable === true
  const history = command && (letter === 'z' || letter === 'y')
  const back = letter === 'z' && !event.shiftKey
  if (history && !field && !text) return { kind: back ? 'undo' : 'redo' }
  if (inBlockList) return null
  if (command && letter === 'd' && !field) return { kind: 'duplicate' }
  if (field || text) return null
  if (command && letter === 'g') return { kind: event.shiftKey ? 'ungroup' : 'group' }
  const letterKey = !command && event.key !== ' ' && [...event.key].length === 1
  // A letter on a tool of the block is meant for its text: the Tab key led away from it.
  if (letterKey && !target?.closest('button:not([role="toolbar"] *), a')) return { kind: 'write', letter: event.key }
  // Keys pressed on a tool are meant for the tool: they must not remove the block it belongs to.
  if (command || target?.closest('[role="toolbar"]')) return null
  const arrow = arrows[event.key]
  const step = event.shiftKey ? 5 : 1
  if (arrow) return { kind: 'move', x: arrow[0] * step, y: arrow[1] * step }
  return event.key === 'Delete' || event.key === 'Backspace' ? { kind: 'remove' } : null
}
