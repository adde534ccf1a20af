import { textNodes } from '@/document/text/hyphenation'
import { element } from './pastedLines'

/** The lists of a text have points, or numbers from one on: whatever else an author sees before an item becomes its text. */
export function keepLists(fragment: DocumentFragment) {
  gatherItems(fragment)
  // Some editors write an inner list beside the item that it belongs to.
  for (const inner of [...fragment.querySelectorAll(':is(ul, ol) > :is(ul, ol)')]) {
    if (inner.previousElementSibling?.localName === 'li') inner.previousElementSibling.append(inner)
  }
  for (const list of fragment.querySelectorAll('ol')) joinItems(list)
  for (const list of [...fragment.querySelectorAll('ol')].reverse()) writeNumbers(list)
  gatherBullets(fragment)
}

/** What is done in a list of tasks, only its boxes tell. */
export function writeTasks(fragment: DocumentFragment) {
  const boxes = 'li :is([type="checkbox"], [alt="checked"], [alt="unchecked"]):not([style*="display: none"])'
  for (const box of fragment.querySelectorAll(boxes)) {
    const text = textNodes(box.closest('li')!).find(({ data }) => data.trim())
    const isDone = box.matches('[checked], [alt="checked"]')
    if (text) text.data = `${isDone ? '☑' : '☐'} ${text.data.trimStart()}`
    box.remove()
  }
}

/** Some browsers copy the items of a list without it. */
function gatherItems(fragment: DocumentFragment) {
  for (const item of fragment.querySelectorAll('li')) {
    if (item.parentElement?.matches('ul, ol')) continue
    const items = [item as Element]
    for (let next = item.nextElementSibling; next?.localName === 'li'; next = next.nextElementSibling) items.push(next)
    const list = element('ul', [])
    item.before(list)
    list.append(...items)
  }
}

const letter = (number: number): string =>
  number > 0 ? letter(Math.floor((number - 1) / 26)) + String.fromCharCode(97 + ((number - 1) % 26)) : ''

const tens = ['', 'x', 'xx', 'xxx', 'xl', 'l', 'lx', 'lxx', 'lxxx', 'xc']
const ones = ['', 'i', 'ii', 'iii', 'iv', 'v', 'vi', 'vii', 'viii', 'ix']
const roman = (number: number) => (number < 100 ? tens[Math.floor(number / 10)]! + ones[number % 10]! : '')

const numerals: Record<string, (number: number) => string> = {
  a: letter,
  A: (number) => letter(number).toUpperCase(),
  i: roman,
  I: (number) => roman(number).toUpperCase(),
}
const styles: Record<string, string> = {
  'lower-alpha': 'a',
  'lower-latin': 'a',
  'upper-alpha': 'A',
  'upper-latin': 'A',
  'lower-roman': 'i',
  'upper-roman': 'I',
}

/** Where the text of an item begins. */
export const firstLine = (item: Element) => item.querySelector(':scope > :is(p, div):first-child') ?? item

function writeNumbers(list: HTMLOListElement) {
  const items = [...list.querySelectorAll<HTMLElement>(':scope > li')]
  const style = [list, ...items.slice(0, 1)]
    .map((each) => /list-style[^;]*?\b(none|(?:lower|upper)-\w+)/.exec(each.getAttribute('style') ?? '')?.[1])
    .findLast((found) => found)
  const numeral = numerals[styles[style ?? ''] ?? list.getAttribute('type') ?? '']
  let next = Number(list.getAttribute('start') ?? 1)
  const numbers = items.map((item) => (next = Number(item.getAttribute('value') ?? next) + 1) - 1)
  if (style !== 'none' && !numeral && numbers.every((number, at) => number === at + 1)) return
  for (const [at, item] of items.entries()) {
    const line = element('div', item.childNodes)
    if (style !== 'none') firstLine(line).prepend(`${numeral?.(numbers[at]!) || numbers[at]}. `)
    item.replaceWith(line)
  }
  list.replaceWith(...list.childNodes)
}

/** Some editors write each item as a list of its own, with its number. */
function joinItems(list: HTMLOListElement) {
  let shell: Element = list
  while (shell.parentElement?.localName === 'div' && shell.parentElement.childNodes.length === 1) {
    shell = shell.parentElement
  }
  let before: Node | null | undefined = shell.previousSibling
  while (before?.nodeName === 'DIV') before = before.lastChild
  if (!(before instanceof HTMLOListElement)) return
  if (before.children.length + 1 !== Number(list.getAttribute('start'))) return
  before.append(...list.childNodes)
  shell.remove()
}

/** Word processors write a list as paragraphs, each with its sign and a gap of tiny spaces. */
function gatherBullets(fragment: DocumentFragment) {
  const indents = new Map<Element | null, number>()
  for (const line of [...fragment.querySelectorAll<HTMLElement>('p, h1, h2, h3')]) {
    const gap = [...line.querySelectorAll<HTMLElement>('span')].find(
      ({ style, textContent }) => style.fontSize === '7pt' && !textContent.trim(),
    )
    const sign = gap?.parentElement
    if (!sign || sign === line) continue
    gap.replaceWith(' ')
    // A number says which one it is. A point is a letter of a font of signs: "·", "o", "§".
    if (!/^[^\d]\s*$/u.test(sign.textContent!)) continue
    if (line.localName !== 'p') {
      sign.replaceWith('• ')
      continue
    }
    sign.remove()
    const indent = parseFloat(line.style.marginLeft) || 0
    const item = element('li', line.childNodes)
    let list = line.previousElementSibling
    if (!indents.has(list)) {
      list = element('ul', [])
      line.before(list)
      indents.set(list, indent)
    }
    while (indent > indents.get(list)! + 4) {
      const above: Element = list!.lastElementChild ?? list!
      if (!indents.has(above.lastElementChild)) {
        const inner = element('ul', [])
        above.append(inner)
        indents.set(inner, indent)
      }
      list = above.lastElementChild
    }
    list!.append(item)
    line.remove()
  }
}
