import type { RatingStep, ReviewRating, ReviewStateName, TimelineEntry } from './reviewScheduler'
import { isFromFuture, isoSeconds, replayRatings, replayReviewState, secondsIso } from './reviewScheduler'
import type { RecallItem } from './reviewAdapter'
import { testView, type TestState, type TestView } from './testEngine'
import { testFromEntry, type TestEntry } from './testsAdapter'

// Every figure of the statistics screen, from the raw material that the native half answers. Nothing here reads a
// clock or asks for data.

export interface StatisticsFilter {
  deckIds: string[]
  folderIds: string[]
  tags: string[]
  /** Calendar dates, both inclusive. */
  from?: string
  to?: string
}

export interface LearningFigures {
  scope: { timezone: string | null; extendedHistory?: number | boolean; latestCompletedId?: string | null } | null
  decks: { id: string; title: string; kind: string; folderId: string | null }[]
  cards: {
    id: string
    title: string
    deckId: string
    deckTitle: string | null
    tags: string[]
    createdAt: number
    recallCount: number
  }[]
  folders: { id: string; parentId: string | null }[]
  memberships: { id: string; cardIds: string[] }[]
  routes: { id: string; items: { id: string; cardId: string }[] }[]
  entries: { id: string; kind: string; deckId: string; data: Record<string, unknown> }[]
  studyWork: {
    routeId: string
    completedAt: string | null
    /** When the items of the route were opened, by their ids. */
    opened: Record<string, string>
  }[]
  /** The same of the runs that the server has. */
  runOpenings?: Record<string, string>[]
  testWork: { deckId: string; deckTitle?: string | null; state: TestState }[]
  programs: {
    folderId: string | null
    timezone: string | null
    decks: { id: string; tags: string[] }[]
    cycles: { started_at: string | null; completed_at: string | null; status: string }[]
  }[]
  libraryDecks: number
  pending: number
}

/** [card, deck, [item, seconds, grade, seconds, grade, …], …] */
type CardRatings = [card: string, deck: string, ...items: [id: string, ...ratings: number[]][]]

/** [item, card, deck, due, new, last grade, then six numbers for each answer: see `RatingStep`] */
type KnownItem = [
  ...item: [id: string, card: string, deck: string, dueAt: number | null, isNew: 0 | 1, last: number],
  ...answers: number[],
]

export interface ReviewAnswer {
  utc: number
  /** Without an account nothing but the ratings given here tells how well an item is known. */
  cards?: CardRatings[]
  /** What the server has counted. */
  known?: KnownItem[]
  /** What it has yet to count, to be replayed. */
  items?: RecallItem[]
}

interface ReviewedItem {
  id: string
  cardId: string
  deckId: string | null
  /** Only items that the native half had to enrich come with their texts. */
  cardTitle: string | null
  deckTitle: string | null
  prompt: string | null
  dueAt: number | null
  isNew: boolean
  isDifficult: boolean
  answers: RatingStep[]
}

export interface ReviewFigures {
  items: ReviewedItem[]
  utc: number
}

export interface StatisticsSource {
  learning: LearningFigures
  review: ReviewFigures
}

export type RatingCounts = Record<ReviewRating, number>

export interface HistoryRow {
  id: string
  rating: ReviewRating
  reviewedAt: string
  recallItem: { id: string; prompt: string | null }
  card: { id: string; title: string }
  deck: { id: string | null; title: string }
  scheduledDaysBefore: number
  scheduledDaysAfter: number
  stateBefore: ReviewStateName
  stateAfter: ReviewStateName
}

export const cardSegments = [
  'due_recall_items',
  'overdue_recall_items',
  'new_recall_items',
  'difficult_last_answer',
  'opened_route_items',
  'unopened_route_items',
  'with_recall_items',
  'without_recall_items',
] as const
export type CardSegment = (typeof cardSegments)[number]

const cardPage = 30
const testPage = 20

const noRatings = (): RatingCounts => ({ again: 0, hard: 0, good: 0, easy: 0 })

