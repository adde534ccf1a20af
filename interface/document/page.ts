import type { CardDocument, CardGrid, CardPage, Orientation } from './types'

export const gridCell = 20

const longSide = 1340
const shortSide = 900

export function standardPage(orientation: Orientation, fill = 'white'): CardPage {
  const [width, height] = orientation === 'portrait' ? [shortSide, longSide] : [longSide, shortSide]
  return { orientation, width, height, background: { fill, opacity: 'solid' } }
}

/** Cards made elsewhere may come without a page, or without its size, which everything that shows them reads. */
export function withPage<Document extends { card?: Partial<CardPage> | null }>(document: Document) {
  const { card } = document
  if (card?.width && card.height) return document as Document & { card: CardPage }
  return {
    ...document,
    card: {
      ...standardPage(card?.orientation ?? 'portrait'),
      ...(card?.background && { background: card.background }),
    },
  }
}

/** One cell less than the page holds: half a cell of margin stays free on every side. */
export function gridColumns(page: { width: number }): number {
  return Math.round(page.width / gridCell) - 1
}

export function gridRows(page: { height: number }): number {
  return Math.round(page.height / gridCell) - 1
}

export function standardGrid(page: CardPage): CardGrid {
  return { columns: gridColumns(page), rowHeight: gridCell, gap: 0 }
}

export function hasStandardPage({ card }: CardDocument): boolean {
  const { width, height } = standardPage(card.orientation)
  return card.width === width && card.height === height
}

export function hasStandardGrid(document: CardDocument): boolean {
  const { columns, rowHeight, gap } = document.grid ?? {}
  return columns === gridColumns(document.card) && rowHeight === gridCell && gap === 0
}

/** Shapes and drawings may use the whole page, other blocks only the grid inside its margin. */
export function cellBounds(document: Pick<CardDocument, 'card'>, type: string): { columns: number; rows: number } {
  const { card } = document
  return type === 'shape' || type === 'drawing'
    ? { columns: Math.floor(card.width / gridCell), rows: Math.floor(card.height / gridCell) }
    : { columns: gridColumns(card), rows: gridRows(card) }
}
