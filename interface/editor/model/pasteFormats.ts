import { scanInlineFormulas } from '@/document/formula/inlineFormulaText'
import { escapeHtml, normalizeLineEnds, plainTextToRichText, sanitizeRichText } from '@/document/richText'

export const pasteLimits = {
  maxBatchBytes: 25_000_000,
  maxFileBytes: 5_000_000,
  maxFiles: 10,
  maxRows: 50,
  maxColumns: 12,
  maxCells: 600,
  maxCellCharacters: 5000,
  maxTextCharacters: 50_000,
} as const

export const truncatedMessage = 'Вставлен текст длиной до 50 000 символов; остаток не добавлен.'
export const imageExtensions = { 'image/jpeg': 'jpg', 'image/png': 'png', 'image/webp': 'webp' }
export type PictureType = keyof typeof imageExtensions
export const imageTypes: readonly string[] = Object.keys(imageExtensions)
export const NODES_TYPE = 'application/x-sorvela-nodes+json'
export const STROKES_TYPE = 'application/x-sorvela-drawing-strokes'
/** Text that was copied while it was written, as it is stored. */
export const TEXT_TYPE = 'application/x-sorvela-text+html'
export const TABLE_TYPE = 'text/tab-separated-values'

/** What the system clipboard carries for blocks: the blocks themselves stay in the interface. */
export interface ClipboardMarker {
  schemaVersion: 1
  editorInstanceId: string
  sourceCardId: string
  copyToken: string
}

export interface PasteData {
  internalPayload: ClipboardMarker | null
  files: readonly File[]
  tsv: string
  text: string
  html: string
}

export type RejectionReason =
  'too-many-images' | 'unsupported-type' | 'image-too-large' | 'batch-too-large' | 'decode-failed'

export interface RejectedFile {
  file: File
  reason: RejectionReason
}

export type Paste =
  | { kind: 'internal-nodes'; payload: ClipboardMarker }
  | { kind: 'files' }
  | { kind: 'table'; rows: string[][] }
  | { kind: 'html'; html: string; truncated: boolean }
  | { kind: 'text'; text: string; truncated: boolean }
  | { kind: 'unsupported'; reason: 'table-too-large' | 'empty' }

export function classifyPaste({ internalPayload, files, tsv, text, html }: PasteData): Paste {
  if (internalPayload) return { kind: 'internal-nodes', payload: internalPayload }
  // Which of them are pictures, only their bytes tell.
  if (files.length > 0) return { kind: 'files' }
  const table = tsv || (looksLikeTable(text) ? text : '')
  if (table) {
    const tooLarge: Paste = { kind: 'unsupported', reason: 'table-too-large' }
    if (table.length > pasteLimits.maxTextCharacters) return tooLarge
    const parsed = parseTabSeparated(table)
    if (parsed.ok) return { kind: 'table', rows: parsed.rows }
    if (parsed.reason === 'too-large') return tooLarge
  }
  if (html.trim()) return { kind: 'html', ...cutHtml(html) }
  if (text.trim()) return { kind: 'text', text: cut(text), truncated: isLong(text) }
  return { kind: 'unsupported', reason: 'empty' }
}

const cut = (value: string) => value.slice(0, pasteLimits.maxTextCharacters)
const isLong = (value: string) => value.length > pasteLimits.maxTextCharacters

/** Browsers write every style into the copy of a page: only what a card keeps counts. */
export function cutHtml(html: string): { html: string; truncated: boolean } {
  const kept = isLong(html) ? sanitizeRichText(html) : html
  return { html: cut(kept), truncated: isLong(kept) }
}

/** Tabs that begin every line are the indentation of code. */
export function looksLikeTable(text: string, minimumRows = 2): boolean {
  const rows = (text.includes('\t') ? splitRows(text) : null)?.filter((row) => row.join('').trim()) ?? []
  return rows.length >= minimumRows && rows.every((row) => row.length > 1) && rows.some(([first]) => first)
}

export type ParsedTable = { ok: true; rows: string[][] } | { ok: false; reason: 'invalid' | 'too-large' }

export function parseTabSeparated(text: string, { minimumRows = 2, minimumColumns = 2 } = {}): ParsedTable {
  const rows = splitRows(text)
  if (!rows) return { ok: false, reason: 'invalid' }
  while (rows.at(-1)?.every((cell) => !cell)) rows.pop()
  const width = Math.max(0, ...rows.map((row) => row.length))
  if (rows.length < minimumRows || width < minimumColumns) return { ok: false, reason: 'invalid' }
  const tooLarge =
    rows.length > pasteLimits.maxRows ||
    width > pasteLimits.maxColumns ||
    rows.length * width > pasteLimits.maxCells ||
    rows.some((row) => row.some((cell) => cell.length > pasteLimits.maxCellCharacters))
  if (tooLarge) return { ok: false, reason: 'too-large' }
  return { ok: true, rows: rows.map((row) => [...row, ...Array<string>(width - row.length).fill('')]) }
}

