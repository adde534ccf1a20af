import { escapeHtml, normalizeLineEnds, sanitizeRichText } from '@/document/richText'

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

function looksLikeTable(text: string): boolean {
  const lines = normalizeLineEnds(text)
    .split('\n')
    .filter((line) => line.trim())
  return lines.length >= 2 && lines.every((line) => line.includes('\t'))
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
  const source = tsv || (text.includes('\t') ? text : '')
  if (source.length > pasteLimits.maxTextCharacters) return { ok: false, reason: 'too-large' }
  return parseTabSeparated(source, { minimumRows: 1 })
}

/** Cells may be quoted and then hold tabs, line ends and doubled quotes. Nothing for an unclosed quote. */
function splitRows(text: string): string[][] | null {
  const rows: string[][] = []
  let row: string[] = []
  let cell = ''
  let quoted = false
  const endRow = () => {
    rows.push([...row, cell])
    row = []
    cell = ''
  }
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!
    if (character === '"') {
      if (quoted && text[index + 1] === '"') {
        cell += '"'
        index++
      } else quoted = !quoted
    } else if (quoted) cell += character
    else if (character === '\t') {
      row.push(cell)
      cell = ''
    } else if (character === '\n' || character === '\r') {
      if (character === '\r' && text[index + 1] === '\n') index++
      endRow()
    } else cell += character
  }
  if (quoted) return null
  endRow()
  return rows
}

export function plainTextToParagraphs(text: string): string {
  return normalizeLineEnds(text)
    .trim()
    .split(/\n{2,}/)
    .filter(Boolean)
    .map((paragraph) => `<p>${paragraph.split('\n').map(escapeHtml).join('<br>')}</p>`)
    .join('')
}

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
