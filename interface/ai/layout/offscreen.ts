import { h, render, type VNode } from 'vue'
import { waitForRenderedContent } from '@/document/render/waitForRenderedContent'

const frames = async (count: number) => {
  for (let frame = 0; frame < count; frame++) await new Promise((next) => requestAnimationFrame(next))
}

/** Draws something where nobody sees it, and reads it once it is drawn to the end. */
export async function drawOffscreen<Result>(
  content: VNode[],
  read: (host: HTMLElement, complete: boolean) => Result,
  signal?: AbortSignal,
): Promise<Result> {
  signal?.throwIfAborted()
  const host = document.createElement('div')
  host.className = 'ai-offscreen'
  host.inert = true
  document.body.append(host)
  try {
    render(h('div', content), host)
    const complete = await waitForRenderedContent(host, 10_000, signal).then(
      () => true,
      () => false,
    )
    signal?.throwIfAborted()
    // Blocks measure themselves in the frame after they were drawn.
    await frames(2)
    return read(host, complete)
  } finally {
    render(null, host)
    host.remove()
  }
}
