import { describe, expect, it } from 'vitest'
import type { LocationQuery } from 'vue-router'
import type { ActivityDay } from '../localStatistics'
import { activitySeries, addDays, placeQuery, readPlace, streaks } from './model'

const days = (from: string, totals: number[]) =>
  totals.map((total, index) => {
    const day = { date: addDays(from, index), isFuture: false, total, reviewAnswers: total, studyItemsOpened: 1 }
    return { ...day, level: Math.min(total, 4), cardsCreated: 0, recallItemsCreated: null } satisfies ActivityDay
  })

describe('the address of the statistics', () => {
  it.each([
    [{ from: '2025-01-01', to: '2026-06-30' }, '2025-06-30', '2026-06-30', true],
    [{ from: '2026-03-05', to: '2026-03-01' }, '2026-03-05', '2026-03-05', false],
    [{ from: '2026-02-30', to: 'soon' }, '2026-02-09', '2026-03-10', false],
  ])('reads %o as a period that can be shown', (query, from, to, shortened) => {
    expect(readPlace(query, false, '2026-03-10')).toMatchObject({ filter: { from, to }, shortened })
  })

  it('leads back to the same place', () => {
    const queries: LocationQuery[] = [
      { view: 'cards', segment: 'with_recall_items' },
      { view: 'history', tab: 'tests' },
      { view: 'history', rating: 'hard' },
      { view: 'history', tab: 'ai', status: 'failed', page: '2' },
    ]
    for (const query of queries) {
      const place = readPlace({ deck_ids: 'd', ...query }, false, '2026-03-10')
      expect(readPlace(placeQuery(place), false, '2026-03-10')).toEqual(place)
    }
  })
})

describe('activity', () => {
  it.each([
    [[1, 1, 0, 1, 1, 0], { current: 2, longest: 2, activeDays: 4 }],
    [[1, 1, 1, 0, 0, 0], { current: 0, longest: 3, activeDays: 3 }],
    [[0, 0, 0, 0, 1, 1], { current: 2, longest: 2, activeDays: 2 }],
  ])('counts the streaks of %o', (totals, expected) => {
    expect(streaks(days('2026-03-05', totals), '2026-03-10')).toEqual(expected)
  })

  it('has no current streak when the last day is long past', () => {
    expect(streaks(days('2026-03-05', [1, 1]), '2026-03-10').current).toBe(0)
    // Begun before the chosen period
    expect(streaks(days('2026-03-09', [1, 0]), '2026-03-10', 40)).toMatchObject({ current: 41, longest: 41 })
  })

  it('sums by weeks from Monday once there are more than 62 days', () => {
    expect(activitySeries(days('2026-01-01', Array(62).fill(1)))).toHaveLength(62)
    const weeks = activitySeries(days('2026-01-01', Array(63).fill(1)))
    expect(weeks[0]).toEqual({ date: '2025-12-29', answers: 4, steps: 4 })
    expect(weeks.reduce((sum, week) => sum + week.answers, 0)).toBe(63)
  })
})
