import type { Point } from '@/document/geometry'
import { hasStandardGrid, hasStandardPage } from '@/document/page'
import { richTextToPlain } from '@/document/richText'
import type { CardBundle, CardDocument, CardNode, Orientation, ShapeNode } from '@/document/types'
import { isLine, lineEnds, overlaps, pageBox, unionBox, type Box } from '@/editor/model/blockGeometry'
import { checkLayoutCandidate } from './candidateCheck'
import { pageCells, usableCells } from './surface'
import { tiesOf } from './ties'
import { inTextOrder, textOrderOf } from './textSplits'
import type { LayoutBlock, LayoutInput } from './types'
import { hangingTogether, unitsOf } from './units'

const mostNodes = 24
/** A rectangle counts as the panel of a text when it reaches out of it by no more than this. */
const mostInset = 2
/** An arrow points at what it would meet if it were longer by so many cells. */
const mostReach = 3

/** The page that an arrangement may use: both, the card's own, or a certain one. */
export const pageChoices = ['auto', 'preserve', 'landscape', 'portrait'] as const
export type PageChoice = (typeof pageChoices)[number]

export class LayoutRefusal extends Error {}

/** Drawings lie over the whole page, and hidden blocks are not seen: neither takes part. */
export const arrangedNodes = ({ nodes }: CardDocument) =>
  nodes.filter((node) => node.type !== 'drawing' && !node.hidden)

export function checkArrangeable({ document }: Pick<CardBundle, 'document'>) {
  const count = arrangedNodes(document).length
  if (!count) throw new LayoutRefusal('Добавьте содержимое карточки перед оформлением.')
  if (count > mostNodes) {
    throw new LayoutRefusal(
      'Пока можно оформить карточку не более чем с 24 блоками. Разделите материал на несколько карточек.',
    )
  }
  if (document.annotations?.length) {
    throw new LayoutRefusal('Пока оформление недоступно для карточек с аннотациями.')
  }
  if (!hasStandardPage(document) || !hasStandardGrid(document)) {
    throw new LayoutRefusal('Выберите стандартный формат карточки перед оформлением.')
  }
}

const insetsOf = (backing: Box, content: Box) => [
  content.x - backing.x,
  content.y - backing.y,
  backing.x + backing.w - content.x - content.w,
  backing.y + backing.h - content.y - content.h,
]

const contains = (outer: Box, inner: Box) => insetsOf(outer, inner).every((inset) => inset >= 0)

function contentOfPanel(shape: CardNode, nodes: readonly CardNode[]): CardNode | undefined {
  if (shape.type !== 'shape' || shape.shape !== 'rectangle') return undefined
  const box = pageBox(shape)
  const [content, ...more] = nodes.filter((node) => node !== shape && contains(box, pageBox(node)))
  if (!content || more.length || content.z < shape.z || content.groupId !== shape.groupId) return undefined
  if (shape.groupId && nodes.filter(({ groupId }) => groupId === shape.groupId).length > 2) return undefined
  if (content.type !== 'text' && content.type !== 'formula') return undefined
  return insetsOf(box, pageBox(content)).every((inset) => inset <= mostInset) ? content : undefined
}

function distance({ x, y }: Point, box: Box): number {
  const across = Math.max(box.x - x, 0, x - box.x - box.w)
  const down = Math.max(box.y - y, 0, y - box.y - box.h)
  return Math.hypot(across, down)
}

/** How much longer a line would have to be to meet a block. */
function reachOf(from: Point, to: Point, box: Box, mostReach: number): number | undefined {
  const length = Math.hypot(to.x - from.x, to.y - from.y) || 1
  const [x, y] = [(to.x - from.x) / length, (to.y - from.y) / length]
  for (let more = 0; more <= mostReach; more += 0.5) {
    if (distance({ x: to.x + more * x, y: to.y + more * y }, box) <= 0.75) return more
  }
  return undefined
}

const area = ({ w, h }: Box) => w * h

/** The part of the smaller box that lies within the other. */
export function sharedPart(a: Box, b: Box): number {
  const across = Math.min(a.x + a.w, b.x + b.w) - Math.max(a.x, b.x)
  const down = Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y)
  return (Math.max(0, across) * Math.max(0, down)) / Math.min(area(a), area(b))
}

