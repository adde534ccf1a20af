import type { QuizPolicy } from '@/material/types'
import { describe, expect, it } from 'vitest'
import { applyStudyAction, createStudyRun, studyView, type StudyAction, type StudyRun } from './studyEngine'

const at = '2026-03-01T10:00:00.000Z'
const later = '2026-03-01T10:05:00.000Z'

// Two sections: cards 1 and 2 (a question each), then card 3 (one question).
function start(quizPolicy: QuizPolicy): StudyRun {
  let next = 0
  const item = (n: number, section: string) => ({
    id: `r${n}`,
    studyRouteId: 'route',
    studyRouteSectionId: section,
    cardId: `c${n}`,
    sortOrder: n,
    titleOverride: null,
    card: null,
  })
  const question = (n: number) => ({
    checksum: 'x',
    quizId: `q${n}`,
    prompt: '',
    card: { id: `c${n}`, title: '' },
    context: { kind: 'card' } as const,
    items: [{ id: 'a', text: '', correct: true }],
  })
  return createStudyRun(
    {
      route: {
        id: 'route',
        title: '',
        quizPolicy,
        sections: [
          { id: 's1', title: '' },
          { id: 's2', title: '' },
        ],
        items: [item(1, 's1'), item(2, 's1'), item(3, 's2')],
      },
      quizzes: { r1: [question(1)], r2: [question(2)], r3: [question(3)] },
    },
    at,
    () => `id${next++}`,
  )
}

const act = (run: StudyRun, ...actions: StudyAction[]) =>
  actions.reduce((state, action) => applyStudyAction(state, action, later), run)
const attempt = (run: StudyRun, card: number) => run.items[card - 1]!.attempts[0]!
const confirm = (run: StudyRun, card: number): StudyAction => ({
  type: 'confirmQuiz',
  attemptId: attempt(run, card).id,
  answer: { responseKind: 'selected', selectedItemIds: ['a'] },
  key: `k${card}`,
})
const next: StudyAction = { type: 'next' }
const place = (run: StudyRun) => studyView(run, null).navigation.position

describe('study run', () => {
  it('walks the cards of a section, then its questions, then the next section', () => {
    const run = start('required')
    const seen = act(run, next, next)
    expect(studyView(seen, null)).toMatchObject({ studyStep: 'quiz', navigation: { position: 3, total: 6 } })
    expect(() => act(seen, next)).toThrow('Сначала подтвердите ответ на тест.')
    const done = act(seen, confirm(run, 1), next, confirm(run, 2), next, next, confirm(run, 3), next)
    expect(done.completedAt).toBe(later)
    expect(studyView(done, null).progress.activeRunId).toBeNull()
    expect(() => act(done, next)).toThrow('Маршрут уже завершён.')
  })

  it('lets nobody jump over a required question', () => {
    const run = start('required')
    expect(() => act(run, { type: 'openItem', routeItemId: 'r3' })).toThrow('Сначала пройдите обязательные шаги')
    expect(() => act(run, { type: 'openQuiz', attemptId: attempt(run, 3).id })).toThrow('Шаг недоступен')
    expect(place(act(run, { type: 'openItem', routeItemId: 'r2' }))).toBe(2)
  })

  it('marks left optional questions skipped and clears the mark on return', () => {
    const run = act(start('optional'), next, next, next)
    expect(attempt(run, 1).skippedAt).toBe(later)
    const back = act(run, { type: 'previous' })
    expect(attempt(back, 1).skippedAt).toBeNull()
    expect(attempt(back, 2).skippedAt).toBe(later)
  })

  it('skips all questions of a section at once, and ends with the last one', () => {
    const run = act(start('optional'), next, next, { type: 'skip' })
    expect(place(run)).toBe(5)
    expect(attempt(run, 2).skippedAt).toBe(later)
    expect(act(run, next, { type: 'skip' }).completedAt).toBe(later)
  })

  it('opens what lies before a card far ahead, and everything on completion', () => {
    const run = act(start('optional'), { type: 'openItem', routeItemId: 'r3' })
    expect(run.items.every((item) => item.openedAt)).toBe(true)
    expect(attempt(run, 1).skippedAt).toBe(later)
    const plain = start('disabled')
    expect(studyView(plain, null).navigation.total).toBe(3)
    expect(() => act(plain, { type: 'skip' })).toThrow('Сейчас нет тестов для пропуска.')
  })

  it('answers the same run when nothing changed', () => {
    const run = act(start('required'), next, next)
    const opened = act(run, { type: 'startQuiz', attemptId: attempt(run, 1).id })
    expect(act(opened, { type: 'startQuiz', attemptId: attempt(run, 1).id })).toBe(opened)
  })
})
