export type Paper = 'a4' | 'letter'
export type PaperOrientation = 'portrait' | 'landscape'

export interface PrintSettings {
  paper: Paper
  paperOrientation: PaperOrientation
  perPage: number
  /** Ids of the cards to print; empty means all. */
  cards: string[]
}

export interface PrintLayout {
  columns: number
  /** All lengths in millimetres. */
  pageWidth: number
  pageHeight: number
  padding: number
  gap: number
  shortSide: number
}

export interface CardSize {
  width: number
  height: number
}

const paperSizes: Record<Paper, readonly [number, number]> = { a4: [210, 297], letter: [215.9, 279.4] }
const pixelsPerMillimetre = 96 / 25.4

type Query = Record<string, string | null | undefined | (string | null)[]>

/** Reads the address's query; what it doesn't say, or says wrongly, has its usual value. */
export function printSettings(query: Query): PrintSettings {
  const value = (key: string) => {
    const found = query[key]
    return (Array.isArray(found) ? found[0] : found) ?? ''
  }
  const oneOf = <Value extends string>(key: string, allowed: readonly Value[], usual: Value): Value =>
    allowed.includes(value(key) as Value) ? (value(key) as Value) : usual
  return {
    paper: oneOf('paper', ['a4', 'letter'], 'a4'),
    paperOrientation: oneOf('paperOrientation', ['portrait', 'landscape'], 'portrait'),
    perPage: Number(oneOf('perPage', ['1', '2', '4', '6', '8', '12'], '4')),
    cards: value('cards')
      .split(',')
      .map((id) => id.trim())
      .filter(Boolean),
  }
}

export function sheetsOf<Item>(items: readonly Item[], perPage: number): Item[][] {
  return Array.from({ length: Math.ceil(items.length / perPage) }, (_, index) =>
    items.slice(index * perPage, (index + 1) * perPage),
  )
}

/** Finds the number of columns that lets the cards be largest. All cards of a print have one size. */
export function printLayout(cards: readonly CardSize[], settings: PrintSettings): PrintLayout {
  const { perPage, paper, paperOrientation } = settings
  const [short, long] = paperSizes[paper]
  const [pageWidth, pageHeight] = paperOrientation === 'landscape' ? [long, short] : [short, long]
  const padding = perPage === 1 ? 12 : perPage >= 8 ? 6 : 8
  const width = pageWidth - 2 * padding
  const height = pageHeight - 2 * padding

  const ratio = Math.max(
    1,
    ...cards.map((card) => Math.max(card.width, card.height) / Math.min(card.width, card.height)),
  )
  // The last sheet is measured full, so that a single leftover card doesn't decide.
  const missing = (perPage - (cards.length % perPage)) % perPage
  const repeated = Array.from({ length: missing }, (_, index) => cards[index % cards.length]!)
  const sheets = cards.length ? sheetsOf([...cards, ...repeated], perPage) : []

  let columns = Math.min(perPage, perPage >= 8 ? 4 : perPage === 1 ? 1 : 2)
  let shortSide = 1
  for (let count = 1; count <= perPage && sheets.length; count++) {
    const fitting = Math.min(...sheets.map((sheet) => shortSideOn(sheet, count, ratio, width, height)))
    if (fitting > shortSide) [columns, shortSide] = [count, fitting]
  }
  return { columns, pageWidth, pageHeight, padding, gap: 0, shortSide }
}

function shortSideOn(
  sheet: readonly CardSize[],
  columns: number,
  ratio: number,
  width: number,
  height: number,
): number {
  const widths: number[] = []
  const heights: number[] = []
  sheet.forEach((card, index) => {
    const landscape = card.width >= card.height
    const column = index % columns
    const row = Math.floor(index / columns)
    widths[column] = Math.max(widths[column] ?? 0, landscape ? ratio : 1)
    heights[row] = Math.max(heights[row] ?? 0, landscape ? 1 : ratio)
  })
  const sum = (sizes: number[]) => sizes.reduce((total, size) => total + size, 0)
  return Math.min(width / sum(widths), height / sum(heights))
}

export function shortSidePixels({ shortSide }: PrintLayout): number {
  return Math.floor(shortSide * pixelsPerMillimetre)
}

/** Where to cut: after the last card of a row, and below a card that has none beneath it. */
export function cutMarks(index: number, count: number, columns: number): { right: boolean; bottom: boolean } {
  return { right: (index + 1) % columns === 0 || index === count - 1, bottom: index + columns >= count }
}