/** Blocks that lie over each other by chance share less. */
const belongs = (a: Box, b: Box) => sharedPart(a, b) >= 0.75

/** A mark, an arrow or a common background means something only where it is: it takes along what it belongs to. */
function companions(shape: ShapeNode, nodes: readonly CardNode[]): CardNode[] {
  const others = nodes.filter((node) => node !== shape && !isLine(node))
  const box = pageBox(shape)
  if (!isLine(shape)) {
    const near = others.filter((node) => belongs(pageBox(node), box))
    const [marked] = near.filter((node) => area(pageBox(node)) > area(box)).sort((a, b) => b.z - a.z)
    // Of what lies in a heap on a background, the largest was put there on purpose.
    const within = near
      .filter((node) => area(pageBox(node)) <= area(box))
      .sort((a, b) => area(pageBox(b)) - area(pageBox(a)))
      .reduce<CardNode[]>((kept, node) => {
        const isFree = node.type === 'shape' || !kept.some((other) => overlaps(pageBox(other), pageBox(node)))
        return isFree ? [...kept, node] : kept
      }, [])
    return [...within, ...(marked ? [marked] : [])]
  }
  const { start, end } = lineEnds(shape)
  const pointedAt = (tail: Point, tip: Point) =>
    others
      .flatMap((node) => {
        const away = reachOf(tail, tip, pageBox(node), shape.shape === 'arrow' ? mostReach : 1)
        return away === undefined ? [] : [{ node, away }]
      })
      .sort((a, b) => a.away - b.away)[0]?.node
  const [from, to] = [pointedAt(end, start), pointedAt(start, end)]
  // What lies over each other isn't shown by an arrow: only one of them is to stay with it.
  const isHeap = from && to && from !== to && overlaps(pageBox(from), pageBox(to))
  const ends = [from, isHeap ? undefined : to].flatMap((node) => node ?? [])
  if (ends.length === 2) return [...ends, ...wordsAt(shape, others, ends)]
  // A line that joins nothing parts what is on its sides.
  return shape.shape === 'arrow' ? ends : []
}

/** What is written along an arrow tells what it means. */
const wordsAt = (arrow: ShapeNode, nodes: readonly CardNode[], ends: readonly CardNode[]) =>
  nodes.filter((node) => {
    if (
      node.type !== 'text' ||
      ends.includes(node) ||
      richTextToPlain(node.content.html).trim().length > longestLabel
    ) {
      return false
    }
    const [line, words] = [pageBox(arrow), pageBox(node)]
    const middle = { x: words.x + words.w / 2, y: words.y + words.h / 2 }
    const isClear = ends.every((end) => !overlaps(pageBox(end), words))
    return isClear && distance(middle, line) <= words.h / 2 + 1 && middle.x >= line.x && middle.x <= line.x + line.w
  })

const longestLabel = 40

/** Words that name a part of a picture stay on it. */
function labelsOf(image: CardNode, nodes: readonly CardNode[]): CardNode[] {
  const labels = nodes.filter(
    (node) =>
      node.type === 'text' &&
      node.z > image.z &&
      contains(pageBox(image), pageBox(node)) &&
      richTextToPlain(node.content.html).trim().length <= longestLabel,
  )
  const isHeap = labels.some((a, index) => labels.slice(index + 1).some((b) => overlaps(pageBox(a), pageBox(b))))
  return isHeap ? [] : labels
}

function joined(nodes: readonly CardNode[]): CardNode[][] {
  let sets = nodes.map((node) => [node])
  const join = (matches: (set: CardNode[]) => boolean) => {
    const together = sets.filter(matches)
    if (together.length > 1) sets = [together.flat(), ...sets.filter((set) => !together.includes(set))]
  }
  for (const id of new Set(nodes.flatMap(({ groupId }) => groupId ?? []))) {
    join((set) => set.some(({ groupId }) => groupId === id))
  }
  for (const shape of nodes) {
    // A group says itself what belongs together.
    if ((shape.type !== 'shape' && shape.type !== 'image') || shape.groupId) continue
    const together = [shape, ...(shape.type === 'shape' ? companions(shape, nodes) : labelsOf(shape, nodes))]
    join((set) => set.some((node) => together.includes(node)))
  }
  // What stands between the ends of arrows has its place among them.
  for (const set of sets.filter((set) => set.length > 2 && set.some(isLine))) {
    const solid = set.filter((node) => !isLine(node))
    const within = nodes.filter(
      (node) =>
        !set.includes(node) &&
        sharedPart(unionBox(set), pageBox(node)) >= 0.75 &&
        area(pageBox(node)) < area(unionBox(set)) &&
        !solid.some((other) => overlaps(pageBox(other), pageBox(node))),
    )
    join((other) => other === set || other.some((node) => within.includes(node)))
  }
  return sets
}

