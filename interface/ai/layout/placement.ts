import { overlaps, type Box } from '@/editor/model/blockGeometry'
import type { Recipe } from './recipes'
import { leastColumn, margin, pageCells, panelInset, usableCells } from './surface'
import type { Candidate, Grid, LayoutBlock, LayoutInput, Placed, Sample, Unit } from './types'
import { isGrid, leavesOf } from './units'

/** Where the words of blocks begin from the left, and how wide they are. */
interface Lane {
  x: number
  w: number
}

export type SampleOf = (block: LayoutBlock, w: number, recipe: Recipe) => Sample | undefined

/** Between a heading and its text, and a picture and its caption. */
const joinedGap = 1

const insetOf = ({ panel }: LayoutBlock) => (panel ? panelInset : 0)

/** What stands beside the parts of a group belongs to one of them, and keeps its distance. */
const isBesideGroup = ({ own, rows }: Grid) =>
  !!own && rows.flat(2).some((unit) => !isGrid(unit) && unit.type === 'group')

/** Where the columns of a grid lie. A column of nothing but pictures is as wide as they are. */
function lanesOf(grid: Grid, { x: start, w: width }: Lane, gap: number): Lane[] | undefined {
  const { columns, rows } = grid
  const inColumns = columns.map((_, index) => rows.flatMap((row) => row[index]!.flatMap(leavesOf)))
  const widestInset = (index: number) => Math.max(0, ...inColumns[index]!.map(insetOf))
  // Some can't leave their place between the lines of the grid.
  const widest = (blocks: readonly LayoutBlock[]) =>
    Math.ceil(Math.max(0, ...blocks.map(({ source: { x, w } }) => w + Math.abs((x - margin) % 1))) - 0.001)
  if (grid.joined) {
    // A caption is no wider than its picture, and moves with it.
    const w = widest(inColumns[0]!.filter(({ rigid }) => rigid))
    return w < leastColumn || w > width ? [{ x: start, w: width }] : [{ x: start + Math.floor((width - w) / 2), w }]
  }
  const own = inColumns.map((blocks) => (blocks.every(({ rigid }) => rigid) ? widest(blocks) : undefined))
  const gutters = columns.slice(1).map((_, index) => gap + widestInset(index) + widestInset(index + 1))
  const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)
  const flexible = columns.flatMap(({ share, least }, index) =>
    own[index] === undefined ? [{ index, share, least }] : [],
  )
  let free = width - sum(gutters) - sum(own.map((w) => w ?? 0))
  const widths = [...own]
  // The narrowest first, so that what it needs over its share is taken from the others.
  flexible.sort((a, b) => a.share / a.least - b.share / b.least)
  while (flexible.length) {
    const { index, share, least } = flexible[0]!
    const w = flexible.length > 1 ? Math.round((free * share) / sum(flexible.map((column) => column.share))) : free
    const most = isBesideGroup(grid) ? share : Infinity
    widths[index] = Math.max(Math.min(w, most), columns.length > 1 ? Math.floor(least) : 0)
    free -= widths[index]
    flexible.shift()
  }
  if (free < -0.001) return undefined
  let x = start
  return columns.map((_, index) => {
    const lane = { x, w: widths[index]! }
    x += lane.w + (gutters[index] ?? 0)
    return lane
  })
}

type Lanes = Map<Unit, Lane[]>

/** Finds the columns of all grids in some units, or that one has no room for its own. */
function spread(units: readonly Unit[], lane: Lane, gap: number, found: Lanes): boolean {
  return units.filter(isGrid).every((grid) => {
    const lanes = lanesOf(grid, lane, gap)
    if (!lanes) return false
    found.set(grid, lanes)
    return grid.rows.every((row) => row.every((cell, index) => spread(cell, lanes[index]!, gap, found)))
  })
}

const wholePage = ({ orientation }: Recipe): Lane => ({ x: margin, w: usableCells(orientation).w })

/** Each block with the width that a recipe gives it. */
export function widthsIn(recipe: Recipe, gap: number): { block: LayoutBlock; w: number }[] {
  const lanes: Lanes = new Map()
  if (!spread(recipe.units, wholePage(recipe), gap, lanes)) return []
  const widths = (units: readonly Unit[], w: number): { block: LayoutBlock; w: number }[] =>
    units.flatMap((unit) =>
      isGrid(unit)
        ? unit.rows.flatMap((row) => row.flatMap((cell, index) => widths(cell, lanes.get(unit)![index]!.w)))
        : { block: unit, w },
    )
  return widths(recipe.units, wholePage(recipe).w)
}

