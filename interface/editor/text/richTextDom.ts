import { parseFragment, toHtml } from '@/document/richText'
import { textNodes } from '@/document/text/hyphenation'

export type BlockFormat = 'p' | 'h0' | 'h1' | 'h2' | 'small'
export type InlineFormat = 'bold' | 'italic' | 'underline' | 'superscript' | 'subscript'
export type ListFormat = 'insertUnorderedList' | 'insertOrderedList'
export type AlignCommand = 'justifyLeft' | 'justifyCenter' | 'justifyRight' | 'justifyFull'

export const inlineFormats: readonly InlineFormat[] = ['bold', 'italic', 'underline', 'superscript', 'subscript']
const alignments: readonly AlignCommand[] = ['justifyCenter', 'justifyRight', 'justifyFull', 'justifyLeft']

export interface TextFormatting {
  block: BlockFormat
  inline: readonly InlineFormat[]
  list: ListFormat | null
  align: AlignCommand
  /** The link to another card that the caret stands in or the selection touches. */
  link: HTMLAnchorElement | null
}

export const cardLinkSelector = 'a[data-card-id], a[data-card-ref]'

const run = (command: string, value?: string) => document.execCommand(command, false, value)

/** A colour that a command took away would come back from its token on the next load. */
function dropStaleTokens(root: HTMLElement) {
  for (const element of root.querySelectorAll<HTMLElement>('[data-color-token], [data-highlight-token]')) {
    if (!element.style.color) delete element.dataset.colorToken
    if (!element.style.backgroundColor) delete element.dataset.highlightToken
  }
}

export function rangeIn(root: HTMLElement): Range | null {
  const selection = document.getSelection()
  if (!selection?.rangeCount) return null
  const range = selection.getRangeAt(0)
  return root.contains(range.commonAncestorContainer) ? range : null
}

export function selectRange(range: Range) {
  const selection = document.getSelection()
  selection?.removeAllRanges()
  selection?.addRange(range)
}

export function placeCaretAtEnd(root: HTMLElement) {
  const range = document.createRange()
  range.selectNodeContents(root)
  range.collapse(false)
  selectRange(range)
}

/** Puts the caret where the pointer is, or at the end where there is no text under it. */
export function placeCaretAt(root: HTMLElement, x: number, y: number) {
  const range = document.caretRangeFromPoint?.(x, y)
  if (range && root.contains(range.startContainer)) selectRange(range)
  else placeCaretAtEnd(root)
}

const closest = (node: Node, selector: string, root: HTMLElement) => {
  const element = node instanceof Element ? node : node.parentElement
  const found = element?.closest<HTMLElement>(selector)
  return found && root.contains(found) && found !== root ? found : null
}

export function readFormatting(root: HTMLElement): TextFormatting | null {
  const range = rangeIn(root)
  if (!range) return null
  const state = (command: string) => document.queryCommandState(command)
  const block = closest(range.startContainer, 'h1, h2, h3, p, li', root)
  const format = (): BlockFormat => {
    if (closest(range.startContainer, '.text-small', root)) return 'small'
    if (block?.localName === 'h1') return block.classList.contains('text-h0') ? 'h0' : 'h1'
    return /^h[23]$/.test(block?.localName ?? '') ? 'h2' : 'p'
  }
  return {
    block: format(),
    inline: inlineFormats.filter(state),
    list: state('insertUnorderedList')
      ? 'insertUnorderedList'
      : state('insertOrderedList')
        ? 'insertOrderedList'
        : null,
    align: alignments.find(state) ?? 'justifyLeft',
    link: linkAt(root, range),
  }
}

export function linkAt(root: HTMLElement, range: Range): HTMLAnchorElement | null {
  const around = closest(range.commonAncestorContainer, cardLinkSelector, root)
  if (around) return around as HTMLAnchorElement
  const touched = [...root.querySelectorAll<HTMLAnchorElement>(cardLinkSelector)].filter((link) =>
    range.intersectsNode(link),
  )
  return touched.length === 1 && !range.collapsed ? touched[0]! : null
}

const blocks = 'p, h1, h2, h3'

/** Paragraphs and headings with selected letters, or the one with the caret. */
function touchedBlocks(root: HTMLElement, range: Range): HTMLElement[] {
  const touched = [...root.querySelectorAll<HTMLElement>(blocks)].filter((block) => range.intersectsNode(block))
  // A line selected whole ends at the start of the next one.
  const inside = touched.filter((block) => {
    const part = document.createRange()
    part.selectNodeContents(block)
    if (block.contains(range.startContainer)) part.setStart(range.startContainer, range.startOffset)
    if (block.contains(range.endContainer)) part.setEnd(range.endContainer, range.endOffset)
    return part.toString() !== ''
  })
  return inside.length ? inside : touched.slice(0, 1)
}

