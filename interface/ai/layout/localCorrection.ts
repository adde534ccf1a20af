import { clamp, type Box } from '@/editor/model/blockGeometry'
import { closeness } from './candidateCheck'
import { leastColumn, marginsOf, pageCells, panelInset } from './surface'
import type { Candidate, LayoutBlock, LayoutInput, Placed, Sample } from './types'

/** Where the words or the picture of a block go when it keeps its place: inside the margins, a lead over the whole page. */
export function keptContent(input: LayoutInput, { source, panel, lead }: LayoutBlock): Box {
  const inset = panel ? panelInset : 0
  const { content: margin } = marginsOf(input)
  const { columns } = pageCells(input.orientation)
  const usable = columns - 2 * margin
  const { x, y, w, h } = source
  const width =
    lead && !input.composed && w >= 0.7 * usable ? usable : Math.min(usable, Math.max(1, Math.floor(w - 2 * inset)))
  const wanted = Math.floor(x + inset) + 0.5
  return {
    x: clamp(wanted, margin, columns - margin - width),
    y: Math.max(margin, Math.floor(y + inset) + 0.5),
    w: width,
    h: Math.max(1, Math.floor(h - 2 * inset)),
  }
}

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

/**
 * The author's own arrangement with its faults mended: blocks get the height that they need, and what stands below moves
 * down, or up when the page ends. Answers nothing when that isn't enough, or when blocks already lay over one another.
 */
export function correctLocally(
  card: LayoutInput,
  gap: number,
  sampleOf: (block: LayoutBlock, w: number) => Sample | undefined,
): Candidate | undefined {
  const input = withinMargins(card)
  const { orientation } = input
  // A heading is read first, even when a line stands above it.
  const blocks = input.blocks.toSorted((a, b) => a.source.y - b.source.y)
  const isOver = (a: LayoutBlock, b: LayoutBlock) => a !== b && closeness(a.source, b.source, 0) > 0
  // On a composed card, words may lie on a picture: both have to stay where they are.
  const fixed = new Set(blocks.filter((block) => blocks.some((other) => isOver(block, other))))
  if (fixed.size && !input.composed) return undefined
  const { content: top } = marginsOf(input)
  const bottom = pageCells(orientation).rows - top

  const attempt = (keepsSpareHeight: boolean): Map<string, Placed> | undefined => {
    const places = new Map<string, Placed>()
    for (const block of blocks) {
      const { source } = block
      let box = source
      let sample: Sample | undefined
      if (!block.rigid && !block.locked) {
        const content = keptContent(input, block)
        sample = sampleOf(block, content.w)
        if (!sample?.fits) return undefined
        // More height only makes a narrow text a narrower one.
        if (block.type === 'text' && sample.h > content.h && content.w < leastColumn) return undefined
        const inset = block.panel ? panelInset : 0
        const h = keepsSpareHeight ? Math.max(sample.h, content.h) : sample.h
        box = { x: content.x - inset, y: content.y - inset, w: content.w + 2 * inset, h: h + 2 * inset }
      }
      for (const above of blocks) {
        const placed = places.get(above.id)
        if (!placed || isOver(above, block) || !closeness(placed.box, box, gap)) continue
        // Side by side there is no room to make.
        if (block.locked || fixed.has(block) || source.y < above.source.y + above.source.h - 0.05) return undefined
        box = { ...box, y: box.y + Math.ceil(placed.box.y + placed.box.h + gap - box.y - 0.001) }
      }
      places.set(block.id, { box, sample })
    }
    return keepOnPage(places) ? places : undefined
  }

  /** What reaches below the page's foot moves up, and pushes up what is in its way: there may be free room higher up. */
  function keepOnPage(places: Map<string, Placed>): boolean {
    return blocks.toReversed().every((block, index) => {
      if (block.locked) return true
      const inset = block.panel ? panelInset : 0
      const place = places.get(block.id)!
      const { box } = place
      const isInColumn = ({ x, w }: Box) => closeness({ ...box, y: 0 }, { x, w, y: 0, h: 1 }, gap) > 0
      const below = blocks
        .slice(blocks.length - index)
        .filter((other) => !isOver(block, other))
        .map(({ id }) => places.get(id)!.box)
      const end = Math.min(bottom + inset, ...below.filter(isInColumn).map(({ y }) => y - gap))
      const over = Math.ceil(box.y + box.h - end - 0.001)
      if (over <= 0) return true
      if (fixed.has(block)) return false
      places.set(block.id, { ...place, box: { ...box, y: box.y - over } })
      return box.y - over > top - inset - 0.001
    })
  }
  const places = attempt(true) ?? attempt(false)
  return places && { recipe: 'kept', orientation, gap, places }
}
