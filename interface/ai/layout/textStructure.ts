import { parseFragment, toHtml } from '@/document/richText'
import type { CardDocument } from '@/document/types'

/** Long paragraphs are read more easily in parts. Not a letter changes: only where paragraphs and list items begin. */

interface Span {
  from: number
  to: number
}
interface Part extends Span {
  item: boolean
}

const leastParagraph = 160
const mostSplits = 2

const connective =
  /^(?:для\s+кажд|(?:стоит|палитра|при\s+этом|при\s+необходимости|однако|поэтому|например|если|в\s+результате|следовательно|важно|так|но|в\s+отличие)(?![а-яё]))/i
const abbreviation = /(?:^|[^а-яё])(?:т\.\s*[едп]|гг?|стр|рис|им|др)\.\s*$/i
/** What must stay in one piece besides links and code: formulas, addresses and places to fill in. */
const unbreakable = /\\\(.*?\\\)|\{\{.*?\}\}|https?:\/\/\S+/gs

const trimmed = (text: string, { from, to }: Span): Span => {
  const part = text.slice(from, to)
  return { from: from + part.length - part.trimStart().length, to: to - part.length + part.trimEnd().length }
}

const afterWord = '(?![а-яё])'
/** "Вопросы: насколько …, каков …": commas part such questions as well as semicolons would. */
const comparing = /вопрос|критери|сравн/i
const question = new RegExp(
  `^\\s*(?:и\\s+)?(?:насколько|каков[аоы]?|(?:готов[аоы]?|актуал(?:ен|ьн[аоы])|понят(?:ен|н[аоы]))\\s+ли)${afterWord}`,
  'i',
)
/** "Виды: один нужно …, другой определяет …": clauses of their own, not what is said of the one before. */
const sorting = /(?<![а-яё])(?:вид|тип)(?:ы|а|ов|ам|ами|ах)?(?![а-яё])/i
const clause = new RegExp(
  `(?<![а-яё])(?:нужно|можно|следует|долж(?:ен|н[аоы])|определя[ею]т|описыва[ею]т|показыва[ею]т|явля[ею]тся)${afterWord}`,
  'i',
)
const subordinate = new RegExp(
  `^\\s*(?:(?:в|на|с|к|из|от|для|по|о|об)\\s+)?(?:котор[а-яё]+|что(?:бы)?|где|когда|если|как|чей|поскольку|хотя|но|а)${afterWord}`,
  'i',
)

function itemsOf(intro: string, words: string): string[] {
  const items = words.split(/(?<=;)/)
  if (items.length > 1) return items
  const [first = '', ...parts] = words.split(/(?<=,)(?=\s)/)
  // With clauses set into others, commas don't tell where a kind ends.
  const sorted = sorting.test(intro) && !parts.some((part) => subordinate.test(part))
  const begin = comparing.test(intro) ? question : sorted && clause
  if (!begin) return items
  const found = [first]
  for (const part of parts) {
    if (begin.test(part)) found.push(part)
    else found[found.length - 1] += part
  }
  return begin.test(first) ? found : items
}

/** The items of "these: one thing; another; a third." with the sentence that names them, or nothing. */
function listIn(text: string, sentence: Span): Part[] | undefined {
  const words = text.slice(sentence.from, sentence.to)
  const colon = words.indexOf(':')
  if (colon < 0) return undefined
  const start = sentence.from + colon + 1
  let at = start
  const items = itemsOf(words.slice(0, colon), text.slice(start, sentence.to)).map((item) =>
    trimmed(text, { from: at, to: (at += item.length) }),
  )
  if (items.length < 3 || items.length > 7 || items.some(({ from, to }) => to - from < 8)) return undefined
  return [{ from: sentence.from, to: start, item: false }, ...items.map((item) => ({ ...item, item: true }))]
}

/** Whether long paragraphs are parted as well, or only lists made of sentences that hold one. */
export type Structure = 'paragraphs' | 'lists'

