import { characterCount } from '@/document/bundle'
import { mergeDiagramStyles } from '@/document/diagram/mergeDiagramStyles'
import { richTextToPlain, sanitizeRichText } from '@/document/richText'
import type { CardBundle, CardDocument, CardNode, TableNode } from '@/document/types'
import { findCell, setCellHtml } from '@/editor/model/tableOperations'
import { isBlocked } from '@/editor/model/selection'
import { isRecord, recordOf, recordsOf, textOf } from '../foreign'
import type { AiOperation, Candidate, Payload, Snapshot, TextSelection } from '../types'
import { selectionOf } from './answerPlace'
import { fingerprint } from './fingerprint'
import { metadataOf, type CardSource, type Chosen } from './source'
import { isInLink, isValidSelection, replaceSelection } from './textEdit'

export const changedSource = 'Исходное содержимое или контекст изменились. Повторите запрос.'

const improvable = new Set<CardNode['type']>(['text', 'code', 'diagram', 'formula', 'table'])

const isEmpty = (node: CardNode) => {
  if (node.type === 'text') return !richTextToPlain(node.content.html).trim()
  if (node.type === 'table') return node.content.rows.every((row) => row.cells.every((cell) => !cell.text.trim()))
  if (node.type === 'code') return !node.content.code.trim()
  if (node.type === 'formula') return !node.content.latex.trim()
  return node.type === 'diagram' && !node.content.source.trim()
}

/** The card references that the texts of these blocks use. */
const referencesOf = (bundle: CardBundle, nodes: readonly CardNode[]) => {
  const text = JSON.stringify(nodes)
  return (bundle.document.meta.cardReferences ?? [])
    .filter(({ marker }) => text.includes(marker))
    .sort((a, b) => (a.marker < b.marker ? -1 : 1))
}

const unsupportedTypes = ({ document }: CardBundle) => {
  const count = (type: CardNode['type']) => document.nodes.filter((node) => node.type === type && !node.hidden).length
  return { image: count('image'), shape: count('shape') }
}

/** Why the chosen part of a card can't be improved. */
export function improvementProblem({ bundle }: CardSource, { node, selection }: Chosen): string | undefined {
  if (node && (!improvable.has(node.type) || isBlocked(bundle.document, [node]))) {
    return 'Выбранный блок недоступен для улучшения.'
  }
  if (selection && node && !mayRewrite(node, selection)) {
    return 'Выделите до 1600 символов внутри одного текста или ячейки, без ссылок и защищённых фрагментов.'
  }
  const sources = node ? [node] : sourcesOf(bundle)
  if (!sources.length) return 'Нет доступного содержимого для улучшения.'
  if (sources.length > 20) return 'Выберите один блок: для всей карточки доступно до 20 блоков.'
  if (sources.every(isEmpty)) return 'Добавьте содержимое в выбранный блок или карточку.'
  return undefined
}

const sourcesOf = ({ document }: CardBundle) =>
  document.nodes.filter((node) => improvable.has(node.type) && !node.hidden)

const htmlOf = (node: CardNode, selection: TextSelection): string | undefined => {
  if (node.type === 'text') return node.content.html
  const { table_cell: cell } = selection
  const found = node.type === 'table' && cell ? findCell(node, cell.row_id, cell.column_id) : undefined
  return found && (found.html ?? found.text)
}

function mayRewrite(node: CardNode, selection: TextSelection): boolean {
  const html = htmlOf(node, selection)
  return (
    html !== undefined &&
    characterCount(selection.text) <= 1600 &&
    !/\{\{|\}\}/.test(selection.text) &&
    isValidSelection(html, selection, true) &&
    !isInLink(html, selection)
  )
}

export function improvementSnapshot(source: CardSource, { node, selection }: Chosen): Snapshot {
  const problem = improvementProblem(source, { node, selection })
  if (problem) throw new Error(problem)
  const { bundle } = source
  const { schemaVersion, card, grid } = bundle.document
  const nodes = node ? [node] : sourcesOf(bundle)
  return {
    version: 4,
    metadata: metadataOf(source),
    improvement_scope: selection ? 'selection' : node ? 'block' : 'card',
    sources: nodes.map((each) => ({ node: each, editable: !isBlocked(bundle.document, [each]) })),
    ...(!node && { document: bundle.document }),
    ...(selection && { selection }),
    render_context: { schemaVersion, card, grid, meta: { cardReferences: referencesOf(bundle, nodes) } },
    unsupported_types: unsupportedTypes(bundle),
  }
}

