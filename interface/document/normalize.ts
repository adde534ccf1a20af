import { clonePlain } from './clone'
import { cellBounds, gridCell, hasStandardGrid, hasStandardPage, standardGrid, standardPage, withPage } from './page'
import { visualTokenSet } from './palette'
import { plainTextToRichText, richTextToPlain, sanitizeRichText } from './richText'
import { mergeDrawings } from './stacking'
import {
  blendCardBackground,
  currentColorToken,
  normalizeBorderWidth,
  normalizeCodeFontSize,
  normalizeColor,
  normalizeFormulaFontSize,
  normalizeOpacity,
  normalizeRadius,
  tokenizeDiagramColors,
} from './tokens'
import type { CardDocument, CardNode, DiagramTheme, ImageCrop, TableNode, WrapMode } from './types'

const wrapModes: readonly unknown[] = ['words', 'syllables', 'characters'] satisfies WrapMode[]
export const diagramThemes: readonly DiagramTheme[] = ['neutral', 'default', 'redux-color', 'forest', 'dark']

/**
 * Brings a document of any age into the current form. Applied to everything that enters the interface, so it must stand
 * missing and malformed parts; the input stays as it is.
 */
export function normalizeDocument(source: CardDocument): CardDocument {
  const document = clonePlain(withPage(source))
  document.nodes = mergeDrawings(partsOf(document.nodes))
  document.annotations ??= []
  document.meta = { ...document.meta, visualTokenSet }
  for (const node of document.nodes) normalizeNode(node)

  const { background } = document.card
  document.card.background = { fill: blendCardBackground(background?.fill, background?.opacity), opacity: 'solid' }
  if (!hasStandardPage(document) || !hasStandardGrid(document)) moveToStandardGrid(document)
  for (const node of document.nodes) fitIntoPage(document, node)
  return document
}

/** What is stored: the current form with tidy, permitted rich text and nothing that only serves the display. */
export function prepareDocumentForSave(source: CardDocument): CardDocument {
  const document = normalizeDocument(source)
  for (const node of document.nodes) {
    if (node.type === 'text') node.content.html = sanitizeRichText(node.content.html)
    if (node.type === 'image') delete node.previewUrl
    if (node.type === 'table') {
      for (const cell of node.content.rows.flatMap((row) => row.cells)) {
        cell.html = sanitizeRichText(cell.html ?? plainTextToRichText(cell.text))
        cell.text = richTextToPlain(cell.html)
      }
    }
  }
  return document
}

function normalizeNode(node: CardNode): void {
  if ('hidden' in node && typeof node.hidden !== 'boolean') delete node.hidden
  switch (node.type) {
    case 'text': {
      node.content ??= { format: 'html', html: '' }
      if (typeof node.content.html !== 'string') node.content.html = ''
      const style = (node.style = {
        ...node.style,
        textRole: node.style?.textRole ?? 'body',
        align: node.style?.align ?? 'left',
        wrapMode: wrapModes.includes(node.style?.wrapMode) ? node.style.wrapMode : 'words',
        opacity: normalizeOpacity(node.style?.opacity),
        highlightColor: normalizeColor(node.style?.highlightColor, 'background'),
        borderColor: normalizeColor(node.style?.borderColor, 'foreground'),
        borderWidth: normalizeBorderWidth(node.style?.borderWidth),
      })
      migrate(style, 'color', (color) => normalizeColor(color, 'foreground', false))
      migrate(style, 'radius', (radius) => normalizeRadius(radius))
      return
    }
    case 'image': {
      node.crop = normalizeCrop(node.crop)
      const style = (node.style = {
        ...node.style,
        radius: normalizeRadius(node.style?.radius),
        opacity: typeof node.style?.opacity === 'number' ? node.style.opacity : 1,
      })
      migrate(style, 'backgroundColor', (color) => normalizeColor(color, 'background'))
      migrate(style, 'borderColor', (color) => normalizeColor(color, 'foreground'))
      migrate(style, 'borderWidth', (width) => normalizeBorderWidth(width))
      return
    }
    case 'shape': {
      const style = (node.style = {
        ...node.style,
        fill: normalizeColor(node.style?.fill, 'foreground'),
        stroke: normalizeColor(node.style?.stroke, 'foreground'),
        strokeWidth: normalizeBorderWidth(node.style?.strokeWidth, 'thin'),
        opacity: normalizeOpacity(node.style?.opacity),
      })
      migrate(style, 'radius', (radius) => normalizeRadius(radius, 'square'))
      return
    }
    case 'table':
      normalizeTable(node)
      return
    case 'code': {
      node.content = {
        ...node.content,
        language: typeof node.content?.language === 'string' ? node.content.language : 'plain',
        code: textOf(node.content?.code),
      }
      const style = (node.style = {
        ...node.style,
        lineNumbers: node.style?.lineNumbers === true,
        fontSize: normalizeCodeFontSize(node.style?.fontSize),
      })
      migrate(style, 'color', (color) => currentColorToken(color) ?? 'ink')
      migrate(style, 'backgroundColor', (color) => currentColorToken(color) ?? 'white')
      migrate(style, 'borderColor', (color) => normalizeColor(color, 'foreground'))
      migrate(style, 'borderWidth', (width) => normalizeBorderWidth(width, 'thin'))
      return
    }
    case 'formula':
      node.content = { ...node.content, latex: textOf(node.content?.latex) }
      node.style = {
        ...node.style,
        align: node.style?.align ?? 'center',
        fontSize: normalizeFormulaFontSize(node.style?.fontSize),
        color: normalizeColor(node.style?.color, 'foreground', false),
      }
      return
    case 'diagram':
      node.content = {
        ...node.content,
        engine: 'mermaid',
        source: tokenizeDiagramColors(textOf(node.content?.source)),
        description: textOf(node.content?.description),
      }
      node.style = {
        ...node.style,
        align: node.style?.align ?? 'center',
        scale: node.style?.scale ?? 'fit',
        theme: diagramThemes.includes(node.style?.theme) ? node.style.theme : 'default',
      }
      return
    case 'drawing':
      node.strokes = partsOf(node.strokes)
  }
}

