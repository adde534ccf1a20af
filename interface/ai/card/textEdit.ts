import { parseFragment, sanitizeRichText, toHtml } from '@/document/richText'
import type { TextSelection } from '../types'
import { cutsFormula, indexText, rangeOfSpan, sliceOf, type Span, type TextIndex } from './textIndex'

const blocks = 'p, div, li, h1, h2, h3, h4, h5, h6, pre'
const blockContent = 'p, div, ul, ol, li, h1, h2, h3, h4, h5, h6, pre, table'
const untouchable = 'a, [data-program-source-marker], [contenteditable="false"]'

const elementOf = (node: Node) => (node instanceof Element ? node : node.parentElement)
const blockOf = (node: Node) => elementOf(node)?.closest(blocks) ?? null

/** Whether the text between two places may be rewritten without breaking a link or a block apart. */
function isEditable(root: ParentNode, range: Range): boolean {
  if (blockOf(range.startContainer) !== blockOf(range.endContainer)) return false
  if (
    blockOf(range.startContainer) === null &&
    [...root.querySelectorAll(blocks)].some((block) => range.intersectsNode(block))
  ) {
    return false
  }
  const around = elementOf(range.commonAncestorContainer)?.closest(untouchable) ?? null
  return ![...root.querySelectorAll(untouchable)].some(
    (element) => element !== around && !element.contains(around) && range.intersectsNode(element),
  )
}

/** Finds a selection again; undefined when its text is no longer there as it was. */
function findSelection(root: ParentNode & Node, selection: TextSelection, editable: boolean): Range | undefined {
  const index = indexText(root)
  const span: Span = selection
  if (span.start < 0 || span.end > index.characters.length || sliceOf(index, span) !== selection.text) return undefined
  if (!selection.table_cell && cutsFormula(index, span)) return undefined
  const range = rangeOfSpan(index, span)
  return range && (!editable || isEditable(root, range)) ? range : undefined
}

export const isValidSelection = (html: string, selection: TextSelection, editable = false) =>
  findSelection(parseFragment(html), selection, editable) !== undefined

/** Whether words belong to a link or to a text that is kept as it is. */
export function isInLink(html: string, selection: TextSelection): boolean {
  const range = findSelection(parseFragment(html), selection, false)
  return !!range && !!elementOf(range.commonAncestorContainer)?.closest(untouchable)
}

/** Puts an answer in place of the selected words; undefined when they are not there any more. */
export function replaceSelection(html: string, selection: TextSelection, replacement: string): string | undefined {
  const root = parseFragment(html)
  const range = findSelection(root, selection, true)
  if (!range) return undefined
  const content = parseFragment(sanitizeRichText(replacement))
  const [only, ...more] = content.children
  const isBare = ![...content.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.nodeValue!.trim())
  if (only?.localName === 'p' && !more.length && isBare) only.replaceWith(...only.childNodes)
  range.deleteContents()
  if (content.querySelector(blockContent)) {
    // Everything around the place is cut in two, so that the blocks stand between the halves.
    const rest = root.ownerDocument.createRange()
    rest.setStart(range.startContainer, range.startOffset)
    rest.setEnd(root, root.childNodes.length)
    root.append(content, rest.extractContents())
  } else range.insertNode(content)
  removeEmpty(root)
  joinEqual(root)
  return sanitizeRichText(toHtml(root))
}

const inline = 'strong, b, em, i, u, sup, sub, a, span, code'

function removeEmpty(root: ParentNode) {
  for (const element of [...root.querySelectorAll(`${inline}, p, li, ul, ol, h1, h2, h3`)].reverse()) {
    if (!element.textContent && !element.querySelector('br')) element.remove()
  }
}

function joinEqual(root: ParentNode & Node) {
  root.normalize()
  for (const element of [...root.querySelectorAll(inline)]) {
    const next = element.nextSibling
    if (!element.isConnected && !root.contains(element)) continue
    if (next instanceof Element && next.cloneNode(false).isEqualNode(element.cloneNode(false))) {
      next.prepend(...element.childNodes)
      element.remove()
    }
  }
  root.normalize()
}

const unavailableRange = 'Этот диапазон недоступен для ссылки.'

/** Makes words a link to another card. */
export function linkSpan(html: string, span: Span, attributes: Record<string, string>, expected?: string): string {
  const root = parseFragment(html)
  const index: TextIndex = indexText(root)
  const range = rangeOfSpan(index, span)
  const fits =
    range &&
    blockOf(range.startContainer) === blockOf(range.endContainer) &&
    (expected === undefined || sliceOf(index, span) === expected) &&
    !elementOf(range.commonAncestorContainer)?.closest(untouchable) &&
    !range.cloneContents().querySelector(`table, ${blockContent}, ${untouchable}`)
  if (!fits) throw new Error(unavailableRange)
  const anchor = root.ownerDocument.createElement('a')
  for (const [name, value] of Object.entries(attributes)) anchor.setAttribute(name, value)
  anchor.append(range.extractContents())
  range.insertNode(anchor)
  removeEmpty(root)
  return sanitizeRichText(toHtml(root))
}
