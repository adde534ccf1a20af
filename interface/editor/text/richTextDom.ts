import { parseFragment, toHtml } from '@/document/richText'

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

/*
 * All changes go through the browser's editing commands, so that its own undo inside the text keeps working. Afterwards
 * colour tokens whose visible colour the command took away are dropped, or they would bring it back on the next load.
 */
const run = (command: string, value?: string) => document.execCommand(command, false, value)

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
  const small = closest(range.startContainer, '.text-small', root)
  const format: BlockFormat =
    block?.localName === 'h1'
      ? block.classList.contains('text-h0')
        ? 'h0'
        : 'h1'
      : /^h[23]$/.test(block?.localName ?? '')
        ? 'h2'
        : small
          ? 'small'
          : 'p'
  return {
    block: format,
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

const touchedBlocks = (root: HTMLElement, range: Range) =>
  [...root.querySelectorAll<HTMLElement>('p, h1, h2, h3')].filter((block) => range.intersectsNode(block))

export function applyBlockFormat(root: HTMLElement, format: BlockFormat) {
  const before = rangeIn(root)
  if (!before) return
  if (format === 'small') {
    if (before.collapsed) return
    const content = before.cloneContents()
    const blocks = [...content.querySelectorAll('p, h1, h2, h3, li')]
    if (blocks.length) blocks.forEach(wrapSmall)
    else wrapSmall(content)
    return replaceSelected(root, before, toHtml(content))
  }
  splitAtLineBreaks(root)
  const align = touchedBlocks(root, rangeIn(root) ?? before)[0]?.style.textAlign
  run('formatBlock', `<${format === 'h0' ? 'h1' : format}>`)
  const range = rangeIn(root)
  if (!range) return
  for (const block of touchedBlocks(root, range)) {
    // The command makes new blocks and forgets how the old ones were aligned.
    if (align) block.style.textAlign = align
    block.classList.toggle('text-h0', format === 'h0')
    for (const small of [...block.querySelectorAll('.text-small')]) small.classList.remove('text-small')
    for (const element of [block, ...block.querySelectorAll('[class=""]')]) {
      if (!element.className) element.removeAttribute('class')
    }
  }
}

function wrapSmall(block: ParentNode) {
  const small = document.createElement('span')
  small.className = 'text-small'
  small.append(...block.childNodes)
  block.append(small)
}

/**
 * A line ended with Shift+Enter looks like a paragraph of its own, so a heading must take that line alone. The selected
 * lines are cut out of their paragraphs first.
 */
function splitAtLineBreaks(root: HTMLElement) {
  const range = rangeIn(root)
  if (!range) return
  const { startContainer, startOffset, endContainer, endOffset } = range
  const first = closest(startContainer, 'p', root)
  const last = closest(endContainer, 'p', root)
  const breakBefore = first && lineBreak(first, range, 'before')
  if (breakBefore) cut(first, breakBefore)
  const end = last && (last.contains(endContainer) ? last : closest(endContainer, 'p', root))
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
export function toggleCase(root: HTMLElement): boolean {
  const range = rangeIn(root)
  const text = range?.toString() ?? ''
  const lower = text === text.toLocaleUpperCase('ru')
  const changed = (value: string) => (lower ? value.toLocaleLowerCase('ru') : value.toLocaleUpperCase('ru'))
  if (!range || !text || changed(text) === text) return false
  const content = range.cloneContents()
  const texts = document.createTreeWalker(content, NodeFilter.SHOW_TEXT)
  for (let node = texts.nextNode(); node; node = texts.nextNode()) node.nodeValue = changed(node.nodeValue!)
  replaceSelected(root, range, toHtml(content))
  return true
}

/** Puts other markup in place of the selected text and selects it again. The number of characters must stay. */
function replaceSelected(root: HTMLElement, range: Range, html: string) {
  const before = document.createRange()
  before.selectNodeContents(root)
  before.setEnd(range.startContainer, range.startOffset)
  const start = before.toString().length
  const end = start + range.toString().length
  insertHtml(html)
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const next = document.createRange()
  let passed = 0
  let started = false
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const length = node.nodeValue!.length
    if (!started && passed + length > start) {
      next.setStart(node, start - passed)
      started = true
    }
    if (started && passed + length >= end) {
      next.setEnd(node, end - passed)
      return selectRange(next)
    }
    passed += length
  }
}

/** Replaces the selection. The direct way is for engines without the command; it loses the browser's own undo. */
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

/** Colours that headings, paragraphs and list items have without being told. */
const plainColors = new Set(['rgb(54, 66, 82)', 'rgb(37, 56, 74)', 'rgb(61, 75, 90)'])

/**
 * Where lines of different blocks are joined, the web view writes the look of the old block into the text itself. Kept, a
 * heading's words would stay heavy and coloured inside the paragraph they were moved to.
 */
export function withoutCopiedLook(html: string): string {
  if (!/font-size:\s*[\d.]+px/.test(html)) return html
  const fragment = parseFragment(html)
  for (const element of fragment.querySelectorAll<HTMLElement>('[style*="font-size"]')) {
    const { style } = element
    if (plainColors.has(style.color)) style.removeProperty('color')
    if (/^[56]00$/.test(style.fontWeight)) style.removeProperty('font-weight')
  }
  return toHtml(fragment)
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
