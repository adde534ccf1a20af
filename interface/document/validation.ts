import { isValidStroke, keepsMargins, maxDrawingPoints, maxStrokes } from './drawing'
import { diagramThemes, prepareDocumentForSave } from './normalize'
import { cellBounds, gridCell, hasStandardPage } from './page'
import type { CardDocument, CardNode, DrawingNode } from './types'

export const maxNodes = 80
export const maxDocumentBytes = 262_144

export function documentByteSize(document: CardDocument): number {
  const json = JSON.stringify(prepareDocumentForSave(document)).replace(/[\u2028\u2029]/g, '\\u2028')
  return new TextEncoder().encode(json).length
}

export function fitsByteLimit(document: CardDocument): boolean {
  return documentByteSize(document) <= maxDocumentBytes
}

/** Why a document can't be saved: for the log and for tests, never shown. */
export function documentProblems(document: CardDocument): string[] {
  const problems: string[] = []
  if (document.schemaVersion !== 2) problems.push('Unsupported schemaVersion')
  if (document.nodes.length > maxNodes) problems.push('Too many card nodes')
  for (const node of document.nodes) {
    const found = node.type === 'drawing' ? drawingProblems(document, node) : nodeProblems(document, node)
    problems.push(...found.map((problem) => `${node.id}: ${problem}`))
  }
  if (!problems.some((problem) => problem.endsWith('invalid drawing strokes')) && exceedsDrawingLimits(document)) {
    problems.push('Card drawing geometry exceeds limits')
  }
  if (!fitsByteLimit(document)) problems.push('Card document exceeds byte limit')
  return problems
}

function drawingProblems(document: CardDocument, node: DrawingNode): string[] {
  const { width, height } = document.card
  const covers =
    hasStandardPage(document) &&
    document.grid.rowHeight === gridCell &&
    node.x === 0 &&
    node.y === 0 &&
    node.w === width / gridCell &&
    node.h === height / gridCell
  const drawn = isValidNode(node) && node.strokes.every(keepsMargins)
  return [...(covers ? [] : ['invalid drawing frame']), ...(drawn ? [] : ['invalid drawing strokes'])]
}

function nodeProblems(document: CardDocument, node: CardNode): string[] {
  const { columns, rows } = cellBounds(document, node.type)
  const problems: string[] = []
  if (!(node.x >= 0 && node.y >= 0 && node.w >= 1 && node.h >= 1)) problems.push('invalid size or position')
  if (node.x + node.w > columns) problems.push('node is outside horizontal card bounds')
  if (node.y + node.h > rows) problems.push('node is outside vertical card bounds')
  if (node.type === 'text' && node.content?.format !== 'html') problems.push('unsupported text format')
  return problems
}

function exceedsDrawingLimits({ nodes }: CardDocument): boolean {
  const strokes = nodes.flatMap((node) => (node.type === 'drawing' ? (node.strokes ?? []) : []))
  const points = strokes.reduce((sum, stroke) => sum + (stroke?.points?.length ?? 0) / 2, 0)
  return strokes.length > maxStrokes || points > maxDrawingPoints
}

type Check = (value: any) => boolean

const text: Check = (value) => typeof value === 'string'
const flag: Check = (value) => typeof value === 'boolean'
const number: Check = (value) => Number.isFinite(value)
const size: Check = (value) => text(value) || number(value)
const list: Check = Array.isArray
const oneOf =
  (...values: unknown[]): Check =>
  (value) =>
    values.includes(value)
const optional =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value)
const nullable =
  (check: Check): Check =>
  (value) =>
    value === null || check(value)
const fields =
  (checks: Record<string, Check>): Check =>
  (value) =>
    value !== null && typeof value === 'object' && Object.entries(checks).every(([key, check]) => check(value[key]))
const listOf =
  (check: Check): Check =>
  (value) =>
    list(value) && value.every(check)
const between =
  (least: number, most: number): Check =>
  (value) =>
    number(value) && value >= least && value <= most
