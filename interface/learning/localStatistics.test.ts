import { describe, expect, it } from 'vitest'
import { builtInDeckId } from '@/material/builtInDeck'
import {
  cards,
  filterOptions,
  knownZone,
  overview,
  replayReviews,
  reviewActivity,
  reviewHistory,
  type LearningFigures,
  type StatisticsSource,
} from './localStatistics'
import type { RecallItem } from './reviewAdapter'
import { isoSeconds, ratingNumber, type ReviewRating } from './reviewScheduler'

const now = isoSeconds('2026-03-10T22:30:00Z') // already 11 March in Moscow
const at = (time: string) => isoSeconds(`2026-03-${time}:00Z`)
const rated = (rating: ReviewRating, time: string) => ratingNumber(rating, `2026-03-${time}:00Z`)
const everything = { deckIds: [], folderIds: [], tags: [] }

function recall(id: string, cardId: string, dueAt: string | null, answers: [ReviewRating, string][] = []): RecallItem {
  const answered = answers.length > 0
  const state = {
    version: answers.length,
    state: answered ? ('review' as const) : ('new' as const),
    dueAt,
    stability: answered ? 3 : 0,
    difficulty: 5,
    elapsedDays: 0,
    scheduledDays: 1,
    reps: answers.length,
    lapses: 0,
    lastReviewedAt: answers.at(-1)?.[1] ?? null,
  }
  return {
    id,
    cardId,
    cardTitle: cardId,
    deckTitle: 'Колода',
    prompt: id,
    answer: '',
    recallRevision: 'r',
    state,
    actions: [],
    history: answers.map(([rating, reviewedAt], index) => ({
      id: `${id}-${index}`,
      recallItemId: id,
      reviewedAt,
      rating,
      scheduledDaysBefore: 0,
      scheduledDaysAfter: 1,
      stateBefore: 'new',
      stateAfter: 'review',
      before: null,
    })),
  }
}

const card = (id: string, deckId: string, tags: string[] = [], recallCount = 1) => ({
  id,
  title: id,
  deckId,
  deckTitle: deckId,
  tags,
  createdAt: isoSeconds('2026-03-09T10:00:00Z'),
  recallCount,
})

function source(learning: Partial<LearningFigures> = {}, items: RecallItem[] = []): StatisticsSource {
  const all: LearningFigures = {
    scope: { timezone: 'Europe/Moscow' },
    decks: [
      { id: 'd1', title: 'Первая', kind: 'deck', folderId: 'inner' },
      { id: 'd2', title: 'Вторая', kind: 'deck', folderId: null },
    ],
    cards: [card('c1', 'd1', ['история']), card('c2', 'd2', [], 0)],
    folders: [
      { id: 'outer', parentId: null },
      { id: 'inner', parentId: 'outer' },
    ],
    memberships: [],
    routes: [
      [
        0,
        [
          ['c1', 0, []],
          ['c2', 0, []],
        ],
      ],
    ],
    entries: [],
    testWork: [],
    programs: [],
    libraryDecks: 0,
    pending: 0,
    ...learning,
  }
  return {
    learning: all,
    review: replayReviews({ items, utc: now }),
  }
}

