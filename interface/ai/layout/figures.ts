import { pagePoints } from '@/document/drawing'
import type { Point } from '@/document/geometry'
import { gridCell } from '@/document/page'
import { richTextToPlain } from '@/document/richText'
import type { CardDocument, CardNode } from '@/document/types'
import { isLine, lineEnds, overlaps, pageBox, type Box } from '@/editor/model/blockGeometry'
import { closeness } from './candidateCheck'
import { longestLabel, sharedPart } from './groups'
import type { Figure, LayoutBlock } from './types'
import { boxAround, hangingTogether, isBeside, sameLine } from './units'

/** Cells within which a block touches a shape or ink, and those within which a label or another shape does. */
const touch = 1
const reach = 2
/** Letters of a note on a line of code, and of a number in a circle. */
const longestNote = 80
const longestSign = 2

/** The part of a block that another covers when it was dropped there, and didn't only slip. */
const heapedPart = 0.25

/** A block, or strokes of a pen. */
interface Part {
  block?: LayoutBlock
  box: Box
  /** Where its shapes or its ink are: a slanting line covers little of its box. */
  marks: Box[]
  isLabel: boolean
}

const isShort = (node: CardNode, most: number) =>
  node.type === 'text' && richTextToPlain(node.content.html).trim().length <= most

/** Blocks lie over each other as nobody would lay them: labels may, and so may words on a picture. */
export function isHeaped(nodes: readonly CardNode[]): boolean {
  const solid = nodes.filter(({ type }) => type !== 'shape')
  const labels = solid.filter((node) => isShort(node, longestLabel))
  const isMeant = (a: CardNode, b: CardNode) => labels.includes(a) && (labels.includes(b) || b.type === 'image')
  return solid.some((a, index) =>
    solid
      .slice(index + 1)
      .some((b) => sharedPart(pageBox(a), pageBox(b)) > heapedPart && !isMeant(a, b) && !isMeant(b, a)),
  )
}

/** Points along a line through some others, no further apart than a cell. */
const traceOf = (points: readonly Point[]): Box[] =>
  points.flatMap((to, index) => {
    const from = points[index - 1] ?? to
    const steps = Math.ceil(Math.hypot(to.x - from.x, to.y - from.y)) || 1
    const at = (axis: 'x' | 'y', step: number) => from[axis] + ((to[axis] - from[axis]) * (step + 1)) / steps
    return Array.from({ length: steps }, (_, step) => ({ x: at('x', step), y: at('y', step), w: 0, h: 0 }))
  })

function inkOf({ nodes, card }: CardDocument): Part[] {
  const strokes = nodes
    .flatMap((node) => (node.type === 'drawing' && !node.hidden ? node.strokes : []))
    .map((stroke) => pagePoints(stroke, card).map(({ x, y }) => ({ x: x / gridCell, y: y / gridCell })))
    .filter((points) => points.length)
    .map((points) => ({ marks: traceOf(points), box: boxAround(points.map((point) => ({ ...point, w: 0, h: 0 }))) }))
  return hangingTogether(strokes, (a, b) => closeness(a.box, b.box, touch) > 0).map((set) => {
    const { x, y, w, h } = boxAround(set.map(({ box }) => box))
    // A level stroke has no height but that of its pen.
    const box = { x: x - 0.1, y: y - 0.1, w: w + 0.2, h: h + 0.2 }
    return { box, marks: set.flatMap(({ marks }) => marks), isLabel: false }
  })
}

const marksOf = (node: CardNode): Box[] => {
  if (node.type !== 'shape') return []
  const { start, end } = lineEnds(node)
  return isLine(node) ? traceOf([start, end]) : [pageBox(node)]
}

const isNear = (one: readonly Box[], two: readonly Box[], cells: number) =>
  one.some((a) => two.some((b) => closeness(a, b, cells)))

/** Panels are ordinary blocks while they stand in rows and columns, or have slipped over each other. */
function arePanelsBuilt({ box: a }: Part, { box: b }: Part): boolean {
  const isInLine = (a.x === b.x && a.w === b.w) || (a.y === b.y && a.h === b.h)
  return sharedPart(a, b) < heapedPart && closeness(a, b, isInLine ? touch / 2 : reach + touch / 2) > 0
}

/**
 * Where places say more than the order of reading: shapes and ink with whatever they touch, and code with the notes on its
 * lines. Rather too much is taken for a figure than too little: it only keeps its looks then. In a heap much touches by
 * chance, so there a shape holds nothing but labels and other shapes.
 */