/** What the server says an answer was computed from. */
interface Manifest {
  metadata_fingerprint?: string
  unsupported_types?: { image: number; shape: number }
  sources: { node_id: string; fingerprint: string }[]
  /** Only known when the whole card was sent. */
  visual_context_fingerprint?: string | null
}

export const nodeFingerprint = ({ id, type, locked, ...node }: CardNode) =>
  fingerprint({ id, type, content: 'content' in node ? node.content : null, locked: locked === true })

type Size = Pick<CardNode, 'w' | 'h'>

/** What surrounds the words: places, sizes, colours and pictures. */
export const visualContextFingerprint = (
  { schemaVersion, card, grid, nodes }: CardDocument,
  sizes?: ReadonlyMap<string, Size>,
) =>
  fingerprint({
    schemaVersion,
    card,
    grid,
    nodes: nodes.map((node) => ({
      ...node,
      ...(improvable.has(node.type) && { content: null }),
      ...sizes?.get(node.id),
    })),
  })

/** Blocks that had to grow for a suggestion, by operation: the other suggestions of the answer still fit the card. */
const grown = new Map<string, Map<string, { before: Size; after: Size }>>()

export function rememberGrowth(operation: AiOperation, before: CardDocument, after: CardDocument) {
  const known = grown.get(operation.id) ?? new Map<string, { before: Size; after: Size }>()
  for (const { id, w, h } of after.nodes) {
    const old = before.nodes.find((node) => node.id === id)
    if (!old || (old.w === w && old.h === h)) continue
    known.set(id, { before: known.get(id)?.before ?? { w: old.w, h: old.h }, after: { w, h } })
  }
  if (known.size) grown.set(operation.id, known)
}

function isVisualContextSame(document: CardDocument, operation: AiOperation, expected: string): boolean {
  if (visualContextFingerprint(document) === expected) return true
  const sizes = new Map<string, Size>()
  for (const [id, { before, after }] of grown.get(operation.id) ?? []) {
    const node = document.nodes.find((each) => each.id === id)
    if (node?.w === after.w && node.h === after.h) sizes.set(id, before)
  }
  return sizes.size > 0 && visualContextFingerprint(document, sizes) === expected
}

export interface ImprovementEdit {
  node_id: string
  operation: string
  /** New words for a fragment, the source of a diagram, or rich text for a text block. */
  text?: string
  content: Payload
}

const editsOf = ({ payload }: Candidate): ImprovementEdit[] =>
  recordsOf(payload?.edits).map(({ node_id, operation, text, content }) => ({
    node_id: textOf(node_id),
    operation: textOf(operation),
    ...(typeof text === 'string' && { text }),
    content: recordOf(content),
  }))

function manifestOf({ result }: AiOperation): Manifest | undefined {
  const manifest = result?.improvement
  if (!isRecord(manifest)) return undefined
  const sources = recordsOf(manifest.sources).map(({ node_id, fingerprint }) => ({
    node_id: textOf(node_id),
    fingerprint: textOf(fingerprint),
  }))
  return { ...manifest, sources }
}

export function improvementBlocked(source: CardSource, operation: AiOperation, candidate: Candidate) {
  const manifest = manifestOf(operation)
  const { bundle } = source
  if (!manifest) return changedSource
  const { sources, unsupported_types: unsupported, metadata_fingerprint: metadata } = manifest
  const nodes = sources.flatMap(({ node_id }) => bundle.document.nodes.find(({ id }) => id === node_id) ?? [])
  if (nodes.length !== sources.length) return changedSource
  if (metadata && metadata !== fingerprint([metadataOf(source), referencesOf(bundle, nodes)])) return changedSource
  const now = unsupportedTypes(bundle)
  if (unsupported && (unsupported.image !== now.image || unsupported.shape !== now.shape)) return changedSource
  const { visual_context_fingerprint: visual } = manifest
  if (visual && !isVisualContextSame(bundle.document, operation, visual)) return changedSource
  const expected = new Map(sources.map((each) => [each.node_id, each.fingerprint]))
  const edits = editsOf(candidate)
  if (!edits.length) return changedSource
  for (const node of nodes) {
    if (nodeFingerprint(node) === expected.get(node.id)) continue
    // A block may already have become what one of the suggestions makes of it.
    const own = edits.some((edit) => edit.node_id === node.id)
    if (own || !isResultOfSuggestion(node, operation)) return changedSource
  }
  const touched = edits.map((edit) => bundle.document.nodes.find(({ id }) => id === edit.node_id))
  if (touched.some((node) => !node || isBlocked(bundle.document, [node])))
    return 'Выбранный блок недоступен для улучшения.'
  return undefined
}

