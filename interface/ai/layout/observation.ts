import { gridCell } from '@/document/page'
import { heightOfText } from '@/document/render/measure'
import type { CardBundle } from '@/document/types'
import { drawCard, type Rendered } from '../rendered'
import { readRegion, type RegionProfile } from './regions'

export interface DiagramInk {
  /** Size in its own pixels, and the size of its smallest words in them. */
  width: number
  height: number
  label: number
  /** Some of its words lie over others. */
  crowded?: boolean
  region?: RegionProfile
}

/** What the drawing of a whole card shows. */
export interface Observation extends Rendered {
  drawn: ReadonlySet<string>
  /** Letters were drawn in a face that isn't the card's. */
  lacksFonts: boolean
  /** The first line of a diagram that can't be understood. */
  errorLine?: number
  /** Blocks whose words lie over each other, and by how many pixels. */
  crowdedWords: readonly { nodeIds: [string, string]; pixels: number }[]
  /** Cells that the words of a text take of its block. */
  texts: ReadonlyMap<string, number>
  diagrams: ReadonlyMap<string, DiagramInk>
  /** Pixels that formulas take. */
  formulas: ReadonlyMap<string, { width: number; height: number }>
}

function inkOfDiagram(svg: SVGSVGElement): DiagramInk {
  const { width, height } = svg.viewBox.baseVal
  let label = Infinity
  const texts = document.createTreeWalker(svg, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const { nodeValue, parentElement } = texts.currentNode
    if (!nodeValue?.trim() || !parentElement || parentElement.closest('style, title, desc, defs')) continue
    label = Math.min(label, parseFloat(getComputedStyle(parentElement).fontSize) || Infinity)
  }
  return { width, height, label }
}

/** Pixels by which words may touch. */
const touching = 2

function isCrowded(svg: SVGSVGElement): boolean {
  const boxes = [...svg.querySelectorAll('text')]
    .filter(({ textContent }) => textContent!.trim())
    .map((text) => text.getBoundingClientRect())
  return boxes.some((a, index) =>
    boxes
      .slice(index + 1)
      .some(
        (b) =>
          Math.min(a.right, b.right) - Math.max(a.left, b.left) > touching &&
          Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) > touching,
      ),
  )
}

/** A line's box is higher than its letters. */
const lineSpace = 6

function linesOf(text: Element): DOMRect[] {
  const range = document.createRange()
  const words = document.createTreeWalker(text, NodeFilter.SHOW_TEXT)
  const lines: DOMRect[] = []
  while (words.nextNode()) {
    if (!words.currentNode.nodeValue!.trim()) continue
    range.selectNodeContents(words.currentNode)
    lines.push(...range.getClientRects())
  }
  return lines
}

/** By how many pixels boxes of two kinds reach into each other at most. */
function reachOf(one: readonly DOMRect[], two: readonly DOMRect[]): number {
  const depth = (a: DOMRect, b: DOMRect) =>
    Math.min(
      Math.min(a.right, b.right) - Math.max(a.left, b.left),
      Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top),
    )
  return Math.max(0, ...one.flatMap((a) => two.map((b) => depth(a, b))))
}

function crowdedWords(texts: readonly Element[], idOf: (element: Element) => string): Observation['crowdedWords'] {
  const lines = texts.map(linesOf)
  return texts.flatMap((text, index) =>
    texts.slice(index + 1).flatMap((other, next) => {
      const pixels = reachOf(lines[index]!, lines[index + 1 + next]!)
      return pixels > lineSpace ? [{ nodeIds: [idOf(text), idOf(other)] as [string, string], pixels }] : []
    }),
  )
}

function inkOfFormula(element: Element) {
  const parts = [...element.querySelectorAll('.katex-html > *')].map((part) => part.getBoundingClientRect())
  const size = (low: number[], high: number[]) => (parts.length ? Math.max(...high) - Math.min(...low) : 0)
  return {
    width: size(
      parts.map(({ left }) => left),
      parts.map(({ right }) => right),
    ),
    height: size(
      parts.map(({ top }) => top),
      parts.map(({ bottom }) => bottom),
    ),
  }
}

function observed(host: HTMLElement, rendered: Rendered): Observation {
  const nodes = [...host.querySelectorAll('[data-card-node-id]')]
  const idOf = (element: Element) => element.getAttribute('data-card-node-id')!
  const found = <Ink>(selector: string, read: (element: Element) => Ink) =>
    new Map(
      nodes.flatMap((node) => {
        const element = node.querySelector(selector)
        return element ? [[idOf(node), read(element)] as const] : []
      }),
    )
  return {
    ...rendered,
    drawn: new Set(nodes.map(idOf)),
    lacksFonts: [...(document.fonts ?? [])].some(({ status }) => status === 'error'),
    errorLine:
      Number(host.querySelector('[data-diagram-error-line]')?.getAttribute('data-diagram-error-line')) || undefined,
    crowdedWords: crowdedWords([...host.querySelectorAll('.card-text')], (text) =>
      idOf(text.closest('[data-card-node-id]')!),
    ),
    texts: found('.card-text', (text) => heightOfText(text).height / gridCell),
    diagrams: found('.card-diagram-picture > svg', (svg) => ({
      ...inkOfDiagram(svg as SVGSVGElement),
      crowded: isCrowded(svg as SVGSVGElement),
      region: readRegion(svg as SVGSVGElement, svg.closest('[data-card-node-id]')!),
    })),
    formulas: found('.card-formula-content', inkOfFormula),
  }
}

/** A card whose drawing failed. */
export const nothingSeen: Observation = {
  ready: false,
  drawn: new Set(),
  broken: new Set(),
  overflowing: new Map(),
  lacksFonts: false,
  crowdedWords: [],
  texts: new Map(),
  diagrams: new Map(),
  formulas: new Map(),
}

export const observe = (bundle: CardBundle, signal?: AbortSignal): Promise<Observation> =>
  drawCard(bundle, observed, signal)
