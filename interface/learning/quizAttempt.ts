// One quiz question as a learner meets it: in a test, in a study run, in a program.

import type { QuestionContext } from '@/document/types'

export interface QuizOption {
  id: string
  text: string
  explanation?: string | null
  correct: boolean
}

export interface QuestionDefinition {
  checksum: string
  quizId: string
  prompt: string
  card: { id: string; title: string }
  context: QuestionContext
  items: QuizOption[]
}

export interface QuizAnswer {
  responseKind: 'selected' | 'unknown'
  selectedItemIds: string[]
}

export interface QuizAttempt {
  id: string
  position: number
  definition: QuestionDefinition
  startedAt: string | null
  skippedAt: string | null
  contextUsed: boolean
  confirmation: (QuizAnswer & { id: string; at: string }) | null
}

export type FeedbackState = 'correct_selected' | 'missed_correct' | 'incorrect_selected' | 'neutral'

interface AttemptViewBase {
  id: string
  position: number
  contextUsed: boolean
  skippedAt: string | null
  quizId: string
  prompt: string
  card: { id: string; title: string }
  context: QuestionContext
}

export interface OpenAttemptView extends AttemptViewBase {
  confirmedAt: null
  items: { id: string; text: string }[]
}

export interface ConfirmedAttemptView extends AttemptViewBase, QuizAnswer {
  confirmedAt: string
  isCorrect: boolean
  items: {
    id: string
    text: string
    explanation: string | null
    isCorrect: boolean
    isSelected: boolean
    feedbackState: FeedbackState
  }[]
}

export type AttemptView = OpenAttemptView | ConfirmedAttemptView

// The native half's question snapshot.
export interface QuestionSnapshot {
  quiz_id: string
  prompt: string
  card_id: string
  card_title: string
  context?: QuestionContext | null
  items: { id: string; text: string; explanation?: string | null; is_correct: boolean }[]
  route_section?: { id: string; title: string } | null
}

export function questionDefinition(snapshot: QuestionSnapshot, checksum: string): QuestionDefinition {
  return {
    checksum,
    quizId: snapshot.quiz_id,
    prompt: snapshot.prompt,
    card: { id: snapshot.card_id, title: snapshot.card_title },
    context: snapshot.context ?? { kind: 'card' },
    items: snapshot.items.map((item) => ({
      id: item.id,
      text: item.text,
      ...(item.explanation ? { explanation: item.explanation } : {}),
      correct: Boolean(item.is_correct),
    })),
  }
}

export function newAttempt(id: string, position: number, definition: QuestionDefinition): QuizAttempt {
  return { id, position, definition, startedAt: null, skippedAt: null, contextUsed: false, confirmation: null }
}

const sameItems = (a: string[], b: string[]) => a.length === b.length && a.every((id, index) => id === b[index])

// Answers the attempt itself when the same answer was confirmed before under the same key.
export function confirmAttempt<T extends QuizAttempt>(attempt: T, answer: QuizAnswer, key: string, at: string): T {
  const selectedItemIds = [...answer.selectedItemIds].sort()
  const wellFormed =
    (answer.responseKind === 'selected' && selectedItemIds.length > 0) ||
    (answer.responseKind === 'unknown' && selectedItemIds.length === 0)
  if (!wellFormed || new Set(selectedItemIds).size !== selectedItemIds.length) {
    throw new Error('Выберите варианты ответа или «Не знаю».')
  }
  const earlier = attempt.confirmation
  if (earlier) {
    const repeated =
      earlier.id === key &&
      earlier.responseKind === answer.responseKind &&
      sameItems(earlier.selectedItemIds, selectedItemIds)
    if (repeated) return attempt
    throw new Error('Ответ в этой попытке уже подтверждён.')
  }
  if (attempt.skippedAt) throw new Error('Пропущенную попытку нельзя подтвердить.')
  if (!selectedItemIds.every((id) => attempt.definition.items.some((item) => item.id === id))) {
    throw new Error('Ответ содержит пункт не из этой попытки.')
  }
  return {
    ...attempt,
    startedAt: attempt.startedAt ?? at,
    confirmation: { id: key, responseKind: answer.responseKind, selectedItemIds, at },
  }
}

function isCorrect({ definition, confirmation }: QuizAttempt): boolean {
  if (confirmation?.responseKind !== 'selected') return false
  const correct = definition.items.filter((item) => item.correct).map((item) => item.id)
  return sameItems(correct.sort(), confirmation.selectedItemIds)
}

export function attemptView(attempt: QuizAttempt): AttemptView {
  const { definition, confirmation } = attempt
  const base = {
    id: attempt.id,
    position: attempt.position,
    contextUsed: attempt.contextUsed,
    skippedAt: attempt.skippedAt,
    quizId: definition.quizId,
    prompt: definition.prompt,
    card: definition.card,
    context: definition.context,
  }
  // Before the answer nothing in the view may tell which options are right.
  if (!confirmation) {
    return { ...base, confirmedAt: null, items: definition.items.map(({ id, text }) => ({ id, text })) }
  }
  return {
    ...base,
    responseKind: confirmation.responseKind,
    selectedItemIds: confirmation.selectedItemIds,
    confirmedAt: confirmation.at,
    isCorrect: isCorrect(attempt),
    items: definition.items.map((item) => {
      const isSelected = confirmation.selectedItemIds.includes(item.id)
      const selectedState = item.correct ? 'correct_selected' : 'incorrect_selected'
      return {
        id: item.id,
        text: item.text,
        explanation: item.explanation ?? null,
        isCorrect: item.correct,
        isSelected,
        feedbackState: isSelected ? selectedState : item.correct ? 'missed_correct' : 'neutral',
      }
    }),
  }
}
