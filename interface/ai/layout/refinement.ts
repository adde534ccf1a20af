import type { Box } from '@/editor/model/blockGeometry'
import { regionBoxes, type RegionProfile } from './regions'
import { margin, usableCells } from './surface'
import type { Candidate, LayoutBlock, LayoutInput, Placed, Sample } from './types'

const mostTexts = 3

export interface Drawn {
  region: RegionProfile
  /** Cells on both sides of a centred picture that it leaves free in all of its rows. */
  spare: number
}

/** How wide a text can be beside a drawing. On its left it keeps its left edge, on its right the other one. */
export function besideRegion(text: Box, rows: readonly Box[], gap: number): Box {
  const met = rows.filter(({ y, h }) => y < text.y + text.h + gap && y + h > text.y - gap)
  if (!met.length) return text
  const left = Math.min(...met.map(({ x }) => x))
  const right = Math.max(...met.map(({ x, w }) => x + w))
  const end = text.x + text.w
  if (text.x + text.w / 2 < (left + right) / 2) return { ...text, w: Math.floor(left - gap - text.x + 0.001) }
  const w = Math.floor(end - right - gap + 0.001)
  return { ...text, x: end - w, w }
}

type Measure = (block: LayoutBlock, w: number) => Promise<Sample | undefined>

const isFreeText = ({ type, rigid, locked, lead, panel }: LayoutBlock) =>
  type === 'text' && !rigid && !locked && !lead && !panel

const bottomOf = ({ y, h }: Box) => y + h

/** Diagrams no wider than their picture, and the texts beside them in the room that this frees. */
async function withWiderTexts(
  input: LayoutInput,
  candidate: Candidate,
  diagrams: ReadonlyMap<string, Drawn>,
  measure: Measure,
): Promise<Candidate | undefined> {
  const { gap } = candidate
  const places = new Map(candidate.places)
  let texts = 0
  for (const [id, { region, spare }] of diagrams) {
    const place = places.get(id)!
    const cut = Math.max(0, Math.floor(spare))
    const rows = regionBoxes(place.box, region)
    const { y: top, h: height } = place.box
    const beside = input.blocks.filter((block) => {
      const { box } = places.get(block.id)!
      return isFreeText(block) && box.y < top + height && bottomOf(box) > top
    })
    let widened = false
    let free: number | undefined
    for (const block of beside) {
      const { box, sample } = places.get(block.id)!
      const moved = { ...box, y: Math.min(box.y, free ?? box.y) }
      const wider = besideRegion(moved, rows, gap)
      const better = wider.w > box.w && texts < mostTexts ? await measure(block, wider.w) : undefined
      const isShorter = better?.fits && better.h < box.h
      const next = isShorter ? { sample: better, box: { ...wider, h: better.h } } : { sample, box: moved }
      if (isShorter) {
        widened = true
        texts++
      }
      places.set(block.id, next)
      free = bottomOf(next.box) + gap
    }
    if (widened) places.set(id, { ...place, box: { ...place.box, x: place.box.x + cut, w: place.box.w - 2 * cut } })
  }
  return texts ? { ...candidate, recipe: `${candidate.recipe}-refined`, places } : undefined
}

/** Cells that a card has to become shorter by before a text leaves the column it stands in. */
const leastSaved = 3

/** The last texts of a column that runs on below the drawing beside it, over the whole page under both. */
async function withFooter(
  input: LayoutInput,
  candidate: Candidate,
  diagram: string,
  measure: Measure,
): Promise<Candidate | undefined> {
  const { gap, orientation, places } = candidate
  const boxOf = ({ id }: { id: string }) => places.get(id)!.box
  const drawing = places.get(diagram)!.box
  const others = input.blocks.filter(({ id }) => id !== diagram)
  const isBeside = ({ x, w }: Box) => x + w <= drawing.x + 0.05 || x >= drawing.x + drawing.w - 0.05
  const column = others
    .filter((block) => isBeside(boxOf(block)) && boxOf(block).y > drawing.y - 1)
    .sort((a, b) => boxOf(a).y - boxOf(b).y)
  const end = Math.max(bottomOf(drawing), ...column.map((block) => bottomOf(boxOf(block))))
  const below = others.filter((block) => !column.includes(block) && boxOf(block).y > drawing.y)
  if (below.some((block) => block.locked || boxOf(block).y < end)) return undefined

  const { w } = usableCells(orientation)
  const found: { saved: number; next: Map<string, Placed> }[] = []
  const footers: { id: string; sample: Sample }[] = []
  for (const block of column.slice(1).reverse().slice(0, mostTexts)) {
    const sample = isFreeText(block) ? await measure(block, w) : undefined
    if (!sample?.fits) break
    footers.unshift({ id: block.id, sample })
    const next = new Map(places)
    const rest = column.slice(0, -footers.length)
    let y = Math.max(bottomOf(drawing), ...rest.map((other) => bottomOf(boxOf(other)))) + gap
    for (const { id, sample } of footers) {
      next.set(id, { sample, box: { x: margin, y, w, h: sample.h } })
      y += sample.h + gap
    }
    const saved = Math.floor(end + gap - y + 0.001)
    for (const { id } of below)
      next.set(id, { ...places.get(id)!, box: { ...boxOf({ id }), y: boxOf({ id }).y - saved } })
    found.push({ saved, next })
  }
  const best = found.sort((a, b) => b.saved - a.saved)[0]
  if (!best || best.saved < leastSaved) return undefined
  return { ...candidate, recipe: `${candidate.recipe}-footer`, places: best.next }
}

/** Better uses of the room around the drawings of an arrangement, the best first. They have yet to be drawn. */
export async function refine(
  input: LayoutInput,
  candidate: Candidate,
  diagrams: ReadonlyMap<string, Drawn>,
  measure: Measure,
): Promise<Candidate[]> {
  const wider = await withWiderTexts(input, candidate, diagrams, measure)
  const found: Candidate[] = wider ? [wider] : []
  for (const id of diagrams.keys()) {
    const footed = await withFooter(input, wider ?? candidate, id, measure)
    if (footed) found.unshift(footed)
  }
  return found
}
