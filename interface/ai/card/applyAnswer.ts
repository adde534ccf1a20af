import { checkInlineFormulas } from '@/document/formula/inlineFormulas'
import { newTextNode } from '@/document/factories'
import { richTextToPlain, sanitizeRichText } from '@/document/richText'
import type { CardBundle, CardNode } from '@/document/types'
import { maxNodes } from '@/document/validation'
import { clone } from '@/editor/model/bundleEdit'
import { insertBlock } from '@/editor/model/blockOperations'
import { plainTextToParagraphs } from '@/editor/model/pasteFormats'
import { setCellHtml } from '@/editor/model/tableOperations'
import { errorText } from '@/shared/errors'
import type { AiAction } from '../actions'
import { textOf } from '../foreign'
import type { AiOperation, AppliedCandidate, Candidate } from '../types'
import { arrangedCard } from './arrangement'
import { candidateProblem, makesNewBlock } from './answerChecks'
import { cellOf, nodeOf, selectionOf } from './answerPlace'
import { diagramProblem, invalidDiagram, noMoreBlocks, nodeOfPayload } from './generatedBlocks'
import { changedSource, improve, rememberGrowth } from './improvement'
import { insertLinks } from './links'
import { addQuestions, questionKindOf } from './questions'
import { fitChanged } from './renderCheck'
import { cellHtml } from './snapshots'
import type { CardSource } from './source'
import { replaceSelection } from './textEdit'
import { indexHtml } from './textIndex'

/** The card with an answer in it. Nothing here knows of the screen. */

const changedFragment = 'Исходный фрагмент изменился или недоступен. Выделите текст заново и повторите запрос.'
const noText = 'Не удалось вставить текст. Проверьте доступность блока.'

export interface Change {
  apply: (draft: CardBundle) => void
  /** Blocks to select and bring into sight. */
  nodes: string[]
  results?: AppliedCandidate[]
}

/** The card with improvements in it. Everything is tried on a copy: what doesn't fit must not reach the card. */
export async function improvedCard(bundle: CardBundle, operation: AiOperation, candidates: readonly Candidate[]) {
  const trial = { ...clone({ ...bundle, assets: [] }), assets: bundle.assets }
  const changed = improve(trial, operation, candidates)
  await fitChanged(trial, changed, !operation.target?.node_id && !selectionOf(operation))
  return { bundle: trial, changed }
}

/** What an answer does to the card. Slow checks happen here, before the card is touched. */
export async function planAnswer(
  source: CardSource,
  operation: AiOperation,
  candidates: readonly Candidate[],
  { replace }: { replace?: string } = {},
): Promise<Change> {
  const { type } = operation
  const { bundle } = source
  for (const candidate of candidates) {
    const problem = candidateProblem(source, operation, candidate)
    if (problem) throw new Error(problem)
  }
  switch (type) {
    case 'suggest_recall_questions':
    case 'suggest_card_quizzes':
      return {
        apply: (draft) => addQuestions(draft, questionKindOf(operation)!, candidates, replace),
        nodes: [],
      }
    case 'suggest_diagram':
    case 'suggest_card_table':
    case 'generate_card_content':
      return planBlocks(bundle, type, candidates)
    case 'suggest_card_layout': {
      const { apply } = await arrangedCard(bundle, operation)
      return { apply, nodes: [] }
    }
    case 'suggest_card_links':
      return { apply: (draft) => insertLinks(draft, candidates), nodes: [] }
    case 'suggest_improvement': {
      const { bundle: trial, changed } = await improvedCard(bundle, operation, candidates)
      const nodes = new Map(trial.document.nodes.map((node) => [node.id, node]))
      const apply = (draft: CardBundle) => {
        rememberGrowth(operation, draft.document, trial.document)
        draft.document.nodes = draft.document.nodes.map((node) =>
          changed.includes(node.id) ? clone(nodes.get(node.id)!) : node,
        )
      }
      return { apply, nodes: changed }
    }
    default:
      return planText(bundle, operation, candidates)
  }
}

