// Looks for a new arrangement of a card, shows the card before and after, and tells what is wrong with the new one. It
// judges by what is drawn and by nothing that the search itself goes by.
import { createApp, h } from 'vue'
import ReadonlyCardSurface from '@/document/ReadonlyCardSurface.vue'
import { waitForRenderedContent } from '@/document/render/waitForRenderedContent'
import { normalizeDocument } from '@/document/normalize'
import type { CardBundle, CardDocument, CardNode } from '@/document/types'
import { runCardLayout } from '@/ai/layout/runCardLayout'
import { pageBox, type Box } from '@/editor/model/blockGeometry'
import type { PageChoice } from '@/ai/layout/layoutInput'
import { picture } from './cards'
import { figures, lessons, overfull, type Meaning } from './lessons'
import { madeCard } from './made'
import { brokenIn } from './meaning'

export interface Arranged {
  status: string
  milliseconds: number
  problems: string[]
  /** The arrangements that were drawn, and why they were refused. */
  attempts: string[]
}

const wordsOf = (host: Element) =>
  [...host.querySelectorAll('.card-text, .card-table-cell, .card-code-text')]
    .map((element) => element.textContent!.replace(/[\s\u00ad]+/g, ''))
    .join('')

const contains = (a: Box, b: Box) => a.x <= b.x && a.y <= b.y && a.x + a.w >= b.x + b.w && a.y + a.h >= b.y + b.h

/** Words may stand where a diagram has drawn nothing. */
function touches(host: HTMLElement, ...nodes: [CardNode, CardNode]): boolean {
  if (!nodes.some(({ type }) => type === 'diagram') || !nodes.some(({ type }) => type === 'text')) return true
  const [one, two] = nodes.map(({ id, type }) => {
    const node = host.querySelector(`[data-card-node-id="${id}"]`)!
    if (type === 'diagram')
      return [...node.querySelectorAll('svg :is(text, rect, polygon, circle)')].map((part) =>
        part.getBoundingClientRect(),
      )
    const rects: DOMRect[] = []
    const texts = window.document.createTreeWalker(node, NodeFilter.SHOW_TEXT)
    const words = window.document.createRange()
    while (texts.nextNode()) {
      words.selectNodeContents(texts.currentNode)
      rects.push(...words.getClientRects())
    }
    return rects
  })
  return one!.some((a) =>
    two!.some((b) => a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom),
  )
}

function faultsOf(host: HTMLElement, document: CardDocument, isNew: boolean): string[] {
  const { width, height } = document.card
  const parts = document.nodes.filter(({ type, hidden }) => type !== 'drawing' && !hidden)
  const nameOf = ({ type, id }: CardNode) => `${type} ${id.slice(-4)}`
  const boxes = parts.map((node) => ({ node, ...pageBox(node) }))
  const faults: string[] = []
  for (const { node, x, y, w, h } of boxes) {
    if (x < 0 || y < 0 || (x + w) * 20 > width || (y + h) * 20 > height) faults.push(`${nameOf(node)} leaves the card`)
  }
  boxes.forEach((a, index) => {
    for (const b of boxes.slice(index + 1)) {
      if (!isNew) continue // somebody wanted it so
      if (a.node.type === 'shape' || b.node.type === 'shape') continue
      if (a.node.type === 'image' && contains(a, b)) continue // words on a picture
      const across = Math.min(a.x + a.w, b.x + b.w) - Math.max(a.x, b.x)
      const down = Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y)
      if (across > 0.01 && down > 0.01 && touches(host, a.node, b.node))
        faults.push(`${nameOf(a.node)} lies over ${nameOf(b.node)}`)
    }
  })
  const lost =
    '[data-text-overflow="true"], [data-table-cell-overflow="true"], [data-code-overflow="true"], .card-generated-overflow'
  for (const part of host.querySelectorAll(lost)) faults.push(`no room for "${part.textContent!.trim().slice(0, 40)}"`)
  return faults
}

async function show(bundle: CardBundle): Promise<HTMLElement> {
  const host = window.document.createElement('article')
  window.document.body.append(host)
  const surfaceWidth = bundle.document.card.width
  createApp({ render: () => h(ReadonlyCardSurface, { bundle, capture: true, surfaceWidth }) }).mount(host)
  await waitForRenderedContent(host, 10_000)
  await new Promise((done) => setTimeout(done, 100))
  return host
}

const named = [...lessons, ...overfull, ...figures]

function cardOf(given: number | string | CardBundle): { bundle: CardBundle; says: Meaning } {
  if (typeof given === 'number') return { bundle: madeCard(given, picture), says: {} }
  if (typeof given === 'string') return named.find(({ name }) => name === given)!
  return { bundle: { ...given, document: normalizeDocument(given.document) }, says: {} }
}

export const lessonOutcomes = () => Object.fromEntries(named.map(({ name, outcome }) => [name, outcome]))

/** A made-up card by its number, a teacher's by its name, or any other card. */
export async function arrangeCard(
  given: number | string | CardBundle,
  orientation: PageChoice = 'auto',
): Promise<Arranged> {
  const { bundle, says } = cardOf(given)
  const { body } = window.document
  body.replaceChildren()
  Object.assign(body.style, { display: 'flex', gap: '20px', alignItems: 'start', background: '#888', zoom: '1' })
  const before = await show(bundle)
  const begun = performance.now()
  const found = await runCardLayout(bundle, { orientation }).catch((error: Error) => {
    throw error.message // a stack without it tells little
  })
  const milliseconds = Math.round(performance.now() - begun)
  const document = found.document ?? found.partialDocument ?? bundle.document
  const after = await show({ ...bundle, document })
  const problems =
    found.status === 'fitted' || found.status === 'unchanged'
      ? faultsOf(after, document, found.status === 'fitted')
      : []
  if ([...wordsOf(after)].sort().join('') !== [...wordsOf(before)].sort().join('')) problems.push('words were lost')
  problems.push(...brokenIn(document, { bundle, says }))
  body.style.zoom = '0.45' // both in one window
  const status = found.partialDocument ? `partial (${found.remainingProblems} left)` : found.status
  const attempts = found.report.attempts.map(
    ({ representation, orientation, gap, recipe, reason }) =>
      `${representation} ${orientation} ${gap} ${recipe}: ${reason ?? 'passed'}`,
  )
  return { status, milliseconds, problems, attempts }
}
