import { parseFragment, richTextToPlain, toHtml } from '@/document/richText'
import { parseColor } from '@/document/tokens'
import { pasteLimits, TABLE_TYPE } from './pasteFormats'

/**
 * The words on the clipboard. Spreadsheets put a picture of the cells beside them, and the web view then holds back the
 * plain text: a table that was copied alone is read from its markup.
 */
export function readWords(data: Pick<DataTransfer, 'getData'>) {
  const html = data.getData('text/html')
  const words = { text: data.getData('text/plain'), html, tsv: data.getData(TABLE_TYPE) }
  const fragment = parseFragment(html)
  for (const silent of fragment.querySelectorAll('style, script, title')) silent.remove()
  dropPageLook(fragment)
  keepLines(fragment)
  const tables = [...fragment.querySelectorAll('table')]
  const letters = (node: Node) => node.textContent!.replace(/\s+/g, '')
  const [table] = tables
  const rows = table && tables.length === 1 && letters(table) === letters(fragment) ? tableRows(table) : []
  const long = rows.some((row) => row.some((cell) => cell.length > pasteLimits.maxCellCharacters))
  tables.reverse().forEach(spreadTable)
  return { ...words, html: toHtml(fragment), text: words.text || (long ? '' : tabSeparated(rows)) }
}

/** Text has no such elements; without them their lines would run together. */
function keepLines(fragment: DocumentFragment) {
  for (const heading of fragment.querySelectorAll('h4, h5, h6')) heading.replaceWith(block('h3', heading.childNodes))
  const lines = 'dt, dd, address, figcaption, summary, legend, center'
  for (const line of [...fragment.querySelectorAll(lines)].reverse()) line.replaceWith(block('div', line.childNodes))
  for (const around of fragment.querySelectorAll('dl, figure, details, form, fieldset, hgroup')) {
    around.replaceWith(block('section', around.childNodes))
  }
}

/** Text can't hold a table: rows of short cells become lines; pages are laid out by tables too, which only fall away. */
function spreadTable(table: HTMLTableElement) {
  const lines = [...table.querySelectorAll('caption, tr')].flatMap((row) => {
    const cells = [...row.children]
      .filter((cell) => cell.textContent!.trim())
      .map((cell) => {
        const only = cell.querySelector(':scope > :is(p, div)')
        return only?.textContent!.trim() === cell.textContent!.trim() ? only! : cell
      })
    const short = cells.length > 1 && !cells.some((cell) => cell.querySelector('p, div, ul, ol, pre, h1, h2, h3, h4'))
    if (!short) return (cells.length ? cells : [row]).map((cell) => block('div', cell.childNodes))
    return block(
      'p',
      cells.flatMap((cell, index) => [...(index ? [' | '] : []), ...cell.childNodes]),
    )
  })
  table.replaceWith(...lines)
}

function block(name: string, content: Iterable<Node | string>): HTMLElement {
  const element = document.createElement(name)
  element.append(...content)
  return element
}

function tableRows(table: HTMLTableElement): string[][] {
  const rows: string[][] = []
  for (const [y, row] of [...table.querySelectorAll('tr')].entries()) {
    let x = 0
    for (const cell of row.children) {
      while (rows[y]?.[x] !== undefined) x++
      const span = (name: string, most: number) => Math.min(most + 1, Math.max(1, Number(cell.getAttribute(name)) || 1))
      for (let down = 0; down < span('rowspan', pasteLimits.maxRows); down++) {
        for (let right = 0; right < span('colspan', pasteLimits.maxColumns); right++) {
          const first = !down && !right
          ;(rows[y + down] ??= [])[x + right] = first ? richTextToPlain(cell.innerHTML).trim() : ''
        }
      }
    }
  }
  return Array.from(rows, (row) => Array.from(row ?? [], (cell) => cell ?? ''))
}

const tabSeparated = (rows: readonly (readonly string[])[]) =>
  rows.map((row) => row.map((cell) => `"${cell.replaceAll('"', '""')}"`).join('\t')).join('\n')

/**
 * Browsers write the look of the whole page into every copied line. A background that most words share is the page's own,
 * not the author's marker, and colours made for a dark page can't be read on a card.
 */
function dropPageLook(fragment: DocumentFragment) {
  for (const bold of fragment.querySelectorAll<HTMLElement>('b, strong')) {
    if (/^(normal|[1-5]00)$/.test(bold.style.fontWeight)) bold.replaceWith(...bold.childNodes)
  }
  const letters = new Map<string, number>()
  const texts = document.createTreeWalker(fragment, NodeFilter.SHOW_TEXT)
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    let around = text.parentElement
    while (around && !backgroundOf(around)) around = around.parentElement
    const background = around ? backgroundOf(around)! : ''
    letters.set(background, (letters.get(background) ?? 0) + text.nodeValue!.trim().length)
  }
  const [own] = [...letters].sort(([, a], [, b]) => b - a)[0] ?? ['']
  const dark = own !== '' && [1, 3, 5].every((at) => parseInt(own.slice(at, at + 2), 16) < 0x60)
  for (const element of fragment.querySelectorAll<HTMLElement>('[style]')) {
    const background = backgroundOf(element)
    if (background === own || background === '#ffffff') element.style.background = ''
    // The links of a page lead nowhere on a card, and must not look as if they did.
    if (dark || element.localName === 'a') element.style.color = ''
  }
}

const backgroundOf = ({ style }: HTMLElement) => parseColor(style.backgroundColor)
