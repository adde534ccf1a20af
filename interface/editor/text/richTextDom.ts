import { escapeHtml, parseFragment, richTextToPlain, toHtml } from '@/document/richText'
import { textNodes } from '@/document/text/hyphenation'
import { editedRichText } from '@/document/text/richTextView'
import { applyTokenColors, currentColorToken, ownColor } from '@/document/tokens'
import type { ColorToken, TextAlign } from '@/document/types'
import { selectedLines, setHeading, toggleList } from './lines'
import {
  elementsAround,
  hasMark,
  inlineFormats,
  isHeavy,
  opposites,
  removeHighlight,
  toggleMark,
  type InlineFormat,
} from './marks'
import { keepingSelection, rangeIn, selectedTexts, selectRange } from './selectedText'

export type BlockFormat = 'p' | 'h0' | 'h1' | 'h2' | 'small'
export type ListFormat = 'insertUnorderedList' | 'insertOrderedList'
export type AlignCommand = 'justifyLeft' | 'justifyCenter' | 'justifyRight' | 'justifyFull'

const alignments: readonly AlignCommand[] = ['justifyCenter', 'justifyRight', 'justifyFull', 'justifyLeft']

export interface TextFormatting {
  block: BlockFormat
  inline: readonly InlineFormat[]
  list: ListFormat | null
  align: AlignCommand
  /** Where the selection begins; none for text as it comes. */
  color: ColorToken | undefined
  highlight: ColorToken | undefined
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

export function placeCaretAtEnd(root: HTMLElement) {
  const range = document.createRange()
  range.selectNodeContents(root)
  range.collapse(false)
  selectRange(range)
}

/** Puts the caret at the letter nearest to the pointer. */
export function focusText(root: HTMLElement, x: number, y: number) {
  root.focus({ preventScroll: true })
  const { left, right, top, bottom } = root.getBoundingClientRect()
  const inside = (value: number, from: number, to: number) => Math.max(from + 1, Math.min(value, to - 1))
  const range = document.caretRangeFromPoint?.(inside(x, left, right), inside(y, top, bottom))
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
    inline: inlineFormats.filter((format) =>
      range.collapsed && !(format === 'bold' && isHeavy(range.startContainer))
        ? state(format)
        : hasMark(root, range, format),
    ),
    list: state('insertUnorderedList')
      ? 'insertUnorderedList'
      : state('insertOrderedList')
        ? 'insertOrderedList'
        : null,
    align: alignments.find(state) ?? 'justifyLeft',
    color: colorAround(range.startContainer, root, ownColor),
    highlight: colorAround(range.startContainer, root, (element) => element.style.backgroundColor),
    link: linkAt(root, range),
  }
}

function colorAround(node: Node, root: HTMLElement, colorOf: (element: HTMLElement) => string | undefined) {
  const colored = elementsAround(root, node).find(colorOf)
  return colored && currentColorToken(colorOf(colored))
}

export function linkAt(root: HTMLElement, range: Range): HTMLAnchorElement | null {
  const around = closest(range.commonAncestorContainer, cardLinkSelector, root)
  if (around) return around as HTMLAnchorElement
  const touched = [...root.querySelectorAll<HTMLAnchorElement>(cardLinkSelector)].filter((link) =>
    range.intersectsNode(link),
  )
  return touched.length === 1 && !range.collapsed ? touched[0]! : null
}

export function applyBlockFormat(root: HTMLElement, format: BlockFormat) {
  keepingSelection(root, (selected) => {
    if (format === 'small') makeSmall(root, selected)
    else for (const line of selectedLines(root, selected, 'apart')) setHeading(line, format)
  })
}

function makeSmall(root: HTMLElement, selected: () => Range) {
  const texts = selected().collapsed
    ? selectedLines(root, selected).flatMap(textNodes)
    : selectedTexts(root, selected())
  for (const text of texts) {
    if (!text.length || closest(text, '.text-small', root)) continue
    const small = document.createElement('span')
    small.className = 'text-small'
    text.replaceWith(small)
    small.append(text)
  }
}

export function applyInlineFormat(root: HTMLElement, format: InlineFormat) {
  const range = rangeIn(root)
  // The web view takes every heading for bold text, which it would make light.
  const asCommand = range?.collapsed && !(format === 'bold' && isHeavy(range.startContainer))
  if (!asCommand) return toggleMark(root, format)
  const opposite = opposites[format]
  if (opposite && document.queryCommandState(opposite)) run(opposite)
  run(format)
  dropStaleTokens(root)
}

