import { builtInDeckId } from '@/material/builtInDeck'
import type { Ratings, ReviewRating, TimelineEntry } from './reviewScheduler'
import {
  gradeNames,
  isFromFuture,
  isoSeconds,
  ratedGrade,
  ratedSeconds,
  ratingNumber,
  replayRatings,
  replayReviewState,
  secondsIso,
} from './reviewScheduler'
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
  scope: { timezone: string | null } | null
  decks: { id: string; title: string; kind: string; folderId: string | null }[]
  cards: StatisticsCard[]
  folders: { id: string; parentId: string | null }[]
  memberships: { id: string; cardIds: string[] }[]
  routes: StatisticsRoute[]
  /** Tests that the server sent, or whose details may not be shown. */
  entries: { id: string; kind: string; deckId: string; data: Record<string, unknown> }[]
  testWork: { deckId: string; deckTitle?: string | null; state: TestState }[]
  programs: {
    folderId: string | null
    timezone: string | null
    decks: { id: string; tags: string[] }[]
    cycles: { started_at: string | null; completed_at: string | null; status: string }[]
  }[]
  /** Of the library and of programs, whether or not they are on this device. */
  libraryDecks: number
  pending: number
}

interface StatisticsCard {
  id: string
  title: string
  deckId: string
  deckTitle: string
  tags: string[]
  createdAt: number
  recallCount: number
}

/** Of each item when it was opened, in every run: who studies a route again has learned on both days. */
type RouteItem = [cardId: string, openedInLatestRun: 0 | 1, openedAt: number[]]
type StatisticsRoute = [completed: 0 | 1, items: RouteItem[]]

type AnsweredCard = [id: string, title: string, createdAt: number, recallCount: number, tags: number]

/** As the native half answers: in a library of years most of it are its cards, so what they share comes once. */
export type LearningAnswer = Omit<LearningFigures, 'cards'> & {
  cards: [deck: string, title: string, cards: AnsweredCard[]][]
  tags: string[][]
}

type RatedItem = [id: string, ratings: Ratings]
type KnownItem = [id: string, dueAt: number | null, isNew: 0 | 1, lastGrade: number | null, ratings: Ratings]

export interface ReviewAnswer {
  utc: number
  /** Without an account nothing but the ratings given here tells how well an item is known. */
  cards?: [card: string, items: RatedItem[]][]
  /** What the server has counted. */
  known?: [card: string, items: KnownItem[]][]
  /** What it has yet to count, to be replayed. */
  items?: RecallItem[]
}

