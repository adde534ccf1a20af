import { parseFragment, richTextToPlain } from '@/document/richText'

/** What a shortened text must still say. An answer that loses any of it never reaches the card. */

const words = [
  ...['не', 'нет', 'нельзя', 'без', 'not', 'no', 'never', 'without'],
  ...['если', 'только', 'пока', 'когда', 'может', 'могут', 'должен', 'должна', 'должны', 'всегда', 'никогда'],
  ...['иногда', 'обязательно', 'при', 'if', 'only', 'until', 'when', 'may', 'might', 'must', 'always', 'unless'],
  'except',
].join('|')

/** Places to fill in, formulas, addresses, numbers with what they count, and words that turn a statement round. */
const facts = new RegExp(
  [
    String.raw`\{\{.*?\}\}`,
    String.raw`\\\(.*?\\\)`,
    String.raw`https?:\/\/\S+`,
    String.raw`(?:[<>≤≥±~−-]\s?)?\d+(?:[.,:/]\d+)*(?:\s?[%‰°€$₽]\p{L}?|\s?\p{L}+(?:\/\p{L}+)?)?`,
    String.raw`(?<![\p{L}\p{N}])(?:${words})(?![\p{L}\p{N}])`,
  ].join('|'),
  'gisu',
)

const tidy = (text: string) => text.replace(/\s+/g, ' ').trim()
const factsOf = (text: string) => [...text.matchAll(facts)].map(([fact]) => tidy(fact).toLowerCase())

const plainBlocks = new Set(['P', 'DIV', 'BR', 'H1', 'H2', 'H3', 'BLOCKQUOTE'])
const lists = new Set(['UL', 'OL', 'LI'])

/** Everything protected in the order it is read: formatted words and links whole, lists by where they begin and end. */
export function protectedFragments(html: string): string[] {
  const found: string[] = []
  let text = ''
  const close = () => {
    found.push(...factsOf(text))
    text = ''
  }
  const visit = (parent: Node) => {
    for (const child of parent.childNodes) {
      if (child.nodeType === Node.TEXT_NODE) text += child.nodeValue
      if (!(child instanceof Element)) continue
      close()
      const { tagName } = child
      if (plainBlocks.has(tagName)) visit(child)
      else if (lists.has(tagName)) {
        found.push(`<${tagName}>`)
        visit(child)
        close()
        found.push(`</${tagName}>`)
      } else found.push(tidy(child.outerHTML))
      close()
    }
  }
  visit(parseFragment(html))
  close()
  return found
}

const foreign = 'script, style, iframe, object, embed, img, svg, math, form'
const isUnsafe = (html: string) => {
  // As it came: cleaned, it would look harmless. A form may hide its own properties, so it is refused before any is read.
  const { content } = Object.assign(document.createElement('template'), { innerHTML: html })
  const handles = (element: Element) => element.getAttributeNames().some((name) => /^on/i.test(name))
  return !!content.querySelector(foreign) || [...content.querySelectorAll('*')].some(handles)
}

const sameList = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((value, index) => value === b[index])

const itemsOf = (html: string) =>
  [...parseFragment(html).querySelectorAll('li')].map(
    ({ textContent }) => new Set(textContent!.toLowerCase().match(/[\p{L}\p{N}]+/gu)),
  )

/** Every item is still most like the one that stood in its place. */
function keepsItems(before: string, after: string): boolean {
  const old = itemsOf(before)
  return itemsOf(after).every((item, index) => {
    const shared = old.map((words) => [...item].filter((word) => words.has(word)).length)
    return item.size > 0 && shared[index] === Math.max(...shared)
  })
}

export function keepsText(before: string, after: string): boolean {
  if (isUnsafe(after) || !richTextToPlain(after).trim()) return false
  return sameList(protectedFragments(before), protectedFragments(after)) && keepsItems(before, after)
}

/** Lines whose quotes hold addresses and settings, quoted words, and words on edges. */
const labels =
  /^[ \t]*(?:%%|click|style|classDef|linkStyle)[^\n]*|"([^"]*)"|(?<=[-=.][->=.ox]?[ \t]*)\|([^|\n]*)\||(?<![-=.])(--|==|-\.)[ \t]+([^\n|]*?)[ \t]+(?=--|==|\.-)/gm

function partsOfDiagram(source: string) {
  const said: string[] = []
  const drawn = source.replace(labels, (whole, quoted?: string, piped?: string, edge?: string, onEdge?: string) => {
    const label = quoted ?? piped ?? onEdge
    if (label === undefined) return whole
    said.push(label)
    const blank = label.trim() ? '·' : ''
    return quoted !== undefined ? `"${blank}"` : piped !== undefined ? `|${blank}|` : `${edge}${blank}`
  })
  const lines = drawn.split('\n').map((line) => tidy(line).replace(/ ?([^\p{L}\p{N}_ ]) ?/gu, '$1'))
  return { said, drawn: lines.filter(Boolean) }
}

/** Only words in labels may differ: what is joined to what, and which way, stays. */
export function keepsDiagram(before: string, after: string): boolean {
  const [old, next] = [partsOfDiagram(before), partsOfDiagram(after)]
  if (!sameList(old.drawn, next.drawn) || old.said.length !== next.said.length) return false
  return old.said.every((label, index) => {
    const plain = (text: string) => text.replace(/<br\s*\/?>/gi, ' ')
    const other = next.said[index]!
    return !isUnsafe(other) && sameList(factsOf(plain(label)), factsOf(plain(other)))
  })
}