const isResultOfSuggestion = (node: CardNode, operation: AiOperation) =>
  (operation.suggestions ?? []).some((candidate) =>
    editsOf(candidate).some((edit) => {
      if (edit.node_id !== node.id) return false
      const draft = JSON.parse(JSON.stringify(node)) as CardNode
      return applyEdit(draft, edit, null) && JSON.stringify(draft) === JSON.stringify(node)
    }),
  )

export function isImproved({ document }: CardBundle, operation: AiOperation, candidate: Candidate): boolean {
  const edits = editsOf(candidate)
  return (
    edits.length > 0 &&
    !selectionOf(operation) &&
    edits.every((edit) => {
      const node = document.nodes.find(({ id }) => id === edit.node_id)
      if (!node) return false
      const draft = JSON.parse(JSON.stringify(node)) as CardNode
      return applyEdit(draft, edit, null) && JSON.stringify(draft) === JSON.stringify(node)
    })
  )
}

/** Changes the blocks of a draft; answers their ids. Throws when a change has no place any more. */
export function improve(draft: CardBundle, operation: AiOperation, candidates: readonly Candidate[]): string[] {
  const changed: string[] = []
  for (const edit of candidates.flatMap(editsOf)) {
    const node = draft.document.nodes.find(({ id }) => id === edit.node_id)
    if (!node || changed.includes(node.id) || !applyEdit(node, edit, selectionOf(operation)))
      throw new Error(changedSource)
    changed.push(node.id)
  }
  return changed
}

function applyEdit(node: CardNode, edit: ImprovementEdit, selection: TextSelection | null): boolean {
  const { operation, text, content } = edit
  if (operation === 'replace_text_fragment') {
    const html = selection && htmlOf(node, selection)
    const next = selection && html !== undefined && html !== null && replaceSelection(html, selection, text ?? '')
    if (!next) return false
    if (node.type === 'text') node.content.html = next
    else if (node.type === 'table')
      setCellHtml(node, selection.table_cell!.row_id, selection.table_cell!.column_id, next)
    return true
  }
  const pick = (key: string) => (typeof content[key] === 'string' ? content[key] : text)
  switch (node.type) {
    case 'text': {
      const html = pick('html')
      if (html === undefined) return false
      node.content.html = sanitizeRichText(html)
      return true
    }
    case 'code': {
      const code = pick('code')
      if (code === undefined) return false
      node.content.code = code
      return true
    }
    case 'formula': {
      const latex = pick('latex')
      if (latex === undefined) return false
      node.content.latex = latex
      return true
    }
    case 'diagram': {
      const next = pick('source')
      if (next === undefined) return false
      node.content.source = mergeDiagramStyles(node.content.source, next)
      return true
    }
    case 'table':
      return applyCells(node, content)
    default:
      return false
  }
}

/** Only cells that came back changed are written, so that the others keep their look. */
function applyCells(table: TableNode, content: Payload): boolean {
  if (!Array.isArray(content.rows)) return false
  for (const { id, cells } of recordsOf(content.rows)) {
    for (const { columnId, html, text } of recordsOf(cells)) {
      const [row, column] = [textOf(id), textOf(columnId)]
      const cell = findCell(table, row, column)
      if (!cell) return false
      const next = sanitizeRichText(textOf(html ?? text))
      if (next !== sanitizeRichText(cell.html ?? cell.text)) setCellHtml(table, row, column, next)
    }
  }
  return true
}
