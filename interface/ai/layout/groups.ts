import type { Point } from '@/document/geometry'
import { richTextToPlain } from '@/document/richText'
import type { CardNode, ShapeNode } from '@/document/types'
import { isLine, lineEnds, overlaps, pageBox, unionBox, type Box } from '@/editor/model/blockGeometry'

/** A rectangle counts as the panel of a text when it reaches out of it by no more than this. */
const mostInset = 2
/** An arrow points at what it would meet if it were longer by so many cells. */
const mostReach = 3
/** Letters of words that name a part of a picture, or an arrow. */
export const longestLabel = 40

const insetsOf = (backing: Box, content: Box) => [
  content.x - backing.x,
  content.y - backing.y,
  backing.x + backing.w - content.x - content.w,
  backing.y + backing.h - content.y - content.h,
]

const contains = (outer: Box, inner: Box) => insetsOf(outer, inner).every((inset) => inset >= 0)

export function contentOfPanel(shape: CardNode, nodes: readonly CardNode[]): CardNode | undefined {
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

/** One of two boxes lies on the other, where blocks that only slipped over each other share less. */
export const liesOn = (a: Box, b: Box) => sharedPart(a, b) >= 0.75

/** A mark, an arrow or a common background means something only where it is: it takes along what it belongs to. */
function companions(shape: ShapeNode, nodes: readonly CardNode[]): CardNode[] {
  const others = nodes.filter((node) => node !== shape && !isLine(node))
  const box = pageBox(shape)
  if (!isLine(shape)) {
    const near = others.filter((node) => liesOn(pageBox(node), box))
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

/** Blocks that keep their places to each other. */
export function joined(nodes: readonly CardNode[]): CardNode[][] {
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
