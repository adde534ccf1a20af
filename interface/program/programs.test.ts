import { describe, expect, it } from 'vitest'
import type { TestState } from '@/learning/testEngine'
import { makeCheckpoint } from './checkpoints'
import { derivedId } from './derivedId'
import { finalResult } from './finalAssessment'
import { markMissingDecks } from './missingDecks'
import { advanceRun, resumeRun } from './programRun'
import type { ProgramItem, ProgramProjection, ProgramRun, ProgramSection, ReviewContext } from './types'

const at = '2026-03-01T10:00:00.000Z'
const cycle = '01JG0000000000000000000Y21'

const item = (id: string, more: Partial<ProgramItem> = {}): ProgramItem => ({
  ...{ id, card_id: id, status: 'pending', completed_at: null, quiz: null, quiz_confirmed_at: null },
  ...{ answers: [], recall: null, recall_seen_at: null, ...more },
})
const section = (kind: ProgramSection['kind'], key: string, ...items: ProgramItem[]): ProgramSection => ({
  ...{ id: `${key} ${kind}`, section_key: key, kind, status: 'pending', title: kind, items },
})
const run = (...sections: ProgramSection[]) => resumeRun({ id: 'run', sections, aiSteps: {} } as unknown as ProgramRun)
const answers = [
  { id: 'a', is_correct: true, explanation: 'Да' },
  { id: 'b', is_correct: false, explanation: null },
]
const question = (id: string) => item(id, { quiz: { id, prompt: '', items: [{ id: 'a', text: '' }] }, answers })

describe('the run of a module', () => {
  it('goes from a topic to its questions, and waits for the server where that decides', () => {
    const started = run(section('learning', 'x', item('1'), item('2')), section('test', 'x', question('3')))
    expect(() => advanceRun(started, '2', at)).toThrow('Этот шаг программы сейчас недоступен.')
    const asked = advanceRun(advanceRun(started, '1', at), '2', at)
    expect(asked).toMatchObject({ progress_item_id: '3', waiting_for_sync: false })
    expect(() => advanceRun(asked, '3', at)).toThrow('Подтвердите ответ.')
    const answered = advanceRun(asked, '3', at, { responseKind: 'selected', selectedItemIds: ['a'] })
    expect(answered.current_quiz).toMatchObject({ is_correct: true, items: [{ feedback_state: 'correct_selected' }] })
    expect(() => advanceRun(answered, '3', at, { responseKind: 'unknown', selectedItemIds: [] })).toThrow('уже')
    expect(advanceRun(answered, '3', at)).toMatchObject({ waiting_for_sync: true, progress_item_id: null })

    const notes = run(section('notes', 'x', item('1')), section('test', 'x', question('2')))
    expect(advanceRun(notes, '1', at)).toMatchObject({ waiting_for_sync: true })
  })

  it('asks for an AI check only where it is required', () => {
    const before = run(section('notes_ai', 'x', item('1')))
    expect(() => advanceRun(before, '1', at)).toThrow('Оно продолжится после подключения к сети.')
    const step = { completed: false, status: null, operation_id: null, result_operation_id: null }
    const withStep = (required: boolean) => ({ ...before, aiSteps: { 1: { required, ...step } } })
    expect(() => advanceRun(withStep(true), '1', at)).toThrow('Сначала получите рекомендации ИИ.')
    expect(advanceRun(withStep(false), '1', at).sections[0]!.status).toBe('completed')
  })
})

