import { parseFragment, plainTextToRichText, richTextToPlain, sanitizeRichText, toHtml } from '@/document/richText'
import { formulaAsText } from './formulaAsText'
import { dropPageLook } from './pastedColors'
import { keepFormulas, openSigns } from './pastedFormulas'
import { element, keepLineEndsOf, keepLines } from './pastedLines'
import { firstLine, keepLists, writeTasks } from './pastedLists'
import {
  cellWords,
  isCode,
  looksLikeTable,
  parseTabSeparated,
  pasteLimits,
  smallLetters,
  TABLE_TYPE,
  TEXT_TYPE,
} from './pasteFormats'

/**
 * The words on the clipboard. Their markup tells more than the plain text beside it, which loses joined cells and makes a
 * table of every list with tabs; and the web view holds the plain text back where there is a picture too.
 */
export function readWords(data: Pick<DataTransfer, 'getData'>) {
  const text = data.getData('text/plain')
  const own = data.getData(TEXT_TYPE)
  if (own) return { text: withoutTabs(text), html: own, tsv: '', own: true }
  const markup = data.getData('text/html')
  const fragment = parseFragment(openSigns(markup), 'pasted')
  for (const end of fragment.querySelectorAll('.Apple-interchange-newline')) end.remove()
  // The links of a page lead nowhere on a card.
  for (const link of fragment.querySelectorAll('a:not([data-card-id], [data-card-ref])')) {
    // The number of a footnote stands close to its text.
    link.replaceWith(...link.childNodes, link.matches('.sdfootnotesym') ? ' ' : '')
  }
  dropPageLook(fragment)
  writeTasks(fragment)
  keepFormulas(fragment)
  keepLines(fragment)
  keepLineEndsOf(text, fragment)
  keepLists(fragment)
  const tsv = data.getData(TABLE_TYPE) || tableAlone(fragment)
  for (const table of [...fragment.querySelectorAll('table')].reverse()) spreadTable(table)
  if (!holdsLines(fragment, { text, markup })) return { text, html: plainTable(text), tsv }
  return { text: withoutTabs(text), html: toHtml(fragment), tsv }
}

/**
 * What a field of plain text gets, if there are formulas in it: the plain text of a page tells each of them up to three
 * times. Without formulas the page's own is right.
 */
export function plainWordsWithFormulas(data: Pick<DataTransfer, 'getData'>): string | undefined {
  const { text, html } = readWords(data)
  if (!html.includes('\\(') || text.includes('\\(')) return undefined
  const words = element('div', [parseFragment(sanitizeRichText(html))])
  return cellWords(wordsOf(words, formulaAsText)).text
}

/** Whatever tabs stand for beside markup, they make no table. */
const withoutTabs = (text: string) => text.replaceAll('\t', ' ')
const letters = (node: Node) => node.textContent!.replace(/\s+/g, '')

/** Some markup has the same words as the plain text, but not its lines or their indentation. */
function holdsLines(fragment: DocumentFragment, { text, markup }: { text: string; markup: string }): boolean {
  const shown = letters(fragment)
  if (shown !== text.replace(/\s+/g, '')) return shown !== ''
  // Rows that were copied without their table.
  if (!fragment.querySelector('br, p, div, section, li, h1, h2, h3, pre')) return !text.trim().includes('\n')
  const indented = /monospace|Courier|Consolas|Menlo/i.test(markup) && isCode(text)
  return !indented || fragment.querySelector('p, pre, li, h1, h2, h3, sup, sub') !== null
}

/** For texts, in which no tab can be seen. */
function plainTable(text: string): string {
  const table = looksLikeTable(text) && parseTabSeparated(text)
  if (!table || !table.ok) return ''
  return table.rows.map((row) => `<p>${row.map(plainTextToRichText).join(' | ')}</p>`).join('')
}

function tableAlone(fragment: DocumentFragment): string {
  const [table, ...others] = fragment.querySelectorAll('table')
  if (!table || others.length || letters(table) !== letters(fragment) || isLayout(table)) return ''
  const rows = cellsOf(table).map((row) => row.map((cell) => (cell ? wordsOf(cell) : '')))
  // The cells of a card draw no formulas, but the lines of a text do.
  const fit = rows.flat().every((cell) => cell.length <= pasteLimits.maxCellCharacters && !cell.includes('\\('))
  return fit ? tabSeparated(rows) : ''
}

