import { localLibrary, type Identity } from '@/native/bridge'
import type { LibraryWork } from '@/profile/account'
import { newEntityId, newOperationId } from '@/native/identifiers'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import { errorText } from '@/shared/errors'
import { KeyedReadCache } from '@/shared/keyedReadCache'
import * as figures from './localStatistics'
import type { LearningAnswer, ReviewAnswer, StatisticsFilter, StatisticsSource } from './localStatistics'
import { createReviewAdapter, type SendReview } from './reviewAdapter'
import type { ReviewRating } from './reviewScheduler'
import { createStudyAdapter } from './studyAdapter'
import { createTestsAdapter, type SendLearning } from './testsAdapter'

type DatedFilter = StatisticsFilter & { from: string; to: string }

function createStatistics(library: LocalLibraryAdapter, sendLearning: SendLearning, sendReview: SendReview) {
  // One screen asks for several figures at once: they are counted from the same answers.
  const sources = new KeyedReadCache<StatisticsSource>({ limit: 1 })
  const source = () =>
    sources.read(String(library.reads.revision), async () => {
      // The answers come first: they are replayed while the library reads the rest.
      const [review, learning] = await Promise.all([
        sendReview<ReviewAnswer>({ type: 'statistics' }).then(figures.replayReviews),
        sendLearning<LearningAnswer>({ type: 'statistics' }).then(figures.readLearning),
      ])
      // Without an account there is no time zone of the learner's own but the device's.
      const { timezone } = learning.scope ?? { timezone: Intl.DateTimeFormat().resolvedOptions().timeZone }
      const scope = { timezone: figures.knownZone(timezone) }
      const programs = learning.programs.map((each) => ({ ...each, timezone: figures.knownZone(each.timezone) }))
      return { learning: { ...learning, scope, programs }, review }
    })
  /** The questions of the rows in sight. */
  const withPrompts = (rows: figures.HistoryRow[]) =>
    Promise.all(
      rows.map(async (row) => {
        const { id, prompt } = row.recallItem
        if (prompt !== null) return row
        const { bundle } = await library.getViewCard(row.card.id)
        const item = bundle.recallItems.find((item) => (item.serverId ?? item.id) === id)
        return { ...row, recallItem: { id, prompt: item?.prompt ?? '' } }
      }),
    )
  return {
    /** Reactive; rises whenever the figures may have changed. */
    get revision() {
      return library.reads.revision
    },
    /** Begins to read what the screen will ask for. */
    prepare: () => void source().catch(() => undefined),
    overview: async (filter: StatisticsFilter) => figures.overview(await source(), filter),
    cards: async (filter: StatisticsFilter, segment: figures.CardSegment, cursor?: string | null) =>
      figures.cards(await source(), filter, segment, cursor),
    reviewHistory: async (filter: StatisticsFilter, ratings: ReviewRating[], cursor?: string | null) => {
      const page = figures.reviewHistory(await source(), filter, ratings, cursor)
      return { ...page, items: await withPrompts(page.items) }
    },
    reviewActivity: async (filter: DatedFilter) => figures.reviewActivity(await source(), filter),
    testHistory: async (filter: StatisticsFilter, cursor?: string | null) =>
      figures.testHistory(await source(), filter, cursor),
    filterOptions: async () => figures.filterOptions(await source()),
  }
}

/** Studying, tests, reviews and statistics over one profile's library. */
export function createLearning(identity: Identity, library: LocalLibraryAdapter, work?: LibraryWork) {
  const sendLearning: SendLearning = async (request) => {
    const answer = await localLibrary<{ importReady?: boolean } | null>(identity, { type: 'learning', request })
    // Records of other devices can be fetched now.
    if (answer?.importReady === true) work?.run()
    return answer as never
  }
  const sendReview: SendReview = async (request) => {
    try {
      return await localLibrary(identity, { type: 'review', request })
    } catch (error) {
      throw new Error(errorText(error), { cause: error })
    }
  }
  const learningChanged = () => {
    library.learningChanged()
    work?.learned()
  }
  const common = { send: sendLearning, learningChanged, newId: () => newEntityId(), newOperation: newOperationId }
  const { tests, previewRoute } = createTestsAdapter({
    ...common,
    materialChanged: () => library.reads.invalidate(),
    library: {
      getDeck: (deck) => library.getDeck(deck),
      getDeckStudy: (deck, options) => library.getDeckStudy(deck, options),
      getViewCard: (card) => library.getViewCard(card),
      deckCardIds: async (deck) => (await library.readDeckCardIndex(deck)).cards.map(({ id }) => id),
    },
  })
  return {
    study: createStudyAdapter({ ...common, library }),
    tests,
    previewRoute,
    review: createReviewAdapter(sendReview, learningChanged),
    statistics: createStatistics(library, sendLearning, sendReview),
  }
}

export type Learning = ReturnType<typeof createLearning>
