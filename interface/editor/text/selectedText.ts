import { textNodes } from '@/document/text/hyphenation'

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

/**
 * Runs a change that moves text into other elements, and selects the same text again. A Range loses its place when text
 * moves, so the change asks for the selection whenever it needs it.
 */
export function keepingSelection(root: HTMLElement, change: (selected: () => Range) => void) {
  const range = rangeIn(root)
  if (!range) return
  const hold = (node: Node, offset: number) => {
    const mark = document.createTextNode('')
    if (node instanceof Text) node.parentNode!.insertBefore(mark, node.splitText(offset))
    else node.insertBefore(mark, node.childNodes[offset] ?? null)
    return mark
  }
  const { startContainer, startOffset, collapsed } = range
  const end = hold(range.endContainer, range.endOffset)
  const start = collapsed ? end : hold(startContainer, startOffset)
  const selected = () => {
    const current = document.createRange()
    current.setStart(start, 0)
    current.setEnd(end, 0)
    return current
  }
  change(selected)
  const place = readSelection(root, selected())
  root.normalize()
  showSelection(root, place)
}

/** Whole pieces of text only: `keepingSelection` cuts the ends apart. */
export const selectedTexts = (root: HTMLElement, range: Range) =>
  textNodes(root).filter((text) => text.length > 0 && range.comparePoint(text, 0) === 0)

/*
 * A place in the text as the number of letters and tags before it: it holds for the same text made anew from its HTML.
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

export type TextPlace = readonly [start: number, end: number]

export const readSelection = (root: HTMLElement, range: AbstractRange): TextPlace => [
  placeOf(root, range.startContainer, range.startOffset),
  placeOf(root, range.endContainer, range.endOffset),
]

export function showSelection(root: HTMLElement, [start, end]: TextPlace) {
  document.getSelection()?.setBaseAndExtent(...pointAt(root, start), ...pointAt(root, end))
}
