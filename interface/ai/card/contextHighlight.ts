import type { CellAddress } from '../types'
import { indexText, rangeOfSpan, sliceOf, type Span } from './textIndex'

const name = 'sorvela-ai-context-selection'

/** A part of the card that an answer is about. */
export interface ContextPlace {
  nodeId: string
  cell?: CellAddress | null
  words?: (Span & { text: string }) | null
}

/** Marks words or a cell on the page. The marks are not the card's, which knows nothing of them. */
export function createContextHighlight(page: () => Element | null) {
  let marked: Element | undefined

  function clear() {
    CSS.highlights?.delete(name)
    marked?.classList.remove('ai-context-cell', 'ai-context-words')
    marked = undefined
  }

  /** Answers false when there is nothing smaller than the block to mark. */
  function show({ nodeId, cell, words }: ContextPlace): boolean {
    clear()
    const block = page()?.querySelector(`[data-card-node-id="${CSS.escape(nodeId)}"]`)
    const place = cell && `[data-row-id="${CSS.escape(cell.row_id)}"][data-column-id="${CSS.escape(cell.column_id)}"]`
    const part = place ? block?.querySelector(place) : block
    if (!part || !(words || cell)) return false
    const index = words && indexText(part)
    const range = index && sliceOf(index, words) === words.text ? rangeOfSpan(index, words) : undefined
    if (!range && !cell) return false
    marked = part
    if (range && CSS.highlights) {
      part.classList.add('ai-context-words')
      CSS.highlights.set(name, new Highlight(range))
    } else part.classList.add('ai-context-cell')
    return true
  }

  return { show, clear }
}
