import { newIdentifier } from './identifiers'
import { gridCell, standardGrid, standardPage } from './page'
import { visualTokenSet } from './palette'
import type {
  CardBundle,
  CardDocument,
  CardNodeFrame,
  CodeNode,
  DiagramNode,
  DrawingNode,
  FormulaNode,
  ImageNode,
  Orientation,
  ShapeKind,
  ShapeNode,
  TableNode,
  TextNode,
} from './types'

const defaultDiagramSource = 'flowchart LR\n  A[Начало] --> B[Результат]'

function frame(x: number, y: number, w: number, h: number, z: number): CardNodeFrame {
  return { id: newIdentifier('node'), x, y, w, h, z }
}

export const sampleText = '<h2>Новый блок</h2><p>Добавьте короткое объяснение.</p>'

export function newTextNode(): TextNode {
  return {
    ...frame(2, 8, 40, 14, 10),
    type: 'text',
    content: { format: 'html', html: sampleText },
    style: {
      textRole: 'body',
      align: 'left',
      wrapMode: 'words',
      opacity: 'solid',
      highlightColor: 'transparent',
      borderColor: 'transparent',
      borderWidth: 'medium',
    },
  }
}

export function newImageNode(assetId?: string): ImageNode {
  return {
    ...frame(2, 2, 24, 16, 12),
    type: 'image',
    ...(assetId === undefined ? {} : { assetId }),
    fit: 'contain',
    crop: null,
    style: {
      radius: 'soft',
      opacity: 1,
      backgroundColor: 'transparent',
      borderColor: 'transparent',
      borderWidth: 'medium',
    },
  }
}

export function newShapeNode(shape: ShapeKind): ShapeNode {
  const linear = shape === 'line' || shape === 'arrow'
  return {
    ...(linear ? frame(2, 40, 20, 8, 5) : frame(2, 40, 12, 12, 5)),
    type: 'shape',
    shape,
    ...(linear ? { line: { x1: 0, y1: 100, x2: 100, y2: 0 } } : {}),
    style: {
      fill: linear ? 'transparent' : 'mist',
      stroke: 'mist-deep',
      strokeWidth: 'medium',
      strokeStyle: 'solid',
      opacity: 'solid',
      ...(shape === 'rectangle' ? { radius: 'square' as const } : {}),
      ...(shape === 'arrow' ? { endMarker: 'arrow' as const } : {}),
    },
  }
}

export function newTableNode(): TableNode {
  const columns = [
    { id: newIdentifier('col'), width: 1 },
    { id: newIdentifier('col'), width: 1 },
  ]
  const row = (...texts: string[]) => ({
    id: newIdentifier('row'),
    height: 1,
    cells: texts.map((text, index) => ({ columnId: columns[index]!.id, text, wrapMode: 'syllables' as const })),
  })
  return {
    ...frame(2, 30, 40, 14, 14),
    type: 'table',
    content: { columns, rows: [row('Термин', 'Смысл'), row('Фотосинтез', 'Питание растений светом')] },
    style: {
      variant: 'simple',
      headerRow: true,
      backgroundColor: 'white',
      headerBackgroundColor: 'blue-soft-strong',
      borderColor: 'slate-soft',
      borderWidth: 'thin',
    },
  }
}

export function newCodeNode(): CodeNode {
  return {
    ...frame(2, 48, 40, 14, 15),
    type: 'code',
    content: { language: 'plain', code: 'Первая строка\nВторая строка\nТретья строка' },
    style: {
      lineNumbers: true,
      fontSize: 'small',
      backgroundColor: 'ink',
      borderColor: 'transparent',
      borderWidth: 'thin',
    },
  }
}

export function newFormulaNode(): FormulaNode {
  return {
    ...frame(2, 48, 32, 8, 16),
    type: 'formula',
    content: { latex: '' },
    style: { align: 'center', fontSize: 'medium', color: 'ink' },
  }
}

export function newDiagramNode(): DiagramNode {
  return {
    ...frame(2, 2, 40, 20, 17),
    type: 'diagram',
    content: { engine: 'mermaid', source: defaultDiagramSource, description: '' },
    style: { align: 'center', scale: 'fit', theme: 'default' },
  }
}

export function newDrawingNode({ card }: Pick<CardDocument, 'card'>): DrawingNode {
  return { ...frame(0, 0, card.width / gridCell, card.height / gridCell, 1), type: 'drawing', strokes: [] }
}

export function newDocument(orientation: Orientation = 'portrait'): CardDocument {
  const card = standardPage(orientation)
  return {
    schemaVersion: 2,
    card,
    grid: standardGrid(card),
    nodes: [],
    annotations: [],
    meta: { editorVersion: '0.1.0', visualTokenSet },
  }
}

/** A card not yet saved; the library has given it its id. Call `localDocumentHash` once the caller's changes are in. */
export function newCardBundle(card: { id: string; deckId: string; title: string }): CardBundle {
  return {
    ...card,
    description: '',
    assignment: null,
    assignmentEditable: true,
    documentHash: '',
    contentVersion: 0,
    document: newDocument('landscape'),
    assets: [],
    recallItems: [],
    quizzes: [],
    links: [],
    meta: { source: 'api-draft', tags: [] },
  }
}
