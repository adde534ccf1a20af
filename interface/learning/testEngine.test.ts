import { describe, expect, it } from 'vitest'
import type { AttemptView } from './quizAttempt'
import {
  applyTestAction,
  createTest,
  mustSkipBeforeLeaving,
  selectDiagnosticQuestions,
  testView,
  type TestAction,
  type TestDefinition,
  type TestQuestion,
  type TestState,
} from './testEngine'

const at = '2026-03-01T10:00:00.000Z'
const question = (id: string, sectionId: string | null = 's1'): TestQuestion => ({
  checksum: `c-${id}`,
  quizId: id,
  prompt: id,
  card: { id: `card-${id}`, title: id },
  context: { kind: 'card' },
  items: [
    { id: 'a', text: 'A', correct: true },
    { id: 'b', text: 'B', correct: false },
    { id: 'c', text: 'C', correct: true },
  ],
  sectionId,
  sectionTitle: sectionId ?? 'Без секции',
})
const definition = (questions: TestQuestion[], kind: TestDefinition['kind'] = 'route_test'): TestDefinition => ({
  kind,
  routeId: 'r',
  routeTitle: 'Маршрут',
  canSkip: true,
  checksum: 'x',
  sections: [
    { id: 's1', title: 'Первая', cardIds: [] },
    { id: 's2', title: 'Вторая', cardIds: [] },
  ],
  questions,
})
const ids = () => {
  let next = 0
  return () => `id${next++}`
}
const create = (count: number) =>
  createTest(definition(Array.from({ length: count }, (_, i) => question(`q${i + 1}`))), at, null, ids())
const run = (state: TestState, ...actions: TestAction[]) =>
  actions.reduce((current, action) => applyTestAction(current, action, at), state)
const answer = (state: TestState, position: number, selected: string[], key = `k${position}`): TestAction => ({
  type: 'confirm',
  attemptId: state.attempts[position - 1]!.id,
  answer: { responseKind: selected.length ? 'selected' : 'unknown', selectedItemIds: selected },
  key,
})

describe('diagnostic selection', () => {
  it('asks the same three questions a section for the same seed, in definition order', async () => {
    const questions = Array.from({ length: 12 }, (_, i) => question(`q${i}`, i % 2 ? 's1' : 's2'))
    const once = await selectDiagnosticQuestions('42', questions)
    expect(await selectDiagnosticQuestions('42', questions)).toEqual(once)
    expect(once).toHaveLength(6)
    expect(once).toEqual(questions.filter((each) => once.includes(each)))
    expect(await selectDiagnosticQuestions('43', questions)).not.toEqual(once)
  })

  it.each(['0', '01', '9223372036854775808', null])('refuses the seed %s', async (seed) => {
    await expect(createTest(definition([question('q')], 'diagnostic'), at, seed, ids())).rejects.toThrow(
      'Некорректный ключ отбора вопросов.',
    )
  })
})

describe('test actions', () => {
  it('shows nothing about correctness before an answer, and all of it after', async () => {
    const state = await create(2)
    expect(JSON.stringify(testView(state))).not.toMatch(/correct/i)
    const view = testView(run(state, answer(state, 1, ['b', 'a']))).activeAttempt as AttemptView & { items: unknown }
    expect(view).toMatchObject({
      isCorrect: false,
      items: [
        { feedbackState: 'correct_selected' },
        { feedbackState: 'incorrect_selected' },
        { feedbackState: 'missed_correct' },
      ],
    })
  })

  it('takes a repeated confirmation as done and refuses any other second answer', async () => {
    const state = await create(2)
    const confirmed = run(state, answer(state, 1, ['a', 'c']))
    expect(run(confirmed, answer(state, 1, ['c', 'a']))).toBe(confirmed)
    expect(() => run(confirmed, answer(state, 1, ['a']))).toThrow('уже подтверждён')
    expect(() => run(confirmed, answer(state, 1, ['a', 'c'], 'other'))).toThrow('уже подтверждён')
    expect(() => run(confirmed, answer(state, 2, ['a'], 'k1'))).toThrow('Ключ подтверждения уже использован.')
  })

  it('completes by skipping the last question and counts the result', async () => {
    const state = await create(4)
    const next: TestAction = { type: 'next' }
    const done = run(
      state,
      { type: 'contextOpened', attemptId: state.attempts[0]!.id },
      answer(state, 1, ['a', 'c']),
      next,
      answer(state, 2, []),
      next,
      answer(state, 3, ['b']),
      next,
      { type: 'skip' },
    )
    expect(testView(done)).toMatchObject({
      status: 'completed',
      testStep: 'result',
      result: {
        unknown: 1,
        skipped: 1,
        correctWithContext: 1,
        correctIndependent: 0,
        incorrectIndependent: 3,
      },
    })
    expect(run(done, { type: 'complete' })).toBe(done)
    expect(() => run(done, next)).toThrow('Попытка тестирования уже завершена.')
  })

  it('never leaves a reopened question behind, so that the test can end', async () => {
    const state = await create(3)
    const reopened = run(state, { type: 'skip' }, answer(state, 2, ['a']), {
      type: 'openAttempt',
      attemptId: state.attempts[0]!.id,
    })
    expect(reopened.attempts[0]!.skippedAt).toBeNull()
    expect(mustSkipBeforeLeaving(reopened)).toBe(true)
    const left = run(reopened, { type: 'skip' }, { type: 'openAttempt', attemptId: state.attempts[1]!.id })
    const done = run(left, { type: 'next' }, { type: 'skip' })
    expect(done.status).toBe('completed')
  })

  it('selects the sections with less than two thirds right', async () => {
    const first = [question('q1'), question('q2'), question('q3')]
    const questions = [...first, question('q4', 's2'), question('q5', 's2'), question('q6', null)]
    const asked = definition(questions, 'diagnostic')
    asked.sections.push({ id: 'without-section', title: 'Без секции', cardIds: [] })
    const state = await createTest(asked, at, '7', ids())
    const next: TestAction = { type: 'next' }
    const done = run(
      state,
      answer(state, 1, ['a', 'c']),
      next,
      answer(state, 2, ['a', 'c']),
      next,
      answer(state, 3, []),
      next,
      answer(state, 4, ['a', 'c']),
      next,
      answer(state, 5, []),
      next,
      answer(state, 6, []),
      { type: 'complete' },
    )
    expect(testView(done).result!.sections).toMatchObject([
      { id: 's1', correct: 2, total: 3, selectedForRoute: false },
      { id: 's2', correct: 1, total: 2, selectedForRoute: true },
      { title: 'Без секции', correct: 0, total: 1, selectedForRoute: true },
    ])
  })
})
