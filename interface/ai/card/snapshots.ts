import { richTextToPlain, sanitizeRichText } from '@/document/richText'
import type { CardBundle, CardNode, TableNode } from '@/document/types'
import { isBlocked } from '@/editor/model/selection'
import { findCell } from '@/editor/model/tableOperations'
import { stableKey } from '@/shared/stableKey'
import { volumeActions, type AiAction } from '../actions'
import type { CellAddress, Snapshot } from '../types'
import { fingerprint } from './fingerprint'
import { improvementSnapshot } from './improvement'
import { metadataOf, titleOf, type CardSource, type Chosen } from './source'
import { indexHtml, textFingerprint } from './textIndex'

/** What is sent of a card with each request. The names are those that the server reads. */

const surroundingBytes = 12_000
const byteSize = (value: unknown) => new TextEncoder().encode(JSON.stringify(value)).length

export const cellHtml = (table: TableNode, { row_id, column_id }: CellAddress): string => {
  const cell = findCell(table, row_id, column_id)
  return cell ? sanitizeRichText(cell.html ?? cell.text) : ''
}

export const cellText = (table: TableNode, address: CellAddress) => richTextToPlain(cellHtml(table, address)).trim()

interface Block {
  node_id: string
  type: string
  content?: string
  language?: string
  rows?: unknown
}

/** Blocks with words of their own; pictures, shapes and drawings say nothing to a model. */
function blockOf(node: CardNode): Block | undefined {
  const { id: node_id, type } = node
  switch (node.type) {
    case 'text':
      return { node_id, type, content: sanitizeRichText(node.content.html) }
    case 'code':
      return { node_id, type, content: node.content.code, language: node.content.language }
    case 'formula':
      return { node_id, type, content: node.content.latex }
    case 'diagram':
      return { node_id, type, content: node.content.source }
    case 'table': {
      const rows = node.content.rows.map((row) => row.cells.map((cell) => cell.text).join(' | '))
      return { node_id, type, content: rows.join('\n') }
    }
    default:
      return undefined
  }
}

/** The same with the cells of tables apart. */
function contentBlockOf(node: CardNode): Block | undefined {
  if (node.type !== 'table') return blockOf(node)
  const rows = node.content.rows.map((row, index) => ({
    header: node.style.headerRow && index === 0,
    cells: row.cells.map((cell) => ({ html: sanitizeRichText(cell.html ?? cell.text) })),
  }))
  return { node_id: node.id, type: 'table', rows }
}

const visible = ({ document }: CardBundle) => document.nodes.filter((node) => !node.hidden)
const blocksOf = (nodes: readonly CardNode[]) => nodes.flatMap((node) => blockOf(node) ?? [])

const recallOf = (bundle: CardBundle) => bundle.recallItems.map(({ prompt, answer }) => ({ prompt, answer }))

function general(source: CardSource, action: AiAction, { node, selection }: Chosen): Snapshot {
  const { bundle } = source
  const ofText = volumeActions.has(action) || action === 'explain_term' || action === 'suggest_admin_supporting_example'
  const bare = ofText || action === 'evaluate_card'
  return {
    version: action === 'explain_term' || (ofText && selection) ? 3 : 2,
    metadata: metadataOf(source),
    blocks: blocksOf(ofText && node ? [node] : visible(bundle)),
    ...(selection && { selection }),
    ...(!bare && {
      recall_items: recallOf(bundle),
      quizzes: bundle.quizzes.map(({ prompt, items }) => ({
        prompt,
        items: items.map(({ text, isCorrect, explanation }) => ({ text, is_correct: isCorrect, explanation })),
      })),
    }),
    ...(action === 'evaluate_card' && {
      document: bundle.document,
      ...(bundle.assignmentEditable && { assignment: bundle.assignment }),
    }),
  }
}