/** Where the parts of a paragraph begin and end. */
export function partsOf(text: string, fixed: readonly Span[] = [], structure: Structure = 'paragraphs'): Part[] {
  const whole = trimmed(text, { from: 0, to: text.length })
  const kept = [...fixed]
  for (const match of text.matchAll(unbreakable)) kept.push({ from: match.index, to: match.index + match[0].length })
  const isFree = (at: number) => kept.every(({ from, to }) => at <= from || at >= to)

  const sentences: Span[] = []
  for (const { index, segment } of new Intl.Segmenter('ru', { granularity: 'sentence' }).segment(text)) {
    const last = sentences.at(-1)
    const continues = last && (!isFree(index) || abbreviation.test(text.slice(last.from, last.to)))
    if (continues) last.to = index + segment.length
    else sentences.push({ from: index, to: index + segment.length })
  }

  const parts: Part[] = []
  let from = whole.from
  let splits = 0
  const close = (to: number) => {
    const part = trimmed(text, { from, to })
    if (part.to > part.from) parts.push({ ...part, item: false })
    from = to
  }
  for (const sentence of sentences) {
    const list = listIn(text, sentence)
    if (list?.every((part) => isFree(part.from) && isFree(part.to))) {
      close(list[0]!.to)
      parts.push(...list.slice(1))
      from = sentence.to
      continue
    }
    const before = trimmed(text, { from, to: sentence.from })
    const length = before.to - before.from
    const after = whole.to - sentence.from
    const long = whole.to - whole.from >= leastParagraph && length >= 80 && after >= 50
    const turns = connective.test(text.slice(sentence.from, sentence.to).trimStart()) || (length >= 140 && after >= 80)
    if (structure === 'lists' || !long || !turns || splits === mostSplits) continue
    close(sentence.from)
    splits++
  }
  close(whole.to)
  return parts
}

function pointAt(root: Node, offset: number): [Node, number] {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  let left = offset
  while (texts.nextNode()) {
    const { length } = texts.currentNode as Text
    if (left <= length) return [texts.currentNode, left]
    left -= length
  }
  return [root, root.childNodes.length]
}

/** A copy of the paragraph's content between two letters, with all that is around them: bold stays bold. */
function cut(paragraph: Element, { from, to }: Span, name: 'p' | 'li'): Element {
  const copy = document.createElement(name)
  copy.append(...(paragraph.cloneNode(true) as Element).childNodes)
  const remove = (start: [Node, number], end: [Node, number]) => {
    const range = document.createRange()
    range.setStart(...start)
    range.setEnd(...end)
    range.deleteContents()
  }
  remove(pointAt(copy, to), [copy, copy.childNodes.length])
  remove([copy, 0], pointAt(copy, from))
  for (const element of [...copy.querySelectorAll('*')]) if (!element.textContent) element.remove()
  return copy
}

const plainFormats = new Set(['STRONG', 'B', 'EM', 'I', 'U', 'SUP', 'SUB', 'SPAN', 'FONT'])

function fixedIn(paragraph: Element): Span[] {
  return [...paragraph.querySelectorAll('*')]
    .filter(({ tagName }) => !plainFormats.has(tagName))
    .map((element) => {
      const before = document.createRange()
      before.setStart(paragraph, 0)
      before.setEndBefore(element)
      const from = before.toString().length
      return { from, to: from + element.textContent!.length }
    })
}

const letters = (element: { textContent: string | null }) => element.textContent!.replace(/\s+/g, '')

export function structureText(html: string, structure?: Structure): string {
  const fragment = parseFragment(html)
  const before = letters(fragment)
  if (!fragment.querySelector('p, ul, ol, h1, h2, h3, pre, br') && fragment.textContent!.length >= leastParagraph) {
    const paragraph = document.createElement('p')
    paragraph.append(...fragment.childNodes)
    fragment.append(paragraph)
  }
  let changed = false
  for (const paragraph of fragment.querySelectorAll('p')) {
    if (paragraph.parentNode !== fragment || paragraph.attributes.length) continue
    if (paragraph.querySelector('br, ul, ol, code, pre')) continue
    const parts = partsOf(paragraph.textContent!, fixedIn(paragraph), structure)
    if (parts.length < 2) continue
    const blocks: Element[] = []
    for (const part of parts) {
      if (!part.item) blocks.push(cut(paragraph, part, 'p'))
      else {
        if (blocks.at(-1)?.tagName !== 'UL') blocks.push(document.createElement('ul'))
        blocks.at(-1)!.append(cut(paragraph, part, 'li'))
      }
    }
    paragraph.replaceWith(...blocks)
    changed = true
  }
  return changed && letters(fragment) === before ? toHtml(fragment) : html
}

/** The card with its texts in parts, or nothing when there is nothing to part. */
export function prepareTextStructure(document: CardDocument, structure?: Structure): CardDocument | undefined {
  let changed = false
  const nodes = document.nodes.map((node) => {
    if (node.type !== 'text' || node.locked || node.hidden || node.style.textRole === 'title') return node
    const html = structureText(node.content.html, structure)
    if (html === node.content.html) return node
    changed = true
    return { ...node, content: { ...node.content, html } }
  })
  return changed ? { ...document, nodes } : undefined
}
