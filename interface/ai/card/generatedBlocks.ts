import { newDiagramNode, newFormulaNode, newTableNode, newTextNode } from '@/document/factories'
import { checkInlineFormulas } from '@/document/formula/inlineFormulas'
import { renderFormula } from '@/document/formula/renderFormula'
import { renderDiagram } from '@/document/diagram/renderDiagram'
import { newIdentifier } from '@/document/identifiers'
import { gridColumns, gridRows } from '@/document/page'
import { richTextToPlain, sanitizeRichText } from '@/document/richText'
import type { CardNode, CardPage, TableNode } from '@/document/types'
import { maxNodes } from '@/document/validation'
import { listOf, recordsOf, textOf } from '../foreign'
import type { Payload } from '../types'

/** Blocks that an answer proposes. Their payloads are foreign: whatever doesn't fit the form is refused. */

export const damagedTable = 'Таблица повреждена. Блок не добавлен.'
export const invalidDiagram = 'Не удалось отобразить диаграмму. Блок не добавлен.'
export const noMoreBlocks = `Достигнут лимит ${maxNodes} блоков.`

export const isSummary = (payload: Payload) => payload.type === 'text' && payload.role === 'summary'

/** The block without a place of its own; throws with the reason when there can be none. */
export function nodeOfPayload(payload: Payload, page: CardPage, fillsPage = false): CardNode {
  const columns = gridColumns(page) - 4
  const rows = gridRows(page) - 4
  const summary = isSummary(payload)
  switch (payload.type) {
    case 'text': {
      const html = sanitizeRichText(textOf(payload.html))
      if (!richTextToPlain(html).trim()) throw new Error('В ответе нет текста. Блок не добавлен.')
      const problem = checkInlineFormulas(html, '')
      if (problem) throw new Error(problem)
      const node = newTextNode()
      node.content.html = html
      node.h = summary ? 8 : 24
      if (fillsPage) Object.assign(node, { w: columns, h: summary ? Math.min(12, rows) : rows })
      return node
    }
    case 'table': {
      const node = tableOf(payload)
      const { columns: across, rows: down } = node.content
      // Cells of a few words each fit such a table without being cut.
      const size = { w: Math.max(node.w, across.length * 14), h: Math.max(node.h, down.length * 4) }
      node.w = fillsPage ? columns : Math.min(columns, size.w)
      node.h = fillsPage ? rows : Math.min(rows, size.h)
      return node
    }
    case 'formula': {
      const latex = textOf(payload.latex)
      if (renderFormula(latex).status !== 'ready') throw new Error('Не удалось отобразить формулу. Блок не добавлен.')
      return { ...newFormulaNode(), content: { latex } }
    }
    case 'diagram':
      return {
        ...newDiagramNode(),
        content: { engine: 'mermaid', source: textOf(payload.source), description: textOf(payload.description) },
      }
    default:
      throw new Error('Неизвестный вид блока. Блок не добавлен.')
  }
}

const headerColors = ['lavender', 'warm', 'pink', 'sky']

function tableOf(payload: Payload): TableNode {
  const rows = recordsOf(payload.rows).map(({ header, cells }) => ({ header, cells: recordsOf(cells) }))
  const width = rows[0]?.cells.length ?? 0
  const valid =
    rows.length === listOf(payload.rows).length &&
    rows.length <= 8 &&
    width >= 1 &&
    width <= 4 &&
    rows.every(
      ({ header, cells }, index) =>
        cells.length === width &&
        (header === undefined || typeof header === 'boolean') &&
        (index === 0 || !header) &&
        cells.every(({ html }) => typeof html === 'string'),
    )
  if (!valid) throw new Error(damagedTable)
  const node = newTableNode()
  const header = rows[0]!.header !== false
  const columns = Array.from({ length: width }, () => ({ id: newIdentifier('col'), width: 1 }))
  node.content = {
    columns,
    rows: rows.map(({ cells }, y) => ({
      id: newIdentifier('row'),
      height: 1,
      cells: cells.map((cell, x) => {
        const html = sanitizeRichText(textOf(cell.html))
        const color = header && y === 0 ? headerColors[x]! : x === 0 ? 'violet-subtle' : undefined
        return {
          columnId: columns[x]!.id,
          text: richTextToPlain(html),
          html,
          wrapMode: 'syllables' as const,
          ...(color && { backgroundColor: color }),
        }
      }),
    })),
  }
  node.style = { ...node.style, headerRow: header, backgroundColor: 'white', borderColor: 'violet' }
  return node
}

/** Answers why a diagram can't be drawn. */
export async function diagramProblem(source: string): Promise<string | undefined> {
  const { status } = await renderDiagram(source, 'ai-check', 0, 'default')
  return status === 'ready' ? undefined : invalidDiagram
}