export function applyList(root: HTMLElement, format: ListFormat) {
  keepingSelection(root, (selected) => {
    toggleList(selectedLines(root, selected, 'apart'), format === 'insertOrderedList' ? 'ol' : 'ul')
  })
}

export function applyAlignment(root: HTMLElement, align: TextAlign) {
  keepingSelection(root, (selected) => {
    for (const line of selectedLines(root, selected)) line.style.textAlign = align
  })
}

export function applyColor(root: HTMLElement, hex: string) {
  run('foreColor', hex)
  dropStaleTokens(root)
}

export function applyHighlight(root: HTMLElement, hex: string | null) {
  if (!hex) return removeHighlight(root)
  run('styleWithCSS', 'true')
  run('hiliteColor', hex)
  run('styleWithCSS', 'false')
  dropStaleTokens(root)
}

/** "ABC" becomes "abc", anything else upper case. */
export function toggleCase(root: HTMLElement) {
  const text = rangeIn(root)?.toString() ?? ''
  const lower = text === text.toLocaleUpperCase('ru')
  const changed = (value: string) => (lower ? value.toLocaleLowerCase('ru') : value.toLocaleUpperCase('ru'))
  if (changed(text) === text) return
  keepingSelection(root, (selected) => {
    for (const each of selectedTexts(root, selected())) each.data = changed(each.data)
  })
}

const inlineElements = 'span, b, strong, i, em, u, sup, sub, font, a, code'

/** The selected part of a text as it is stored, with the formatting that stands around it. */
export function selectedRichText(root: HTMLElement, range: Range): string {
  const copied = document.createElement('div')
  copied.append(range.cloneContents())
  for (const around of elementsAround(root, range.commonAncestorContainer)) {
    const items = copied.firstElementChild?.localName === 'li'
    // A heading is one only as a whole; the lines of code need what keeps their spaces.
    const whole = around.matches('h1, h2, h3') && around.textContent!.trim() === copied.textContent!.trim()
    if (!whole && !around.matches(items ? 'ul, ol' : `${inlineElements}, pre`)) continue
    const shell = around.cloneNode() as HTMLElement
    shell.append(...copied.childNodes)
    copied.append(shell)
  }
  return editedRichText(copied.innerHTML)
}

/** Replaces the selection. The direct way is for engines without the command. */
export function insertHtml(rich: string) {
  // The web view, and whatever formats the text next, know colours by their styles only.
  const shown = parseFragment(rich)
  applyTokenColors(shown)
  const html = fitLines(shown)
  if (run('insertHTML', html)) return
  const range = document.getSelection()?.getRangeAt(0)
  if (!range) return
  range.deleteContents()
  const content = parseFragment(html)
  const last = content.lastChild
  range.insertNode(document.importNode(content, true))
  if (last) range.collapse(false)
}

/**
 * The web view joins the first and the last line with what stands around them, where code would lose its spaces, and parts
 * code at each line that is put into it.
 */
function fitLines(content: DocumentFragment): string {
  const selection = document.getSelection()
  if (!selection?.rangeCount) return toHtml(content)
  const range = selection.getRangeAt(0)
  const [first, last] = [range.startContainer, range.endContainer].map((node) =>
    (node instanceof Element ? node : node.parentElement)?.closest(`${lines}, [contenteditable]`),
  )
  if (!first || !last) return toHtml(content)
  if (first.localName === 'pre') {
    const isLine = !content.querySelector(`${lines}, br`)
    return isLine ? toHtml(content) : escapeHtml(richTextToPlain(toHtml(content)))
  }
  const isCode = (node: Node | null) => node?.nodeName === 'PRE' && node.textContent!.trim().includes('\n')
  const [before, after] = [range.cloneRange(), range.cloneRange()]
  before.collapse(true)
  before.setStart(first, 0)
  after.collapse()
  after.setEnd(last, last.childNodes.length)
  const isFollowed = after.toString().trim() !== ''
  if (before.toString().trim() && isCode(content.firstChild)) run('insertParagraph')
  if (isFollowed && isCode(content.lastChild)) {
    content.append(Object.assign(document.createElement('br'), { className: 'Apple-interchange-newline' }))
  }
  return toHtml(content)
}
const lines = 'p, li, h1, h2, h3, pre'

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