function wordsOf(cell: Element, written = plainFormula): string {
  const words = cell.cloneNode(true) as Element
  for (const list of words.querySelectorAll('ol')) {
    for (const [at, item] of [...list.children].entries()) firstLine(item).prepend(`${at + 1}. `)
  }
  for (const name of ['sup', 'sub'] as const) {
    const [start, end] = smallLetters[name]
    const small = `${name}, [style*="vertical-align: ${name === 'sup' ? 'super' : 'sub'}"]`
    for (const part of words.querySelectorAll(small)) part.replaceWith(start, ...part.childNodes, end)
  }
  return richTextToPlain(words.innerHTML)
    .replace(/\\\((.*?)\\\)/g, (formula, latex: string) => written(latex) ?? formula)
    .trim()
}

/** "{c}^{2}" needs no drawing. */
function plainFormula(latex: string): string | undefined {
  const [sup, sub] = [smallLetters.sup.join('$1'), smallLetters.sub.join('$1')]
  const plain = latex
    .replace(/\^\{([^{}\\^_]*)\}/g, sup)
    .replace(/_\{([^{}\\^_]*)\}/g, sub)
    .replace(/\{([^{}\\^_]*)\}/g, '$1')
  return /[{}\\^_]/.test(plain) ? undefined : plain.replace(/\s/g, '')
}

/** Pages are laid out by tables too. */
function isLayout(table: Element): boolean {
  const framed = table.querySelector('th') ?? [...table.querySelectorAll('td')].find(hasFrame)
  return table.querySelector(framed ? 'pre' : 'pre, h1, h2, h3, ul, ol') !== null
}
const hasFrame = (cell: Element) => /border[^;]*\b(?:solid|double|dashed|dotted)/.test(cell.getAttribute('style') ?? '')

/** The rows of a table; where a joined cell reaches, nothing stands. */
function cellsOf(table: Element): (Element | null)[][] {
  const rows: (Element | null)[][] = []
  for (const [y, row] of [...table.querySelectorAll('caption, tr')].entries()) {
    let x = 0
    for (const cell of row.localName === 'tr' ? row.children : [row]) {
      while (rows[y]?.[x] !== undefined) x++
      const span = (name: string, most: number) => Math.min(most + 1, Math.max(1, Number(cell.getAttribute(name)) || 1))
      for (let down = 0; down < span('rowspan', pasteLimits.maxRows); down++) {
        for (let right = 0; right < span('colspan', pasteLimits.maxColumns); right++) {
          ;(rows[y + down] ??= [])[x + right] = down || right ? null : cell
        }
      }
    }
  }
  return Array.from(rows, (row) => Array.from(row ?? [], (cell) => cell ?? null))
}

/** Text can't hold a table: rows of short cells become lines, anything longer follows one after the other. */
function spreadTable(table: HTMLTableElement) {
  const filled = (cell: Element | null): cell is Element => !!cell?.textContent!.trim()
  const rows = cellsOf(table)
  const inColumns = !isLayout(table) && rows.some((row) => row.filter(filled).length > 1)
  const lines = rows.flatMap((row) => {
    // An empty cell keeps the others under their headings.
    const shown = row.slice(0, row.findLastIndex(filled) + 1)
    const parts = shown.map((cell) => (filled(cell) ? lineOf(cell) : []))
    if (!inColumns || !parts.every((part) => part !== null)) {
      return row.filter(filled).map((cell) => element('div', cell.childNodes))
    }
    return element(
      'p',
      parts.flatMap((part, at) => [...(at ? [' | '] : []), ...part]),
    )
  })
  table.replaceWith(...lines)
}

/** A cell's content within one line, if it has room there. */
function lineOf(cell: Element): Node[] | null {
  const blocks = [...cell.querySelectorAll('p, div')]
  if (cell.querySelector('ul, ol, pre, h1, h2, h3') || (blocks.length > 1 && cell.textContent!.length > 200))
    return null
  const lines = blocks.filter((block) => !block.querySelector('p, div') && block.textContent!.trim())
  if (lines.length === 0) return [...cell.childNodes]
  return lines.flatMap((line, at) => [...(at ? [document.createElement('br')] : []), ...line.childNodes])
}

const tabSeparated = (rows: readonly (readonly string[])[]) =>
  rows
    .map((row) => row.map((cell) => (/["\t\n]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell)).join('\t'))
    .join('\n')
