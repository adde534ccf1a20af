import { hasStandardGrid, hasStandardPage } from '@/document/page'
import { richTextToPlain } from '@/document/richText'
import type { CardBundle, CardDocument, CardNode, Orientation } from '@/document/types'
import { isLine, pageBox, unionBox, type Box } from '@/editor/model/blockGeometry'
import { checkLayoutCandidate } from './candidateCheck'
import { figuresOf, hasPictureBesideColumns, isHeaped, isInFigure } from './figures'
import { contentOfPanel, liesOn, joined } from './groups'
import { pageCells, usableCells } from './surface'
import { tiesOf } from './ties'
import { inTextOrder, textOrderOf } from './textSplits'
import type { Figure, LayoutBlock, LayoutInput } from './types'
import { boxAround, hangingTogether, unitsOf } from './units'

const mostNodes = 24

/** The page that an arrangement may use: both, the card's own, or a certain one. */
export const pageChoices = ['auto', 'preserve', 'landscape', 'portrait'] as const
export type PageChoice = (typeof pageChoices)[number]

export class LayoutRefusal extends Error {}

/** Drawings lie over the whole page, and hidden blocks are not seen: neither takes part. */
const arrangedNodes = ({ nodes }: CardDocument) => nodes.filter((node) => node.type !== 'drawing' && !node.hidden)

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
function blocksOf(nodes: readonly CardNode[], composed: boolean, figures: readonly Figure[]): LayoutBlock[] {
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
  figures.forEach(({ nodeIds, ink }, index) => {
    const parts = nodes.filter(({ id }) => nodeIds.includes(id))
    add(`figure:${index}`, 'group', parts, {
      source: boxAround([...parts.map(pageBox), ...ink]),
      parts: [...partsOf(parts, composed), ...ink],
      rigid: true,
      ...(ink.length && { locked: true }),
    })
  })
  const rest = nodes.filter(({ id }) => !isInFigure(figures, id))
  const inPanel = new Set<string>()
  for (const backing of rest) {
    const content = contentOfPanel(backing, rest)
    if (!content) continue
    inPanel.add(backing.id).add(content.id)
    const panel = { backingId: backing.id, contentId: content.id }
    add(`pair:${backing.id}`, content.type, [backing, content], { rigid: false, panel })
  }
  for (const set of joined(rest.filter(({ id }) => !inPanel.has(id)))) {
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
  const heaps = hangingTogether(blocks.toSorted(byPlace), (a, b) => liesOn(a.source, b.source))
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

/** Another form of a card keeps the figures of the card `asWritten`, though its texts may have grown into each other. */
export function buildLayoutInput(
  bundle: Pick<CardBundle, 'document'>,
  { orientation = 'auto' }: { orientation?: PageChoice } = {},
  asWritten?: LayoutInput,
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
  const blocksWith = (figures: readonly Figure[]) =>
    withLead(inTextOrder(blocksOf(nodes, composed, figures), chains), card.orientation, htmlOf)
  const heaped = isHeaped(nodes)
  const figures = asWritten?.figures ?? figuresOf(bundle.document, blocksWith([]), heaped)
  const blocks = blocksWith(figures)
  const ties = composed ? [] : tiesOf(blocks, htmlOf)

  const other = card.orientation === 'portrait' ? 'landscape' : 'portrait'
  // Strokes turn with the page, and handwriting on its side helps nobody.
  const isDrawnOn = bundle.document.nodes.some((node) => node.type === 'drawing' && node.strokes.length > 0)
  const keepsPage = composed || isDrawnOn || orientation === 'preserve' || blocks.some(({ locked }) => locked)
  // Figures can go to the other page whole, if that is what the author asks for.
  const isTurned = !keepsPage && orientation === other
  const deliberate =
    asWritten?.deliberate ??
    (!heaped && ((figures.some(({ nodeIds }) => nodeIds.length) && !isTurned) || hasPictureBesideColumns(blocks)))
  const input: LayoutInput = {
    orientation: card.orientation,
    composed,
    figures,
    deliberate,
    surfaces:
      keepsPage || deliberate ? [card.orientation] : orientation === 'auto' ? [card.orientation, other] : [orientation],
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
  // Ink that marks no block is only in the way.
  const read = blocks.filter(({ nodeIds }) => nodeIds.length)
  const free = read.filter(({ lead }) => !lead)
  input.units = composed || read.some(({ locked }) => locked) ? free : unitsOf(free, input.relations)
  return input
}

/** The card as it is, to be judged like any other arrangement. */
export const sourceCandidate = ({ orientation, blocks }: LayoutInput, gap: number) => ({
  recipe: 'original',
  orientation,
  gap,
  places: new Map(blocks.map(({ id, source }) => [id, { box: source }])),
})
