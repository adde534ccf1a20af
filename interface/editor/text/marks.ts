import { textNodes } from '@/document/text/hyphenation'
import { lineBlocks } from './lines'
import { keepingSelection, rangeIn, selectedTexts, selectRange } from './selectedText'

export type InlineFormat = 'bold' | 'italic' | 'underline' | 'superscript' | 'subscript'

/** How a format is written, here and by others. */
const marks: Record<InlineFormat, { tag: string; names: string; property: string; value: RegExp }> = {
  bold: { tag: 'b', names: 'b, strong', property: 'font-weight', value: /^(bold|bolder|[6-9]00)$/ },
  italic: { tag: 'i', names: 'i, em', property: 'font-style', value: /^(italic|oblique)/ },
  underline: { tag: 'u', names: 'u', property: 'text-decoration-line', value: /underline/ },
  superscript: { tag: 'sup', names: 'sup', property: 'vertical-align', value: /^super$/ },
  subscript: { tag: 'sub', names: 'sub', property: 'vertical-align', value: /^sub$/ },
}
export const inlineFormats = Object.keys(marks) as InlineFormat[]
export const opposites: Partial<Record<InlineFormat, InlineFormat>> = {
  superscript: 'subscript',
  subscript: 'superscript',
}

const isMarked = (format: InlineFormat) => (element: HTMLElement) => {
  const { names, property, value } = marks[format]
  return element.matches(names) || value.test(element.style.getPropertyValue(property))
}

/** From the inside out. */
export function elementsAround(root: HTMLElement, node: Node): HTMLElement[] {
  const around: HTMLElement[] = []
  let element = node instanceof HTMLElement ? node : node.parentElement
  for (; element && element !== root; element = element.parentElement) around.push(element)
  return around
}

function elementsInLine(root: HTMLElement, node: Node): HTMLElement[] {
  const around = elementsAround(root, node)
  const line = around.findIndex((element) => element.matches(lineBlocks))
  return line < 0 ? around : around.slice(0, line + 1)
}

/** Headings are drawn in heavy letters without being bold. */
export function isHeavy(node: Node): boolean {
  const line = (node instanceof Element ? node : node.parentElement)?.closest(`${lineBlocks}, [contenteditable]`)
  return line != null && Number(getComputedStyle(line).fontWeight) >= 600
}

/** Whether all the selected letters, or the caret, have the format. */
export function hasMark(root: HTMLElement, range: Range, format: InlineFormat): boolean {
  const { startContainer, startOffset, endContainer, endOffset } = range
  const inside = textNodes(root).filter((text) => {
    if (!range.intersectsNode(text)) return false
    const letters = text.data.slice(
      text === startContainer ? startOffset : 0,
      text === endContainer ? endOffset : undefined,
    )
    return letters.trim() !== ''
  })
  return (inside.length ? inside : [startContainer]).every((node) => elementsAround(root, node).some(isMarked(format)))
}

export function toggleMark(root: HTMLElement, format: InlineFormat) {
  const range = rangeIn(root)
  if (!range) return
  const { tag, property } = marks[format]
  const on = !hasMark(root, range, format)
  const remove = (text: Text, format: InlineFormat) =>
    takeOff(root, text, isMarked(format), (element) => {
      if (element.matches(marks[format].names)) element.replaceWith(...element.childNodes)
      else element.style.removeProperty(property)
    })
  forSelectedTexts(root, (text) => {
    const opposite = opposites[format]
    if (opposite && on) remove(text, opposite)
    if (!on) return remove(text, format)
    if (elementsAround(root, text).some(isMarked(format))) return
    const mark = document.createElement(tag)
    text.replaceWith(mark)
    mark.append(text)
  })
}

/** Nothing at the caret could be taken off. */
function isPlainCaret(root: HTMLElement) {
  const range = rangeIn(root)
  return (
    !!range?.collapsed && !elementsInLine(root, range.startContainer).some((element) => !element.matches(lineBlocks))
  )
}

export function removeHighlight(root: HTMLElement) {
  if (isPlainCaret(root)) return
  const lit = (element: HTMLElement) => !!(element.style.backgroundColor || element.dataset.highlightToken)
  forSelectedTexts(root, (text) => takeOff(root, text, lit, (element) => forgetColors(element, ['background-color'])))
}

/** Takes bold, colours and the like off the selected text; links and the size of small text stay. */
export function clearFormatting(root: HTMLElement) {
  if (isPlainCaret(root)) return
  const lasting = (element: HTMLElement) => element.matches('a, .text-small, [data-program-source-marker]')
  forSelectedTexts(root, (text) =>
    takeOff(
      root,
      text,
      () => true,
      (element) => {
        if (lasting(element) || element.matches(lineBlocks)) forgetColors(element, ['color', 'background-color'])
        else element.replaceWith(...element.childNodes)
      },
    ),
  )
}

function forgetColors(element: HTMLElement, properties: readonly string[]) {
  if (properties.includes('color')) delete element.dataset.colorToken
  delete element.dataset.highlightToken
  for (const property of properties) element.style.removeProperty(property)
  if (!element.getAttribute('style')) element.removeAttribute('style')
}

/**
 * Changes the selected pieces of text. At a bare caret that concerns what is typed next: as only a letter can have a
 * format of its own, an invisible one does until the first real one comes.
 */
function forSelectedTexts(root: HTMLElement, change: (text: Text) => void) {
  const range = rangeIn(root)
  const changeAll = () => keepingSelection(root, (selected) => selectedTexts(root, selected()).forEach(change))
  if (!range?.collapsed) return changeAll()
  const letter = document.createTextNode(emptyLetter)
  range.insertNode(letter)
  range.selectNodeContents(letter)
  selectRange(range)
  changeAll()
  const holder = () => textNodes(root).find((text) => text.data.includes(emptyLetter))
  const held = holder()
  if (held) document.getSelection()?.collapse(held, held.data.indexOf(emptyLetter) + 1)
  const removeLetter = () => {
    const text = holder()
    if (text && text.length > 1) text.deleteData(text.data.indexOf(emptyLetter), 1)
  }
  root.addEventListener('input', removeLetter, { once: true, capture: true })
}

const emptyLetter = '\u200b'

/** Takes a look off one piece of text and leaves it to what stands beside the piece in the same elements. */
function takeOff(
  root: HTMLElement,
  text: Text,
  has: (element: HTMLElement) => boolean,
  strip: (element: HTMLElement) => void,
) {
  const around = elementsInLine(root, text)
  let node: ChildNode = text
  for (const element of around.slice(0, around.findLastIndex(has) + 1)) {
    // A link stays whole.
    if (!element.matches(`a, ${lineBlocks}`)) setApart(element, node)
    if (has(element)) strip(element)
    if (element.isConnected) node = element
  }
}

/** What stands beside the node in its parent moves into copies of the parent. */
function setApart(parent: HTMLElement, node: ChildNode) {
  const around = [...parent.childNodes]
  const at = around.indexOf(node)
  const sides = { before: around.slice(0, at), after: around.slice(at + 1) }
  for (const side of ['before', 'after'] as const) {
    const copy = parent.cloneNode(false) as HTMLElement
    copy.append(...sides[side])
    if (copy.textContent) parent[side](copy)
    else parent[side](...copy.childNodes)
  }
}
