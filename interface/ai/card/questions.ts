import { newIdentifier } from '@/document/identifiers'
import type { CardBundle, QuestionContext, Quiz, QuizItem, RecallItem } from '@/document/types'
import {
  contextChoices,
  contextKey,
  MAX_QUIZZES,
  MAX_RECALL_ITEMS,
  type QuestionForm,
  type QuestionKind,
} from '@/editor/model/assessments'
import { recordsOf, textOf } from '../foreign'
import type { AiOperation, Candidate, Payload } from '../types'

const wordsOf = (value: unknown) => textOf(value).trim()
const normal = (text: string) => text.normalize('NFKC').trim().replace(/\s+/g, ' ').toLowerCase()

export const questionKindOf = ({ type }: AiOperation): QuestionKind | undefined =>
  type === 'suggest_recall_questions' ? 'recall' : type === 'suggest_card_quizzes' ? 'quiz' : undefined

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
  const [prompt, answer] = [wordsOf(payload.prompt), wordsOf(payload.answer)]
  if (!prompt || !answer) throw new Error('В ответе нет вопроса. Повторите запрос.')
  return { prompt, answer }
}

const itemsOf = ({ items }: Payload): QuizItem[] =>
  recordsOf(items).map((item) => ({
    clientKey: newIdentifier('quiz_item'),
    text: wordsOf(item.text),
    explanation: wordsOf(item.explanation),
    isCorrect: item.is_correct === true,
  }))

/** What the author chose to show with a question; answers themselves name nothing. */
const contextOf = ({ context }: Payload) => (context as QuestionContext | undefined) ?? { kind: 'card' as const }

function quizOf(payload: Payload): Pick<Quiz, 'prompt' | 'items'> {
  const items = itemsOf(payload)
  const right = items.filter(({ isCorrect }) => isCorrect).length
  const complete = items.length >= 2 && items.every(({ text }) => text) && right > 0 && right < items.length
  if (!wordsOf(payload.prompt) || !complete) throw new Error('В ответе нет полного теста. Повторите запрос.')
  return { prompt: wordsOf(payload.prompt), items }
}

/** An answer's question as the editor's dialog takes it. */
export function proposedQuestion(kind: QuestionKind, payload: Payload): RecallItem | Quiz {
  const common = { clientKey: newIdentifier(kind), prompt: wordsOf(payload.prompt), context: contextOf(payload) }
  return kind === 'recall'
    ? { ...common, answer: wordsOf(payload.answer) }
    : { ...common, position: 1, items: itemsOf(payload) }
}

/** And back, as answers come. */
export function payloadOf(kind: QuestionKind, payload: Payload, form: QuestionForm, { document }: CardBundle): Payload {
  const context = contextChoices(document).find(({ key }) => key === form.contextKey)?.context
  const items = form.items.map(({ text, explanation, isCorrect }) => ({ text, explanation, is_correct: isCorrect }))
  return { ...payload, prompt: form.prompt, context, ...(kind === 'recall' ? { answer: form.answer } : { items }) }
}

const isAsked = (list: readonly (RecallItem | Quiz)[], prompt: string) =>
  list.some((question) => normal(question.prompt) === normal(prompt))

export const hasQuestion = (bundle: CardBundle, kind: QuestionKind, { payload }: Candidate) =>
  isAsked(listOf(bundle, kind), wordsOf(payload?.prompt))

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
    if (
      isAsked(
        list.filter((other) => other !== old),
        content.prompt,
      )
    ) {
      throw new Error('Такой вопрос уже есть в карточке.')
    }
    if (old) Object.assign(old, content)
    else {
      const key = contextKey(contextOf(payload ?? {}))
      const context = contextChoices(draft.document).find((choice) => choice.key === key)?.context ?? { kind: 'card' }
      const fresh = { clientKey: newIdentifier(kind), context, ...content }
      if (kind === 'recall') draft.recallItems.push(fresh as RecallItem)
      else draft.quizzes.push({ position: 0, ...fresh } as Quiz)
    }
  }
  draft.quizzes.forEach((quiz, index) => (quiz.position = index + 1))
}
