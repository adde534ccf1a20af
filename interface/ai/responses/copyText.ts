import { parseFragment } from '@/document/richText'
import { listOf, recordOf, recordsOf, textOf, textsOf } from '../foreign'
import { isRefusal, type AiOperation, type Candidate, type Payload } from '../types'
import { proposedLink } from '../card/links'
import { coverageReport, plainReferences, referencesOf } from './references'

const lines = (...parts: (string | undefined | false)[]) => parts.filter(Boolean).join('\n')
const paragraphs = (...parts: (string | undefined | false)[]) => parts.filter(Boolean).join('\n\n')

export const coverageStatus: Record<string, { label: string; tone: string }> = {
  covered: { label: 'Предусмотрено', tone: 'success' },
  partial: { label: 'Предусмотрено частично', tone: 'info' },
  missing: { label: 'Не найдено в описаниях и требованиях', tone: 'warning' },
  uncertain: { label: 'Недостаточно данных', tone: 'neutral' },
}

/** Rich text as one would type it. */
function htmlToText(html: string): string {
  let text = ''
  const visit = (parent: Node) => {
    for (const node of parent.childNodes) {
      if (node.nodeType === Node.TEXT_NODE) text += node.nodeValue
      else if (node.nodeType === Node.ELEMENT_NODE) {
        const name = node.nodeName
        if (name === 'SCRIPT' || name === 'STYLE' || name === 'TEMPLATE') continue
        if (name === 'BR') text += '\n'
        if (name === 'LI') {
          const { parentElement } = node
          const number = [...(parentElement?.children ?? [])].indexOf(node as Element) + 1
          text += parentElement?.nodeName === 'OL' ? `${number}. ` : '• '
        }
        visit(node)
        if (name === 'TD' || name === 'TH') text += '\t'
        if (/^(P|DIV|LI|H\d|TR|PRE|BLOCKQUOTE)$/.test(name)) text += '\n'
      }
    }
  }
  visit(parseFragment(html))
  return text
    .replace(/\u00ad/g, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

function coverageText(report: Payload, plain: (text: unknown) => string, titleOf: (key: string) => string | undefined) {
  const missing = Number(report.cards_without_section) || 0
  return paragraphs(
    textOf(report.subject_title),
    plain(report.summary),
    ...recordsOf(report.topics).map((topic) =>
      lines(
        `${plain(topic.statement)}: ${coverageStatus[textOf(topic.status)]?.label ?? ''}`,
        plain(topic.explanation),
        !!topic.next_action && `Рекомендация: ${plain(topic.next_action)}`,
      ),
    ),
    lines(
      ...recordsOf(report.metadata_gaps).map((gap) => {
        const title = titleOf(textOf(gap.key)) ?? 'Недоступная цель'
        return `${title}: не заполнены ${textsOf(gap.missing_fields).join(', ')}`
      }),
    ),
    missing > 0 && `Карточек без секции: ${missing}`,
    lines(
      ...listOf(report.empty_sections).map((entry) => `${sectionTitle(entry, titleOf)}: в секции нет учебных карточек`),
    ),
    lines(...listOf(report.ideas).map(plain)),
  )
}

/** An empty section comes as its key, or with its title. */
export function sectionTitle(entry: unknown, titleOf: (key: string) => string | undefined): string {
  if (typeof entry === 'string') return titleOf(entry) ?? 'Недоступная секция'
  const { title, section_key } = recordOf(entry)
  return textOf(title) || titleOf(textOf(section_key)) || 'Недоступная секция'
}

function assessmentText({ result, parameters }: AiOperation, plain: (text: unknown) => string) {
  const assessment = recordOf(result?.assessment)
  const { grade } = assessment
  const final = parameters?.mode === 'final'
  return paragraphs(
    plain(result?.refusal_reason),
    final
      ? typeof grade === 'number'
        ? `Оценка: ${grade} из 5`
        : 'Итоговый балл не определён'
      : 'Рекомендации по карточке',
    ...recordsOf(assessment.aspects).map((aspect) =>
      lines(`${plain(aspect.requirement) || textOf(aspect.key)}: ${plain(aspect.comment)}`, plain(aspect.next_action)),
    ),
    lines(...listOf(assessment.next_actions).map(plain)),
  )
}

function candidateText({ payload }: Candidate, operation: AiOperation): string {
  if (!payload) return ''
  if (operation.type === 'suggest_improvement') {
    const edits = recordsOf(payload.edits).map((edit) => {
      const { content } = edit
      if (edit.text !== undefined) return htmlToText(textOf(edit.text))
      const html = textOf(recordOf(content).html)
      return html ? htmlToText(html) : JSON.stringify(content ?? '')
    })
    return lines(textOf(payload.reason), ...edits)
  }
  if (operation.type === 'fill_table_cell') return textOf(payload.text)
  if (payload.latex) return textOf(payload.latex)
  if (payload.rows) {
    const rows = recordsOf(payload.rows).map((row) =>
      recordsOf(row.cells)
        .map((cell) => htmlToText(textOf(cell.html)))
        .join(' | '),
    )
    return rows.join('\n')
  }
  if (payload.source) return textOf(payload.source)
  if (payload.html) return htmlToText(textOf(payload.html))
  return lines(
    textOf(payload.prompt),
    textOf(payload.answer),
    ...recordsOf(payload.items).map((item, index) =>
      lines(`${index + 1}. ${item.is_correct ? '✓ ' : ''}${textOf(item.text)}`, textOf(item.explanation)),
    ),
  )
}

/** An answer as plain text. */
export function copyText(operation: AiOperation, candidates: readonly Candidate[]): string {
  const { result, type } = operation
  const references = referencesOf(operation)
  const report = coverageReport(operation)
  const plain = (text: unknown) => plainReferences(textOf(text), references, report !== undefined)
  if (type === 'suggest_card_links' && !isRefusal(operation)) {
    const links = candidates.flatMap((candidate) => proposedLink(candidate) ?? [])
    return paragraphs(
      'Можно вставить в текст',
      ...links.map(({ title, quote, reason }) => lines(`${title} — «${quote}»`, reason)),
      'Связанные карточки без якоря',
      ...recordsOf(result?.related_cards).map((card) => lines(textOf(card.title), textOf(card.reason))),
    )
  }
  if (report) return coverageText(report, plain, (key) => references.find((each) => each.key === key)?.title)
  if (type === 'evaluate_card' && result?.assessment) return assessmentText(operation, plain)
  if (isRefusal(operation)) return paragraphs(textOf(result?.subject_title), plain(result?.refusal_reason))
  return paragraphs(...candidates.map((candidate) => candidateText(candidate, operation)))
}

export async function writeClipboard(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
  } catch {
    const area = document.createElement('textarea')
    area.value = text
    area.className = 'visually-hidden'
    const focused = document.activeElement
    document.body.append(area)
    area.select()
    const copied = document.execCommand('copy')
    area.remove()
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
    if (!copied) throw new Error('Не удалось скопировать ответ. Попробуйте снова.')
  }
}