/** The web view knows neither the name of every zone nor always where the device is. */
export function knownZone(zone: string | null): string | null {
  const isKnown = (name: string) => {
    try {
      return Boolean(new Intl.DateTimeFormat('en', { timeZone: name }))
    } catch {
      return false
    }
  }
  return zone && ([zone, Intl.DateTimeFormat().resolvedOptions().timeZone].find(isKnown) ?? 'UTC')
}

/** Every figure asks for the same dates again. */
const calendars = new Map<string, (seconds: number) => string>()

/** Answers the calendar date of a moment in a time zone, as "YYYY-MM-DD". */
export function calendar(timeZone: string | null | undefined) {
  const zone = timeZone || 'UTC'
  let dateOf = calendars.get(zone)
  if (!dateOf) calendars.set(zone, (dateOf = newCalendar(zone)))
  return dateOf
}

const daySeconds = 86_400

function newCalendar(timeZone: string) {
  const format = new Intl.DateTimeFormat('en', {
    timeZone,
    hourCycle: 'h23',
    ...{ year: 'numeric', month: 'numeric', day: 'numeric', hour: 'numeric', minute: 'numeric', second: 'numeric' },
  })
  /** How far the zone's clocks are ahead. */
  const offsetAt = (seconds: number) => {
    const parts = Object.fromEntries(format.formatToParts(seconds * 1000).map(({ type, value }) => [type, +value]))
    const { year, month, day, hour, minute, second } = parts as Record<string, number>
    return Date.UTC(year!, month! - 1, day, hour, minute, second) / 1000 - seconds
  }
  const dateAt = (local: number) => secondsIso(local).slice(0, 10)
  // Asking the engine for each of a hundred thousand answers would take most of the screen's time.
  const days = remembered((day) => {
    const start = day * daySeconds
    const offset = offsetAt(start)
    const changes = offset !== offsetAt(start + daySeconds) // to or from summer time
    const midnight = offset > 0 ? start + daySeconds - offset : start - offset
    return { changes, midnight, before: dateAt(midnight + offset - 1), after: dateAt(midnight + offset) }
  })
  return (seconds: number) => {
    const { changes, midnight, before, after } = days(Math.floor(seconds / daySeconds))
    if (changes) return dateAt(seconds + offsetAt(seconds))
    return seconds < midnight ? before : after
  }
}

function remembered<Value>(find: (day: number) => Value) {
  const known = new Map<number, Value>()
  return (day: number) => {
    let value = known.get(day)
    if (value === undefined) known.set(day, (value = find(day)))
    return value
  }
}

const within = (date: string, { from, to }: StatisticsFilter) => (!from || date >= from) && (!to || date <= to)

const newestFirst =
  <Row>(time: (row: Row) => number, id: (row: Row) => string) =>
  (a: Row, b: Row) =>
    time(b) - time(a) || (id(a) < id(b) ? 1 : -1)

function pageAfter<Row extends { id: string }>(rows: Row[], cursor: string | null | undefined, size: number) {
  const start = cursor ? rows.findIndex((row) => row.id === cursor) + 1 : 0
  const items = rows.slice(start, start + size)
  return { items, nextCursor: start + size < rows.length ? items.at(-1)!.id : null }
}

function filteredDecks({ decks, folders }: LearningFigures, filter: StatisticsFilter) {
  const parents = new Map(folders.map((folder) => [folder.id, folder.parentId]))
  const inFolders = (folderId: string | null) => {
    const seen = new Set<string>()
    for (let id = folderId; id && !seen.has(id); id = parents.get(id) ?? null) {
      if (filter.folderIds.includes(id)) return true
      seen.add(id)
    }
    return false
  }
  return decks.filter(
    (deck) =>
      (!filter.deckIds.length || filter.deckIds.includes(deck.id)) &&
      (!filter.folderIds.length || inFolders(deck.folderId)),
  )
}

function filteredCards(learning: LearningFigures, filter: StatisticsFilter) {
  const decks = new Set(filteredDecks(learning, filter).map((deck) => deck.id))
  const members = new Set(learning.memberships.filter(({ id }) => decks.has(id)).flatMap(({ cardIds }) => cardIds))
  return learning.cards.filter(
    (card) =>
      (decks.has(card.deckId) || members.has(card.id)) &&
      (!filter.tags.length || card.tags.some((tag) => filter.tags.includes(tag))),
  )
}

