import { isDarkColor, tokenHex } from '../tokens'
import type { TableCell, TableNode } from '../types'

/** A cell's own background, if it has one, and the colour that its letters have on what lies behind them. */
export function cellColors({ style }: TableNode, cell: TableCell | undefined, header: boolean) {
  const headerColor = header ? (style.headerBackgroundColor ?? 'blue-muted') : undefined
  const background = tokenHex(cell?.backgroundColor ?? headerColor)
  // The usual dark text could not be read on a dark ground.
  const letters = isDarkColor(background ?? tokenHex(style.backgroundColor)) ? '#fff' : undefined
  return { background, letters }
}