export function applyBlockFormat(root: HTMLElement, format: BlockFormat) {
  const before = rangeIn(root)
  if (!before) return
  if (format === 'small') return makeSmall(root, before)
  splitAtLineBreaks(root)
  const tag = format === 'h0' ? 'h1' : format
  // Text in no block of its own yet, as in a list.
  if (!touchedBlocks(root, rangeIn(root) ?? before).length) run('formatBlock', `<${tag}>`)
  const range = rangeIn(root)
  if (!range) return
  const selection = readSelection(root, range)
  for (const old of touchedBlocks(root, range)) {
    const block = old.localName === tag ? old : document.createElement(tag)
    if (block !== old) {
      block.style.cssText = old.style.cssText
      block.append(...old.childNodes)
      old.replaceWith(block)
    }
    block.classList.toggle('text-h0', format === 'h0')
    for (const small of block.querySelectorAll('.text-small')) small.classList.remove('text-small')
    for (const element of [block, ...block.querySelectorAll('[class=""]')]) {
      if (!element.className) element.removeAttribute('class')
    }
    if (!block.getAttribute('style')) block.removeAttribute('style')
  }
  showSelection(root, selection)
}

function makeSmall(root: HTMLElement, range: Range) {
  const line = range.collapsed && closest(range.startContainer, `${blocks}, li`, root)
  const place = readSelection(root, range)
  if (line) range.selectNodeContents(line)
  const texts = selectedTexts(root, range).filter((text) => !closest(text, '.text-small', root))
  for (const text of texts) {
    const small = document.createElement('span')
    small.className = 'text-small'
    text.replaceWith(small)
    small.append(text)
  }
  if (line) showSelection(root, place)
  else selectTexts(texts)
}

/** The selected pieces of text, cut out of those that are selected in part. */
function selectedTexts(root: HTMLElement, range: Range): Text[] {
  const { startContainer: first, startOffset, endContainer: last, endOffset } = range
  if (last instanceof Text && endOffset < last.length) last.splitText(endOffset)
  if (first instanceof Text && startOffset > 0 && startOffset < first.length) first.splitText(startOffset)
  return textNodes(root).filter(
    (text) => text.length > 0 && range.comparePoint(text, 0) === 0 && range.comparePoint(text, text.length) === 0,
  )
}

function selectTexts(texts: readonly Text[]) {
  if (texts.length) document.getSelection()?.setBaseAndExtent(texts[0]!, 0, texts.at(-1)!, texts.at(-1)!.length)
}

/*
 * A place in the text as the number of letters and tags before it: it outlives elements that are made anew, be it for
 * another format or by undo.
 */
const sizeOf = (node: Node): number => (node instanceof Text ? node.length : sizeOfAll(node.childNodes) + 2)
const sizeOfAll = (nodes: Iterable<Node>) => [...nodes].reduce((sum, node) => sum + sizeOf(node), 0)

function placeOf(root: Node, node: Node, offset: number): number {
  let place = node instanceof Text ? offset : sizeOfAll([...node.childNodes].slice(0, offset))
  for (; node !== root; node = node.parentNode!) {
    const siblings = [...node.parentNode!.childNodes]
    place += sizeOfAll(siblings.slice(0, siblings.indexOf(node as ChildNode)))
    if (!(node instanceof Text)) place += 1
  }
  return place
}

function pointAt(parent: Node, place: number): [Node, number] {
  for (const [index, child] of [...parent.childNodes].entries()) {
    const size = sizeOf(child)
    if (child instanceof Text && place <= size) return [child, place]
    if (place === 0) return [parent, index]
    if (place < size) return pointAt(child, place - 1)
    place -= size
  }
  return [parent, parent.childNodes.length]
}

export type TextSelection = readonly [start: number, end: number]

export const readSelection = (root: HTMLElement, range: AbstractRange): TextSelection => [
  placeOf(root, range.startContainer, range.startOffset),
  placeOf(root, range.endContainer, range.endOffset),
]

export function showSelection(root: HTMLElement, [start, end]: TextSelection) {
  document.getSelection()?.setBaseAndExtent(...pointAt(root, start), ...pointAt(root, end))
}

/**
 * A line ended with Shift+Enter looks like a paragraph of its own, so a heading must take that line alone. The selected
 * lines are cut out of their paragraphs first.
 */
function splitAtLineBreaks(root: HTMLElement) {
  const range = rangeIn(root)
  if (!range) return
  const { startContainer, startOffset, endContainer, endOffset } = range
  const first = closest(startContainer, blocks, root)
  const last = closest(endContainer, blocks, root)
  const breakBefore = first && lineBreak(first, range, 'before')
  if (breakBefore) cut(first, breakBefore)
  const end = last && (last.contains(endContainer) ? last : closest(endContainer, blocks, root))
  const breakAfter = end && lineBreak(end, range, 'after')
  if (breakAfter) cut(end, breakAfter)
  if (breakBefore || breakAfter) {
    document.getSelection()?.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset)
  }
}