interface ItemFigures {
  active: number
  due: number
  overdue: number
  fresh: number
  difficult: number
}

const isLater = (a: TimelineEntry, b: TimelineEntry) =>
  isoSeconds(a.reviewedAt) - isoSeconds(b.reviewedAt) ||
  ((a.order ?? '') === (b.order ?? '') ? (a.id > b.id ? 1 : -1) : (a.order ?? '') > (b.order ?? '') ? 1 : -1)

const isHard = (rating: ReviewRating | undefined) => rating === 'again' || rating === 'hard'

function replayItem(item: RecallItem): ReviewedItem {
  const { state, history } = replayReviewState(item)
  const last = history.reduce<TimelineEntry | undefined>(
    (latest, entry) => (!latest || isLater(entry, latest) > 0 ? entry : latest),
    undefined,
  )
  return {
    id: item.id,
    cardId: item.cardId,
    deckId: item.sourceDeckId ?? null,
    cardTitle: item.cardTitle,
    deckTitle: item.deckTitle,
    prompt: item.prompt,
    dueAt: state.dueAt === null ? null : isoSeconds(state.dueAt),
    isNew: state.state === 'new' && state.reps === 0 && state.lastReviewedAt === null,
    isDifficult: isHard(last?.rating),
    answers: history.map(
      ({ rating, reviewedAt, scheduledDaysBefore, scheduledDaysAfter, stateBefore, stateAfter }) => ({
        seconds: isoSeconds(reviewedAt),
        rating,
        scheduledDaysBefore,
        scheduledDaysAfter,
        stateBefore,
        stateAfter,
      }),
    ),
  }
}

const gradeNames = ['again', 'hard', 'good', 'easy'] as const
const stateNames = ['new', 'learning', 'review', 'relearning'] as const
const answerLength = 6

// By their places: taking a hundred thousand answers apart with patterns and spreads would take several times as long.
function knownItem(row: KnownItem): ReviewedItem {
  const number = (at: number) => row[at] as number
  const answers: RatingStep[] = []
  for (let at = 6; at < row.length; at += answerLength) {
    answers.push({
      seconds: number(at),
      rating: gradeNames[number(at + 1) - 1]!,
      scheduledDaysBefore: number(at + 2),
      scheduledDaysAfter: number(at + 3),
      stateBefore: stateNames[number(at + 4)]!,
      stateAfter: stateNames[number(at + 5)]!,
    })
  }
  const [id, cardId, deckId, dueAt, isNew, last] = row
  return {
    id,
    cardId,
    deckId,
    cardTitle: null,
    deckTitle: null,
    prompt: null,
    dueAt,
    isNew: isNew === 1,
    isDifficult: isHard(gradeNames[last - 1]),
    answers,
  }
}

function replayCards(cards: CardRatings[], utc: number): ReviewedItem[] {
  return cards.flatMap(([cardId, deckId, ...items]) => {
    return items.map(([id, ...numbers]): ReviewedItem => {
      const ratings = []
      for (let at = 0; at < numbers.length; at += 2) {
        if (isFromFuture(numbers[at]!, utc)) continue
        ratings.push({ seconds: numbers[at]!, rating: gradeNames[numbers[at + 1]! - 1]! })
      }
      ratings.sort((a, b) => a.seconds - b.seconds) // a clock may have been set back
      const { steps, dueAt } = replayRatings(ratings)
      return {
        id,
        cardId,
        deckId,
        cardTitle: null,
        deckTitle: null,
        prompt: null,
        dueAt,
        isNew: !steps.length,
        isDifficult: isHard(steps.at(-1)?.rating),
        answers: steps,
      }
    })
  })
}

/** Replays every answer: most of the work, and all figures of a screen begin with it. */
export function replayReviews({ utc, cards = [], known = [], items = [] }: ReviewAnswer) {
  const read = [...replayCards(cards, utc), ...known.map(knownItem), ...items.map(replayItem)]
  return { items: read, utc } satisfies ReviewFigures
}

