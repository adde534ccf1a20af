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

/** Cuts the line at the break nearest to the selection; the break itself goes. */
function splitAtBreak(line: HTMLElement, range: Range, side: 'before' | 'after') {
  const breaks = [...line.querySelectorAll('br')].filter((each) => {
    const point = document.createRange()
    point.selectNode(each)
    return side === 'before'
      ? point.compareBoundaryPoints(Range.START_TO_END, range) <= 0
      : point.compareBoundaryPoints(Range.END_TO_START, range) >= 0
  })
  const lineEnd = side === 'before' ? breaks.at(-1) : breaks[0]
  if (!lineEnd) return
  const after = document.createRange()
  after.setStartAfter(lineEnd)
  after.setEnd(line, line.childNodes.length)
  if (!after.toString()) return // it only holds an empty line open
  const rest = line.cloneNode(false) as HTMLElement
  rest.append(after.extractContents())
  // An empty line keeps it.
  if (line.textContent) lineEnd.remove()
  line.after(rest)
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

/** Text outside of every block gets a paragraph, or one for each of its lines. */
export function wrapLooseLines(root: HTMLElement, breaks?: 'apart') {
  let paragraph: HTMLElement | null = null
  for (const node of [...root.childNodes]) {
    if (node instanceof HTMLElement && node.matches('p, h1, h2, h3, ul, ol, pre')) {
      paragraph = null
      continue
    }
    if (!paragraph) {
      paragraph = document.createElement('p')
      node.before(paragraph)
    }
    const ends = node.nodeName === 'BR' && breaks === 'apart'
    if (ends && paragraph.textContent) node.remove()
    else paragraph.append(node)
    if (ends) paragraph = null
  }
}