function lineBreak(paragraph: HTMLElement, range: Range, side: 'before' | 'after'): Element | undefined {
  const breaks = [...paragraph.children].filter((child) => child.localName === 'br')
  const point = document.createRange()
  const compared = breaks.filter((each) => {
    point.selectNode(each)
    return side === 'before'
      ? point.compareBoundaryPoints(Range.START_TO_END, range) <= 0
      : point.compareBoundaryPoints(Range.END_TO_START, range) >= 0
  })
  return side === 'before' ? compared.at(-1) : compared[0]
}

/** Everything after the break moves into a paragraph of its own; the break itself goes. */
function cut(paragraph: HTMLElement, lineEnd: Element) {
  const rest = paragraph.cloneNode(false) as HTMLElement
  while (lineEnd.nextSibling) rest.append(lineEnd.nextSibling)
  lineEnd.remove()
  paragraph.after(rest)
}

export function applyInlineFormat(root: HTMLElement, format: InlineFormat) {
  const opposite = format === 'superscript' ? 'subscript' : format === 'subscript' ? 'superscript' : null
  if (opposite && document.queryCommandState(opposite)) run(opposite)
  run(format)
  dropStaleTokens(root)
}

export function applyList(root: HTMLElement, format: ListFormat) {
  // A list inside a heading is no list: the heading becomes plain text first.
  const range = rangeIn(root)
  if (range && closest(range.startContainer, 'h1, h2, h3', root)) applyBlockFormat(root, 'p')
  run(format)
  const selection = document.getSelection()
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection!
  // The web view may leave the list inside the paragraph it came from, which no HTML can hold.
  for (const paragraph of root.querySelectorAll('p:has(> ul, > ol)')) paragraph.replaceWith(...paragraph.childNodes)
  if (anchorNode && focusNode) selection!.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset)
}

export function applyAlignment(root: HTMLElement, align: AlignCommand) {
  const range = rangeIn(root)
  if (range && !closest(range.startContainer, 'p, h1, h2, h3, li', root)) run('formatBlock', '<p>')
  run('styleWithCSS', 'true')
  run(align)
  run('styleWithCSS', 'false')
}

export function applyColor(root: HTMLElement, hex: string) {
  run('foreColor', hex)
  dropStaleTokens(root)
}

export function applyHighlight(root: HTMLElement, hex: string | null) {
  run('styleWithCSS', 'true')
  run('hiliteColor', hex ?? 'transparent')
  run('styleWithCSS', 'false')
  for (const element of root.querySelectorAll<HTMLElement>('[style*="background"]')) {
    if (/^(transparent|rgba\(0, 0, 0, 0\))$/.test(element.style.backgroundColor)) element.style.backgroundColor = ''
  }
  dropStaleTokens(root)
}

export function clearFormatting(root: HTMLElement) {
  run('removeFormat')
  applyHighlight(root, null)
}

/** "ABC" becomes "abc", anything else upper case. */
export function toggleCase(root: HTMLElement) {
  const range = rangeIn(root)
  const text = range?.toString() ?? ''
  const lower = text === text.toLocaleUpperCase('ru')
  const changed = (value: string) => (lower ? value.toLocaleLowerCase('ru') : value.toLocaleUpperCase('ru'))
  if (!range || changed(text) === text) return
  const texts = selectedTexts(root, range)
  for (const each of texts) each.data = changed(each.data)
  selectTexts(texts)
}

/** Replaces the selection. The direct way is for engines without the command. */
export function insertHtml(html: string) {
  if (run('insertHTML', html)) return
  const range = document.getSelection()?.getRangeAt(0)
  if (!range) return
  range.deleteContents()
  const content = parseFragment(html)
  const last = content.lastChild
  range.insertNode(document.importNode(content, true))
  if (last) range.collapse(false)
}

/** Selects the word around a bare caret: letters, digits, "_", "-" and soft hyphens. */
export function wordRange(range: Range): Range {
  const { startContainer: node, startOffset: offset } = range
  if (!range.collapsed || node.nodeType !== Node.TEXT_NODE) return range.cloneRange()
  const text = node.nodeValue!
  const before = /[\p{L}\p{N}_\u00ad-]*$/u.exec(text.slice(0, offset))![0].length
  const after = /^[\p{L}\p{N}_\u00ad-]*/u.exec(text.slice(offset))![0].length
  const word = range.cloneRange()
  word.setStart(node, offset - before)
  word.setEnd(node, offset + after)
  return word
}

const blankText = /[\s\u00a0\u00ad\u200b\ufeff]+$/

/** A text block made shorter by its author loses the empty lines at its end. */
export function trimTrailingBlanks(html: string): string {
  const fragment = parseFragment(html)
  trimEnd(fragment)
  return toHtml(fragment)
}

function trimEnd(parent: Node): void {
  for (let last = parent.lastChild; last; last = parent.lastChild) {
    if (last.nodeType === Node.TEXT_NODE) {
      last.nodeValue = last.nodeValue!.replace(blankText, '')
      if (last.nodeValue) return
    } else {
      trimEnd(last)
      if (last.hasChildNodes()) return
    }
    parent.removeChild(last)
  }
}
