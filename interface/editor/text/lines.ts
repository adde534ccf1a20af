/*
 * The lines of a text: paragraphs, headings and list items. The web view's own commands join several lines into one
 * heading and break lists apart.
 */
export const lineBlocks = 'p, h1, h2, h3, li'

/** Lines with selected letters, or the one with the caret. `apart`: a line ended with Shift+Enter counts as one, too. */
export function selectedLines(root: HTMLElement, selected: () => Range, breaks?: 'apart'): HTMLElement[] {
  wrapLooseLines(root)
  const find = () => {
    const range = selected()
    const touched = [...root.querySelectorAll<HTMLElement>(lineBlocks)].filter(
      (line) => range.intersectsNode(line) && !line.querySelector(':scope > :is(p, h1, h2, h3)'),
    )
    // A line selected whole ends at the start of the next one.
    const inside = touched.filter((line) => partOf(line, range).toString() !== '')
    return inside.length ? inside : touched.slice(-1)
  }
  const lines = find()
  if (breaks !== 'apart' || !lines.length) return lines
  splitAtBreak(lines.at(-1)!, selected(), 'after')
  splitAtBreak(lines[0]!, selected(), 'before')
  return find()
}

function partOf(line: HTMLElement, range: Range): Range {
  const part = document.createRange()
  part.selectNodeContents(line)
  const list = line.querySelector(':scope > :is(ul, ol)')
  if (list) part.setEndBefore(list)
  if (part.comparePoint(range.startContainer, range.startOffset) === 0)
    part.setStart(range.startContainer, range.startOffset)
  if (part.comparePoint(range.endContainer, range.endOffset) === 0) part.setEnd(range.endContainer, range.endOffset)
  return part
}

/** Cuts the line at the break nearest to the selection. */
function splitAtBreak(line: HTMLElement, range: Range, side: 'before' | 'after') {
  const breaks = [...line.querySelectorAll('br')].filter((each) => {
    const point = document.createRange()
    point.selectNode(each)
    return side === 'before'
      ? point.compareBoundaryPoints(Range.START_TO_END, range) <= 0
      : point.compareBoundaryPoints(Range.END_TO_START, range) >= 0
  })
  const lineEnd = side === 'before' ? breaks.at(-1) : breaks[0]
  if (lineEnd) cutAfter(line, lineEnd)
}

/** What follows the break becomes a line of its own, if there is anything. The break itself goes. */
function cutAfter(line: HTMLElement, lineEnd: Element): HTMLElement | null {
  const after = document.createRange()
  after.setStartAfter(lineEnd)
  after.setEnd(line, line.childNodes.length)
  if (!after.toString()) return null // it only holds an empty line open
  const rest = line.cloneNode(false) as HTMLElement
  rest.append(after.extractContents())
  // An empty line keeps it.
  if (line.textContent) lineEnd.remove()
  line.after(rest)
  return rest
}

export function setHeading(line: HTMLElement, format: 'p' | 'h0' | 'h1' | 'h2') {
  const tag = format === 'h0' ? 'h1' : format
  const item = line.localName === 'li' ? line : line.parentElement!.closest('li')
  const content = [...line.childNodes].filter((node) => !/^[UO]L$/.test(node.nodeName))
  let block = line
  if (item && tag === 'p') {
    // An item needs no paragraph in it.
    if (line !== item) line.replaceWith(...content)
    block = item
  } else if (line.localName !== tag) {
    block = document.createElement(tag)
    if (line === item) line.prepend(block)
    else {
      block.style.cssText = line.style.cssText
      line.replaceWith(block)
    }
    block.append(...content)
  }
  block.classList.toggle('text-h0', format === 'h0')
  for (const small of block.querySelectorAll('.text-small')) small.classList.remove('text-small')
  for (const element of [block, ...block.querySelectorAll('[class=""]')]) {
    if (!element.className) element.removeAttribute('class')
  }
  if (!block.getAttribute('style')) block.removeAttribute('style')
}

/** Text outside of every block gets a paragraph. */
function wrapLooseLines(parent: HTMLElement) {
  let paragraph: HTMLElement | null = null
  for (const node of [...parent.childNodes]) {
    if (node instanceof HTMLElement && node.matches('p, h1, h2, h3, ul, ol, pre')) {
      paragraph = null
      continue
    }
    if (!paragraph) {
      paragraph = document.createElement('p')
      node.before(paragraph)
    }
    paragraph.append(node)
  }
}

/** Makes the lines items of a list, or paragraphs again when all of them are such items. */
export function toggleList(lines: readonly HTMLElement[], tag: 'ul' | 'ol') {
  const items = new Set(lines.map((line) => line.closest('li')))
  if ([...items].every((item) => item?.parentElement?.localName === tag))
    return items.forEach((item) => leaveList(item!))
  for (const line of lines.flatMap(apart)) {
    const list = document.createElement(tag)
    let item = line.closest('li')
    if (item?.parentElement!.localName === tag) continue
    if (item) setItemApart(item).replaceWith(list)
    else {
      item = document.createElement('li')
      item.style.cssText = line.style.cssText
      if (!item.style.length) item.removeAttribute('style')
      line.replaceWith(list)
      item.append(...line.childNodes)
    }
    list.append(item)
    joinLists(list)
  }
}

/** The line cut at each of its breaks. */
function apart(line: HTMLElement): HTMLElement[] {
  for (const lineEnd of line.querySelectorAll('br')) {
    const rest = cutAfter(line, lineEnd)
    if (rest) return [line, ...apart(rest)]
  }
  return [line]
}

/** Answers the list, which then holds this item alone. */
function setItemApart(item: HTMLElement): HTMLElement {
  const list = item.parentElement!
  const items = [...list.childNodes]
  const at = items.indexOf(item)
  if (at > 0) {
    const before = list.cloneNode(false) as HTMLElement
    before.append(...items.slice(0, at))
    list.before(before)
  }
  if (at < items.length - 1) {
    const after = list.cloneNode(false) as HTMLElement
    after.append(...items.slice(at + 1))
    list.after(after)
  }
  return list
}

function leaveList(item: HTMLElement) {
  const list = setItemApart(item)
  const outer = list.parentElement!.closest('li')
  if (outer) {
    // An item of an inner list goes on in the outer one.
    const rest = document.createRange()
    rest.setStartAfter(list)
    rest.setEnd(outer, outer.childNodes.length)
    item.append(rest.extractContents())
    outer.after(item)
    return list.remove()
  }
  const { textAlign } = item.style
  if (!item.hasChildNodes()) item.append(document.createElement('br'))
  wrapLooseLines(item)
  for (const line of item.querySelectorAll<HTMLElement>(':scope > :is(p, h1, h2, h3)')) {
    if (textAlign) line.style.textAlign = textAlign
  }
  list.replaceWith(...item.childNodes)
}

function joinLists(list: HTMLElement) {
  const { previousSibling: before, nextSibling: after } = list
  if (after?.nodeName === list.nodeName) {
    list.append(...after.childNodes)
    after.remove()
  }
  if (before?.nodeName === list.nodeName) {
    ;(before as HTMLElement).append(...list.childNodes)
    list.remove()
  }
}
