import type { CardBundle, CardDocument, QuestionContext, Quiz, QuizItem, RecallItem } from '@/document/types'
import { newIdentifier } from '@/document/identifiers'

export const MAX_RECALL_ITEMS = 3
export const MAX_QUIZZES = 2

export interface ContextChoice {
  key: string
  label: string
  context: QuestionContext
}

const nodeLabels = {
  text: 'Текст',
  image: 'Картинка',
  code: 'Код',
  formula: 'Формула',
  diagram: 'Диаграмма',
  drawing: 'Рисунок',
  table: 'Таблица',
} as const
const shapeLabels = { rectangle: 'Прямоугольник', ellipse: 'Круг', line: 'Линия', arrow: 'Стрелка' } as const

export function contextChoices(document: CardDocument): ContextChoice[] {
  const counts = new Map<string, number>()
  const numbered = (label: string) => {
    const count = (counts.get(label) ?? 0) + 1
    counts.set(label, count)
    return `${label} ${count}`
  }
  const groups = new Set(document.nodes.flatMap((node) => node.groupId ?? []))
  return [
    { key: 'card', label: 'Вся карточка', context: { kind: 'card' } },
    ...document.nodes.map((node) => ({
      key: `node:${node.id}`,
      label: numbered(node.type === 'shape' ? shapeLabels[node.shape] : nodeLabels[node.type]),
      context: { kind: 'node' as const, nodeId: node.id },
    })),
    ...[...groups].map((groupId) => ({
      key: `group:${groupId}`,
      label: numbered('Группа'),
      context: { kind: 'group' as const, groupId },
    })),
  ]
}

export function contextKey(context: QuestionContext | undefined): string {
  if (context?.kind === 'node') return `node:${context.nodeId}`
  return context?.kind === 'group' ? `group:${context.groupId}` : 'card'
}

export type QuestionKind = 'recall' | 'quiz'

export interface QuestionForm {
  prompt: string
  answer: string
  items: QuizItem[]
  contextKey: string
}

/** A question that is being written in its dialog. */
export interface OpenQuestion {
  kind: QuestionKind
  /** Its place in the card's list; none for a new one. */
  index: number | null
  form: QuestionForm
}

export type QuestionErrors = Partial<Record<'prompt' | 'answer' | 'items', string>>

export const newQuizItem = (isCorrect = false): QuizItem => ({
  clientKey: newIdentifier('quiz_item'),
  text: '',
  explanation: '',
  isCorrect,
})

export function formOf(value: RecallItem | Quiz | null, document: CardDocument): QuestionForm {
  const key = contextKey(value?.context)
  return {
    prompt: value?.prompt ?? '',
    answer: value && 'answer' in value ? value.answer : '',
    items: value && 'items' in value ? value.items.map((item) => ({ ...item })) : [newQuizItem(true), newQuizItem()],
    contextKey: contextChoices(document).some((choice) => choice.key === key) ? key : 'card',
  }
}

export function questionErrors(kind: QuestionKind, form: QuestionForm): QuestionErrors {
  const errors: QuestionErrors = {}
  if (!form.prompt.trim()) errors.prompt = 'Введите вопрос.'
  if (kind === 'recall' && !form.answer.trim()) errors.answer = 'Введите ответ.'
  const correct = form.items.filter((item) => item.isCorrect).length
  const complete = form.items.length >= 2 && form.items.every((item) => item.text.trim())
  if (kind === 'quiz' && (!complete || correct === 0 || correct === form.items.length)) {
    errors.items = 'Нужно минимум два заполненных пункта, правильный и неправильный.'
  }
  return errors
}

/** Puts the form's question into the card: in place of the one at `index`, or as a new one. */
export function storeQuestion(draft: CardBundle, kind: QuestionKind, form: QuestionForm, index: number | null) {
  const context = contextChoices(draft.document).find((choice) => choice.key === form.contextKey)?.context
  const common = { prompt: form.prompt.trim(), context: context ?? ({ kind: 'card' } as const) }
  if (kind === 'recall') {
    const old = index === null ? { clientKey: newIdentifier('recall') } : draft.recallItems[index]
    if (!old || ('programTemplateProtected' in old && old.programTemplateProtected)) return
    draft.recallItems.splice(index ?? draft.recallItems.length, index === null ? 0 : 1, {
      ...old,
      ...common,
      answer: form.answer.trim(),
    })
    return
  }
  const old = index === null ? { clientKey: newIdentifier('quiz'), position: 1 } : draft.quizzes[index]
  if (!old || ('programTemplateProtected' in old && old.programTemplateProtected)) return
  const items = form.items.map((item) => ({
    ...item,
    text: item.text.trim(),
    explanation: item.explanation.trim(),
  }))
  draft.quizzes.splice(index ?? draft.quizzes.length, index === null ? 0 : 1, { ...old, ...common, items })
  numberQuizzes(draft)
}

export function removeQuestion(draft: CardBundle, kind: QuestionKind, index: number) {
  const list = kind === 'recall' ? draft.recallItems : draft.quizzes
  if (list[index]?.programTemplateProtected) return
  list.splice(index, 1)
  numberQuizzes(draft)
}

export function numberQuizzes(draft: CardBundle) {
  draft.quizzes.forEach((quiz, index) => (quiz.position = index + 1))
}