interface ReviewedItem {
  id: string
  cardId: string
  /** Only items that the native half had to enrich come with it. */
  prompt: string | null
  dueAt: number | null
  isNew: boolean
  isDifficult: boolean
  ratings: Ratings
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
  deck: { id: string; title: string }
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

const daySeconds = 86_400

/** The date of a day, counted from the beginning of 1970. */
const dateOfDay = (day: number) => secondsIso(day * daySeconds).slice(0, 10)
const dayOfDate = (date: string) => Date.parse(date) / 1000 / daySeconds

/** Every figure asks for the same days again. */
const calendars = new Map<string, (seconds: number) => number>()

/** Answers on which day of a time zone a moment is: see `dateOfDay`. */
function dayFinder(timeZone: string | null | undefined) {
  const zone = timeZone || 'UTC'
  let dayOf = calendars.get(zone)
  if (!dayOf) calendars.set(zone, (dayOf = newCalendar(zone)))
  return dayOf
}

/** Answers the calendar date of a moment in a time zone, as "YYYY-MM-DD". */
export function calendar(timeZone: string | null | undefined) {
  const dayOf = dayFinder(timeZone)
  return (seconds: number) => dateOfDay(dayOf(seconds))
}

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
  // Asking the engine for each of a hundred thousand answers would take most of the screen's time.
  const offsetsIn = (span: number) => {
    const offsets = new Map<number, number | null>()
    return (seconds: number) => {
      const number = Math.floor(seconds / span)
      let offset = offsets.get(number)
      if (offset === undefined) {
        offset = offsetAt(number * span)
        if (offset !== offsetAt((number + 1) * span)) offset = null // to or from summer time
        offsets.set(number, offset)
      }
      return offset
    }
  }
  const inWeek = offsetsIn(7 * daySeconds)
  const inHour = offsetsIn(3600)
  return (seconds: number) =>
    Math.floor((seconds + (inWeek(seconds) ?? inHour(seconds) ?? offsetAt(seconds))) / daySeconds)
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

const isHard = (grade: number | null | undefined) => grade === 0 || grade === 1

function replayItem(item: RecallItem): ReviewedItem {
  const { state, history } = replayReviewState(item)
  const last = history.reduce<TimelineEntry | undefined>(
    (latest, entry) => (!latest || isLater(entry, latest) > 0 ? entry : latest),
    undefined,
  )
  return {
    id: item.id,
    cardId: item.cardId,
    prompt: item.prompt,
    dueAt: state.dueAt === null ? null : isoSeconds(state.dueAt),
    isNew: state.state === 'new' && state.reps === 0 && state.lastReviewedAt === null,
    isDifficult: isHard(last && gradeNames.indexOf(last.rating)),
    ratings: history.map(({ rating, reviewedAt }) => ratingNumber(rating, reviewedAt)),
  }
}

const knownItem = (cardId: string, [id, dueAt, isNew, last, ratings]: KnownItem): ReviewedItem => ({
  id,
  cardId,
  prompt: null,
  dueAt,
  isNew: isNew === 1,
  isDifficult: isHard(last),
  ratings,
})

/** The ratings that count, by their times: a clock may have been wrong, or set back. Mostly they are as they should. */
function soundRatings(ratings: Ratings, utc: number): Ratings {
  let last = 0
  let sound = true
  for (const rating of ratings) {
    sound &&= rating >= last
    last = rating
  }
  if (sound && !isFromFuture(ratedSeconds(last), utc)) return ratings
  return ratings.filter((rating) => !isFromFuture(ratedSeconds(rating), utc)).sort((a, b) => a - b)
}

function ratedItem(cardId: string, [id, given]: RatedItem, utc: number): ReviewedItem {
  const ratings = soundRatings(given, utc)
  return {
    id,
    cardId,
    prompt: null,
    ratings,
    dueAt: replayRatings(ratings),
    isNew: !ratings.length,
    isDifficult: ratings.length > 0 && isHard(ratedGrade(ratings.at(-1)!)),
  }
}

/** Replays every answer: most of the work, and all figures of a screen begin with it. */
export function replayReviews({ utc, cards = [], known = [], items = [] }: ReviewAnswer): ReviewFigures {
  const read = items.map(replayItem)
  for (const [card, rated] of cards) for (const item of rated) read.push(ratedItem(card, item, utc))
  for (const [card, counted] of known) for (const item of counted) read.push(knownItem(card, item))
  return { items: read, utc }
}

export function readLearning({ cards, tags, ...rest }: LearningAnswer): LearningFigures {
  const read: StatisticsCard[] = []
  for (const [deckId, deckTitle, ofDeck] of cards) {
    for (const [id, title, createdAt, recallCount, tagList] of ofDeck) {
      read.push({ id, title, deckId, deckTitle, tags: tags[tagList]!, createdAt, recallCount })
    }
  }
  return { ...rest, cards: read }
}

function countReviews({ learning, review }: StatisticsSource, filter: StatisticsFilter) {
  const chosen = filteredCards(learning, filter)
  const cardIds = new Set(chosen.map((card) => card.id))
  const dayOf = dayFinder(learning.scope?.timezone)
  const today = dayOf(review.utc)
  const cards = new Map<string, ItemFigures>()
  const total: ItemFigures = { active: 0, due: 0, overdue: 0, fresh: 0, difficult: 0 }
  const graded = new Map<number, number[]>() // by day: how often each grade was given

  const figuresOf = (id: string) => {
    let figures = cards.get(id)
    if (!figures) cards.set(id, (figures = { active: 0, due: 0, overdue: 0, fresh: 0, difficult: 0 }))
    return figures
  }
  let cardId = ''
  let card: ItemFigures | undefined
  for (const item of review.items) {
    // Mostly the questions of a card follow each other.
    if (item.cardId !== cardId) {
      cardId = item.cardId
      card = cardIds.has(cardId) ? figuresOf(cardId) : undefined
    }
    if (!card) continue
    const { dueAt } = item
    card.active += 1
    if (dueAt !== null && dueAt <= review.utc) card.due += 1
    if (dueAt !== null && dayOf(dueAt) < today) card.overdue += 1
    if (item.isNew) card.fresh += 1
    if (item.isDifficult) card.difficult += 1
    for (const rating of item.ratings) {
      const day = dayOf(ratedSeconds(rating))
      let grades = graded.get(day)
      if (!grades) graded.set(day, (grades = [0, 0, 0, 0]))
      grades[ratedGrade(rating)]! += 1
    }
  }

  for (const card of cards.values())
    for (const key in total) total[key as keyof ItemFigures] += card[key as keyof ItemFigures]
  const ratings = noRatings()
  for (const [day, grades] of graded) {
    if (within(dateOfDay(day), filter)) gradeNames.forEach((rating, index) => (ratings[rating] += grades[index]!))
  }
  return { chosen, cardIds, cards, total, ratings, graded, today, dayOf }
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
  const { chosen: cards, cardIds, total, ratings } = reviewFigures(source, filter)
  const ofCards = ([cardId]: RouteItem) => cardIds.has(cardId)
  const routes = learning.routes.filter(([, items]) => items.some(ofCards))
  const routeItems = routes.flatMap(([, items]) => items.filter(ofCards))
  const openedCount = routeItems.filter(([, isOpened]) => isOpened).length
  const completedRoutes = routes.filter(([isCompleted]) => isCompleted).length
  const withRecall = cards.filter((card) => card.recallCount > 0).length
  const coveredDecks = filteredDecks(learning, filter).length
  return {
    coveredDecks,
    libraryDecks: filter.deckIds.length || learning.libraryDecks,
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
  const { chosen, cards: figures } = reviewFigures(source, filter)
  const openedCards = new Set<string>()
  const unopenedCards = new Set<string>()
  for (const [, items] of learning.routes) {
    for (const [cardId, isOpened] of items) (isOpened ? openedCards : unopenedCards).add(cardId)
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
  const { cardIds } = reviewFigures(source, filter)
  const dateOf = calendar(learning.scope?.timezone)
  const rows = review.items
    .filter((item) => cardIds.has(item.cardId))
    .flatMap((item) =>
      item.ratings.map((rating, index) => ({
        ...{ id: `${item.id}:${index}`, item },
        seconds: ratedSeconds(rating),
        rating: gradeNames[ratedGrade(rating)]!,
      })),
    )
    .filter(
      ({ seconds, rating }) =>
        (!chosenRatings.length || chosenRatings.includes(rating)) && within(dateOf(seconds), filter),
    )
    .sort(
      newestFirst(
        (row) => row.seconds,
        (row) => row.id,
      ),
    )
  const ratings = noRatings()
  for (const { rating } of rows) ratings[rating] += 1
  const { items, nextCursor } = pageAfter(rows, cursor, cardPage)
  const known = new Map(learning.cards.map((card) => [card.id, card]))
  return {
    items: items.map(({ id, item, seconds, rating }): HistoryRow => {
      const card = known.get(item.cardId)!
      return {
        ...{ id, rating, reviewedAt: secondsIso(seconds) },
        recallItem: { id: item.id, prompt: item.prompt },
        card: { id: card.id, title: card.title || 'Карточка' },
        deck: { id: card.deckId, title: card.deckTitle || 'Колода' },
      }
    }),
    nextCursor,
    summary: { total: rows.length, ratings },
  }
}

export function reviewActivity(source: StatisticsSource, filter: StatisticsFilter & { from: string; to: string }) {
  const { learning } = source
  const { chosen, cardIds, graded, today, dayOf } = reviewFigures(source, filter)

  const count = (days: Map<number, number>, seconds: number) => {
    const day = dayOf(seconds)
    days.set(day, (days.get(day) ?? 0) + 1)
  }
  const created = new Map<number, number>()
  for (const card of chosen) if (card.deckId !== builtInDeckId) count(created, card.createdAt)
  const openedItems = new Map<number, number>()
  for (const [, items] of learning.routes) {
    for (const [cardId, , openings] of items) {
      if (cardIds.has(cardId)) for (const seconds of openings) count(openedItems, seconds)
    }
  }

  const days = []
  const first = dayOfDate(filter.from)
  for (let day = first; day <= dayOfDate(filter.to); ++day) {
    const isFuture = day > today
    const total = isFuture ? null : (graded.get(day)?.reduce((sum, grade) => sum + grade) ?? 0)
    days.push({
      date: dateOfDay(day),
      isFuture,
      reviewAnswers: total,
      total,
      level: total === null ? null : Math.min(total, 4),
      studyItemsOpened: isFuture ? null : (openedItems.get(day) ?? 0),
      cardsCreated: isFuture ? null : (created.get(day) ?? 0),
      recallItemsCreated: null,
    })
  }
  // A series may have begun long before the chosen period.
  let activeBefore = 0
  while (graded.has(first - 1 - activeBefore)) activeBefore += 1
  return { from: filter.from, to: filter.to, today: dateOfDay(today), days, activeBefore }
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
  const dateOf = calendar(learning.scope?.timezone)
  const decks = new Set(filteredDecks(learning, filter).map((deck) => deck.id))
  const rows = testRows(learning)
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
      const allowed = state !== null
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
  // Cards that are here only for a program aren't counted.
  const ofPrograms = new Set(learning.programs.flatMap(({ decks }) => decks.map(({ id }) => id)))
  const counted = learning.decks.filter(({ id }) => own.has(id) || !ofPrograms.has(id))
  return {
    decks: counted.map(({ id, title, kind }) => ({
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
