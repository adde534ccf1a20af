import { gridCell } from '@/document/page'
import type { Box } from '@/editor/model/blockGeometry'
import { mostUnderHeading } from './ties'
import { regionBoxes } from './regions'
import { marginsOf, pageCells, panelInset } from './surface'
import type { Candidate, LayoutBlock, LayoutInput, Placed, Problem, ProblemCode } from './types'

const tolerance = 0.05

const sameSize = (a: Box, b: Box) => Math.abs(a.w - b.w) < tolerance && Math.abs(a.h - b.h) < tolerance
const samePlace = (a: Box, b: Box) =>
  sameSize(a, b) && Math.abs(a.x - b.x) < tolerance && Math.abs(a.y - b.y) < tolerance

/** By how much two boxes are closer than `gap`; 0 when they are far enough from each other. */
export function closeness(a: Box, b: Box, gap: number): number {
  const across = Math.min(a.x + a.w, b.x + b.w) - Math.max(a.x, b.x) + gap
  const down = Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y) + gap
  const missing = Math.min(across, down)
  return missing > tolerance ? missing : 0
}

/**
 * A line parts its neighbours by standing close to them, and a caption stands close to its picture. So may whatever was
 * put close on purpose.
 */
export function gapBetween(
  { relations, deliberate }: LayoutInput,
  a: LayoutBlock,
  b: LayoutBlock,
  gap: number,
): number {
  const isPair = (...ids: string[]) => ids.includes(a.id) && ids.includes(b.id)
  const isJoined = relations.some(({ before, after, joined }) => joined && isPair(before, after))
  if (a.isLine || b.isLine || isJoined) return 0
  return deliberate && !closeness(a.source, b.source, 0) ? Math.max(0, gap - closeness(a.source, b.source, gap)) : gap
}

type PlacedBlock = Placed & { block: LayoutBlock }

/** A block of several parts covers less than the box around them. */
const coveredBy = ({ box, block: { parts, source, rigid } }: PlacedBlock): Box[] =>
  rigid ? parts.map((part) => ({ ...part, x: part.x + box.x - source.x, y: part.y + box.y - source.y })) : [box]

/** Text may stand beside the narrower parts of a diagram. */
function closenessOf(a: PlacedBlock, b: PlacedBlock, gap: number): number {
  const [diagram, text] = a.region ? [a, b] : [b, a]
  if (!diagram.region || text.block.type !== 'text' || text.block.panel) {
    return Math.max(0, ...coveredBy(a).flatMap((part) => coveredBy(b).map((other) => closeness(part, other, gap))))
  }
  return Math.max(0, ...regionBoxes(diagram.box, diagram.region).map((row) => closeness(row, text.box, gap)))
}

/** What speaks against an arrangement, as far as numbers tell; its drawing has the last word. */
export function checkLayoutCandidate(input: LayoutInput, { orientation, gap, places }: Candidate): Problem[] {
  const problems: Problem[] = []
  const report = (code: ProblemCode, blocks: string[], missing = 1, more?: Pick<Problem, 'sides' | 'severe'>) =>
    problems.push({ code, blocks, deficit: missing * gridCell, ...more })
  if (!input.surfaces.includes(orientation)) report('surface_not_allowed', [])
  const { columns, rows } = pageCells(orientation)
  const placed = input.blocks.flatMap((block) => {
    const place = places.get(block.id)
    return place ? [{ block, ...place }] : []
  })
  if (placed.length !== input.blocks.length || places.size !== placed.length) report('block_coverage', [])

  for (const { block, box, sample } of placed) {
    const { x, y, w, h } = box
    const own = [block.id]
    if (![x, y, w, h].every(Number.isFinite) || w <= 0 || h <= 0) {
      report('invalid_geometry', own)
      continue
    }
    if (block.locked) {
      if (!samePlace(box, block.source) || orientation !== input.orientation) report('locked_geometry', own)
      continue
    }
    const covered = input.composed ? coveredBy({ block, box }) : [box]
    const least = (side: (part: Box) => number) => Math.min(...covered.map(side))
    const free = {
      left: least((part) => part.x),
      top: least((part) => part.y),
      right: least((part) => columns - part.x - part.w),
      bottom: least((part) => rows - part.y - part.h),
    }
    const wanted = marginsOf(input)[block.panel || (input.deliberate && block.rigid) ? 'backing' : 'content']
    const close = Object.entries(free).filter(([, cells]) => cells < wanted - tolerance)
    if (close.length) {
      const sides = Object.fromEntries(close.map(([side, cells]) => [side, (wanted - cells) * gridCell]))
      const missing = wanted - Math.min(...close.map(([, cells]) => cells))
      report(block.panel ? 'backing_margin' : 'outside_margins', own, missing, {
        sides,
        severe: missing > wanted + tolerance,
      })
    }
    if (block.rigid && !sameSize(box, block.source)) report('rigid_geometry', own)
    const inner = h - (block.panel ? 2 * panelInset : 0)
    if (sample && (!sample.fits || sample.h > inner + tolerance)) {
      report('content_overflow', own, Math.max(1, sample.h - inner))
    }
  }
  // What covers what on a composed card is seen when it is drawn.
  if (!input.composed)
    placed.forEach((a, index) => {
      for (const b of placed.slice(index + 1)) {
        if (a.block.locked && b.block.locked) continue
        const wanted = gapBetween(input, a.block, b.block, gap)
        const missing = closenessOf(a, b, wanted)
        if (missing)
          report('protected_regions_overlap', [a.block.id, b.block.id], missing, {
            severe: missing > wanted + tolerance,
          })
      }
    })
  for (const { before, after, joined } of input.relations) {
    const a = places.get(before)?.box
    const b = places.get(after)?.box
    if (!a || !b) continue
    const above = a.y + a.h <= b.y + tolerance
    const left = a.x + a.w <= b.x + tolerance && a.y <= b.y + tolerance
    const isUnder = above && b.y - a.y - a.h <= mostUnderHeading && a.x < b.x + b.w && b.x < a.x + a.w
    if (joined ? !isUnder : !above && !left) report('reading_order', [before, after])
  }
  return problems
}