describe('a checkpoint', () => {
  const state = (dueAt: string | null, difficulty: number) => ({
    ...{ version: 1, state: 'review', dueAt, difficulty, stability: 1, elapsedDays: 0, scheduledDays: 1 },
    ...{ reps: 1, lapses: 0, lastReviewedAt: null },
  })
  const candidate = (id: string, dueAt: string | null, difficulty: number) => ({
    ...{ id, cardId: `card ${id}`, deckId: 'deck', prompt: '', answer: '', recallRevision: '' },
    ...{ state: state(dueAt, difficulty), history: [], actions: [] },
  })
  const context = (items: object[], members: string[]) =>
    ({ items, members, learned: null }) as unknown as ReviewContext

  it('takes what is due, the longest waiting and then the hardest first, ten at most', async () => {
    const early = '2026-02-01T00:00:00.000Z'
    const items = [candidate('easy', at, 2), candidate('hard', at, 8), candidate('old', early, 1)]
    const others = [candidate('later', '2026-04-01T00:00:00.000Z', 9), candidate('new', null, 0)]
    const all = [...items, ...others, candidate('foreign', early, 9)]
    const members = ['easy', 'hard', 'old', 'later']
    const order = (made: Awaited<ReturnType<typeof makeCheckpoint>>) => made?.items.map((each) => each.recall_id)
    const made = await makeCheckpoint(context(all, members), cycle, 'final_notes', at, 'card new')
    expect(order(made)).toEqual(['old', 'hard', 'easy', 'new'])
    expect(await makeCheckpoint(context(others, members), cycle, 'final_notes', at)).toBeNull()
    const many = Array.from({ length: 12 }, (_, index) => candidate(`${index}`, at, 1))
    const ids = many.map(({ id }) => id)
    expect(await makeCheckpoint(context(many, ids), cycle, 'final_notes', at)).toMatchObject({ sample_size: 10 })
  })

  it('has the same id on every device', async () => {
    expect(await derivedId(cycle, 'checkpoint', 'final-notes')).toBe('01JG0000004WQD37Q4JA5SNCJX')
  })
})

describe('the final assessment', () => {
  const route = {
    cycle: { id: cycle },
    cycles: [{ id: cycle }],
    steps: [],
    final_assessment: { ai: { included: false, items: [] }, ai_complete: false },
  }
  const test = (right: number, total: number) =>
    ({
      sections: [{ id: 's', title: 'Тема', cardIds: [] }],
      completedAt: at,
      attempts: Array.from({ length: total }, (_, index) => ({
        definition: { items: [{ id: 'a', text: '', correct: true }] },
        sectionId: 's',
        confirmation: { responseKind: 'selected', selectedItemIds: [index < right ? 'a' : 'b'], at },
      })),
    }) as unknown as TestState

  it.each([
    [9, 10, 5, 0],
    [3, 4, 4, 0],
    [3, 5, 3, 0],
    [2, 5, 2, 1],
    [1, 3, 1, 1],
    [0, 0, 1, 0],
  ])('grades %i of %i right answers with %i', (right, total, grade, weak) => {
    const result = finalResult({ route } as unknown as ProgramProjection, test(right, total))
    expect(result.final_result).toMatchObject({ grade, correct: right })
    expect(result.final_result!.weak_topics).toHaveLength(weak)
    expect(result).toMatchObject({ cycle: { status: 'completed' }, primary_action: { kind: 'repeat_program' } })
  })

  it('waits for the AI unless the learner finishes without it', () => {
    const included = { ...route.final_assessment, ai: { included: true, items: [] } }
    const projection = { route: { ...route, final_assessment: included } } as unknown as ProgramProjection
    expect(finalResult(projection, test(1, 1))).toMatchObject({ final_assessment: { state: 'awaiting_decision' } })
    expect(finalResult(projection, test(1, 1), true)).toMatchObject({ final_result: { grade: 5 } })
  })
})

it('closes what needs a deck that is missing on this device', () => {
  const open = (module_id: string) => ({
    kind: 'start_module_diagnostic',
    label: '',
    available: true,
    target: { module_id },
  })
  const step = (id: string) => ({ id, kind: 'module', status: 'diagnostic_due', availability: 'available' })
  const route = { program: {}, steps: [step('m1'), step('m2')], primary_action: open('m1'), transition: null }
  const marked = markMissingDecks({
    ...{ route, tests: [], study: { module_id: 'm1' }, unavailableDeckIds: ['d1'] },
    moduleBindings: [
      { id: 'm1', deckId: 'd1' },
      { id: 'm2', deckId: 'd2' },
    ],
  } as unknown as ProgramProjection)
  expect(marked.route.steps.map((each) => each.availability)).toEqual(['missing', 'available'])
  expect(marked).toMatchObject({ study: null, route: { primary_action: { available: false } } })
})
