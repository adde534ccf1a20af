import { describe, expect, test } from 'vitest'
import { commandEstimate, filterPayments, packageSize, planFeatures, type Payment, type Plan } from './model'

const texts = (plan: Plan) => planFeatures(plan).map(({ strong = '', text = '' }) => strong + text)
const GIB = 1024 ** 3
const plan = (id: string, cards: number | null, questions: number | null, entitlements = {}): Plan => ({
  id,
  currency: 'RUB',
  prices: {},
  features: {
    limits: {
      personal_cards: cards,
      user_recall_items: questions,
      media_storage_bytes: id === 'free' ? GIB / 4 : 5 * GIB,
      catalog_workspace_copies: id === 'free' ? 3 : null,
    },
    entitlements,
  },
})

test('a plan tells what it includes', () => {
  expect(texts(plan('free', 300, 1))).toEqual([
    '50 AI-единиц (≈ 15 запросов) в месяц',
    '300 карточек, созданных вами',
    '1 вопрос для повторения',
    '256 МБ для изображений и файлов',
    'До 3 бесплатных готовых колод можно добавить',
    'Изучение, повторение и тестирование по любому существующему маршруту',
  ])
  expect(texts(plan('pro', null, null, { 'marketplace.submit': true, 'study_routes.custom': true }))).toEqual([
    '250 AI-единиц (≈ 85 запросов) в месяц',
    'Без лимита карточек и вопросов для повторения',
    '5 ГБ для изображений и файлов',
    'Публикация личных колод в Каталоге',
  ])
  expect(texts(plan('max', 500, 22))).toContain('22 вопроса для повторения и 5 ГБ для файлов')
})

describe('an AI package', () => {
  test.each([
    [100, [2, 10], 'Хватит примерно на 10–50 команд AI-помощника. Количество зависит от выбранных команд.'],
    [5, [2, 10], 'Пакета хватит максимум на 2 команды AI-помощника. Количество зависит от выбранных команд.'],
    [21, [1, 1], 'Хватит примерно на 21 команду AI-помощника.'],
    [100, [101, 200], ''],
    [100, [0, 0], ''],
  ])('of %i units with commands for %j', (units, [diagram, table], text) => {
    expect(commandEstimate(units, { suggest_diagram: diagram!, suggest_card_table: table!, other: 1 })).toBe(text)
  })
})

test('sizes of packages are short', () => {
  expect([512, 1.5 * 1024 ** 2, 5 * GIB, 1.25 * GIB].map(packageSize)).toEqual(['512 Б', '1,5 MB', '5 GB', '1,25 GB'])
})

test('payments are filtered by whole days and sorted', () => {
  const payment = (id: string, created_at: string, amount_cents: number, status = 'confirmed') =>
    ({ id, created_at, amount_cents, status }) as Payment
  const all = [
    payment('a', '2026-03-01T00:00:00Z', 300),
    payment('b', '2026-03-02T23:59:59Z', 100),
    payment('c', '2026-03-02T10:00:00Z', 200, 'failed'),
    payment('d', '2026-03-03T00:00:00Z', 400),
  ]
  const ids = (filter = {}) =>
    filterPayments(all, { from: '', to: '', status: '', sort: 'created_at', order: 'desc', ...filter }).map(
      ({ id }) => id,
    )
  expect(ids()).toEqual(['d', 'b', 'c', 'a'])
  expect(ids({ from: '2026-03-02', to: '2026-03-02', sort: 'amount_cents', order: 'asc' })).toEqual(['b', 'c'])
  expect(ids({ status: 'failed' })).toEqual(['c'])
})