function countReviews({ learning, review }: StatisticsSource, filter: StatisticsFilter) {
  const cardIds = new Set(filteredCards(learning, filter).map((card) => card.id))
  const dateOf = calendar(learning.scope?.timezone)
  const today = dateOf(review.utc)
  const cards = new Map<string, ItemFigures>()
  const total: ItemFigures = { active: 0, due: 0, overdue: 0, fresh: 0, difficult: 0 }
  const ratings = noRatings()
  const days = new Map<string, number>()

  for (const item of review.items) {
    if (!cardIds.has(item.cardId)) continue
    const { dueAt } = item
    let card = cards.get(item.cardId)
    if (!card) cards.set(item.cardId, (card = { active: 0, due: 0, overdue: 0, fresh: 0, difficult: 0 }))
    for (const figures of [card, total]) {
      figures.active += 1
      if (dueAt !== null && dueAt <= review.utc) figures.due += 1
      if (dueAt !== null && dateOf(dueAt) < today) figures.overdue += 1
      if (item.isNew) figures.fresh += 1
      if (item.isDifficult) figures.difficult += 1
    }
    for (const answer of item.answers) {
      const date = dateOf(answer.seconds)
      days.set(date, (days.get(date) ?? 0) + 1)
      if (within(date, filter)) ratings[answer.rating] += 1
    }
  }
  return { cards, total, ratings, days, today, dateOf }
}

type CountedReviews = ReturnType<typeof countReviews>
const counted = new WeakMap<StatisticsSource, { key: string; figures: CountedReviews }>()

/** A screen's summary and activity need the same counts: going through all answers is done once for both. */
function reviewFigures(source: StatisticsSource, filter: StatisticsFilter): CountedReviews {
  const key = JSON.stringify(filter)
  let latest = counted.get(source)
  if (latest?.key !== key) counted.set(source, (latest = { key, figures: countReviews(source, filter) }))
  return latest.figures
}

function routeProgress({ entries, studyWork }: LearningFigures) {
  const completed = new Map<string, boolean>()
  const opened = new Set<string>()
  for (const { kind, data } of entries) {
    if (kind === 'route_progress') completed.set(String(data.routeId), Boolean(data.completedAt))
    if (kind === 'route_item_progress' && data.openedAt) opened.add(String(data.routeItemId))
  }
  for (const run of studyWork) {
    completed.set(run.routeId, Boolean(run.completedAt))
    for (const item in run.opened) opened.add(item)
  }
  return { completed, opened }
}

/** When each route item was opened, in every run: who studies a route again has learned on both days. */
function openingsOf({ entries, studyWork, runOpenings = [] }: LearningFigures) {
  const openings = new Map<string, Set<number>>()
  const add = (item: string, at: string) => {
    const known = openings.get(item)
    if (known) known.add(isoSeconds(at))
    else openings.set(item, new Set([isoSeconds(at)]))
  }
  for (const { kind, data } of entries) {
    if (kind === 'route_item_progress' && data.openedAt) add(String(data.routeItemId), String(data.openedAt))
  }
  for (const opened of [...runOpenings, ...studyWork.map((run) => run.opened)]) {
    for (const item in opened) add(item, opened[item]!)
  }
  return openings
}

/** Programs write their times as "2026-03-01 10:00:00.000", meaning UTC. */
const programSeconds = (text: string) =>
  Math.floor(
    Date.parse(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d(\.\d+)?$/.test(text) ? `${text.replace(' ', 'T')}Z` : text) / 1000,
  )

function programFigures(learning: LearningFigures, filter: StatisticsFilter) {
  const narrowed = filter.deckIds.length > 0 || filter.tags.length > 0
  const folders = new Set(
    learning.folders
      .filter((folder) => {
        const self = { ...learning, decks: [{ id: '', title: '', kind: '', folderId: folder.id }] }
        return filteredDecks(self, { ...filter, deckIds: [] }).length > 0
      })
      .map((folder) => folder.id),
  )
  const chosen = learning.programs.filter(
    (program) =>
      (!filter.folderIds.length || (program.folderId !== null && folders.has(program.folderId))) &&
      (!narrowed ||
        program.decks.some(
          (deck) =>
            (!filter.deckIds.length || filter.deckIds.includes(deck.id)) &&
            (!filter.tags.length || deck.tags.some((tag) => filter.tags.includes(tag))),
        )),
  )
  let startedCycles = 0
  let completedCycles = 0
  for (const program of chosen) {
    const dateOf = calendar(program.timezone)
    for (const cycle of program.cycles) {
      if (cycle.started_at && within(dateOf(programSeconds(cycle.started_at)), filter)) startedCycles += 1
      const completedAt = cycle.status === 'completed' ? cycle.completed_at : null
      if (completedAt && within(dateOf(programSeconds(completedAt)), filter)) completedCycles += 1
    }
  }
  return { downloaded: chosen.length, startedCycles, completedCycles }
}