/** Into an open table even one row of two cells is a table. */
export function parseTablePaste(tsv: string, text: string): ParsedTable {
  const source = tsv || (looksLikeTable(text, 1) ? text : '')
  if (source.length > pasteLimits.maxTextCharacters) return { ok: false, reason: 'too-large' }
  return parseTabSeparated(source, { minimumRows: 1 })
}

/** Raised and lowered letters on their way through plain cells, by characters that stand for nothing in a text. */
export const smallLetters = { sup: ['\ufdd0', '\ufdd1'], sub: ['\ufdd2', '\ufdd3'] } as const

/** What a cell of a card holds of a pasted one: "10⁻³" must not become "10-3". */
export function cellWords(value: string): { text: string; html?: string } {
  const text = value.replace(/[\ufdd0-\ufdd3]/g, '')
  if (text === value) return { text }
  const tags = ['<sup>', '</sup>', '<sub>', '</sub>']
  const html = plainTextToRichText(value).replace(/[\ufdd0-\ufdd3]/g, (mark) => tags[mark.charCodeAt(0) - 0xfdd0]!)
  return { text, html: sanitizeRichText(html) }
}

/** A cell within quotes, to its end. */
const quotedCell = /"((?:[^"]|"")*)"(?=[\t\r\n]|$)/y
const plainCell = /[^\t\r\n]*/y

/**
 * Programs put a cell in quotes when it holds tabs, line ends or quotes, which are then doubled. Quotes around anything else
 * are the author's own. Nothing for a quote that never closes.
 */
function splitRows(text: string): string[][] | null {
  const rows: string[][] = []
  let row: string[] = []
  for (let index = 0; ;) {
    quotedCell.lastIndex = plainCell.lastIndex = index
    const quoted = quotedCell.exec(text)
    const needed = quoted && /["\t\r\n]/.test(quoted[1]!)
    if (!quoted && text[index] === '"' && !text.includes('"', index + 1)) return null
    const [written] = needed ? quoted : plainCell.exec(text)!
    row.push(needed ? quoted[1]!.replaceAll('""', '"') : written.trim())
    index += written.length
    if (text[index] !== '\t') {
      rows.push(row)
      row = []
      if (index >= text.length) return rows
      if (text.startsWith('\r\n', index)) index++
    }
    index++
  }
}

/**
 * Whether the spaces of lines mean something: those between columns, and those before lines. Those before the first one
 * don't, nor those of a story's paragraphs.
 */
export function isCode(text: string): boolean {
  const lines = normalizeLineEnds(text).split('\n')
  const written = lines.filter((line) => line.trim())
  if (written.length > 1 && written.every((line) => /\S {3,}\S/.test(line))) return true
  const indented = lines.slice(1).filter((line) => /^(?:\t| {2})\s*\S/.test(line))
  return indented.some((line) => !/^\s+[«"—–-]?\s*[А-ЯЁ]/.test(line))
}

export function plainTextToParagraphs(text: string): string {
  const written = normalizeLineEnds(text).replaceAll('\f', '\n')
  // Assistants fence the code in their answers.
  const parts = written.split(/^(```[^`\n]*\n[^]*?\n[^\S\n]*```)[^\S\n]*$/m)
  return parts.map((part, at) => (at % 2 || (isCode(part) && !isExplained(part)) ? codeOf(part) : prose(part))).join('')
}

/** Only prose draws its formulas. Scripts may hold the same signs, but don't begin with a Russian word. */
const isExplained = (text: string) => /^[^a-zа-яё]*[а-яё]/i.test(text) && scanInlineFormulas(text).formulas.length > 0

const codeOf = (text: string) => `<pre>${escapeHtml(text.replace(/^(?:[^\S\n]*\n)+|\s+$/g, ''))}</pre>`

const prose = (text: string) =>
  text
    .trim()
    .split(/\n{2,}/)
    .filter(Boolean)
    .map((paragraph) => `<p>${paragraph.split('\n').map(escapeHtml).join('<br>')}</p>`)
    .join('')

export function readMarker(text: string): ClipboardMarker | null {
  if (!text || text.length > 10_000) return null
  try {
    const marker = JSON.parse(text) as ClipboardMarker
    const ids = [marker.editorInstanceId, marker.sourceCardId, marker.copyToken]
    return marker.schemaVersion === 1 && ids.every((id) => typeof id === 'string' && id) ? marker : null
  } catch {
    return null
  }
}
