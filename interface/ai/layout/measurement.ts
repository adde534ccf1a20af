import { h } from 'vue'
import CardNodeView from '@/document/CardNodeView.vue'
import { gridCell } from '@/document/page'
import type { CardNode, TableNode } from '@/document/types'
import type { DiagramInk, Observation } from './observation'
import { drawOffscreen } from './offscreen'
import type { Sample } from './types'

export interface Question {
  node: CardNode
  w: number
}

const cells = (pixels: number) => Math.max(1, Math.ceil(pixels / gridCell - 0.001))
const sampleKey = ({ node, w }: Question) => `${node.id} ${w}`

/** Words that are drawn larger than the text around a diagram look shouted. */
const usualLabel = 24

export function diagramSample({ width, height, label }: DiagramInk, w: number, leastLabel: number): Sample {
  const fullWidth = (w * gridCell) / width
  const known = Number.isFinite(label)
  const least = known ? leastLabel / label : 0.6
  const most = Math.min(fullWidth, Math.max(least, known ? usualLabel / label : 1.5))
  return { w, h: cells(height * least), mostH: cells(height * most), fits: fullWidth >= least - 0.001 }
}

function heightOfText(element: Element): { height: number; width: number } {
  const box = element.getBoundingClientRect()
  let bottom = box.top
  let right = box.left
  const take = (rects: Iterable<DOMRect>) => {
    for (const rect of rects) {
      bottom = Math.max(bottom, rect.bottom)
      right = Math.max(right, rect.right)
    }
  }
  for (const part of element.querySelectorAll('p, li, pre, h1, h2, h3, .card-inline-formula'))
    take(part.getClientRects())
  const range = document.createRange()
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode
    if (!text.nodeValue!.trim() || text.parentElement!.closest('.card-inline-formula')) continue
    range.selectNodeContents(text)
    take(range.getClientRects())
  }
  return { height: bottom - box.top, width: right - box.left }
}

function tableSample(element: Element, node: TableNode, w: number): Sample {
  const rows = node.content.rows.map(() => 0)
  let fits = true
  const found = [...element.querySelectorAll('tr')]
  found.forEach((row, index) => {
    for (const cell of row.querySelectorAll<HTMLElement>('.card-table-cell')) {
      const text = cell.querySelector<HTMLElement>('.card-rich-text')!
      const { paddingTop, paddingBottom } = getComputedStyle(cell)
      const edges = cell.offsetHeight - cell.clientHeight + parseFloat(paddingTop) + parseFloat(paddingBottom)
      rows[index] = Math.max(rows[index]!, text.offsetHeight + edges)
      if (text.scrollWidth > text.clientWidth + 1) fits = false
    }
  })
  const needed = rows.reduce((sum, height) => sum + height, 0)
  const height = cells(needed)
  return { w, h: height, mostH: height, fits, rows: rows.map((row) => Math.round((row / gridCell) * 100) / 100) }
}

function readSample(element: Element, { node, w }: Question): Sample {
  if (node.type === 'table') return tableSample(element, node, w)
  if (node.type === 'code') {
    const needed = cells(element.querySelector('.card-code-text')!.scrollHeight)
    return { w, h: needed, mostH: needed, fits: true }
  }
  const { height, width } = heightOfText(element.querySelector('.card-text')!)
  const needed = cells(height)
  return { w, h: needed, mostH: needed, fits: width <= w * gridCell + 2 }
}

/** Tells how high blocks have to be at a width. What was measured once is remembered. */
export class Measurements {
  private readonly known = new Map<string, Sample>()

  constructor(
    private readonly card: Observation,
    private readonly signal?: AbortSignal,
  ) {}

  get({ node, w }: Question, leastLabel: number): Sample | undefined {
    if (node.type === 'diagram') {
      const ink = this.card.diagrams.get(node.id)
      // The author gave it its size: no place on the page changes that.
      if (ink && node.style.scale === 'original') {
        const height = cells(ink.height)
        return { w, h: height, mostH: height, fits: ink.width <= w * gridCell + 1 }
      }
      return ink && diagramSample(ink, w, leastLabel)
    }
    if (node.type === 'formula') {
      const ink = this.card.formulas.get(node.id) ?? { width: 0, height: 0 }
      const height = cells(ink.height + 4)
      return { w, h: height, mostH: height, fits: ink.width <= w * gridCell }
    }
    return this.known.get(sampleKey({ node, w }))
  }

  /** All at once: waiting for a drawing takes longer than drawing. */
  async prepare(questions: readonly Question[]): Promise<void> {
    const drawn = new Set(['text', 'table', 'code'])
    const open = new Map(
      questions
        .filter((question) => drawn.has(question.node.type) && !this.known.has(sampleKey(question)))
        .map((question) => [sampleKey(question), question]),
    )
    if (!open.size) return
    const wanted = [...open]
    const boxes = wanted.map(([key, { node, w }]) => {
      // Code tells its height by scrolling, texts by where their words end.
      const height = node.type === 'code' ? 1 : 64
      const style = { position: 'relative', width: `${w * gridCell}px`, height: `${height * gridCell}px` }
      return h('div', { key, style }, [h(CardNodeView, { node, cardLinksEnabled: false })])
    })
    await drawOffscreen(
      boxes,
      (host) => {
        const elements = host.firstElementChild!.children
        wanted.forEach(([key, question], index) => this.known.set(key, readSample(elements[index]!, question)))
      },
      this.signal,
    )
  }
}
