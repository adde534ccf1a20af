import { h } from 'vue'
import CardNodeView from '@/document/CardNodeView.vue'
import { gridCell } from '@/document/page'
import { heightOfText } from '@/document/render/measure'
import { relativeSizes } from '@/document/render/tableSizes'
import { richTextToPlain } from '@/document/richText'
import type { CardNode, TableNode, TextNode } from '@/document/types'
import type { DiagramInk, Observation } from './observation'
import { drawOffscreen } from '../rendered'
import type { Sample } from './types'

export interface Question {
  node: CardNode
  w: number
}

const cells = (pixels: number) => Math.max(1, Math.ceil(pixels / gridCell - 0.001))
const sampleKey = ({ node, w }: Question) => `${node.id} ${w}`

/** Words that are drawn larger than the text around a diagram look shouted. */
const usualLabel = 24

function diagramSample({ width, height, label }: DiagramInk, w: number, leastLabel: number): Sample {
  const fullWidth = (w * gridCell) / width
  const known = Number.isFinite(label)
  const least = known ? leastLabel / label : 0.6
  const most = Math.min(fullWidth, Math.max(least, known ? usualLabel / label : 1.5))
  return { w, h: cells(height * least), mostH: cells(height * most), fits: fullWidth >= least - 0.001 }
}

const pen = document.createElement('canvas').getContext('2d')

function longestWord(text: HTMLElement): number {
  if (!pen) return 0
  const { fontWeight, fontSize, fontFamily } = getComputedStyle(text)
  pen.font = `${fontWeight} ${fontSize} ${fontFamily}`
  let longest = 0
  // What is drawn off screen is hidden, so it has no `innerText`.
  const parts = document.createTreeWalker(text, NodeFilter.SHOW_TEXT)
  while (parts.nextNode()) {
    for (const word of parts.currentNode.nodeValue!.replace(/\u00ad/g, '').split(/\s+/)) {
      longest = Math.max(longest, pen.measureText(word).width)
    }
  }
  return longest
}

function tableSample(element: Element, node: TableNode, w: number): Sample {
  const rows = node.content.rows.map(() => 0)
  const columnNeeds = node.content.columns.map(() => ({ height: 0, word: 0 }))
  let fits = true
  const found = [...element.querySelectorAll('tr')]
  found.forEach((row, index) => {
    row.querySelectorAll<HTMLElement>('.card-table-cell').forEach((cell, column) => {
      const text = cell.querySelector<HTMLElement>('.card-rich-text')!
      const { paddingTop, paddingBottom } = getComputedStyle(cell)
      const edges = cell.offsetHeight - cell.clientHeight + parseFloat(paddingTop) + parseFloat(paddingBottom)
      rows[index] = Math.max(rows[index]!, text.offsetHeight + edges)
      if (text.scrollWidth > text.clientWidth + 1) fits = false
      const need = columnNeeds[column]!
      need.height = Math.max(need.height, text.offsetHeight)
      need.word = Math.max(need.word, longestWord(text) + cell.offsetWidth - text.clientWidth + 6)
    })
  })
  const needed = rows.reduce((sum, height) => sum + height, 0)
  const height = cells(needed)
  return {
    w,
    h: height,
    mostH: height,
    fits,
    rows: rows.map((row) => Math.round((row / gridCell) * 100) / 100),
    columns: node.content.columns.map(({ width }) => width ?? 1),
    columnNeeds,
  }
}

function readSample(element: Element, { node, w }: Question): Sample {
  if (node.type === 'table') return tableSample(element, node, w)
  if (node.type === 'code') {
    const needed = cells(element.querySelector('.card-code-text')!.scrollHeight)
    return { w, h: needed, mostH: needed, fits: true }
  }
  const { height, width } = heightOfText(element.querySelector('.card-text')!)
  const needed = cells(height)
  const { wrapMode } = (node as TextNode).style
  return { w, h: needed, mostH: needed, fits: width <= w * gridCell + 2, wrapMode }
}

/** Columns of a table by how much they hold, entirely and half the way; never narrower than their longest word. */
function columnWidths({ node, w }: Question, { columnNeeds }: Sample): number[][] {
  if (node.type !== 'table' || !columnNeeds || node.locked) return []
  const share = (values: number[]) => {
    const total = values.reduce((sum, value) => sum + value, 0)
    return values.map((value) => value / total)
  }
  const current = share(relativeSizes(node.content.columns.map(({ width }) => width)))
  const wanted = share(columnNeeds.map(({ height }) => height))
  const width = w * gridCell
  const floors = columnNeeds.map(({ word }) => Math.max(80, word) / width)
  const spare = 1 - floors.reduce((sum, floor) => sum + floor, 0)
  if (spare <= 0) return []
  return [1, 0.5].map((part) => {
    const over = wanted.map((value, index) => Math.max(0, value * part + current[index]! * (1 - part) - floors[index]!))
    const total = over.reduce((sum, value) => sum + value, 0) || 1
    return floors.map((floor, index) => Math.round((floor + (spare * over[index]!) / total) * 1000) / 10)
  })
}

const withColumns = (node: CardNode, widths: number[]): CardNode =>
  node.type === 'table'
    ? {
        ...node,
        content: {
          ...node.content,
          columns: node.content.columns.map((column, index) => ({ ...column, width: widths[index] })),
        },
      }
    : node

const leastRewrapped = 100

/** The same text with its words broken the other way. */
function rewrapped({ node, w }: Question): Question[] {
  if (node.type !== 'text' || node.style.wrapMode === 'characters') return []
  if (richTextToPlain(node.content.html).length < leastRewrapped) return []
  const wrapMode = node.style.wrapMode === 'syllables' ? 'words' : 'syllables'
  return [{ node: { ...node, style: { ...node.style, wrapMode } }, w }]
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

  /** All at once: waiting for a drawing takes longer than drawing. Answers how many were drawn. */
  async prepare(questions: readonly Question[], rewraps = false): Promise<number> {
    const drawn = new Set(['text', 'table', 'code'])
    const all = new Map(
      questions.filter(({ node }) => drawn.has(node.type)).map((question) => [sampleKey(question), question]),
    )
    const missing = [...all].filter(([key]) => !this.known.has(key))
    const found = await this.draw(missing.map(([, question]) => question))
    missing.forEach(([key], index) => this.known.set(key, found[index]!))

    const others = missing.flatMap(([, question], index) =>
      columnWidths(question, found[index]!).map((columns) => ({
        ...question,
        node: withColumns(question.node, columns),
      })),
    )
    if (rewraps) others.push(...[...all.values()].flatMap(rewrapped))
    const samples = await this.draw(others)
    samples.forEach((sample, index) => {
      const key = sampleKey(others[index]!)
      if (sample.fits && (sample.h < this.known.get(key)!.h || !this.known.get(key)!.fits)) this.known.set(key, sample)
    })
    return missing.length + others.length
  }

  private async draw(questions: readonly Question[]): Promise<Sample[]> {
    if (!questions.length) return []
    const boxes = questions.map(({ node, w }, key) => {
      // Code tells its height by scrolling, texts by where their words end.
      const height = node.type === 'code' ? 1 : 64
      const style = { position: 'relative', width: `${w * gridCell}px`, height: `${height * gridCell}px` }
      return h('div', { key, style }, [h(CardNodeView, { node, cardLinksEnabled: false })])
    })
    return drawOffscreen(
      boxes,
      (host) => {
        const elements = host.firstElementChild!.children
        return questions.map((question, index) => readSample(elements[index]!, question))
      },
      this.signal,
    )
  }
}