function planText(bundle: CardBundle, operation: AiOperation, candidates: readonly Candidate[]): Change {
  const [candidate, ...more] = candidates
  if (!candidate || more.length) throw new Error(noText)
  const { payload } = candidate
  const cell = cellOf(operation)
  const html = sanitizeRichText(textOf(payload?.html))
  if (operation.type === 'fill_table_cell') {
    const value = textOf(payload?.text).trim()
    if (!value || !cell) throw new Error(noText)
    return changeNode(cell.node_id, (node) => {
      if (node.type === 'table') setCellHtml(node, cell.row_id, cell.column_id, plainTextToParagraphs(value))
    })
  }
  if (!richTextToPlain(html).trim()) throw new Error(noText)
  const node = nodeOf(bundle, operation)
  if (!cell) {
    const problem = checkInlineFormulas(html, node?.type === 'text' ? node.content.html : '')
    if (problem) throw new Error(problem)
  }
  if (makesNewBlock(operation.type) || !node) {
    const block = newTextNode()
    block.content.html = html
    return insertNodes(bundle, [block])
  }
  const selection = selectionOf(operation)
  if (node.type === 'table' && cell) {
    const before = cellHtml(node, cell)
    const whole = !selection || selection.text === indexHtml(before).text.trimEnd()
    const next = whole ? html : replaceSelection(before, selection, html)
    if (next === undefined) throw new Error(changedFragment)
    return changeNode(node.id, (draft) => {
      if (draft.type === 'table') setCellHtml(draft, cell.row_id, cell.column_id, next)
    })
  }
  if (node.type !== 'text') throw new Error(noText)
  const next = selection ? replaceSelection(node.content.html, selection, html) : html
  if (next === undefined) throw new Error(changedFragment)
  return changeNode(node.id, (draft) => {
    if (draft.type === 'text') draft.content.html = next
  })
}

function changeNode(id: string, change: (node: CardNode) => void): Change {
  const apply = (draft: CardBundle) => {
    const node = draft.document.nodes.find((each) => each.id === id)
    if (!node) throw new Error(changedSource)
    change(node)
  }
  return { apply, nodes: [id] }
}

function insertNodes({ document }: CardBundle, nodes: CardNode[]): Change {
  if (document.nodes.length + nodes.length > maxNodes) throw new Error(noMoreBlocks)
  const apply = (draft: CardBundle) => nodes.forEach((node) => insertBlock(draft.document, node))
  return { apply, nodes: nodes.map(({ id }) => id) }
}

async function planBlocks(bundle: CardBundle, type: AiAction, candidates: readonly Candidate[]): Promise<Change> {
  const { card, nodes: present } = bundle.document
  const nodes: CardNode[] = []
  const results: AppliedCandidate[] = []
  for (const { id, payload } of candidates) {
    try {
      if (present.length + nodes.length >= maxNodes) throw new Error(noMoreBlocks)
      const kind =
        type === 'suggest_diagram' ? { type: 'diagram' } : type === 'suggest_card_table' ? { type: 'table' } : {}
      const node = nodeOfPayload({ ...payload, ...kind }, card, type === 'generate_card_content')
      const problem = node.type === 'diagram' ? await diagramProblem(node.content.source) : undefined
      if (problem) throw new Error(problem)
      nodes.push(node)
      results.push({ id, added: true })
    } catch (failure) {
      const reason = errorText(failure, 'Блок не добавлен.')
      // One proposed block alone has nothing to be listed with.
      if (type !== 'generate_card_content') {
        throw new Error(reason === invalidDiagram ? 'Исправьте код диаграммы перед вставкой.' : reason)
      }
      results.push({ id, added: false, reason })
    }
  }
  return { ...insertNodes(bundle, nodes), results }
}
