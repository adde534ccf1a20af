// Short ways to write sample cards: what a case doesn't name has the look of a newly inserted block.
import {
  newCardBundle,
  newCodeNode,
  newDiagramNode,
  newDocument,
  newDrawingNode,
  newFormulaNode,
  newImageNode,
  newShapeNode,
  newTableNode,
  newTextNode,
} from '@/document/factories'
import { newIdentifier } from '@/document/identifiers'
import { normalizeDocument } from '@/document/normalize'
import type {
  CardBundle,
  CardNode,
  CodeNode,
  DiagramNode,
  DrawingStroke,
  FormulaNode,
  Orientation,
  ShapeKind,
  ShapeNode,
  TableCell,
  TableNode,
  TextNode,
} from '@/document/types'

export type Place = readonly [x: number, y: number, w: number, h: number]

function placed<Node extends CardNode>(node: Node, [x, y, w, h]: Place): Node {
  return { ...node, x, y, w, h }
}

export function text(place: Place, html: string, style: Partial<TextNode['style']> = {}): TextNode {
  const node = newTextNode()
  return { ...placed(node, place), content: { format: 'html', html }, style: { ...node.style, ...style } }
}

export function code(place: Place, language: CodeNode['content']['language'], source: string, style = {}): CodeNode {
  const node = newCodeNode()
  return {
    ...placed(node, place),
    content: { language, code: source },
    style: { ...node.style, color: undefined, ...style },
  }
}

export function formula(place: Place, latex: string, style: Partial<FormulaNode['style']> = {}): FormulaNode {
  const node = newFormulaNode()
  return { ...placed(node, place), content: { latex }, style: { ...node.style, ...style } }
}

export function diagram(place: Place, source: string, style: Partial<DiagramNode['style']> = {}): DiagramNode {
  const node = newDiagramNode()
  return { ...placed(node, place), content: { ...node.content, source }, style: { ...node.style, ...style } }
}

export function shape(
  place: Place,
  kind: ShapeKind,
  style: Partial<ShapeNode['style']> = {},
  line?: ShapeNode['line'],
) {
  const node = newShapeNode(kind)
  return { ...placed(node, place), ...(line && { line }), style: { ...node.style, ...style } }
}

export function table(
  place: Place,
  rows: (string | Partial<TableCell>)[][],
  style: Partial<TableNode['style']> = {},
  widths: number[] = [],
): TableNode {
  const node = newTableNode()
  const columns = rows[0]!.map((_, index) => ({ id: newIdentifier('col'), width: widths[index] ?? 1 }))
  return {
    ...placed(node, place),
    content: {
      columns,
      rows: rows.map((cells) => ({
        id: newIdentifier('row'),
        cells: cells.map((cell, index) => ({
          columnId: columns[index]!.id,
          text: '',
          ...(typeof cell === 'string' ? { html: cell } : cell),
        })),
      })),
    },
    style: { ...node.style, ...style },
  }
}

export function image(place: Place, assetId: string | undefined, more = {}): CardNode {
  return { ...placed(newImageNode(assetId), place), ...more }
}

export function drawing(strokes: DrawingStroke[]) {
  return (document: CardBundle['document']): CardNode => ({ ...newDrawingNode(document), z: 40, strokes })
}

type Part = CardNode | ((document: CardBundle['document']) => CardNode)

export function card(orientation: Orientation, parts: Part[], assets: CardBundle['assets'] = []): CardBundle {
  const bundle = newCardBundle({
    id: '01JGALLERY0000000000000000',
    deckId: '01JGALLERYDECK000000000000',
    title: 'Образец',
  })
  const document = newDocument(orientation)
  document.nodes = parts.map((part) => (typeof part === 'function' ? part(document) : part))
  return { ...bundle, document: normalizeDocument(document), assets }
}
