import { overlaps, type Box } from '@/editor/model/blockGeometry'
import type { Column, Recipe } from './recipes'
import { leastColumn, margin, pageCells, panelInset, usableCells } from './surface'
import type { Candidate, LayoutBlock, LayoutInput, Placed, Sample } from './types'

interface Lane {
  x: number
  w: number
  blocks: LayoutBlock[]
}

export type SampleOf = (block: LayoutBlock, w: number, recipe: Recipe) => Sample | undefined

const insetOf = ({ panel }: LayoutBlock) => (panel ? panelInset : 0)
const widestInset = ({ blocks }: Column) => Math.max(0, ...blocks.map(insetOf))

/** Where the columns of a band lie. A column of nothing but pictures is as wide as they are. */
export function lanesOf(recipe: Recipe, band: readonly Column[], gap: number): Lane[] | undefined {
  const { w: usable } = usableCells(recipe.orientation)
  const own = ({ blocks }: Column) =>
    blocks.every(({ rigid }) => rigid) ? Math.ceil(Math.max(...blocks.map(({ source }) => source.w))) : undefined
  const gutters = band.slice(1).map((column, index) => gap + widestInset(band[index]!) + widestInset(column))
  const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)
  const free = usable - sum(gutters) - sum(band.map((column) => own(column) ?? 0))
  const shares = sum(band.map((column) => (own(column) === undefined ? column.share : 0)))
  const last = band.findLastIndex((column) => own(column) === undefined)
  let x = margin
  let left = free
  const lanes: Lane[] = []
  for (const [index, column] of band.entries()) {
    const flexible = index === last ? left : Math.round((free * column.share) / shares)
    const w = own(column) ?? flexible
    if (own(column) === undefined) {
      left -= w
      if (band.length > 1 && w < leastColumn) return undefined
    }
    if (x + w > margin + usable + 0.001) return undefined
    lanes.push({ x, w, blocks: column.blocks })
    x += w + (gutters[index] ?? 0)
  }
  return lanes
}

/** A rigid block keeps its place between the lines of the grid, as some of its parts can't leave them. */
const onGridOf = (source: number, wanted: number) => source + Math.ceil(wanted - source - 0.001)

/** Fills a recipe with blocks, or answers nothing when they don't fit the page. */
export function place(input: LayoutInput, recipe: Recipe, gap: number, sampleOf: SampleOf): Candidate | undefined {
  const bands = recipe.bands.map((band) => lanesOf(recipe, band, gap))
  if (bands.some((band) => !band)) return undefined
  const bottom = pageCells(recipe.orientation).rows - margin
  const locked = input.blocks.filter((block) => block.locked)
  const samples = new Map<string, Sample>()
  for (const { w, blocks } of bands.flatMap((band) => band!)) {
    for (const block of blocks) {
      if (block.locked) continue
      if (block.rigid) {
        if (block.source.w > w + 0.001) return undefined
        continue
      }
      const sample = sampleOf(block, w, recipe)
      if (!sample?.fits) return undefined
      samples.set(block.id, sample)
    }
  }

  const heights = new Map([...samples].map(([id, { h }]) => [id, h]))
  const attempt = (): Map<string, Placed> | undefined => {
    const places = new Map<string, Placed>(locked.map(({ id, source }) => [id, { box: source }]))
    let top = margin
    for (const band of bands) {
      const ends = band!.map((lane) => fillLane(lane, top))
      if (ends.some((end) => end === undefined)) return undefined
      top = Math.max(top, ...(ends as number[]))
    }
    return places

    /** Answers where the next band can begin. */
    function fillLane({ x, w, blocks }: Lane, start: number): number | undefined {
      let y = start
      for (const block of blocks) {
        if (block.locked) continue
        const inset = insetOf(block)
        if (y > margin) y += inset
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
        y = box.y + box.h + gap
      }
      return y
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