export function overview(source: StatisticsSource, filter: StatisticsFilter) {
  const { learning } = source
  const cards = filteredCards(learning, filter)
  const cardIds = new Set(cards.map((card) => card.id))
  const { completed, opened } = routeProgress(learning)
  const routes = learning.routes.filter((route) => route.items.some((item) => cardIds.has(item.cardId)))
  const routeItems = routes.flatMap((route) => route.items.filter((item) => cardIds.has(item.cardId)))
  const openedCount = routeItems.filter((item) => opened.has(item.id)).length
  const completedRoutes = routes.filter((route) => completed.get(route.id)).length
  const withRecall = cards.filter((card) => card.recallCount > 0).length
  const coveredDecks = filteredDecks(learning, filter).length
  const { total, ratings } = reviewFigures(source, filter)
  return {
    coveredDecks,
    libraryDecks: filter.deckIds.length || Math.max(learning.libraryDecks, coveredDecks),
    pending: learning.pending,
    timezone: learning.scope?.timezone ?? learning.programs[0]?.timezone ?? 'UTC',
    study: {
      cardsCount: cards.length,
      routeItemsCount: routeItems.length,
      openedRouteItemsCount: openedCount,
      unopenedRouteItemsCount: routeItems.length - openedCount,
      routesCount: routes.length,
      completedRoutesCount: completedRoutes,
      incompleteRoutesCount: routes.length - completedRoutes,
      cardsWithRecallItemsCount: withRecall,
      cardsWithoutRecallItemsCount: cards.length - withRecall,
    },
    programs: programFigures(learning, filter),
    review: {
      answersInPeriodCount: ratings.again + ratings.hard + ratings.good + ratings.easy,
      ratings,
      recallItemsCount: total.active,
      dueCount: total.due,
      overdueCount: total.overdue,
      newCount: total.fresh,
      difficultLastAnswerCount: total.difficult,
    },
  }
}
export type StatisticsOverview = ReturnType<typeof overview>

export function cards(
  source: StatisticsSource,
  filter: StatisticsFilter,
  segment: CardSegment,
  cursor?: string | null,
) {
  const { learning } = source
  const chosen = filteredCards(learning, filter)
  const figures = reviewFigures(source, filter).cards
  const { opened } = routeProgress(learning)
  const openedCards = new Set<string>()
  const unopenedCards = new Set<string>()
  for (const item of learning.routes.flatMap((route) => route.items)) {
    ;(opened.has(item.id) ? openedCards : unopenedCards).add(item.cardId)
  }
  const belongs: Record<CardSegment, (card: (typeof chosen)[number]) => boolean> = {
    due_recall_items: (card) => Boolean(figures.get(card.id)?.due),
    overdue_recall_items: (card) => Boolean(figures.get(card.id)?.overdue),
    new_recall_items: (card) => Boolean(figures.get(card.id)?.fresh),
    difficult_last_answer: (card) => Boolean(figures.get(card.id)?.difficult),
    opened_route_items: (card) => openedCards.has(card.id),
    unopened_route_items: (card) => unopenedCards.has(card.id),
    with_recall_items: (card) => card.recallCount > 0,
    without_recall_items: (card) => card.recallCount === 0,
  }
  const ofReview = cardSegments.indexOf(segment) < 4
  const rows = chosen
    .filter(belongs[segment])
    .sort(
      newestFirst(
        (card) => card.createdAt,
        (card) => card.id,
      ),
    )
    .map((card) => ({
      id: card.id,
      title: card.title,
      deck: { id: card.deckId, title: card.deckTitle || 'Колода' },
      tags: card.tags.map((tag) => ({ title: tag, normalizedTitle: tag })),
      segment,
      activeRecallItemsCount: card.recallCount,
      dueRecallItemsCount: ofReview ? (figures.get(card.id)?.due ?? 0) : null,
      overdueRecallItemsCount: ofReview ? (figures.get(card.id)?.overdue ?? 0) : null,
    }))
  return pageAfter(rows, cursor, cardPage)
}

