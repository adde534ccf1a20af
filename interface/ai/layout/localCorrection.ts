import { clamp, type Box } from '@/editor/model/blockGeometry'
import { closeness, gapBetween } from './candidateCheck'
import { comparisonGap } from './evidence'
import { sharedPart } from './groups'
import { leastColumn, margin, marginsOf, pageCells, panelInset } from './surface'
import type { Candidate, LayoutBlock, LayoutInput, Placed, Sample } from './types'
import { hangingTogether, sameLine } from './units'

/** Where the words or the picture of a block go when it keeps its place: inside the margins, a lead over the whole page. */
export function keptContent(input: LayoutInput, { source, panel, lead }: LayoutBlock): Box {
  const inset = panel ? panelInset : 0
  const { content: margin } = marginsOf(input)
  const { columns } = pageCells(input.orientation)
  const usable = columns - 2 * margin
  const { x, y, w, h } = source
  const spreads = lead && !input.composed && !input.deliberate && w >= 0.7 * usable
  const width = spreads ? usable : Math.min(usable, Math.max(1, Math.floor(w - 2 * inset)))
  const wanted = Math.floor(x + inset) + 0.5
  return {
    x: clamp(wanted, margin, columns - margin - width),
    y: Math.max(margin, Math.floor(y + inset) + 0.5),
    w: width,
    h: Math.max(1, Math.floor(h - 2 * inset)),
  }
}

const isFree = ({ rigid, locked }: LayoutBlock) => !rigid && !locked
const edgeOf = ({ source, panel }: LayoutBlock) => source.x + (panel ? panelInset : 0)

/** Edges that differ by so little were meant to be one line. */
const sameEdge = 2.1
/** Columns that reach into each other by no more than this were meant to stand side by side. */
const mostNarrowed = 3

/** Moves the left edges of blocks to the line that most of their neighbours stand on. */
function aligned(blocks: LayoutBlock[]): LayoutBlock[] {
  const edges = blocks
    .filter(isFree)
    .map(edgeOf)
    .sort((a, b) => a - b)
  const lines: number[][] = []
  for (const edge of edges) {
    if (edge - (lines.at(-1)?.at(-1) ?? -Infinity) < sameEdge) lines.at(-1)!.push(edge)
    else lines.push([edge])
  }
  const countOf = (line: readonly number[], edge: number) => line.filter((other) => other === edge).length
  return blocks.map((block) => {
    const line = isFree(block) && lines.find((found) => found.includes(edgeOf(block)))
    if (!line) return block
    const isInside = (edge: number) => Number(edge >= margin)
    const [wanted] = line.toSorted((a, b) => countOf(line, b) - countOf(line, a) || isInside(b) - isInside(a) || a - b)
    const { x, w, ...source } = block.source
    const moved = wanted! - edgeOf(block)
    return { ...block, source: { ...source, x: x + moved, w: Math.max(w - moved, Math.min(w, leastColumn)) } }
  })
}

/** Texts that reach a little into the column beside them end where it begins. */
const parted = (blocks: LayoutBlock[]): LayoutBlock[] =>
  blocks.map((block) => {
    const { source } = block
    const over = blocks
      .filter(({ source: { x, y, h } }) => x > source.x && y < source.y + source.h && source.y < y + h)
      .map(({ source: { x } }) => source.x + source.w + comparisonGap - x)
      .filter((cells) => cells > 0 && cells <= mostNarrowed)
    const w = source.w - Math.ceil(Math.max(0, ...over))
    return isFree(block) && w >= leastColumn ? { ...block, source: { ...source, w } } : block
  })

/** The whole card moved away from an edge that it is too close to, so that what stands in one line stays there. */
function withinMargins(input: LayoutInput): LayoutInput {
  const { blocks, composed, orientation } = input
  if (composed || !blocks.length || blocks.some(({ locked }) => locked)) return input
  const margins = marginsOf(input)
  const { columns, rows } = pageCells(orientation)
  const shiftOf = (start: 'x' | 'y', size: 'w' | 'h', length: number) => {
    const free = blocks.map(({ source, panel }) => {
      const margin = panel ? margins.backing : margins.content
      return { before: source[start] - margin, after: length - margin - source[start] - source[size] }
    })
    const before = Math.floor(Math.min(...free.map((room) => room.before)) + 0.001)
    const after = Math.floor(Math.min(...free.map((room) => room.after)) + 0.001)
    if (before < 0 && after > 0) return Math.min(-before, after)
    return after < 0 && before > 0 ? -Math.min(-after, before) : 0
  }
  const x = shiftOf('x', 'w', columns)
  const y = shiftOf('y', 'h', rows)
  const moved = (block: LayoutBlock) => ({
    ...block,
    source: { ...block.source, x: block.source.x + x, y: block.source.y + y },
  })
  return x || y ? { ...input, blocks: blocks.map(moved) } : input
}

/** The card with the small faults mended that come from placing blocks by hand. */
export const straightened = (input: LayoutInput): LayoutInput =>
  input.composed || input.deliberate ? input : withinMargins({ ...input, blocks: parted(aligned(input.blocks)) })

/** Whether somebody arranged the card, rather than left its blocks wherever they came to lie. */
export function isArranged(input: LayoutInput): boolean {
  const { blocks, composed, deliberate } = straightened(input)
  if (composed || deliberate || blocks.length < 3) return true
  const heaps = hangingTogether(blocks, (a, b) => sharedPart(a.source, b.source) > 0.1)
  const inLine = blocks.filter((block) =>
    blocks.some(
      (other) =>
        other !== block &&
        (Math.abs(edgeOf(other) - edgeOf(block)) < 0.6 || Math.abs(other.source.y - block.source.y) <= 1),
    ),
  )
  return blocks.length - heaps.length <= Math.max(1, blocks.length / 3) && inLine.length >= blocks.length / 2
}