/** A picture or a field of colour that fills the page up to its edges is the ground that a card was composed on. */
function isGround(node: CardNode, { card }: CardDocument): boolean {
  if (node.type !== 'shape' && node.type !== 'image') return false
  const { x, y, w, h } = pageBox(node)
  const { columns, rows } = pageCells(card.orientation)
  // The panel of a heading reaches three edges too.
  if (w * h < 0.3 * columns * rows) return false
  return [x, y, columns - x - w, rows - y - h].filter((free) => free <= 1.5).length >= 3
}

/** What of a block has to be free: arrows reach over others, and who composed a card lays shapes where they look good. */
function partsOf(nodes: readonly CardNode[], composed: boolean): Box[] {
  const solid = nodes.filter((node) => !isLine(node) && !(composed && node.type === 'shape'))
  return (solid.length || composed ? solid : nodes).map(pageBox)
}

/** Letters of a line that stands over a title and belongs to it. */
const mostOverline = 60

const headingStart = /^\s*(<(?!h[0-3])[^>]*>\s*)*<h[1-3]/i
const titleStart = /^\s*(<(?!h[0-3])[^>]*>\s*)*<h1/i

/** The parts of a card that are arranged, in the order in which their places are read. */
function blocksOf(nodes: readonly CardNode[], composed: boolean): LayoutBlock[] {
  const blocks: LayoutBlock[] = []
  const add = (id: string, type: LayoutBlock['type'], parts: CardNode[], more: Partial<LayoutBlock> = {}) =>
    blocks.push({
      id,
      type,
      nodeIds: parts.map((node) => node.id),
      source: unionBox(parts),
      parts: partsOf(parts, composed),
      locked: parts.some(({ locked }) => locked),
      isLine: parts.every(isLine),
      rigid: parts.length > 1 || type === 'image' || type === 'shape',
      lead: false,
      ...more,
    })
  const inPanel = new Set<string>()
  for (const backing of nodes) {
    const content = contentOfPanel(backing, nodes)
    if (!content) continue
    inPanel.add(backing.id).add(content.id)
    const panel = { backingId: backing.id, contentId: content.id }
    add(`pair:${backing.id}`, content.type, [backing, content], { rigid: false, panel })
  }
  for (const set of joined(nodes.filter(({ id }) => !inPanel.has(id)))) {
    const [first] = set as [CardNode]
    if (set.length === 1) add(`node:${first.id}`, first.type, set)
    else add(`group:${set.find(({ groupId }) => groupId)?.groupId ?? first.id}`, 'group', set)
  }
  return inReadingOrder(blocks, nodes)
}

/** From top to bottom. Where blocks lie over each other, places say nothing, and the first one was made first. */
function inReadingOrder(blocks: LayoutBlock[], nodes: readonly CardNode[]): LayoutBlock[] {
  const madeAt = ({ nodeIds }: LayoutBlock) => nodes.findIndex(({ id }) => nodeIds.includes(id))
  const byPlace = (a: LayoutBlock, b: LayoutBlock) => a.source.y - b.source.y || a.source.x - b.source.x
  const heaps = hangingTogether(blocks.toSorted(byPlace), (a, b) => belongs(a.source, b.source))
  return heaps
    .sort(([a], [b]) => byPlace(a!, b!) || madeAt(a!) - madeAt(b!))
    .flatMap((heap) => heap.toSorted((a, b) => madeAt(a) - madeAt(b)))
}

