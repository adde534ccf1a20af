// Whether a card still says what its author meant by the places of its blocks.
import type { Point } from '@/document/geometry'
import type { CardDocument, ShapeNode } from '@/document/types'
import { lineEnds, overlaps, pageBox, unionBox, type Box } from '@/editor/model/blockGeometry'
import type { Lesson } from './lessons'

/** Cells that may lie between the tip of an arrow and its target, and between a caption and its picture. */
const near = 2.1

const apart = ({ x, y }: Point, box: Box) =>
  Math.hypot(Math.max(box.x - x, 0, x - box.x - box.w), Math.max(box.y - y, 0, y - box.y - box.h))
const isAbove = (a: Box, b: Box) => a.y + a.h <= b.y + 0.1
const isLeft = (a: Box, b: Box) => a.x + a.w <= b.x + 0.1
const share = (start: number, size: number, other: number, otherSize: number) =>
  (Math.min(start + size, other + otherSize) - Math.max(start, other)) / Math.min(size, otherSize)
const isInColumn = (a: Box, b: Box) => share(a.x, a.w, b.x, b.w) > 0.5
const isInRow = (a: Box, b: Box) => share(a.y, a.h, b.y, b.h) > 0.3
/** Columns are read one after the other. */
const isBefore = (a: Box, b: Box) => isAbove(a, b) || isLeft(a, b)

export function brokenIn({ nodes }: CardDocument, { bundle, says }: Pick<Lesson, 'bundle' | 'says'>): string[] {
  const nodeOf = (id: string) => nodes.find((node) => node.id === id)!
  const boxOf = (id: string) => pageBox(nodeOf(id))
  const boxAround = (ids: readonly string[]) => unionBox(ids.map(nodeOf))
  const pairs = (ids: readonly string[]) => ids.slice(1).map((id, index) => [ids[index]!, id] as const)
  const broken: string[] = []
  const expect = (holds: boolean, fault: string) => {
    if (!holds) broken.push(fault)
  }
  const solid = nodes.filter((node) => node.type !== 'shape' && node.type !== 'drawing' && !node.hidden)
  const isAlone = (ids: readonly string[]) => {
    const box = boxAround(ids)
    return solid.every((node) => ids.includes(node.id) || !overlaps(pageBox(node), box))
  }

  for (const [id, from, to] of says.arrows ?? []) {
    const { start, end } = lineEnds(nodeOf(id) as ShapeNode)
    const nearest = (point: Point) => Math.min(...solid.map((node) => apart(point, pageBox(node))))
    for (const [point, target] of [
      [start, from],
      [end, to],
    ] as const) {
      const away = apart(point, boxOf(target))
      expect(away <= near && away <= nearest(point) + 0.1, `${id} doesn't reach ${target}`)
    }
  }
  for (const [caption, above] of says.captions ?? []) {
    const [a, b] = [boxOf(above), boxOf(caption)]
    const isUnder = isAbove(a, b) && b.y - a.y - a.h <= near && isInColumn(a, b)
    expect(isUnder && isAlone([caption, above]), `${caption} isn't under ${above}`)
  }
  const columns = says.columns ?? []
  for (const [index, column] of columns.entries()) {
    const isRead = pairs(column).every(([a, b]) => isAbove(boxOf(a), boxOf(b)) && isInColumn(boxOf(a), boxOf(b)))
    expect(isRead, `${column.join(', ')} isn't one column`)
    for (const other of columns.slice(index + 1)) {
      expect(!overlaps(boxAround(column), boxAround(other)), `${column[0]} is mixed with ${other[0]}`)
    }
  }
  for (const row of says.rows ?? []) {
    const isRead = pairs(row).every(([a, b]) => isLeft(boxOf(a), boxOf(b)) && isInRow(boxOf(a), boxOf(b)))
    expect(isRead, `${row.join(', ')} isn't one row`)
  }
  for (const [a, b] of pairs(says.order ?? [])) expect(isBefore(boxOf(a), boxOf(b)), `${b} comes before ${a}`)
  const changeOf = (id: string) => {
    const [now, before] = [nodeOf(id), bundle.document.nodes.find((node) => node.id === id)!]
    return [now.x - before.x, now.y - before.y, now.w - before.w].join()
  }
  for (const [a, b] of (says.figures ?? []).flatMap(pairs)) expect(changeOf(a) === changeOf(b), `${b} has left ${a}`)
  return broken
}