export function figuresOf(document: CardDocument, blocks: readonly LayoutBlock[], heaped: boolean): Figure[] {
  const nodesOf = ({ nodeIds }: LayoutBlock) => document.nodes.filter(({ id }) => nodeIds.includes(id))
  const isBrief = (block: LayoutBlock, most: number) =>
    !block.lead && nodesOf(block).every((node) => isShort(node, most))
  const parts: Part[] = [
    ...blocks.map((block) => ({
      block,
      box: block.source,
      marks: block.panel ? [] : nodesOf(block).flatMap(marksOf),
      isLabel: isBrief(block, longestLabel),
    })),
    ...inkOf(document),
  ]
  const isLoose = (part: Part) => !!part.block && !part.marks.length && !part.isLabel
  const liesOver = (part: Part, others: readonly Part[]) =>
    others.some((other) => other !== part && isLoose(other) && overlaps(other.box, part.box))

  function heldBy(part: Part): Part[] {
    const { block, box, marks } = part
    const others = parts.filter((other) => other !== part && other.block)
    if (block?.panel) return others.filter((other) => other.block!.panel && arePanelsBuilt(part, other))
    if (block?.type === 'code') {
      const notes = others.filter((other) => isBrief(other.block!, longestNote) && isBeside(box, other.box))
      const beside = notes.filter(
        (note) => !overlaps(note.box, box) && (!heaped || closeness(note.box, box, 2 * reach)),
      )
      return beside.some((note) => note.box.y - box.y > 1) ? beside : []
    }
    const touched = others.filter((other) =>
      isLoose(other)
        ? (!heaped || !block) && isNear(marks, other.block!.parts, touch)
        : isNear(marks, other.isLabel ? [other.box] : [...other.marks, ...other.block!.parts], reach),
    )
    // Nobody can tell which of two blocks under it the ink was meant for.
    if (!block) return touched
    const isDropped = (other: Part) =>
      isLoose(other) ? liesOver(other, touched) : isHeaped([block, other.block!].flatMap(nodesOf))
    return touched.filter((other) => !isDropped(other))
  }

  const held = new Map(parts.map((part) => [part, heldBy(part)]))
  const holds = (a: Part, b: Part) => held.get(a)!.includes(b) || held.get(b)!.includes(a)
  function isFigure(set: readonly Part[]): boolean {
    if (set.some(({ block }) => !block)) return set.length > 1
    const nodes = set.flatMap(({ block }) => nodesOf(block!))
    if (heaped) {
      // One shape among loose words may have been dropped there like them, but not with a digit on it.
      const isOnShape = ({ block, box }: Part) =>
        isBrief(block!, longestSign) && set.some(({ marks }) => isNear(marks, [box], 0))
      const [shapes, code] = ['shape', 'code'].map((kind) => nodes.filter(({ type }) => type === kind).length)
      return set.length > 1 && (shapes! > 1 || code! > 0 || set.some(isOnShape))
    }
    // A shape may be one block with its words already; a group that the author made says no more than that.
    return set.length > 1 || (set[0]!.marks.length > 0 && nodes.filter(({ groupId }) => !groupId).length > 1)
  }
  const drawn = new Set(hangingTogether(parts, holds).filter(isFigure).flat())
  // What stands beside a figure, or next to one of its labels, tells of that part of it.
  const neighbours = (a: Part, b: Part) =>
    !heaped && (isBeside(a.box, b.box) || (a.isLabel && b.isLabel && closeness(a.box, b.box, reach) > 0))
  const isFree = (part: Part) => drawn.has(part) || !isLoose(part) || !liesOver(part, parts)
  const figures = hangingTogether(parts.filter(isFree), (a, b) => holds(a, b) || neighbours(a, b)).filter((set) =>
    set.some((part) => drawn.has(part)),
  )
  const sketches = parts.filter((part) => !part.block && !figures.some((set) => set.includes(part)))
  return [...figures, ...sketches.map((sketch) => [sketch])].map((set) => ({
    nodeIds: set.flatMap(({ block }) => block?.nodeIds ?? []),
    ink: set.flatMap(({ block, box }) => (block ? [] : [box])),
  }))
}

export const isInFigure = (figures: readonly Figure[], id: string) =>
  figures.some(({ nodeIds }) => nodeIds.includes(id))

/** Columns that are compared, with a picture beside them: new places would let their texts run on around it. */
export function hasPictureBesideColumns(blocks: readonly LayoutBlock[]): boolean {
  const pictures = blocks.filter(({ type }) => type === 'image').map(({ source }) => source)
  const texts = blocks.filter(({ type, lead }) => type === 'text' && !lead).map(({ source }) => source)
  return texts.some((a) =>
    texts.some(
      (b) =>
        a.x + a.w <= b.x &&
        Math.abs(a.y - b.y) <= sameLine &&
        pictures.some((picture) => isBeside(picture, a) && !overlaps(picture, a) && !overlaps(picture, b)),
    ),
  )
}
