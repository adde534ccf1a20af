import { h, render } from 'vue'
import { gridColumns, gridRows } from '@/document/page'
import ReadonlyCardSurface from '@/document/ReadonlyCardSurface.vue'
import { waitForRenderedContent } from '@/document/render/waitForRenderedContent'
import type { CardBundle, CardNode } from '@/document/types'
import { overlaps } from '@/editor/model/blockGeometry'

const overflowMarks = ['data-text-overflow', 'data-code-overflow', 'data-table-cell-overflow']
const overflowing = [...overflowMarks.map((mark) => `[${mark}="true"]`), '.card-generated-overflow'].join()
const broken = '[data-generated-content-render-state="error"], [data-inline-formula-invalid]'
const invalid = '[data-generated-content-render-state="invalid"]'

const nodeIdOf = (element: Element) => element.closest('[data-card-node-id]')?.getAttribute('data-card-node-id') ?? ''
const frames = async (count: number) => {
  for (let frame = 0; frame < count; frame++) await new Promise((next) => requestAnimationFrame(next))
}

export interface RenderedState {
  overflowing: ReadonlySet<string>
  broken: ReadonlySet<string>
}

/** Waits until a card is drawn to the end and tells which blocks don't fit or can't be shown. */
export async function readRendered(root: Element): Promise<RenderedState> {
  const failed = await waitForRenderedContent(root).then(
    () => false,
    () => true,
  )
  // Blocks measure themselves in the frame after they were drawn.
  await frames(3)
  const ids = (selector: string) => new Set([...root.querySelectorAll(selector)].map(nodeIdOf))
  const unusable = ids(`${broken}, ${invalid}`)
  if (failed && !unusable.size) unusable.add('')
  return { overflowing: ids(overflowing), broken: unusable }
}

export async function readCard(bundle: CardBundle): Promise<RenderedState> {
  const host = document.createElement('div')
  host.className = 'ai-offscreen'
  host.inert = true
  document.body.append(host)
  try {
    const { width } = bundle.document.card
    render(h(ReadonlyCardSurface, { bundle, capture: true, scaleMode: 'fit-width', surfaceWidth: width }), host)
    return await readRendered(host)
  } finally {
    render(null, host)
    host.remove()
  }
}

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