function cardContent(source: CardSource, action: AiAction): Snapshot {
  const { bundle } = source
  const nodes = visible(bundle)
  const kinds = new Set<string>(
    nodes.flatMap((node) => {
      if (node.type === 'image') return 'images'
      if (node.type === 'drawing') return 'shapes'
      if (node.type !== 'shape') return []
      return node.shape === 'line' || node.shape === 'arrow' ? 'connectors' : 'shapes'
    }),
  )
  if (bundle.document.annotations.length) kinds.add('annotations')
  if (nodes.length > 1) kinds.add('layout')
  const asksQuestions = action === 'suggest_recall_questions' || action === 'suggest_card_quizzes'
  const { width, height } = bundle.document.card
  return {
    version: action === 'suggest_card_table' ? 10 : 6,
    metadata: metadataOf(source),
    ...(action === 'suggest_card_table' && { card: { width, height } }),
    blocks: nodes.flatMap((node) => contentBlockOf(node) ?? []),
    omitted_visuals: [...kinds].sort(),
    ...(asksQuestions && {
      recall_items: recallOf(bundle),
      quizzes: bundle.quizzes.map(({ prompt, items }) => ({ prompt, items: items.map(({ text }) => ({ text })) })),
    }),
  }
}

/** A value in a table is understood by its row and column: those go along as far as they fit. */
function tableContext(table: TableNode, { row_id, column_id }: CellAddress) {
  const { rows, columns } = table.content
  const row = rows.findIndex((each) => each.id === row_id)
  const column = columns.findIndex((each) => each.id === column_id)
  const around = rows.flatMap((each, y) =>
    columns.flatMap(({ id }, x) => {
      if ((y !== row && x !== column) || (y === row && x === column)) return []
      const required = (y === 0 && table.style.headerRow) || x === 0
      return { row: y, column: x, required, html: cellHtml(table, { row_id: each.id, column_id: id }) }
    }),
  )
  let room = surroundingBytes - byteSize(around.filter(({ required }) => required))
  const cells = around.filter((cell) => cell.required || (room -= byteSize(cell)) > 0)
  return { target: { row, column }, cells, omitted_cells: around.length - cells.length }
}

function textBlock(source: CardSource, action: AiAction, { node, cell, selection }: Chosen): Snapshot {
  const { bundle } = source
  const deepens = action === 'expand_admin_text_block' || action === 'deepen_admin_text_block'
  const whole = cell && !selection
  const own = node ? (node.type === 'table' ? contentBlockOf(node) : blockOf(node)) : undefined
  const others = deepens ? blocksOf(visible(bundle)).filter(({ node_id }) => node_id !== node?.id) : []
  const known = new Set<string>([stableKey([own?.type, own?.content])])
  let room = surroundingBytes
  const surrounding = others.filter((block) => {
    const key = stableKey([block.type, block.content])
    if (known.has(key)) return false
    known.add(key)
    return (room -= byteSize(block)) > 0
  })
  const mute = visible(bundle).filter(({ type }) => type === 'image' || type === 'shape' || type === 'drawing').length
  const text = whole && node?.type === 'table' ? cellIndexText(node, cell) : ''
  return {
    version: whole ? 9 : deepens ? 8 : 9,
    metadata: { ...metadataOf(source), ...(deepens && { deck_description: '' }) },
    blocks: own ? [own] : [],
    ...(selection && { selection }),
    ...(whole && {
      selection: {
        node_id: node!.id,
        text,
        start: 0,
        end: [...text].length,
        table_cell: cell,
        source_fingerprint: textFingerprint(cellHtml(node as TableNode, cell)),
      },
      selection_scope: 'table_cell',
    }),
    recall_items: [],
    quizzes: [],
    ...(deepens && {
      learning_requirements: (bundle.assignment?.aspects ?? []).map(({ requirement }) => requirement),
      surrounding_blocks: surrounding,
      omitted_blocks: others.length - surrounding.length + mute,
    }),
    ...(cell && node?.type === 'table' && { table_context: tableContext(node, cell) }),
  }
}

export const cellIndexText = (table: TableNode, cell: CellAddress) => indexHtml(cellHtml(table, cell)).text.trimEnd()

