import type { LocationQuery } from 'vue-router'
import type { ActivityDay, CardSegment, StatisticsFilter } from '../localStatistics'
import { cardSegments } from '../localStatistics'
import type { ReviewRating } from '../reviewScheduler'

export type DatedFilter = StatisticsFilter & { from: string; to: string }
export type StatisticsView = 'overview' | 'cards' | 'history' | 'tests' | 'ai'

export const MAXIMUM_DAYS = 366

export const ratingLabels: Record<ReviewRating, string> = {
  again: 'Снова',
  hard: 'Трудно',
  good: 'Хорошо',
  easy: 'Легко',
}

interface SegmentTexts {
  title: string
  label: string
  group: 'review' | 'material'
}
export const segments: Record<CardSegment, SegmentTexts> = {
  due_recall_items: { title: 'Карточки к повторению', label: 'К повторению', group: 'review' },
  overdue_recall_items: { title: 'Карточки с просроченными вопросами', label: 'Просрочено', group: 'review' },
  new_recall_items: { title: 'Карточки с новыми вопросами', label: 'Новые', group: 'review' },
  difficult_last_answer: { title: 'Карточки со сложным последним ответом', label: 'Сложные', group: 'review' },
  opened_route_items: { title: 'Карточки открытых шагов', label: 'Открытые шаги', group: 'material' },
  unopened_route_items: { title: 'Карточки неоткрытых шагов', label: 'Неоткрытые шаги', group: 'material' },
  with_recall_items: { title: 'Карточки с вопросами', label: 'С вопросами', group: 'material' },
  without_recall_items: { title: 'Карточки без вопросов', label: 'Без вопросов', group: 'material' },
}

/* ---- Dates: calendar days as "YYYY-MM-DD" ---- */

export function localDate(moment = new Date()): string {
  const two = (value: number) => String(value).padStart(2, '0')
  return `${moment.getFullYear()}-${two(moment.getMonth() + 1)}-${two(moment.getDate())}`
}

const utc = (date: string) => Date.parse(`${date}T00:00:00Z`)
export const addDays = (date: string, days: number) =>
  new Date(utc(date) + days * 86_400_000).toISOString().slice(0, 10)
export const daysBetween = (from: string, to: string) => Math.round((utc(to) - utc(from)) / 86_400_000) + 1

function isDate(text: unknown): text is string {
  if (typeof text !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(text)) return false
  const time = utc(text)
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(text)
}

/** A period of one day or more, and never longer than the charts can tell. */
function checkedPeriod(from: string, to: string) {
  const end = to < from ? from : to
  const shortened = daysBetween(from, end) > MAXIMUM_DAYS
  return { from: shortened ? addDays(end, 1 - MAXIMUM_DAYS) : from, to: end, shortened }
}

/* ---- The address of the screen ---- */

export interface StatisticsPlace {
  filter: DatedFilter
  view: StatisticsView
  rating?: ReviewRating
  segment: CardSegment
  /** Which requests to the assistant are listed. */
  ai?: { status?: string; type?: string; page?: number }
  shortened: boolean
}

export function readPlace(query: LocationQuery, cardsRoute: boolean, today: string): StatisticsPlace {
  const text = (name: string) => {
    const value = query[name]
    return (Array.isArray(value) ? value[0] : value) ?? undefined
  }
  const from = text('from')
  const to = text('to')
  const { shortened, ...period } = checkedPeriod(isDate(from) ? from : addDays(today, -29), isDate(to) ? to : today)
  const deck = text('deck_ids')
  const rating = text('rating')
  const segment = cardSegments.find((each) => each === text('segment'))
  const view = text('view')
  const tab = text('tab')
  const history = tab === 'tests' || tab === 'ai' ? tab : 'history'
  const direct = view === 'cards' || view === 'tests' || view === 'ai' ? view : 'overview'
  const shown = cardsRoute ? 'cards' : view === 'history' ? history : direct
  const page = Number(text('page'))
  return {
    filter: { deckIds: deck ? [deck] : [], folderIds: [], tags: [], ...period },
    view: shown,
    rating: rating && rating in ratingLabels ? (rating as ReviewRating) : undefined,
    segment: segment ?? 'due_recall_items',
    ...(shown === 'ai' && {
      ai: {
        ...(text('status') && { status: text('status') }),
        ...(text('type') && { type: text('type') }),
        ...(Number.isInteger(page) && page > 1 && { page }),
      },
    }),
    shortened,
  }
}

export function placeQuery({ filter, view, rating, segment, ai }: Omit<StatisticsPlace, 'shortened'>) {
  return {
    ...(filter.deckIds[0] && { deck_ids: filter.deckIds[0] }),
    from: filter.from,
    to: filter.to,
    ...(view === 'cards' && { view, segment }),
    ...(view === 'history' && { view, tab: 'review', ...(rating && { rating }) }),
    ...(view === 'tests' && { view: 'history', tab: 'tests' }),
    ...(view === 'ai' && {
      view: 'history',
      tab: 'ai',
      ...(ai?.status && { status: ai.status }),
      ...(ai?.type && { type: ai.type }),
      ...(ai?.page && { page: String(ai.page) }),
    }),
  }
}

/* ---- Figures ---- */

const active = (day: ActivityDay) => (day.total ?? 0) > 0

/** `before` the given days there were so many active ones without a gap. */
export function streaks(days: ActivityDay[], today: string, before = 0) {
  const past = days.filter((day) => !day.isFuture && day.date <= today)
  let longest = 0
  let run = before
  for (const day of past) {
    run = active(day) ? run + 1 : 0
    longest = Math.max(longest, run)
  }
  const last = past.at(-1)
  // Today isn't over: an empty one doesn't break the streak yet.
  const counted = last?.date === today && !active(last) ? past.slice(0, -1) : past
  const alive = last && (last.date === today || last.date === addDays(today, -1))
  const gap = counted.findLastIndex((day) => !active(day))
  const current = counted.length - 1 - gap + (gap < 0 ? before : 0)
  return { activeDays: past.filter(active).length, longest, current: alive ? current : 0 }
}

export const share = (part: number, whole: number) => (whole > 0 ? Math.min(100, Math.round((part / whole) * 100)) : 0)

export interface SeriesEntry {
  date: string
  answers: number
  steps: number
}

/** Days, or weeks from Monday where days would be too many to tell apart. */
export function activitySeries(days: ActivityDay[]): SeriesEntry[] {
  const past = days.filter((day) => !day.isFuture)
  const entries = new Map<string, SeriesEntry>()
  for (const { date, reviewAnswers, studyItemsOpened } of past) {
    const monday = addDays(date, -((new Date(utc(date)).getUTCDay() + 6) % 7))
    const key = past.length > 62 ? monday : date
    const entry = entries.get(key) ?? { date: key, answers: 0, steps: 0 }
    entry.answers += reviewAnswers ?? 0
    entry.steps += studyItemsOpened ?? 0
    entries.set(key, entry)
  }
  return [...entries.values()]
}