/** A rigid block keeps its place between the lines of the grid, as some of its parts can't leave them. */
const onGridOf = (source: number, wanted: number) => source + Math.ceil(wanted - source - 0.001)

const topOf = (units: readonly Unit[]) => Math.min(...units.flatMap(leavesOf).map(({ source }) => source.y))

/** Fills a recipe with blocks, or answers nothing when they don't fit the page. */
export function place(input: LayoutInput, recipe: Recipe, gap: number, sampleOf: SampleOf): Candidate | undefined {
  const lanes: Lanes = new Map()
  if (!spread(recipe.units, wholePage(recipe), gap, lanes)) return undefined
  const bottom = pageCells(recipe.orientation).rows - margin
  const locked = input.blocks.filter((block) => block.locked)
  const samples = new Map<string, Sample>()
  for (const { block, w } of widthsIn(recipe, gap)) {
    if (block.locked) continue
    if (block.rigid) {
      if (block.source.w > w + 0.001) return undefined
      continue
    }
    const sample = sampleOf(block, w, recipe)
    if (!sample?.fits) return undefined
    samples.set(block.id, sample)
  }

  const heights = new Map([...samples].map(([id, { h }]) => [id, h]))
  const attempt = (): Map<string, Placed> | undefined => {
    const places = new Map<string, Placed>(locked.map(({ id, source }) => [id, { box: source }]))
    return fill(recipe.units, wholePage(recipe), margin, gap) === undefined ? undefined : places

    /** Answers where the next unit can begin. */
    function fill(units: readonly Unit[], lane: Lane, start: number, between: number): number | undefined {
      let end: number | undefined = start
      for (const unit of units) {
        end = isGrid(unit) ? fillGrid(unit, end) : put(unit, lane, end)
        if (end === undefined) return undefined
        end += between
      }
      return units.length ? end - between + gap : start
    }

    function fillGrid(grid: Grid, start: number): number | undefined {
      let top = start
      for (const row of grid.rows) {
        const ends = row.map((cell, index) => {
          const lane = lanes.get(grid)![index]!
          if (!isBesideGroup(grid)) return fill(cell, lane, top, grid.joined ? joinedGap : gap)
          return cell.reduce<number | undefined>((end, unit) => {
            const own = top + topOf([unit]) - topOf(row.flat())
            return end === undefined ? end : fill([unit], lane, Math.max(end, own), gap)
          }, top)
        })
        if (ends.includes(undefined)) return undefined
        top = Math.max(top, ...(ends as number[]))
      }
      return top - gap
    }

    function put(block: LayoutBlock, { x, w }: Lane, start: number): number | undefined {
      if (block.locked) return start - gap
      const inset = insetOf(block)
      const y = start > margin ? start + inset : start
      const sample = samples.get(block.id)
      let box: Box
      if (sample) {
        box = { x: x - inset, y: y - inset, w: w + 2 * inset, h: heights.get(block.id)! + 2 * inset }
      } else {
        const { source } = block
        const middle = x + Math.floor((w - source.w) / 2)
        box = { ...source, x: onGridOf(source.x, middle), y: onGridOf(source.y, y) }
        if (box.x + box.w > x + w + 0.001) box.x--
      }
      for (let again = true; again;) {
        again = false
        for (const { source } of locked) {
          const around = { x: source.x - gap, y: source.y - gap, w: source.w + 2 * gap, h: source.h + 2 * gap }
          if (!overlaps(box, around)) continue
          box.y = onGridOf(box.y, around.y + around.h)
          again = true
        }
      }
      if (box.y + box.h - inset > bottom + 0.001) return undefined
      places.set(block.id, { box, sample })
      return box.y + box.h
    }
  }

  let places = attempt()
  if (!places) return undefined
  // Diagrams take what is left: they are read the better the larger they are.
  for (const [id, { h, mostH }] of samples) {
    for (let height = mostH; height > h; height--) {
      heights.set(id, height)
      const grown = attempt()
      if (!grown) continue
      places = grown
      break
    }
    if (places.get(id)!.box.h < heights.get(id)!) heights.set(id, h)
  }
  return { recipe: recipe.name, orientation: recipe.orientation, gap, places }
}