const plainText =
  (most: number): Check =>
  // eslint-disable-next-line no-control-regex
  (value) =>
    text(value) && [...value].length <= most && !/[\u0000-\u0009\u000b\u000c\u000e-\u001f\u007f]/.test(value)

const wrapMode = optional(oneOf('words', 'syllables', 'characters'))
const blockAlign = oneOf('left', 'center', 'right')
const optionalColor = optional(nullable(text))

const frame = fields({
  id: text,
  type: text,
  x: number,
  y: number,
  w: number,
  h: number,
  z: number,
  hidden: optional(flag),
})

const imageSource: Check = (node) =>
  text(node.assetId) ||
  fields({
    kind: oneOf('upload'),
    label: (label) => text(label) && label !== '',
    hint: optional(text),
    required: optional(flag),
  })(node.placeholder)

const contents: Record<CardNode['type'], Check> = {
  drawing: fields({ strokes: (strokes) => listOf(isValidStroke)(strokes) && strokes.length <= maxStrokes }),
  text: fields({
    content: fields({ format: oneOf('html'), html: text }),
    style: fields({
      textRole: oneOf('title', 'body', 'note'),
      align: oneOf('left', 'center', 'right', 'justify'),
      blockFormat: optional(oneOf('p', 'h0', 'h1', 'h2', 'h3', 'small')),
      inlineFormat: optional(oneOf('bold', 'italic', 'underline', 'superscript', 'subscript')),
      listFormat: optional(oneOf('insertUnorderedList', 'insertOrderedList')),
      selectedAlign: optional(oneOf('justifyLeft', 'justifyCenter', 'justifyRight', 'justifyFull')),
      wrapMode,
      opacity: optional(size),
      color: optionalColor,
      highlightColor: nullable(text),
      borderColor: nullable(text),
      borderWidth: size,
      radius: optional(size),
    }),
  }),
  image: (node) =>
    imageSource(node) &&
    fields({
      fit: oneOf('cover', 'contain'),
      crop: optional(nullable(fields({ positionX: between(0, 100), positionY: between(0, 100), zoom: between(1, 3) }))),
      style: fields({ radius: size, opacity: number }),
    })(node),
  shape: fields({
    shape: oneOf('rectangle', 'ellipse', 'line', 'arrow'),
    style: fields({
      fill: text,
      stroke: text,
      strokeWidth: size,
      opacity: size,
      radius: optional(size),
      strokeStyle: optional(oneOf('solid', 'dashed', 'dotted')),
    }),
  }),
  table: fields({
    content: fields({ columns: list, rows: listOf(fields({ cells: listOf(fields({ wrapMode })) })) }),
    style: fields({ variant: oneOf('simple'), headerRow: flag }),
  }),
  code: fields({
    content: fields({
      language: oneOf('plain', 'javascript', 'typescript', 'python', 'sql', 'bash', 'php', 'go'),
      code: text,
    }),
    style: fields({
      lineNumbers: flag,
      fontSize: optional((value) => text(value) || [18, 22, 26].includes(value)),
      color: optionalColor,
      backgroundColor: optionalColor,
      borderColor: optionalColor,
      borderWidth: optional(size),
    }),
  }),
  formula: fields({
    content: fields({ latex: plainText(5000) }),
    style: fields({
      align: blockAlign,
      fontSize: (value) => text(value) || [24, 32, 40].includes(value),
      color: text,
    }),
  }),
  diagram: fields({
    content: fields({ engine: oneOf('mermaid'), source: plainText(20_000), description: plainText(500) }),
    style: fields({
      align: blockAlign,
      scale: oneOf('fit', 'original'),
      layoutProfile: optional(oneOf('compact-flowchart')),
      theme: optional(oneOf(...diagramThemes)),
    }),
  }),
}

/** Whether pasted or foreign data is a node the document can hold. */
export function isValidNode(node: unknown): node is CardNode {
  if (!frame(node)) return false
  const { type } = node as CardNode
  return Object.hasOwn(contents, type) && contents[type](node)
}
