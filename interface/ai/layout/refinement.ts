import type { Box } from '@/editor/model/blockGeometry'
import { regionBoxes, type RegionProfile } from './regions'
import type { Candidate, LayoutBlock, LayoutInput, Sample } from './types'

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

/** The same arrangement with diagrams no wider than their picture, and the texts beside them in the room that this frees. */
export async function refine(
  input: LayoutInput,
  candidate: Candidate,
  diagrams: ReadonlyMap<string, Drawn>,
  measure: (block: LayoutBlock, w: number) => Promise<Sample | undefined>,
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
      const isFree = block.type === 'text' && !block.rigid && !block.locked && !block.lead && !block.panel
      return isFree && box.y < top + height && box.y + box.h > top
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
      free = next.box.y + next.box.h + gap
    }
    if (widened) places.set(id, { ...place, box: { ...place.box, x: place.box.x + cut, w: place.box.w - 2 * cut } })
  }
  return texts ? { ...candidate, recipe: `${candidate.recipe}-refined`, places } : undefined
}