describe('statistics', () => {
  const answered = [
    recall('today', 'c1', '2026-03-10T22:00:00.000Z', [['good', '2026-03-08T10:00:00.000Z']]),
    recall('yesterday', 'c1', '2026-03-10T12:00:00.000Z', [
      ['good', '2026-03-01T10:00:00.000Z'],
      ['hard', '2026-03-09T21:30:00.000Z'],
    ]),
    recall('new', 'c1', null),
  ]

  it('tells due from overdue by the date in the learner’s time zone', () => {
    expect(overview(source({}, answered), everything).review).toMatchObject({
      recallItemsCount: 3,
      dueCount: 2,
      overdueCount: 1,
      newCount: 1,
      difficultLastAnswerCount: 1,
      answersInPeriodCount: 3,
    })
  })

  it('counts items that only this device has rated', () => {
    const { learning } = source()
    const review = replayReviews({
      cards: [
        [
          'c1',
          [
            // by a clock that was set back
            ['due', [rated('again', '03T10:00'), rated('good', '01T10:00')]],
            ['new', []],
          ],
        ],
        // and one that ran ahead
        ['c2', [['known', [rated('easy', '10T10:00'), rated('again', '20T10:00')]]]],
      ],
      utc: now,
    })
    expect(overview({ learning, review }, everything).review).toMatchObject({
      recallItemsCount: 3,
      dueCount: 1,
      newCount: 1,
      difficultLastAnswerCount: 1,
      answersInPeriodCount: 3,
    })
    const { items, summary } = reviewHistory({ learning, review }, everything, ['again', 'easy'])
    expect(summary.total).toBe(2)
    expect(items[1]).toMatchObject({
      reviewedAt: '2026-03-03T10:00:00.000Z',
      recallItem: { id: 'due', prompt: null },
      card: { id: 'c1', title: 'c1' },
      deck: { id: 'd1', title: 'd1' },
    })
  })

  it('counts what the server has counted like what is replayed', () => {
    const { learning } = source()
    const known = replayReviews({
      known: [
        [
          'c1',
          [
            ['today', at('10T22:00'), 0, 2, [rated('good', '08T10:00')]],
            ['yesterday', at('10T12:00'), 0, 1, [rated('good', '01T10:00'), rated('hard', '09T21:30')]],
            ['new', null, 1, null, []],
          ],
        ],
      ],
      utc: now,
    })
    const replayed = source({}, answered)
    expect(overview({ learning, review: known }, everything)).toEqual(overview(replayed, everything))
    const rows = (data: StatisticsSource) =>
      reviewHistory(data, everything, []).items.map(({ id, rating, reviewedAt }) => [id, rating, reviewedAt])
    expect(rows({ learning, review: known })).toEqual(rows(replayed))
  })

  it('filters by folder with its sub-folders, by tag and by period', () => {
    const data = source({}, answered)
    expect(overview(data, { ...everything, folderIds: ['outer'] }).study.cardsCount).toBe(1)
    expect(overview(data, { ...everything, tags: ['история'] }).study.cardsCount).toBe(1)
    const period = { ...everything, from: '2026-03-10', to: '2026-03-12' }
    expect(reviewHistory(data, period, []).items.map((row) => row.id)).toEqual(['yesterday:1'])
    expect(reviewActivity(data, period).days).toMatchObject([
      { date: '2026-03-10', total: 1, level: 1 },
      { date: '2026-03-11', total: 0 },
      { date: '2026-03-12', isFuture: true, total: null },
    ])
  })

  it('offers the decks of a program only if their cards are counted', () => {
    const decks = ['d1', 'empty', 'd2', 'program'].map((id) => ({ id, title: id, kind: 'deck', folderId: null }))
    const ofProgram = ['d2', 'program'].map((id) => ({ id, tags: [] }))
    const data = source({ decks, programs: [{ folderId: null, timezone: null, decks: ofProgram, cycles: [] }] })
    expect(filterOptions(data).decks.map(({ id }) => id)).toEqual(['d1', 'empty', 'd2'])
  })

  it('counts the cards that the learner has made, not those that came with the application', () => {
    const decks = [{ id: builtInDeckId, title: '', kind: 'deck', folderId: null }]
    const data = source({ decks, cards: [card('c3', builtInDeckId)] })
    const day = { ...everything, from: '2026-03-09', to: '2026-03-09' }
    expect(reviewActivity(data, day).days[0]?.cardsCreated).toBe(0)
    expect(reviewActivity(source(), day).days[0]?.cardsCreated).toBe(2)
  })

  it.each([
    // with its change to summer time
    ['America/New_York', ['08T04:59:59', '08T05:00:00', '09T03:59:59', '09T04:00:00', '10T03:59:59', '10T04:00:00']],
    ['Europe/Moscow', ['07T20:59:59', '07T21:00:00', '08T20:59:59', '08T21:00:00', '09T20:59:59', '09T21:00:00']],
    ['UTC', ['07T23:59:59', '08T00:00:00', '08T23:59:59', '09T00:00:00', '09T23:59:59', '10T00:00:00']],
  ])('counts the days of %s from midnight to midnight', (timezone, times) => {
    const item = recall(
      ...(['i', 'c1', null] as const),
      times.map((time) => ['good', `2026-03-${time}.000Z`]),
    )
    const data = source({ scope: { timezone } }, [item])
    const { days } = reviewActivity(data, { ...everything, from: '2026-03-07', to: '2026-03-10' })
    expect(days.map((day) => day.total)).toEqual([1, 2, 2, 1])
  })

  it('counts what is open now, and every day on which a route was studied', () => {
    const data = source({
      routes: [
        [
          0,
          [
            ['c1', 1, [at('08T10:00'), at('09T10:00')]],
            ['c2', 0, [at('09T10:00')]],
          ],
        ],
      ],
    })
    expect(overview(data, everything).study).toMatchObject({
      completedRoutesCount: 0,
      openedRouteItemsCount: 1,
      unopenedRouteItemsCount: 1,
    })
    expect(cards(data, everything, 'unopened_route_items').items.map((row) => row.id)).toEqual(['c2'])
    const { days } = reviewActivity(data, { ...everything, from: '2026-03-07', to: '2026-03-10' })
    expect(days.map((day) => day.studyItemsOpened)).toEqual([0, 1, 2, 0])
  })

  it('pages through every card once', () => {
    const data = source({ cards: Array.from({ length: 65 }, (_, n) => card(`c${n}`, 'd1')) })
    const seen: string[] = []
    for (let cursor: string | null | undefined; cursor !== null;) {
      const page = cards(data, everything, 'with_recall_items', cursor)
      seen.push(...page.items.map((row) => row.id))
      cursor = page.nextCursor
    }
    expect(new Set(seen).size).toBe(65)
    expect(seen).toHaveLength(65)
  })
})

it('an unknown time zone keeps no statistics away', () => {
  expect(knownZone('Asia/Tokyo')).toBe('Asia/Tokyo')
  expect(knownZone('Etc/Unknown')).toBe(Intl.DateTimeFormat().resolvedOptions().timeZone)
})
