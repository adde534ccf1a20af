import { scanInlineFormulas, unscannedText } from '@/document/formula/inlineFormulaText'
import { parseFragment } from '@/document/richText'
import { fingerprint } from './fingerprint'

/** One character of the text as requests count it. Spaces between blocks stand nowhere in the page. */
interface Place {
  node: Text | null
  start: number
  end: number
}

export interface TextIndex {
  /** Whatever the markup, the same words give the same text. */
  text: string
  characters: string[]
  places: Place[]
  formulas: { start: number; end: number }[]
}

const spaceAfter = new Set('BR P DIV LI H1 H2 H3 H4 H5 H6 TR'.split(' '))
const space = /[\s\u00a0\u0085\u1680\u2000-\u200a\u2028\u2029\u202f\u205f\u3000\ufeff]/

export function indexText(root: Node): TextIndex {
  const characters: string[] = []
  const places: Place[] = []
  const formulas: TextIndex['formulas'] = []
  const add = (character: string, place: Place) => {
    if (space.test(character)) {
      if (!characters.length || characters.at(-1) === ' ') return
      character = ' '
    }
    characters.push(character)
    places.push(place)
  }

  const readText = (node: Text) => {
    const value = node.data
    const scanned = value.includes('\\') && !node.parentElement?.closest(unscannedText)
    const found = scanned ? scanInlineFormulas(value).formulas : []
    const begins = new Map<number, number>()
    let at = 0
    for (const character of value) {
      begins.set(at, characters.length)
      const end = at + character.length
      if (character !== '\u00ad') add(character, { node, start: at, end })
      at = end
    }
    for (const formula of found) {
      formulas.push({ start: begins.get(formula.start)!, end: begins.get(formula.end) ?? characters.length })
    }
  }

  const visit = (parent: Node) => {
    for (const child of parent.childNodes) {
      const drawn = child instanceof HTMLElement && child.dataset.inlineFormulaSource
      if (drawn) {
        // On the page it looks otherwise, but counts as it was written.
        const start = characters.length
        for (const character of drawn) add(character, { node: null, start: 0, end: 0 })
        formulas.push({ start, end: characters.length })
      } else if (child instanceof Text || child.nodeType === Node.TEXT_NODE) readText(child as Text)
      else {
        visit(child)
        if (spaceAfter.has(child.nodeName)) add(' ', { node: null, start: 0, end: 0 })
      }
    }
  }
  visit(root)
  return { text: characters.join(''), characters, places, formulas }
}

export const indexHtml = (html: string) => indexText(parseFragment(html))

/** Recognises the text that a selection was made in. */
export const textFingerprint = (html: string) => fingerprint(indexHtml(html).text)

export interface Span {
  start: number
  end: number
}

export const sliceOf = ({ characters }: TextIndex, { start, end }: Span) => characters.slice(start, end).join('')

/** What a range of the page covers, without the spaces at its ends. */
export function spanOfRange(index: TextIndex, range: Range): Span | null {
  const limits = new Map<Text, [number, number]>()
  const limitsOf = (node: Text): [number, number] => {
    let known = limits.get(node)
    if (!known) {
      const from = node === range.startContainer ? range.startOffset : range.comparePoint(node, 0) < 0 ? Infinity : 0
      const to =
        node === range.endContainer ? range.endOffset : range.comparePoint(node, node.length) > 0 ? -1 : node.length
      limits.set(node, (known = [from, to]))
    }
    return known
  }
  const covered = ({ node, start, end }: Place) => {
    if (!node) return false
    const [from, to] = limitsOf(node)
    return start >= from && end <= to
  }
  let start = index.places.findIndex(covered)
  if (start < 0) return null
  let end = index.places.findLastIndex(covered) + 1
  while (start < end && index.characters[start] === ' ') start++
  while (end > start && index.characters[end - 1] === ' ') end--
  return start < end ? { start, end } : null
}

/** The same place in the page; undefined when it begins or ends between blocks. */
export function rangeOfSpan({ places }: TextIndex, { start, end }: Span): Range | undefined {
  const [first, last] = [places[start], places[end - 1]]
  if (!first?.node || !last?.node || start >= end) return undefined
  const range = first.node.ownerDocument.createRange()
  range.setStart(first.node, first.start)
  range.setEnd(last.node, last.end)
  return range
}

export const cutsFormula = ({ formulas }: TextIndex, { start, end }: Span) =>
  formulas.some((formula) => start < formula.end && end > formula.start && (start > formula.start || end < formula.end))
