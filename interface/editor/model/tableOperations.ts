import { newIdentifier } from '@/document/identifiers'
import { richTextToPlain, sanitizeRichText } from '@/document/richText'
import type { TableCell, TableNode } from '@/document/types'
import type { TableCellAddress } from '@/document/rendererTypes'
import { cellWords } from './pasteFormats'

const average = (sizes: readonly (number | undefined)[]) =>
  sizes.length ? sizes.reduce<number>((sum, size) => sum + (size ?? 1), 0) / sizes.length : 1

const emptyCopy = ({ html: _html, ...cell }: TableCell, columnId = cell.columnId): TableCell => ({
  ...cell,
  columnId,
  text: '',
})

export function addTableRow(table: TableNode, afterRowId?: string) {
  const found = table.content.rows.findIndex((row) => row.id === afterRowId)
  const model = table.content.rows[found] ?? table.content.rows.at(-1)
  const cells = table.content.columns.map(({ id }) => {
    const cell = model?.cells.find((each) => each.columnId === id)
    return cell ? emptyCopy(cell) : { columnId: id, text: '', wrapMode: 'syllables' as const }
  })
  const height = found < 0 ? average(table.content.rows.map((row) => row.height)) : table.content.rows[found]!.height
  table.content.rows.splice(found < 0 ? table.content.rows.length : found + 1, 0, {
    id: newIdentifier('row'),
    height: height ?? 1,
    cells,
  })
}

export function addTableColumn(table: TableNode, afterColumnId?: string) {
  const found = table.content.columns.findIndex((column) => column.id === afterColumnId)
  const column = { id: newIdentifier('col'), width: average(table.content.columns.map((each) => each.width)) }
  for (const row of table.content.rows) {
    const model = row.cells.find((cell) => cell.columnId === afterColumnId) ?? row.cells.at(-1)
    row.cells.push(model ? emptyCopy(model, column.id) : { columnId: column.id, text: '', wrapMode: 'syllables' })
  }
  table.content.columns.splice(found < 0 ? table.content.columns.length : found + 1, 0, column)
}

export function removeTableRow(table: TableNode, rowId?: string) {
  if (table.content.rows.length <= 1) return
  const found = table.content.rows.findIndex((row) => row.id === rowId)
  table.content.rows.splice(found < 0 ? table.content.rows.length - 1 : found, 1)
}

export function removeTableColumn(table: TableNode, columnId?: string) {
  if (table.content.columns.length <= 1) return
  const found = table.content.columns.findIndex((column) => column.id === columnId)
  const [removed] = table.content.columns.splice(found < 0 ? table.content.columns.length - 1 : found, 1)
  for (const row of table.content.rows) row.cells = row.cells.filter((cell) => cell.columnId !== removed!.id)
}

export function equalizeTableColumns(table: TableNode) {
  const { columns } = table.content
  if (columns.every((column) => column.width === columns[0]!.width)) return
  for (const column of columns) column.width = 1
}

export function setCellHtml(table: TableNode, rowId: string, columnId: string, html: string) {
  const cell = findCell(table, rowId, columnId)
  if (!cell) return
  cell.html = sanitizeRichText(html)
  cell.text = richTextToPlain(cell.html)
}

export const findCell = (table: TableNode, rowId: string, columnId: string) =>
  table.content.rows.find((row) => row.id === rowId)?.cells.find((cell) => cell.columnId === columnId)

/** Every cell of the rectangle between two cells. */
export function cellRange(table: TableNode, from: TableCellAddress, to: TableCellAddress): TableCellAddress[] {
  const span = (list: readonly { id: string }[], a: string, b: string) => {
    const ends = [list.findIndex(({ id }) => id === a), list.findIndex(({ id }) => id === b)].sort((x, y) => x - y)
    return list.slice(ends[0]!, ends[1]! + 1)
  }
  return span(table.content.rows, from.rowId, to.rowId).flatMap((row) =>
    span(table.content.columns, from.columnId, to.columnId).map((column) => ({
      nodeId: table.id,
      rowId: row.id,
      columnId: column.id,
    })),
  )
}

/** Fills cells rightwards and downwards from one cell; what the table can't hold is reported as dropped. */
export function fillCells(table: TableNode, from: TableCellAddress, values: readonly (readonly string[])[]) {
  const firstRow = table.content.rows.findIndex((row) => row.id === from.rowId)
  const firstColumn = table.content.columns.findIndex((column) => column.id === from.columnId)
  const filled: TableCellAddress[] = []
  let dropped = false
  values.forEach((line, rowOffset) =>
    line.forEach((text, columnOffset) => {
      const row = table.content.rows[firstRow + rowOffset]
      const column = table.content.columns[firstColumn + columnOffset]
      const cell = row && column && findCell(table, row.id, column.id)
      if (!cell) return void (dropped = true)
      delete cell.html
      Object.assign(cell, cellWords(text))
      filled.push({ nodeId: table.id, rowId: row.id, columnId: column.id })
    }),
  )
  return { filled, dropped }
}
