import { newIdentifier } from '@/document/identifiers'
import type { CardBundle, Quiz, RecallItem } from '@/document/types'
import { MAX_QUIZZES, MAX_RECALL_ITEMS } from '@/editor/model/assessments'
import type { Candidate, Payload } from '../types'

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
const normal = (text: string) => text.normalize('NFKC').trim().replace(/\s+/g, ' ').toLowerCase()

export type QuestionKind = 'recall' | 'quiz'

const listOf = (bundle: CardBundle, kind: QuestionKind): (RecallItem | Quiz)[] =>
  kind === 'recall' ? bundle.recallItems : bundle.quizzes

const keyOf = ({ id, clientKey }: RecallItem | Quiz) => id ?? clientKey ?? ''

export const hasRoom = (bundle: CardBundle, kind: QuestionKind, count = 1) =>
  listOf(bundle, kind).length + count <= (kind === 'recall' ? MAX_RECALL_ITEMS : MAX_QUIZZES)

/** Questions that a proposed one may take the place of. */
export const replaceable = (bundle: CardBundle, kind: QuestionKind) =>
  listOf(bundle, kind)
    .filter((question) => !question.programTemplateProtected)
    .map((question) => ({ key: keyOf(question), label: question.prompt }))

function recallOf(payload: Payload): Pick<RecallItem, 'prompt' | 'answer'> {
  const [prompt, answer] = [textOf(payload.prompt), textOf(payload.answer)]
  if (!prompt || !answer) throw new Error('В ответе нет вопроса. Повторите запрос.')
  return { prompt, answer }
}

function quizOf(payload: Payload): Pick<Quiz, 'prompt' | 'items'> {
  const items = (Array.isArray(payload.items) ? (payload.items as Payload[]) : []).map((item) => ({
    clientKey: newIdentifier('quiz_item'),
    text: textOf(item.text),
    explanation: textOf(item.explanation),
    isCorrect: item.is_correct === true,
  }))
  const right = items.filter(({ isCorrect }) => isCorrect).length
  const complete = items.length >= 2 && items.every(({ text }) => text) && right > 0 && right < items.length
  if (!textOf(payload.prompt) || !complete) throw new Error('В ответе нет полного теста. Повторите запрос.')
  return { prompt: textOf(payload.prompt), items }
}

/** Adds the chosen questions to a draft, or puts the only one in place of another. */
export function addQuestions(
  draft: CardBundle,
  kind: QuestionKind,
  candidates: readonly Candidate[],
  replace?: string,
) {
  const list = listOf(draft, kind)
  const old = replace === undefined ? undefined : list.find((question) => keyOf(question) === replace)
  if (replace !== undefined && (!old || old.programTemplateProtected || candidates.length !== 1)) {
    throw new Error('Выбранный вопрос недоступен для замены.')
  }
  if (!old && !hasRoom(draft, kind, candidates.length)) {
    throw new Error(
      'Свободных мест недостаточно. Выберите меньше вариантов или удалите ненужный вопрос в редакторе карточки.',
    )
  }
  for (const { payload } of candidates) {
    const content = kind === 'recall' ? recallOf(payload ?? {}) : quizOf(payload ?? {})
    if (list.some((other) => other !== old && normal(other.prompt) === normal(content.prompt))) {
      throw new Error('Такой вопрос уже есть в карточке.')
    }
    if (old) Object.assign(old, content)
    else {
      const fresh = { clientKey: newIdentifier(kind), context: { kind: 'card' as const }, ...content }
      if (kind === 'recall') draft.recallItems.push(fresh as RecallItem)
      else draft.quizzes.push({ position: 0, ...fresh } as Quiz)
    }
  }
  draft.quizzes.forEach((quiz, index) => (quiz.position = index + 1))
}
