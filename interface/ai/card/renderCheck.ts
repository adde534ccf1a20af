import { gridColumns, gridRows } from '@/document/page'
import type { CardBundle, CardNode } from '@/document/types'
import { overlaps } from '@/editor/model/blockGeometry'
import { drawCard, type Rendered } from '../rendered'

export const readCard = (bundle: CardBundle) => drawCard(bundle, (_host, rendered): Rendered => rendered)

const isBacking = (node: CardNode, around: CardNode) =>
  around.type === 'shape' &&
  around.shape === 'rectangle' &&
  around.z < node.z &&
  around.x <= node.x &&
  around.y <= node.y &&
  around.x + around.w >= node.x + node.w &&
  around.y + around.h >= node.y + node.h

/** How far a block can grow to a side before it meets another one or the end of the page. */
function freeRoom({ document }: CardBundle, node: CardNode, side: 'w' | 'h'): number {
  const page = side === 'w' ? gridColumns(document.card) - node.x - node.w : gridRows(document.card) - node.y - node.h
  const others = document.nodes.filter(
    (other) =>
      other !== node && !other.hidden && other.type !== 'drawing' && !overlaps(node, other) && !isBacking(node, other),
  )
  let room = Math.max(0, Math.floor(page))
  while (room > 0 && others.some((other) => overlaps({ ...node, [side]: node[side] + room }, other))) room--
  return room
}

const tries = 8

/** Makes room for changed blocks, or tells why they can't stay. Works on the bundle it is given. */
export async function fitChanged(bundle: CardBundle, changed: readonly string[], mayGrow: boolean): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    const state = await readCard(bundle)
    if (changed.some((id) => state.broken.has(id))) {
      throw new Error('Исправьте синтаксис формулы или диаграммы перед применением.')
    }
    const tight = changed.filter((id) => state.overflowing.has(id))
    if (!tight.length) return
    if (!mayGrow) {
      throw new Error(
        'Изменённое содержимое не помещается в текущие размеры блока. Измените размеры или снимите это предложение.',
      )
    }
    for (const id of tight) {
      const node = bundle.document.nodes.find((each) => each.id === id)!
      const side = freeRoom(bundle, node, 'w') > 0 ? 'w' : 'h'
      const room = freeRoom(bundle, node, side)
      if (room === 0 || attempt >= tries) {
        throw new Error(
          'Для выбранных изменений не хватает свободного места на карточке. Освободите место и попробуйте снова.',
        )
      }
      // Larger with every try: each costs a drawing of the whole card.
      node[side] += Math.min(room, 2 ** (attempt + 1))
    }
  }
}
