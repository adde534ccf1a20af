import { expect, it } from 'vitest'
import type { ProgramView } from '@/material/types'
import { programDecks } from './programMaterials'
import { checkFailure, positionLine, positionOf, reviewLabel, topicsOf } from './routeTexts'
import type { ProgramAction, ProgramRoute, ProgramStep, ProgramSubStep } from './types'

const part = (section_key: string, name: string, status: string): ProgramSubStep => ({
  ...{ id: `${section_key} ${name}`, kind: name === 'Тест' ? 'test' : 'learning', section_key, status },
  title: `${section_key} · ${name}`,
})
const module = (id: string, status: string, ...steps: ProgramSubStep[]): ProgramStep => ({
  ...{ id, kind: 'module', order: Number(id) - 1, title: `Модуль ${id}`, status, steps },
})
const steps = [
  module('1', 'completed', part('Клетка', 'Изучение', 'locked')),
  module('2', 'sections_in_progress', part('Ткани', 'Изучение', 'locked'), part('Ткани', 'Тест', 'locked')),
]

it('tells where the learner is', () => {
  const line = (kind: ProgramAction['kind'], module_id?: string, context?: string, questions?: number) => {
    const primary_action = { kind, label: '', available: true, target: { module_id }, context }
    const route = { steps, cycle: { current_module_order: 0 }, primary_action } as unknown as ProgramRoute
    return positionLine(positionOf(route, questions))
  }
  expect([
    line('start_module_diagnostic', '2'),
    line('start_module_program_study', '2'),
    line('resume_module_program_study', '2', 'Ткани · Карточки конспекта'),
    line('resume_required_review', undefined, undefined, 2),
    line('start_final_assessment'),
  ]).toEqual([
    'Прохождение · модуль 2. Модуль 2 · шаг Диагностика',
    'Прохождение · модуль 2. Модуль 2 · секция Ткани · шаг Изучение материала',
    'Прохождение · модуль 2. Модуль 2 · секция Ткани · шаг Заполнение «Моего конспекта»',
    'Прохождение · модуль 1. Модуль 1 · шаг Повторение пройденного · осталось 2 вопроса',
    'Прохождение · шаг Итоговая проверка',
  ])
  expect(steps.map((step) => topicsOf(step)[0]!.status)).toEqual(['completed', 'available'])
})

it('keeps the reviews between topics apart from what is learned', () => {
  const review = { ...part('Клетка', 'Повторение', 'deferred'), checkpoint_id: 'C' }
  const [topic] = topicsOf(module('1', 'sections_in_progress', part('Клетка', 'Изучение', 'completed'), review))
  expect(topic!.status).toBe('completed')
  expect(topic!.reviews.map(({ status }) => reviewLabel(status))).toEqual(['Отложено'])
})

it('names the decks that are elsewhere in their place, and says why', () => {
  const view = {
    program: {
      id: 'P',
      decks: ['a', 'b', 'c', 'notes'].map((id) => ({ id, title: id, status: 'ready' })),
      templateDeckId: 'notes',
    },
    ...{ onlineOnlyDeckIds: ['a'], restoringDeckIds: [], cardsByDeck: {} },
    decks: [{ id: 'b' }, { id: 'notes', isProgramNotes: true }],
  } as unknown as ProgramView
  const decks = programDecks(view)
  expect(decks.map(({ id }) => id)).toEqual(['notes', 'a', 'b', 'c'])
  expect(decks[1]!.description).toBe('Карточек нет на этом устройстве.')
  expect(decks[3]!.description).toBe('Эта колода удалена из вашей библиотеки.')
})

it('bothers nobody with the price of a check that the program pays for', () => {
  const error = { code: 'ai_units_insufficient' }
  expect(checkFailure(error)).toBe('Недостаточно AI-единиц. Следующая выдача указана в балансе.')
  expect(checkFailure(error, true)).toBe('Сервис проверки временно недоступен. Повторите позже.')
})