export function reviewHistory(
  source: StatisticsSource,
  filter: StatisticsFilter,
  chosenRatings: ReviewRating[],
  cursor?: string | null,
) {
  const { learning, review } = source
  const cardIds = new Set(filteredCards(learning, filter).map((card) => card.id))
  const dateOf = calendar(learning.scope?.timezone)
  const rows = review.items
    .filter((item) => cardIds.has(item.cardId))
    .flatMap((item) => item.answers.map((answer, index) => ({ id: `${item.id}:${index}`, item, answer })))
    .filter(
      ({ answer }) =>
        (!chosenRatings.length || chosenRatings.includes(answer.rating)) && within(dateOf(answer.seconds), filter),
    )
    .sort(
      newestFirst(
        (row) => row.answer.seconds,
        (row) => row.id,
      ),
    )
  const ratings = noRatings()
  for (const { answer } of rows) ratings[answer.rating] += 1
  const { items, nextCursor } = pageAfter(rows, cursor, cardPage)
  const known = new Map(learning.cards.map((card) => [card.id, card]))
  return {
    items: items.map((row) => historyRow(row, known.get(row.item.cardId))),
    nextCursor,
    summary: { total: rows.length, ratings },
  }
}

const historyRow = (
  { id, item, answer: { seconds, ...answer } }: { id: string; item: ReviewedItem; answer: RatingStep },
  card?: LearningFigures['cards'][number],
): HistoryRow => ({
  id,
  ...answer,
  reviewedAt: secondsIso(seconds),
  recallItem: { id: item.id, prompt: item.prompt },
  card: { id: item.cardId, title: (item.cardTitle ?? card?.title) || 'Карточка' },
  deck: { id: item.deckId, title: (item.deckTitle ?? card?.deckTitle) || 'Колода' },
})

const dateBeside = (date: string, days: 1 | -1) =>
  secondsIso(isoSeconds(`${date}T00:00:00Z`) + days * daySeconds).slice(0, 10)

export function reviewActivity(source: StatisticsSource, filter: StatisticsFilter & { from: string; to: string }) {
  const { learning } = source
  const chosen = filteredCards(learning, filter)
  const cardIds = new Set(chosen.map((card) => card.id))
  const { days: answers, today, dateOf } = reviewFigures(source, filter)

  const count = (days: Map<string, number>, seconds: number) => {
    const date = dateOf(seconds)
    days.set(date, (days.get(date) ?? 0) + 1)
  }
  const created = new Map<string, number>()
  for (const card of chosen) count(created, card.createdAt)
  const openedItems = new Map<string, number>()
  const openings = openingsOf(learning)
  for (const item of learning.routes.flatMap((route) => route.items)) {
    if (!cardIds.has(item.cardId)) continue
    for (const seconds of openings.get(item.id) ?? []) count(openedItems, seconds)
  }

  const days = []
  for (let date = filter.from; date <= filter.to; date = dateBeside(date, 1)) {
    const isFuture = date > today
    const total = isFuture ? null : (answers.get(date) ?? 0)
    days.push({
      date,
      isFuture,
      reviewAnswers: total,
      total,
      level: total === null ? null : Math.min(total, 4),
      studyItemsOpened: isFuture ? null : (openedItems.get(date) ?? 0),
      cardsCreated: isFuture ? null : (created.get(date) ?? 0),
      recallItemsCreated: null,
    })
  }
  // A series may have begun long before the chosen period.
  let activeBefore = 0
  for (let date = dateBeside(filter.from, -1); answers.has(date); date = dateBeside(date, -1)) activeBefore += 1
  return { from: filter.from, to: filter.to, today, days, activeBefore }
}
export type ReviewActivity = ReturnType<typeof reviewActivity>
export type ActivityDay = ReviewActivity['days'][number]

