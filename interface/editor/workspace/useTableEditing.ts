import { computed, nextTick, shallowRef } from 'vue'
import type { TableCellAddress } from '@/document/rendererTypes'
import { resizeBoundary } from '@/document/render/tableSizes'
import type { CardNode, TableCell, TableNode } from '@/document/types'
import * as table from '../model/tableOperations'
import { focusText, placeCaretAtEnd } from '../text/richTextDom'
import { isNodeType, type EditorSession } from './session'
import type { BlockGestures } from './useBlockGestures'
import type { TextEditing } from './useTextEditing'

export type TableEditing = ReturnType<typeof useTableEditing>

/** Rows, columns and cells of the table whose inner editor is open. */
export function useTableEditing(session: EditorSession, text: TextEditing, gestures: BlockGestures) {
  const { selectedCells, cellAnchor } = session
  const sizes = shallowRef<{ nodeId: string; key: 'columns' | 'rows'; values: number[] } | null>(null)

  const node = computed(() => (isNodeType(session.editingNode.value, 'table') ? session.editingNode.value : null))
  const currentCell = computed(() => text.cell.value ?? selectedCells.value[0] ?? null)

  const change = (edit: (draft: TableNode) => void) => {
    if (node.value) session.updateNode(node.value.id, 'table', edit)
  }

  const sameCell = (a: TableCellAddress, b: TableCellAddress) => a.rowId === b.rowId && a.columnId === b.columnId

  function cellUnder(event: PointerEvent): TableCellAddress | null {
    const element = document.elementFromPoint(event.clientX, event.clientY)?.closest<HTMLElement>('.card-table-cell')
    const { rowId, columnId } = element?.dataset ?? {}
    return node.value && rowId && columnId ? { nodeId: node.value.id, rowId, columnId } : null
  }

  /** A press in a cell is meant for its text, too; a drag selects letters until it reaches another cell. */
  function pressText(cell: TableCellAddress, event: PointerEvent) {
    const writing = text.cell.value
    if (event.shiftKey && writing && sameCell(writing, cell)) return
    if (event.shiftKey) event.preventDefault()
    pressCell(cell, event)
    const beside = event.target as HTMLElement
    const content =
      beside.matches('.card-table-cell') && beside.querySelector<HTMLElement>(':scope > [contenteditable]')
    if (content && !event.shiftKey) focusText(content, event.clientX, event.clientY)
  }

  function pressCell(cell: TableCellAddress, event: PointerEvent) {
    if (event.button !== 0 || cell.nodeId !== node.value?.id) return
    event.stopPropagation()
    const before = selectedCells.value
    if (event.shiftKey) {
      const rest = before.filter((each) => !sameCell(each, cell))
      selectedCells.value = rest.length < before.length ? rest : [...before, cell]
      return
    }
    selectedCells.value = [cell]
    cellAnchor.value = cell
    gestures.follow(
      event,
      (move) => {
        const over = cellUnder(move)
        if (over && node.value) selectedCells.value = table.cellRange(node.value, cell, over)
      },
      (kept) => {
        if (!kept) selectedCells.value = before
        // What is typed next must not replace the words that the drag ran over.
        else if (selectedCells.value.length > 1) document.getSelection()?.collapseToStart()
      },
    )
  }

  function selectCell(cell: TableCellAddress) {
    selectedCells.value = [cell]
    cellAnchor.value = cell
  }

  /**
   * Writing a table goes from cell to cell; backwards the key also reaches the buttons that select cells. After the last
   * text come the block's tools, past the buttons that are hard to see. Code has its own use for the key.
   */
  function onTab(event: KeyboardEvent) {
    const field = event.target as HTMLElement
    if (event.shiftKey || event.ctrlKey || event.altKey) return
    if (field.matches('.card-code-text')) document.execCommand('insertText', false, '\t')
    else if (field.isContentEditable) {
      const cells = [...session.page.value!.querySelectorAll<HTMLElement>('.card-table-cell [contenteditable]')]
      const next = field.closest('.card-table-cell') && cells[cells.indexOf(field) + 1]
      const tool = document.querySelector<HTMLElement>('.block-toolbar__tools button:not(:disabled)')
      ;(next || tool)?.focus({ preventScroll: true })
      if (next) placeCaretAtEnd(next)
    } else return
    event.preventDefault()
  }

  /** Writing goes on in the cell that takes the place of the removed one. */
  async function remove(edit: typeof table.removeTableRow | typeof table.removeTableColumn, key: 'rowId' | 'columnId') {
    const [before, cell] = [node.value, currentCell.value]
    change((draft) => edit(draft, cell?.[key]))
    if (!before || !cell || !node.value) return
    const { rows, columns } = node.value.content
    const stay = <Part extends { id: string }>(old: readonly Part[], now: readonly Part[], id: string) =>
      (now.find((part) => part.id === id) ?? now[old.findIndex((part) => part.id === id)] ?? now.at(-1)!).id
    const rowId = stay(before.content.rows, rows, cell.rowId)
    const columnId = stay(before.content.columns, columns, cell.columnId)
    const next = { nodeId: before.id, rowId, columnId }
    selectCell(next)
    await nextTick()
    text.resume(before.id, next)
  }

  function resize(target: CardNode, key: 'columns' | 'rows', boundary: number, fraction: number) {
    if (!isNodeType(target, 'table')) return
    const values = resizeBoundary(sizesOf(target, key), boundary, fraction)
    session.updateNode(target.id, 'table', (draft) => setSizes(draft, key, values))
  }

  /** The border follows the pointer; the card learns of it once, on release. */
  function dragBoundary(target: CardNode, key: 'columns' | 'rows', boundary: number, event: PointerEvent) {
    if (!isNodeType(target, 'table') || event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    const length = (key === 'columns' ? target.w : target.h) * 20 * session.zoom.value
    const start = key === 'columns' ? event.clientX : event.clientY
    gestures.follow(
      event,
      (move) => {
        const offset = ((key === 'columns' ? move.clientX : move.clientY) - start) / length
        sizes.value = { nodeId: target.id, key, values: resizeBoundary(sizesOf(target, key), boundary, offset) }
      },
      (kept) => {
        const result = sizes.value
        sizes.value = null
        if (kept && result) session.updateNode(target.id, 'table', (draft) => setSizes(draft, key, result.values))
      },
    )
  }

  return {
    node,
    pressCell,
    pressText,
    onTab,
    selectCell,
    focusCell(cell: TableCellAddress, event: FocusEvent) {
      text.cellFocus(cell, event)
      if (!selectedCells.value.some((each) => sameCell(each, cell))) selectCell(cell)
    },
    dragBoundary,
    resize,
    /** The table as it looks while one of its borders is dragged. */
    shown(target: CardNode): CardNode {
      if (sizes.value?.nodeId !== target.id || !isNodeType(target, 'table')) return target
      const draft = { ...target, content: { ...target.content } }
      setSizes(draft, sizes.value.key, sizes.value.values)
      return draft
    },
    addRow: () => change((draft) => table.addTableRow(draft, currentCell.value?.rowId)),
    addColumn: () => change((draft) => table.addTableColumn(draft, currentCell.value?.columnId)),
    removeRow: () => remove(table.removeTableRow, 'rowId'),
    removeColumn: () => remove(table.removeTableColumn, 'columnId'),
    equalizeColumns: () => change(table.equalizeTableColumns),
    setHeaderRow: (on: boolean) => change((draft) => (draft.style.headerRow = on)),
    updateCells(edit: (cell: TableCell) => void) {
      const cells = selectedCells.value
      change((draft) => {
        for (const { rowId, columnId } of cells) {
          const cell = table.findCell(draft, rowId, columnId)
          if (cell) edit(cell)
        }
      })
    },
  }
}

const sizesOf = (node: TableNode, key: 'columns' | 'rows') =>
  key === 'columns' ? node.content.columns.map((column) => column.width) : node.content.rows.map((row) => row.height)

function setSizes(draft: TableNode, key: 'columns' | 'rows', values: readonly number[]) {
  if (key === 'columns')
    draft.content.columns = draft.content.columns.map((column, index) => ({ ...column, width: values[index] }))
  else draft.content.rows = draft.content.rows.map((row, index) => ({ ...row, height: values[index] }))
}