function emptyCell(source: CardSource, table: TableNode, cell: CellAddress): Snapshot {
  const { rows, columns } = table.content
  const context = tableContext(table, cell)
  const cells = [{ ...context.target, html: cellHtml(table, cell) }, ...context.cells].map(({ row, column, html }) => ({
    row,
    column,
    html,
  }))
  return {
    version: 11,
    metadata: cellMetadata(source),
    target: { node_id: table.id, ...cell },
    table: {
      header_row: table.style.headerRow,
      row_ids: rows.map(({ id }) => id),
      column_ids: columns.map(({ id }) => id),
      cells,
    },
    source_fingerprint: emptyCellFingerprint(source, table, cell),
  }
}

const cellMetadata = ({ deckTitle, bundle }: CardSource) => {
  const short = (text: string) => [...text].slice(0, 500).join('')
  return { deck_title: short(deckTitle), card_title: short(titleOf(bundle)) }
}

/** A proposed value only fits while its row and column say the same. */
export function emptyCellFingerprint(source: CardSource, table: TableNode, cell: CellAddress): string {
  const { target, cells } = tableContext(table, cell)
  const texts = [cellHtml(table, cell), ...cells.map(({ html }) => html)]
  const place = { node_id: table.id, ...cell }
  return fingerprint([cellMetadata(source), place, target.row, target.column, table.style.headerRow, texts])
}

export function linkSources(source: CardSource): Snapshot {
  const { document } = source.bundle
  const nodes = visible(source.bundle)
  const sources = nodes.flatMap((node) => {
    const editable = !isBlocked(document, [node])
    if (node.type === 'text') return [{ node_id: node.id, html: sanitizeRichText(node.content.html), editable }]
    if (node.type !== 'table') return []
    return node.content.rows.flatMap((row) =>
      row.cells.map((cell) => ({
        node_id: node.id,
        row_id: row.id,
        column_id: cell.columnId,
        html: sanitizeRichText(cell.html ?? cell.text),
        editable,
      })),
    )
  })
  return {
    version: 3,
    metadata: { ...metadataOf(source), deck_description: '' },
    link_sources: sources,
    blocks: blocksOf(nodes.filter(({ type }) => type === 'code' || type === 'formula' || type === 'diagram')),
    recall_items: [],
    quizzes: [],
  }
}

/** Pictures are never sent with it: an answer about the arrangement has no use for their bytes. */
const withoutImages = (bundle: CardBundle) => ({
  ...bundle,
  assets: bundle.assets.map(({ file: _file, ...asset }) => ({ ...asset, url: '' })),
})

export function snapshotFor(source: CardSource, action: AiAction, chosen: Chosen): Snapshot {
  const { bundle } = source
  const { node, cell, selection } = chosen
  switch (action) {
    case 'suggest_recall_questions':
    case 'suggest_card_quizzes':
    case 'suggest_diagram':
    case 'suggest_card_table':
      return cardContent(source, action)
    case 'fill_table_cell':
      if (node?.type !== 'table' || !cell) throw new Error('Выберите пустую ячейку.')
      return emptyCell(source, node, cell)
    case 'suggest_card_links':
      return linkSources(source)
    case 'generate_card_content': {
      const { width, height } = bundle.document.card
      return { version: 7, metadata: metadataOf(source), assignment: bundle.assignment, card: { width, height } }
    }
    case 'suggest_card_layout':
      return {
        version: 5,
        metadata: metadataOf(source),
        blocks: [],
        recall_items: [],
        quizzes: [],
        layout: { source: withoutImages(bundle) },
      }
    case 'suggest_improvement':
      return improvementSnapshot(source, chosen)
    case 'expand_admin_text_block':
    case 'deepen_admin_text_block':
      return textBlock(source, action, chosen)
    case 'shorten_admin_text_block':
    case 'simplify_admin_text_block':
      return cell || selection?.table_cell ? textBlock(source, action, chosen) : general(source, action, chosen)
    default:
      return general(source, action, chosen)
  }
}
