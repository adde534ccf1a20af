import { parseFragment, richTextToPlain, sanitizeRichText } from '@/document/richText'
import type { CardBundle } from '@/document/types'
import { isBlocked } from '@/editor/model/selection'
import { textActions, volumeActions, type AiAction } from '../actions'
import { recordOf, recordsOf, textOf } from '../foreign'
import type { AiOperation, Candidate, CellAddress, Payload } from '../types'
import { cellOf, nodeOf, selectionOf } from './answerPlace'
import { improvementBlocked, isImproved } from './improvement'
import { isLinked, linkProblem, proposedLink } from './links'
import { hasQuestion, questionKindOf } from './questions'
import { cellHtml, emptyCellFingerprint } from './snapshots'
import type { CardSource } from './source'
import { isValidSelection } from './textEdit'
import { textFingerprint } from './textIndex'

/** Whether an answer still fits the card that it was made for. */

/** Examples, explanations and texts without a block of their own become new blocks. */
export const makesNewBlock = (type: AiAction) => textActions.has(type) && !volumeActions.has(type)

function cellProblem(source: CardSource, operation: AiOperation, address: CellAddress): string | undefined {
  const { bundle } = source
  const node = nodeOf(bundle, operation)
  if (node?.type !== 'table') return 'Исходная ячейка недоступна. Запустите новый запрос.'
  const { rows, columns } = node.content
  const exists = rows.some(({ id }) => id === address.row_id) && columns.some(({ id }) => id === address.column_id)
  if (!exists) return 'Исходная ячейка удалена. Выберите ячейку для нового запроса.'
  if (isBlocked(bundle.document, [node])) {
    return 'Исходная таблица заблокирована. Выберите доступную ячейку для нового запроса.'
  }
  const html = cellHtml(node, address)
  if (operation.type === 'fill_table_cell') {
    if (richTextToPlain(html).trim())
      return 'В исходной ячейке уже есть текст. Выберите пустую ячейку для нового запроса.'
    const expected = operation.repeat_scope?.source_fingerprint
    const same = !expected || expected === emptyCellFingerprint(source, node, address)
    return same ? undefined : 'Ячейка или её контекст изменились. Повторите запрос.'
  }
  const selection = selectionOf(operation)
  const expected = selection?.source_fingerprint
  const unchanged = expected ? expected === textFingerprint(html) : !!selection && isValidSelection(html, selection)
  return unchanged ? undefined : 'Исходная ячейка изменилась. Повторите запрос.'
}

function textProblem({ bundle }: CardSource, operation: AiOperation): string | undefined {
  const gone = 'Исходный текст изменился или недоступен. Повторите запрос.'
  const node = nodeOf(bundle, operation)
  if (node?.type !== 'text' || isBlocked(bundle.document, [node])) return gone
  const selection = selectionOf(operation)
  if (selection) return isValidSelection(node.content.html, selection, true) ? undefined : gone
  const before = recordOf(operation.result?.source)
  return sanitizeRichText(textOf(before.content)) === sanitizeRichText(node.content.html) ? undefined : gone
}

/** More elements within one another than any text has. The filters of rich text would leave nothing of such a one. */
const tangled = Array(50).fill('*').join('>')

const isTangled = (value: unknown): boolean =>
  typeof value === 'string'
    ? value.split('<', 50).length === 50 && parseFragment(value).querySelector(tangled) !== null
    : typeof value === 'object' && value !== null && Object.values(value).some(isTangled)

/** Whoever can't say what a card is to hold can't have it written either. */
export const fixedAssignment =
  'Описание и требования этой карточки нельзя менять, поэтому её содержание не генерируется.'

/** Why an answer can't be put into the card as it is now. */
export function candidateProblem(source: CardSource, operation: AiOperation, candidate: Candidate): string | undefined {
  const { type } = operation
  if (operation.target?.card_id && operation.target.card_id !== source.bundle.id) return 'Откройте исходную карточку.'
  if (isTangled(candidate.payload)) return 'Текст ответа повреждён. Повторите запрос.'
  if (makesNewBlock(type)) return undefined
  if (type === 'generate_card_content' && !source.bundle.assignmentEditable) return fixedAssignment
  if (type === 'fill_table_cell' || volumeActions.has(type)) {
    const cell = cellOf(operation)
    return cell ? cellProblem(source, operation, cell) : textProblem(source, operation)
  }
  if (type === 'suggest_card_links') {
    const link = proposedLink(candidate)
    if (!link) return 'Ссылка повреждена.'
    // The links were chosen from the material of the deck that the card was in.
    const deck = operation.link_context?.deck_id
    if (deck && deck !== source.bundle.deckId) return 'Откройте исходную карточку в её колоде.'
    return isLinked(source.bundle, link) ? 'Ссылка уже присутствует.' : linkProblem(source.bundle, link)
  }
  if (type === 'suggest_improvement') {
    return isImproved(source.bundle, operation, candidate)
      ? 'Изменение уже присутствует.'
      : improvementBlocked(source, operation, candidate)
  }
  return undefined
}

/** Whether the card has the block that an answer proposes, added before the application was last started perhaps. */
function hasBlock({ document }: CardBundle, { type }: AiOperation, payload: Payload): boolean {
  const cells = recordsOf(payload.rows).flatMap((row) => recordsOf(row.cells).map(({ html }) => textOf(html)))
  const same = (a: string, b: string) => sanitizeRichText(a) === sanitizeRichText(b)
  return document.nodes.some((node) => {
    if (node.type === 'diagram') return !!payload.source && payload.source === node.content.source
    if (node.type === 'table') {
      const own = node.content.rows.flatMap((row) => row.cells.map((cell) => cell.html ?? cell.text))
      return own.length === cells.length && own.every((html, index) => same(html, cells[index]!))
    }
    const isText = makesNewBlock(type) || payload.type === 'text'
    return node.type === 'text' && isText && !!payload.html && same(node.content.html, textOf(payload.html))
  })
}

const addsBlocks = (type: AiAction) =>
  makesNewBlock(type) || type === 'suggest_diagram' || type === 'suggest_card_table' || type === 'generate_card_content'

export function isPresent(bundle: CardBundle, operation: AiOperation, candidate: Candidate): boolean {
  if (operation.type === 'suggest_improvement') return isImproved(bundle, operation, candidate)
  const kind = questionKindOf(operation)
  if (kind) return hasQuestion(bundle, kind, candidate)
  if (addsBlocks(operation.type)) return hasBlock(bundle, operation, candidate.payload ?? {})
  const link = operation.type === 'suggest_card_links' ? proposedLink(candidate) : undefined
  return !!link && isLinked(bundle, link)
}
