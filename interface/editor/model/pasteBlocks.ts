import { mergeDrawings } from '@/document/stacking'
import type { CardBundle, CardNode, DrawingNode, DrawingStroke } from '@/document/types'
import { newDrawingNode, newTableNode, newTextNode } from '@/document/factories'
import { newIdentifier } from '@/document/identifiers'
import { richTextToPlain, sanitizeRichText } from '@/document/richText'
import { isBlocked } from './selection'
import type { Point } from '@/document/geometry'
import { insertBlock, insertDrawing, keepInSight, placeCopies } from './blockOperations'
import type { CopiedBlocks } from './internalClipboard'
import { fitColors, groundOf } from './pastedColors'
import { cellWords, plainTextToParagraphs } from './pasteFormats'

export type PasteRefusal = 'cross-card-image' | 'drawing-unavailable' | 'drawing-outside'

/** Strokes of another page, brought into this page's frame; nothing when they can't fit. */
export type FitStrokes = (strokes: readonly DrawingStroke[], source: DrawingNode) => DrawingStroke[] | null

export function pasteBlocks(
  draft: CardBundle,
  copied: CopiedBlocks,
  fitStrokes: FitStrokes,
): CardNode[] | PasteRefusal {
  const { document } = draft
  const assets = new Set(draft.assets.map((asset) => asset.id))
  const images = copied.nodes.filter((node) => node.type === 'image' && node.assetId)
  if (images.some((node) => copied.sourceCardId !== draft.id || !assets.has((node as { assetId: string }).assetId))) {
    return 'cross-card-image'
  }
  const merged = mergeDrawings(copied.nodes)
  const drawing = merged.find((node) => node.type === 'drawing')
  const existing = document.nodes.find((node) => node.type === 'drawing')
  if (drawing && existing && (existing.hidden || isBlocked(document, [existing]))) return 'drawing-unavailable'
  const strokes = drawing && fitStrokes(drawing.strokes, drawing)
  if (drawing && !strokes) return 'drawing-outside'

  const pasted = placeCopies(
    document,
    merged.filter((node) => node !== drawing),
    copied.groupedSourceIds,
  )
  if (!drawing || !strokes) return pasted
  if (existing) {
    existing.strokes.push(...strokes)
    keepInSight(document, existing, strokes)
    return [...pasted, existing]
  }
  const added = { ...newDrawingNode(document), strokes }
  insertDrawing(document, added)
  return [...pasted, added]
}

/** A text block for pasted rich text, or for plain text where the rich form shows nothing. */
export function insertPastedText(
  { document }: CardBundle,
  { html = '', text = '', own = false },
  at: Point | null,
): string | null {
  const rich = pastedRichText({ html, text })
  if (!rich) return null
  const plain = text || richTextToPlain(rich)
  const lines = Math.max(1, plain.trim().split(/\r\n|\r|\n/).length, Math.ceil(plain.length / 60))
  const node = newTextNode()
  node.content.html = rich
  node.w = 40
  node.h = Math.max(8, 5 + 2 * lines)
  const id = insertBlock(document, node, at)
  if (!own) node.content.html = fitColors(rich, groundOf(document, node))
  return id
}

export function pastedRichText({ html = '', text = '' }): string {
  const rich = sanitizeRichText(html)
  if (richTextToPlain(rich).trim()) return rich
  const plain = sanitizeRichText(plainTextToParagraphs(text))
  return richTextToPlain(plain).trim() ? plain : ''
}

export function insertPastedTable(draft: CardBundle, values: readonly (readonly string[])[], at: Point | null) {
  const width = Math.max(0, ...values.map((row) => row.length))
  if (values.length < 2 || width < 2) return null
  const node = newTableNode()
  node.content.columns = Array.from({ length: width }, () => ({ id: newIdentifier('col'), width: 1 }))
  node.content.rows = values.map((row) => ({
    id: newIdentifier('row'),
    height: 1,
    cells: node.content.columns.map((column, index) => ({
      columnId: column.id,
      ...cellWords(row[index] ?? ''),
      wrapMode: 'syllables' as const,
    })),
  }))
  node.style.headerRow = false
  node.w = Math.max(16, 10 * width)
  node.h = Math.max(8, 4 * values.length + 2)
  return insertBlock(draft.document, node, at)
}