/** Maps an optional style value; null was once written for "not set". */
function migrate<Style extends object, Key extends keyof Style>(
  style: Style,
  key: Key,
  map: (value: NonNullable<Style[Key]>) => Style[Key],
): void {
  const value = style[key]
  if (value === undefined || value === null) delete style[key]
  else style[key] = map(value)
}

function normalizeCrop(crop: ImageCrop | null | undefined): ImageCrop | null {
  const values = [crop?.positionX, crop?.positionY, crop?.zoom]
  if (!values.every((value): value is number => Number.isFinite(value))) return null
  const [positionX, positionY, zoom] = values as [number, number, number]
  return { positionX: clamp(positionX, 0, 100), positionY: clamp(positionY, 0, 100), zoom: clamp(zoom, 1, 3) }
}

function normalizeTable(node: TableNode): void {
  const style = (node.style = { ...node.style, variant: 'simple', headerRow: node.style?.headerRow === true })
  migrate(style, 'backgroundColor', (color) => normalizeColor(color, 'background'))
  migrate(style, 'headerBackgroundColor', (color) => normalizeColor(color, 'background'))
  migrate(style, 'borderColor', (color) => normalizeColor(color, 'foreground'))
  migrate(style, 'borderWidth', (width) => normalizeBorderWidth(width, 'thin'))
  node.content = { ...node.content, columns: partsOf(node.content?.columns), rows: partsOf(node.content?.rows) }
  for (const row of node.content.rows) {
    if (!(Number.isFinite(row.height) && row.height! > 0)) row.height = 1
    row.cells = partsOf(row.cells)
    for (const cell of row.cells) {
      if (typeof cell.text !== 'string') cell.text = ''
      if (typeof cell.html !== 'string') delete cell.html
      if (!wrapModes.includes(cell.wrapMode)) cell.wrapMode = 'syllables'
      if (!['left', 'center', 'right', 'justify'].includes(cell.align as string)) delete cell.align
      migrate(cell, 'backgroundColor', (color) => normalizeColor(color, 'background'))
    }
  }
}

/** Older documents lay on a grid of a few wide columns with gaps between them. */
function moveToStandardGrid(document: CardDocument): void {
  const { card } = document
  const orientation = card.orientation ?? (card.width > card.height ? 'landscape' : 'portrait')
  const page = standardPage(orientation, card.background.fill)
  const gap = finite(document.grid?.gap, 0)
  const columns = Math.max(1, finite(document.grid?.columns, standardGrid(page).columns))
  const rowHeight = finite(document.grid?.rowHeight, gridCell)
  const columnWidth = (finite(card.width, page.width) - gap * (columns + 1)) / columns

  for (const node of document.nodes) {
    if (node.type === 'drawing') continue
    const left = gap + node.x * (columnWidth + gap)
    const top = gap + node.y * (rowHeight + gap)
    const width = node.w * columnWidth + (node.w - 1) * gap
    const height = node.h * rowHeight + (node.h - 1) * gap
    const bounds = cellBounds({ card: page }, node.type)
    node.w = clamp(Math.round(width / gridCell), 1, bounds.columns)
    node.h = clamp(Math.round(height / gridCell), 1, bounds.rows)
    node.x = Math.max(0, Math.round(left / gridCell))
    node.y = Math.max(0, Math.round(top / gridCell))
    if (node.type === 'shape') {
      node.x = Math.min(node.x, bounds.columns - node.w)
      node.y = Math.min(node.y, bounds.rows - node.h)
    }
  }
  document.card = page
  document.grid = standardGrid(page)
}

function fitIntoPage(document: CardDocument, node: CardNode): void {
  if (node.type === 'drawing') {
    Object.assign(node, { x: 0, y: 0, w: document.card.width / gridCell, h: document.card.height / gridCell })
  } else if (node.type !== 'shape') {
    const { columns, rows } = cellBounds(document, node.type)
    node.x = clamp(Math.round(node.x), 0, columns - 1)
    node.y = clamp(Math.round(node.y), 0, rows - 1)
    node.w = clamp(Math.round(node.w), 1, columns - node.x)
    node.h = clamp(Math.round(node.h), 1, rows - node.y)
  }
}

/** A list without what is no part at all: a deck from elsewhere may hold a null in any place. */
function partsOf<Part extends object>(list: Part[] | null | undefined): Part[] {
  return Array.isArray(list) ? list.filter((part) => part !== null && typeof part === 'object') : []
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

function finite(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback
}

function clamp(value: number, least: number, most: number): number {
  return Number.isFinite(value) ? Math.min(most, Math.max(least, value)) : least
}
