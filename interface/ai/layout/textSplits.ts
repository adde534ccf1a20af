import { parseFragment, toHtml } from '@/document/richText'
import type { CardBundle, CardDocument, CardNode, TextNode } from '@/document/types'
import { clone } from '@/editor/model/bundleEdit'
import { structureText } from './textStructure'
import type { LayoutInput } from './types'
import { isGrid } from './units'

/** A long text finds room more easily in several blocks. They are cut only where one paragraph or list ends. */

const mostNodes = 24
const mostTexts = 2
const mostVariants = 2

const isNamed = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** The blocks that once were one text, in the order they are read. */
export function textOrderOf({ meta, nodes }: CardDocument): string[][] {
  const { layoutTextOrder } = meta
  if (!Array.isArray(layoutTextOrder)) return []
  const present = new Set(nodes.filter(({ type }) => type === 'text').map(({ id }) => id))
  return layoutTextOrder
    .filter((chain): chain is unknown[] => Array.isArray(chain))
    .map((chain) => [...new Set(chain.filter(isNamed))].filter((id) => present.has(id)))
    .filter((chain) => chain.length > 1)
}

/** The blocks of a text behind one another, wherever they stand. */
export function inTextOrder<Block extends { nodeIds: string[] }>(
  blocks: Block[],
  chains: readonly string[][],
): Block[] {
  const ownerOf = (id: string) => blocks.find(({ nodeIds }) => nodeIds.includes(id))
  let ordered = blocks
  for (const chain of chains) {
    const parts = [...new Set(chain.flatMap((id) => ownerOf(id) ?? []))]
    const first = ordered.findIndex((block) => parts.includes(block))
    if (parts.length < 2) continue
    const rest = ordered.filter((block) => !parts.includes(block))
    ordered = [...rest.slice(0, first), ...parts, ...rest.slice(first)]
  }
  return ordered
}

/** Ways to cut a text in two or three, the most even ones first. */
export function cutsOf(html: string): string[][] {
  const fragment = parseFragment(html)
  const parts = [...fragment.childNodes].filter((node) => node.textContent!.trim() || node.nodeType === 1)
  if (parts.length < 2 || parts.some(({ nodeType }) => nodeType !== 1)) return []
  const elements = parts as Element[]
  const lengths = elements.map(({ textContent }) => textContent!.trim().length)
  // A heading belongs to what follows it, and so does the line that announces a list.
  const free = elements.flatMap(({ tagName, textContent }, index) =>
    index < elements.length - 1 && !/^H\d$/.test(tagName) && !/:\s*$/.test(textContent!) && textContent!.trim()
      ? [index + 1]
      : [],
  )
  const sets = [
    ...free.map((cut) => [cut]),
    ...free.flatMap((first, index) => free.slice(index + 1).map((second) => [first, second])),
  ]
  const sizes = (cuts: number[]) =>
    [0, ...cuts].map((from, index) =>
      lengths.slice(from, cuts[index] ?? lengths.length).reduce((sum, length) => sum + length, 0),
    )
  const unevenness = (cuts: number[]) => Math.max(...sizes(cuts)) - Math.min(...sizes(cuts))
  const last = sets.length - 1
  return [...new Set([0, last, last / 2, last / 3, (2 * last) / 3].map(Math.floor))]
    .flatMap((index) => (sets[index] ? [sets[index]] : []))
    .sort((a, b) => unevenness(a) - unevenness(b))
    .map((cuts) =>
      [0, ...cuts].map((from, index) => {
        const part = document.createDocumentFragment()
        part.append(...elements.slice(from, cuts[index]).map((element) => element.cloneNode(true)))
        return toHtml(part)
      }),
    )
}

function partId(nodes: readonly CardNode[], source: string, html: string, part: number): string {
  let hash = 2166136261
  for (const letter of [source, html, part].join('\0')) {
    hash = Math.imul(hash ^ letter.charCodeAt(0), 16777619) >>> 0
  }
  const id = `split-${hash.toString(36)}`
  const isTaken = (wanted: string) => nodes.some((node) => node.id === wanted)
  let free = id
  for (let again = 2; isTaken(free); again++) free = `${id}-${again}`
  return free
}

/** The blocks below one another in the place of the one they come from. */
function split(document: CardDocument, source: TextNode, htmls: readonly string[]) {
  const whole = htmls.join('').length
  let { y } = source
  const parts = htmls.map((html, index) => {
    const id = index ? partId(document.nodes, source.id, html, index + 1) : source.id
    const h = Math.max(1, Math.floor((source.h * html.length) / whole))
    const part = { ...clone(source), id, y, h, content: { ...source.content, html } }
    y += h
    return part
  })
  document.nodes = document.nodes.flatMap((node) => (node.id === source.id ? parts : [node]))
  document.meta.layoutTextOrder = [...textOrderOf(document), parts.map(({ id }) => id)]
}

/** The card with its longest texts in several blocks, in the ways that promise most. */
export function prepareTextSplits(
  { document, recallItems, quizzes }: Pick<CardBundle, 'document' | 'recallItems' | 'quizzes'>,
  { units }: LayoutInput,
): CardDocument[] {
  const asked = [...recallItems, ...quizzes].flatMap(({ context }) => (context.kind === 'node' ? [context.nodeId] : []))
  const kept = new Set([...asked, ...textOrderOf(document).flat()])
  const free = new Set(
    units.flatMap((unit) => {
      const isFree = !isGrid(unit) && unit.type === 'text' && !unit.rigid && !unit.locked && !unit.panel
      return isFree ? unit.nodeIds : []
    }),
  )
  const texts = document.nodes
    .flatMap((node) => {
      if (node.type !== 'text' || node.style.textRole === 'title' || !free.has(node.id) || kept.has(node.id)) return []
      const cuts = cutsOf(node.content.html)
      return cuts.length ? [{ node, cuts }] : []
    })
    .sort((a, b) => b.node.content.html.length - a.node.content.html.length)
    .slice(0, mostTexts)

  return Array.from({ length: mostVariants }).flatMap((_, variant) => {
    if (!texts.some(({ cuts }) => cuts[variant])) return []
    const result = clone(document)
    for (const { node, cuts } of texts) {
      const htmls = cuts[variant] ?? cuts[0]!
      if (result.nodes.length + htmls.length - 1 <= mostNodes) split(result, node, htmls)
    }
    return result.nodes.length > document.nodes.length ? [result] : []
  })
}

/** Cuts the card's texts as an arrangement of it does, as long as that holds exactly the same words. */
export function takeTextSplits(document: CardDocument, arranged: CardDocument) {
  if (!arranged.meta) return
  for (const chain of textOrderOf(arranged)) {
    const source = document.nodes.find(({ id }) => id === chain[0])
    if (source?.type !== 'text' || source.locked || chain.length > 3) continue
    if (document.nodes.some(({ id }) => chain.indexOf(id) > 0)) continue
    const htmls = chain.map((id) => (arranged.nodes.find((node) => node.id === id) as TextNode).content?.html ?? '')
    const canonical = (html: string) => toHtml(parseFragment(html)).replace(/>\s+</g, '><')
    const { html } = source.content
    if (![html, structureText(html)].some((known) => canonical(known) === canonical(htmls.join('')))) continue
    const parts = chain.map((id, index) => ({
      ...clone(source),
      id,
      content: { ...source.content, html: htmls[index]! },
    }))
    document.nodes = document.nodes.flatMap((node) => (node === source ? parts : [node]))
    document.meta.layoutTextOrder = [...textOrderOf(document), chain]
  }
}