/** Blocks that begin on one line stay there together. */
function rowsOf({ blocks, composed }: LayoutInput): LayoutBlock[][] {
  const rows: LayoutBlock[][] = []
  for (const block of blocks.toSorted((a, b) => a.source.y - b.source.y)) {
    const row = rows.at(-1)
    const isBeside = ({ source: { x, y, w } }: LayoutBlock) =>
      block.source.y - y <= sameLine && (x + w <= block.source.x || x >= block.source.x + block.source.w)
    if (!composed && row?.every(isBeside)) row.push(block)
    else rows.push([block])
  }
  return rows
}

/**
 * The author's own arrangement with its faults mended: blocks get the height that they need, and what stands below moves
 * down, or up when the page ends. Answers nothing when that isn't enough.
 */
export function correctLocally(
  card: LayoutInput,
  gap: number,
  sampleOf: (block: LayoutBlock, w: number) => Sample | undefined,
): Candidate | undefined {
  const input = straightened(card)
  const { orientation } = input
  const rows = rowsOf(input)
  const blocks = rows.flat()
  const isOver = (a: LayoutBlock, b: LayoutBlock) => a !== b && closeness(a.source, b.source, 0) > 0
  // On a composed card, words may lie on a picture: both have to stay where they are.
  const fixed = new Set(
    input.composed ? blocks.filter((block) => blocks.some((other) => isOver(block, other))) : undefined,
  )
  const { content: top } = marginsOf(input)
  const bottom = pageCells(orientation).rows - top
  /** What may stand closer than others stays as far apart as its author put it. */
  const wantedBetween = (a: LayoutBlock, b: LayoutBlock) =>
    Math.max(gapBetween(input, a, b, gap), clamp(b.source.y - a.source.y - a.source.h, 0, gap))
  const tooClose = (a: LayoutBlock, box: Box, b: LayoutBlock, other: Box) =>
    closeness(box, other, wantedBetween(a, b)) > 0

  const attempt = (keepsSpareHeight: boolean): Map<string, Placed> | undefined => {
    const places = new Map<string, Placed>()
    for (const row of rows) {
      const found = row.map((block) => ({ block, ...ownPlace(block, keepsSpareHeight) }))
      if (found.some(({ box }) => !box)) return undefined
      let down = 0
      for (const { block, box } of found) {
        for (const above of blocks) {
          const placed = places.get(above.id)?.box
          const moved = { ...box!, y: box!.y + down }
          if (!placed || (input.composed && isOver(above, block)) || !tooClose(above, placed, block, moved)) continue
          // Side by side there is no room to make.
          const isBeside = block.source.y < above.source.y + above.source.h - 0.05 && !isOver(above, block)
          if (block.locked || fixed.has(block) || isBeside) return undefined
          down += Math.ceil(placed.y + placed.h + wantedBetween(above, block) - moved.y - 0.001)
        }
      }
      if (down && row.some(({ locked }) => locked)) return undefined
      for (const { block, box, sample } of found) places.set(block.id, { box: { ...box!, y: box!.y + down }, sample })
    }
    return keepOnPage(places) ? places : undefined
  }

  function ownPlace(block: LayoutBlock, keepsSpareHeight: boolean): { box?: Box; sample?: Sample } {
    if (block.rigid || block.locked) return { box: block.source }
    const content = keptContent(input, block)
    const sample = sampleOf(block, content.w)
    // More height only makes a narrow text a narrower one.
    const isNarrow = block.type === 'text' && !!sample && sample.h > content.h && content.w < leastColumn
    if (!sample?.fits || isNarrow) return {}
    const inset = block.panel ? panelInset : 0
    const h = keepsSpareHeight ? Math.max(sample.h, content.h) : sample.h
    return { sample, box: { x: content.x - inset, y: content.y - inset, w: content.w + 2 * inset, h: h + 2 * inset } }
  }

  /** What reaches below the page's foot moves up, and pushes up what is in its way: there may be free room higher up. */
  function keepOnPage(places: Map<string, Placed>): boolean {
    const below: LayoutBlock[] = []
    for (const row of rows.toReversed()) {
      const over = row.map((block) => {
        const { box } = places.get(block.id)!
        const ends = below
          .filter((other) => !(input.composed && isOver(block, other)))
          .map((other) => ({ gap: gapBetween(input, block, other, gap), box: places.get(other.id)!.box }))
          .filter(({ gap, box: { x, w } }) => closeness({ ...box, y: 0 }, { x, w, y: 0, h: 1 }, gap) > 0)
          .map(({ gap, box: { y } }) => y - gap)
        return block.locked ? 0 : box.y + box.h - Math.min(bottom + (block.panel ? panelInset : 0), ...ends)
      })
      below.push(...row)
      const up = Math.ceil(Math.max(...over) - 0.001)
      if (up <= 0) continue
      for (const block of row) {
        const { box, ...place } = places.get(block.id)!
        const isTooHigh = box.y - up <= top - (block.panel ? panelInset : 0) - 0.001
        if (fixed.has(block) || block.locked || isTooHigh) return false
        places.set(block.id, { ...place, box: { ...box, y: box.y - up } })
      }
    }
    return true
  }
  const places = attempt(true) ?? attempt(false)
  return places && { recipe: 'kept', orientation, gap, places }
}