/** Marks what opens the card. Its title does, whatever has slipped above it. */
function withLead(
  blocks: LayoutBlock[],
  orientation: Orientation,
  htmlOf: (block: LayoutBlock) => string,
): LayoutBlock[] {
  const isTitle = (block: LayoutBlock) =>
    titleStart.test(htmlOf(block)) && block.source.y < pageCells(orientation).rows / 3
  const [title, ...more] = blocks.filter(isTitle)
  if (title && !more.length) {
    const isOverline = (block: LayoutBlock) =>
      block.type === 'text' &&
      !block.panel &&
      block.source.y < title.source.y &&
      title.source.y - block.source.y <= 4 &&
      Math.abs(block.source.x - title.source.x) <= 2 &&
      richTextToPlain(htmlOf(block)).trim().length <= mostOverline
    const overline = blocks.find(isOverline)
    const opening = overline ? [overline, title] : [title]
    for (const block of opening) block.lead = true
    return [...opening, ...blocks.filter((block) => !opening.includes(block))]
  }
  const [first] = blocks
  if (first) {
    const isWide = first.source.w >= 0.7 * usableCells(orientation).w
    first.lead = first.type === 'text' && (headingStart.test(htmlOf(first)) || isWide)
  }
  return blocks
}

/** The parts of texts that run through several blocks, each before the next. */
function textRelations(blocks: readonly LayoutBlock[], chains: ReturnType<typeof textOrderOf>) {
  const ownerOf = (id: string) => blocks.find(({ nodeIds }) => nodeIds.includes(id))?.id
  return chains.flatMap((chain) =>
    chain.slice(1).flatMap((id, index) => {
      const [before, after] = [ownerOf(chain[index]!), ownerOf(id)]
      return before && after && before !== after ? [{ before, after }] : []
    }),
  )
}

export function buildLayoutInput(
  bundle: Pick<CardBundle, 'document'>,
  { orientation = 'auto' }: { orientation?: PageChoice } = {},
): LayoutInput {
  checkArrangeable(bundle)
  const { card } = bundle.document
  const all = arrangedNodes(bundle.document)
  const nodes = all.filter((node) => !isGround(node, bundle.document))
  const composed = nodes.length < all.length

  const htmlOf = ({ type, panel, nodeIds: [id] }: LayoutBlock) => {
    const node = type === 'text' && nodes.find((each) => each.id === (panel?.contentId ?? id))
    return node && node.type === 'text' ? node.content.html : ''
  }
  const chains = textOrderOf(bundle.document)
  const blocks = withLead(inTextOrder(blocksOf(nodes, composed), chains), card.orientation, htmlOf)
  const ties = composed ? [] : tiesOf(blocks, htmlOf)

  const other = card.orientation === 'portrait' ? 'landscape' : 'portrait'
  // Strokes turn with the page, and handwriting on its side helps nobody.
  const isDrawnOn = bundle.document.nodes.some((node) => node.type === 'drawing' && node.strokes.length > 0)
  const keepsPage = composed || isDrawnOn || orientation === 'preserve' || blocks.some(({ locked }) => locked)
  const input: LayoutInput = {
    orientation: card.orientation,
    composed,
    surfaces: keepsPage ? [card.orientation] : orientation === 'auto' ? [card.orientation, other] : [orientation],
    blocks,
    relations: [],
    units: [],
  }
  const relations = textRelations(blocks, chains)
  // Whoever has moved the parts of a text since then wanted them so.
  const broken = checkLayoutCandidate({ ...input, relations }, sourceCandidate(input, 0))
    .filter(({ code }) => code === 'reading_order')
    .map(({ blocks: pair }) => pair.join())
  input.relations = [...relations.filter(({ before, after }) => !broken.includes([before, after].join())), ...ties]
  const free = blocks.filter(({ lead }) => !lead)
  input.units = composed || blocks.some(({ locked }) => locked) ? free : unitsOf(free, input.relations)
  return input
}

/** The card as it is, to be judged like any other arrangement. */
export const sourceCandidate = ({ orientation, blocks }: LayoutInput, gap: number) => ({
  recipe: 'original',
  orientation,
  gap,
  places: new Map(blocks.map(({ id, source }) => [id, { box: source }])),
})
