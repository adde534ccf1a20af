import type { Box } from '@/editor/model/blockGeometry'
import { leastColumn } from './surface'
import type { Grid, LayoutBlock, Relation, Unit } from './types'

/** What begins within so many rows of each other was put side by side. */
export const sameLine = 2.1
/** Cells by which the edges of one column may differ. */
const sameColumn = 2.1

export const isGrid = (unit: Unit): unit is Grid => 'rows' in unit

export const leavesOf = (unit: Unit): LayoutBlock[] =>
  isGrid(unit) ? unit.rows.flatMap((row) => row.flatMap((cell) => cell.flatMap(leavesOf))) : [unit]

/** Blocks below one another, as close as a heading is to its text. */
const joined = (units: Unit[]): Grid => ({ columns: [{ share: 1, least: 0 }], rows: [[units]], joined: true })

interface Item extends Box {
  unit: Unit
}

export const boxAround = (boxes: readonly Box[]): Box => {
  const [x, y] = [Math.min(...boxes.map((box) => box.x)), Math.min(...boxes.map((box) => box.y))]
  const right = Math.max(...boxes.map((box) => box.x + box.w))
  const bottom = Math.max(...boxes.map((box) => box.y + box.h))
  return { x, y, w: right - x, h: bottom - y }
}

const shared = (start: number, size: number, other: number, otherSize: number) =>
  Math.min(start + size, other + otherSize) - Math.max(start, other)
export const isBeside = (a: Box, b: Box) => shared(a.y, a.h, b.y, b.h) > Math.min(a.h, b.h) / 3
const isInColumn = (a: Box, b: Box) => shared(a.x, a.w, b.x, b.w) > 0.5

/** The sets of what hangs together in some way, directly or through others. */
export function hangingTogether<Part>(parts: readonly Part[], hang: (a: Part, b: Part) => boolean): Part[][] {
  let sets: Part[][] = []
  for (const part of parts) {
    const near = sets.filter((set) => set.some((other) => hang(other, part)))
    sets = [...sets.filter((set) => !near.includes(set)), [...near.flat(), part]]
  }
  return sets
}

const byPlace = (a: Box, b: Box) => a.y - b.y || a.x - b.x
const holds = ({ unit }: Item, ...types: LayoutBlock['type'][]) =>
  leavesOf(unit).some(({ type }) => types.includes(type))

/** The columns of what stands side by side on purpose. */
function columnsOf(band: Item[]): Item[][] | undefined {
  const columns = hangingTogether(band, isInColumn)
    .map((column) => column.toSorted(byPlace))
    .sort((a, b) => boxAround(a).x - boxAround(b).x)
  const tops = columns.map(([first]) => first!.y)
  if (columns.length < 2 || Math.max(...tops) - Math.min(...tops) > sameLine) return undefined
  // Around a picture, texts may run on in any way.
  const isIllustrated = columns.some(
    (column) => column.length === 1 && holds(column[0]!, 'image', 'diagram', 'table', 'code'),
  )
  const isGroup = band.some((item) => holds(item, 'group'))
  return isIllustrated && !isGroup && band.length > columns.length ? undefined : columns
}

/** Puts what stands below some columns into them, unless it has another place or width. */
function continued(columns: readonly Box[], items: readonly Item[]): Item[][] | undefined {
  const cells: Item[][] = columns.map(() => [])
  for (const item of items) {
    const met = columns.flatMap((column, index) => (isInColumn(column, item) ? [index] : []))
    const column = columns[met[0]!]
    if (met.length !== 1 || Math.abs(column!.x - item.x) > sameColumn || item.w > column!.w + sameColumn)
      return undefined
    // A short line at the foot of columns is more likely a remark on all of them.
    if (items.length === 1 && item.w < column!.w - sameColumn) return undefined
    cells[met[0]!]!.push(item)
  }
  return cells
}

function gridOf(rows: Item[][][]): Grid {
  const columns = rows[0]!.map((_, index) => boxAround(rows.flatMap((row) => row[index]!)))
  return {
    columns: columns.map(({ w }) => ({ share: w, least: Math.min(leastColumn, w) })),
    rows: rows.map((row) => row.map((cell) => cell.map(({ unit }) => unit))),
    own: true,
  }
}

/**
 * The blocks of a card as they have to be moved: a heading with its text, a picture with its caption, and what stands side
 * by side as one. The rest is free, and read in the order given.
 */
export function unitsOf(blocks: readonly LayoutBlock[], relations: readonly Relation[]): Unit[] {
  const ties = relations.filter((relation) => relation.joined)
  const isTied = (a: LayoutBlock, b: LayoutBlock) =>
    ties.some(({ before, after }) => [a.id, b.id].includes(before) && [a.id, b.id].includes(after))
  const items = hangingTogether(blocks, isTied)
    .map((set) => set.toSorted((a, b) => byPlace(a.source, b.source)))
    .map((set): Item => ({ ...boxAround(set.map(({ source }) => source)), unit: set[1] ? joined(set) : set[0]! }))
  const bands = hangingTogether(items, isBeside).sort((a, b) => boxAround(a).y - boxAround(b).y)

  const orderOf = (unit: Unit) => Math.min(...leavesOf(unit).map((block) => blocks.indexOf(block)))
  const found: { units: Unit[]; order: number }[] = []
  const add = (...units: Unit[]) => found.push({ units, order: Math.min(...units.map(orderOf)) })
  for (let at = 0; at < bands.length;) {
    const band = bands[at++]!
    const columns = columnsOf(band)
    if (!columns) {
      for (const { unit } of band) add(unit)
      continue
    }
    const rows = [columns]
    for (; bands[at]; at++) {
      const next = continued(columns.map(boxAround), bands[at]!)
      if (!next) break
      rows.push(next)
    }
    // A picture has its caption with it, and can as well stand above what it was put beside, unless that is columns.
    const isIllustration =
      columns.length === 2 &&
      columns.some((_, index) => {
        const [picture, ...more] = rows.flatMap((cells) => cells[index]!)
        return !more.length && holds(picture!, 'image')
      })
    add(...(isIllustration ? rows.flat(2).map(({ unit }) => unit) : [gridOf(rows)]))
  }
  return found.sort((a, b) => a.order - b.order).flatMap(({ units }) => units)
}
