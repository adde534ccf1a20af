import type { CardBundle } from '@/document/types'
import { recordOf } from '../foreign'
import type { AiOperation, CellAddress, TextSelection } from '../types'

/** Which part of its card an answer is about. */

export const selectionOf = (operation: AiOperation): TextSelection | null =>
  operation.repeat_scope?.selection ??
  ((operation.result?.selection ?? recordOf(operation.result?.improvement).selection) as TextSelection | undefined) ??
  null

export const cellOf = (operation: AiOperation): (CellAddress & { node_id: string }) | null => {
  const cell = operation.repeat_scope?.table_cell ?? selectionOf(operation)?.table_cell
  const node = (cell as { node_id?: string } | undefined)?.node_id ?? selectionOf(operation)?.node_id
  const node_id = node ?? operation.target?.node_id
  return cell && node_id ? { node_id, row_id: cell.row_id, column_id: cell.column_id } : null
}

const nodeIdOf = (operation: AiOperation) =>
  cellOf(operation)?.node_id ??
  selectionOf(operation)?.node_id ??
  recordOf(operation.result?.source).node_id ??
  operation.target?.node_id

export const nodeOf = ({ document }: CardBundle, operation: AiOperation) =>
  document.nodes.find(({ id }) => id === nodeIdOf(operation))
