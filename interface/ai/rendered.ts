import { h, render, type VNode } from 'vue'
import ReadonlyCardSurface from '@/document/ReadonlyCardSurface.vue'
import { waitForRenderedContent } from '@/document/render/waitForRenderedContent'
import type { CardBundle } from '@/document/types'

/** What can be told of blocks only once they are drawn: whether all of them can be shown, and fit their places. */
export interface Rendered {
  /** Everything was drawn; without it nothing can be said. */
  ready: boolean
  /** Blocks that can't be shown, or an empty name when it isn't known which. */
  broken: ReadonlySet<string>
  /** By how many pixels the words of a block, or of a table's cell, reach out of it. */
  overflowing: ReadonlyMap<string, { code: 'render.node_overflow' | 'render.table_cell_overflow'; pixels: number }>
}

const failed = ['error', 'invalid'].map((state) => `[data-generated-content-render-state="${state}"]`).join()
const broken = `${failed}, [data-inline-formula-invalid]`
const overflowingCell = '[data-table-cell-overflow="true"]'
const overflowing = [
  '[data-text-overflow="true"]',
  '[data-code-overflow="true"]',
  overflowingCell,
  '.card-generated-overflow',
].join()

const nodeIdOf = (element: Element) => element.closest('[data-card-node-id]')?.getAttribute('data-card-node-id') ?? ''

function excessOf(part: Element) {
  const inner = part.querySelector<HTMLElement>('.card-rich-text, .card-code-text') ?? part
  const beyond = [inner.scrollHeight, part.scrollHeight].map((height) => height - part.clientHeight)
  const beside = [inner.scrollWidth, part.scrollWidth].map((width) => width - part.clientWidth)
  const code = part.matches(overflowingCell)
    ? ('render.table_cell_overflow' as const)
    : ('render.node_overflow' as const)
  return { code, pixels: Math.max(1, ...beyond, ...beside) }
}

/** Waits until blocks are drawn to the end, and tells what is wrong with them. */
export async function readRendered(root: Element, signal?: AbortSignal): Promise<Rendered> {
  const ready = await waitForRenderedContent(root, 10_000, signal).then(
    () => true,
    () => false,
  )
  signal?.throwIfAborted()
  // Blocks measure themselves in the frame after they were drawn.
  for (let frame = 0; frame < 3; frame++) await new Promise((next) => requestAnimationFrame(next))
  const unusable = new Set([...root.querySelectorAll(broken)].map(nodeIdOf))
  if (!ready && !unusable.size) unusable.add('')
  const excess = [...root.querySelectorAll(overflowing)].map((part) => [nodeIdOf(part), excessOf(part)] as const)
  // Of several faults in a block, the last one set is the largest.
  return { ready, broken: unusable, overflowing: new Map(excess.sort(([, a], [, b]) => a.pixels - b.pixels)) }
}

/** Draws something where nobody sees it, and reads it once it is drawn to the end. */
export async function drawOffscreen<Result>(
  content: VNode[],
  read: (host: HTMLElement, rendered: Rendered) => Result,
  signal?: AbortSignal,
): Promise<Result> {
  signal?.throwIfAborted()
  const host = document.createElement('div')
  host.className = 'ai-offscreen'
  host.inert = true
  document.body.append(host)
  try {
    render(h('div', content), host)
    return read(host, await readRendered(host, signal))
  } finally {
    render(null, host)
    host.remove()
  }
}

export function drawCard<Result>(
  bundle: CardBundle,
  read: (host: HTMLElement, rendered: Rendered) => Result,
  signal?: AbortSignal,
): Promise<Result> {
  const surfaceWidth = bundle.document.card.width
  const card = h(ReadonlyCardSurface, { bundle, capture: true, scaleMode: 'fit-width', surfaceWidth })
  return drawOffscreen([card], read, signal)
}