interface TestRow {
  id: string
  deckId: string
  deckTitle: string
  kind: string
  routeTitle: string
  status: TestState['status']
  startedAt: string
  completedAt: string | null
  state: TestState | null
}

function testRows({ entries, testWork, decks }: LearningFigures): TestRow[] {
  const titles = new Map(decks.map((deck) => [deck.id, deck.title]))
  const rows = new Map<string, TestRow>()
  const add = (
    deckId: string,
    title: string | null | undefined,
    data: TestState,
    id: string,
    state: TestState | null,
  ) =>
    rows.set(id, {
      id,
      deckId,
      deckTitle: title ?? titles.get(deckId) ?? 'Колода',
      kind: data.kind,
      routeTitle: data.routeTitle,
      status: data.status,
      startedAt: data.startedAt,
      completedAt: data.completedAt ?? null,
      state,
    })
  for (const entry of entries) {
    if (entry.kind !== 'test_session') continue
    const data = entry.data as unknown as TestState & { snapshot?: unknown; deckTitle?: string }
    add(
      entry.deckId,
      data.deckTitle,
      data,
      entry.id,
      data.snapshot ? testFromEntry(entry as unknown as TestEntry) : null,
    )
  }
  for (const { deckId, deckTitle, state } of testWork) add(deckId, deckTitle, state, state.id, state)
  return [...rows.values()]
}

export interface TestHistoryRow {
  id: string
  routeTitle: string
  deckTitle: string
  status: TestState['status']
  canOpen: boolean
  startedAt: string
  completedAt: string | null
  access: { allowed: boolean; feature: 'tests.advanced_analytics' | null; decision: null }
  session: TestView | null
}

export function testHistory({ learning }: StatisticsSource, filter: StatisticsFilter, cursor?: string | null) {
  const { scope } = learning
  const dateOf = calendar(scope?.timezone)
  const decks = new Set(filteredDecks(learning, filter).map((deck) => deck.id))
  const all = testRows(learning)
  const latest =
    scope && 'latestCompletedId' in scope
      ? scope.latestCompletedId
      : all
          .filter((test) => test.status === 'completed' && test.completedAt)
          .sort(
            newestFirst(
              (test) => Date.parse(test.completedAt!),
              (test) => test.id,
            ),
          )[0]?.id

  const rows = all
    .filter((test) => decks.has(test.deckId) && within(dateOf(isoSeconds(test.completedAt ?? test.startedAt)), filter))
    .sort(
      newestFirst(
        (test) => Date.parse(test.startedAt),
        (test) => test.id,
      ),
    )
  const count = (status: TestState['status']) => rows.filter((test) => test.status === status).length
  const { items, nextCursor } = pageAfter(rows, cursor, testPage)
  return {
    items: items.map((test): TestHistoryRow => {
      const { id, routeTitle, deckTitle, status, startedAt, completedAt, state } = test
      const allowed =
        state !== null &&
        (Boolean(scope?.extendedHistory) || status === 'active' || test.kind === 'diagnostic' || id === latest)
      return {
        id,
        routeTitle,
        deckTitle,
        status,
        canOpen: status !== 'abandoned',
        startedAt,
        completedAt,
        access: { allowed, feature: allowed ? null : 'tests.advanced_analytics', decision: null },
        session: allowed ? testView(state) : null,
      }
    }),
    summary: {
      total: rows.length,
      active: count('active'),
      completed: count('completed'),
      abandoned: count('abandoned'),
    },
    nextCursor,
  }
}

export function filterOptions({ learning }: StatisticsSource) {
  const members = new Map(learning.memberships.map(({ id, cardIds }) => [id, cardIds.length]))
  const own = new Map<string, number>()
  for (const card of learning.cards) own.set(card.deckId, (own.get(card.deckId) ?? 0) + 1)
  return {
    decks: learning.decks.map(({ id, title, kind }) => ({
      id,
      title,
      type: 'workspace' as const,
      kind,
      cardsCount: kind === 'selection' ? (members.get(id) ?? 0) : (own.get(id) ?? 0),
    })),
    folders: [],
    tags: [],
  }
}
