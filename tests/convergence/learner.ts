// Studies, takes tests and reviews at random, through the code of the interface's own screens.
import { createReviewAdapter } from '@/learning/reviewAdapter'
import { createStudyAdapter } from '@/learning/studyAdapter'
import { createTestsAdapter } from '@/learning/testsAdapter'
import type { LocalDevice } from './device'
import type { Chance } from './random'

export class Learner {
  private readonly study
  private readonly tests
  private readonly review

  constructor(
    private readonly chance: Chance,
    private readonly device: LocalDevice,
  ) {
    const send = (request: any): Promise<any> => device.learning(request)
    const library: any = {
      getViewCard: async (id: string) => (await device.command({ type: 'card', id })).bundle,
      getDeck: async () => ({ capabilities: { manageCustomRoutes: true } }),
      deckCardIds: async (id: string) =>
        (await device.library()).cards.filter(({ deckId }) => deckId === id).map((card) => card.id),
    }
    const nothing = () => {}
    const made = { newId: () => chance.id(), newOperation: () => chance.uuid(), learningChanged: nothing }
    this.study = createStudyAdapter({ send, library, ...made })
    this.tests = createTestsAdapter({ send, library, materialChanged: nothing, ...made }).tests
    this.review = createReviewAdapter((request: any): Promise<any> => device.review(request as any), nothing)
  }

  /** One thing of any kind; mostly in the deck that is there to be learned. */
  async any(lessons?: string): Promise<string> {
    const { chance } = this
    const { routes } = await this.device.library()
    const likely = chance.happens(0.7) ? routes.filter(({ deckId }) => deckId === lessons) : []
    if (!routes.length) return 'nothing to learn'
    const { id, deckId } = chance.pick(likely.length ? likely : routes)
    try {
      return await chance.pick([() => this.studies(id), () => this.isTested(id), () => this.reviews(deckId)])()
    } finally {
      // Until the screen is left, what goes on there isn't sent.
      for (const type of ['study_leave', 'test_leave']) await this.device.learning({ type })
    }
  }

  private async studies(route: string) {
    const { sessions } = this.study
    await sessions.startRoute(route, this.chance.happens(0.2))
    for (let step = this.chance.below(5); step > 0; step--) {
      if (this.chance.happens(0.6)) await this.answerNext(route)
      else await (this.chance.happens(0.7) ? sessions.next(route) : sessions.previous(route))
    }
    return `studies ${route}`
  }

  /** Goes on to the next question of a route and answers it. */
  async answerNext(route: string) {
    const { sessions, quizzes } = this.study
    let view = await sessions.startRoute(route)
    let quiz = view.activeAttempt
    while (!quiz || quiz.confirmedAt) {
      view = await sessions.next(route)
      quiz = view.activeAttempt
    }
    await quizzes.start(quiz.id)
    await quizzes.confirm(quiz.id, this.answer(quiz))
  }

  /** Studies a route from its first card to the end and answers all of its questions. */
  async studyAll(route: string) {
    const { sessions, quizzes } = this.study
    let view = await sessions.startRoute(route)
    while (!view.progress.completedAt) {
      const quiz = view.activeAttempt
      if (quiz && !quiz.confirmedAt) {
        await quizzes.start(quiz.id)
        await quizzes.confirm(quiz.id, this.answer(quiz))
      }
      view = await sessions.next(route)
    }
  }

  /** Takes a test to its end with wrong answers and has a route made of them; its id. */
  async fail(route: string) {
    const { tests } = this
    let view = await tests.start(route)
    while (view.status === 'active') {
      const attempt = view.activeAttempt!
      if (attempt.confirmedAt) {
        const last = view.currentPosition === view.total
        view = await (last ? tests.complete(view.id) : tests.next(view.id))
        continue
      }
      await tests.startAttempt(view.id, attempt.id)
      const wrong = attempt.items!.at(-1)!.id
      view = await tests.confirm(view.id, attempt.id, { responseKind: 'selected', selectedItemIds: [wrong] })
    }
    const { data } = await tests.createResultRoute(view.id)
    return data.route_id!
  }

  private answer(quiz: any): any {
    return { responseKind: 'selected', selectedItemIds: (quiz.items ?? []).slice(0, 1).map(({ id }: any) => id) }
  }

  private async isTested(route: string) {
    const { tests, chance } = this
    const restart = chance.happens(0.2)
    let view: any = await (chance.happens(0.5) ? tests.start(route, restart) : tests.startDiagnostic(route, restart))
    for (let step = chance.below(5); step > 0 && view.status === 'active'; step--) {
      const attempt = view.activeAttempt
      if (!attempt) break
      if (!attempt.startedAt) await tests.startAttempt(view.id, attempt.id)
      if (chance.happens(0.8)) await tests.confirm(view.id, attempt.id, this.answer(attempt))
      view = await tests.next(view.id).catch(() => tests.skip(view.id))
    }
    const canEnd = view.sections.every(({ steps }: any) => steps.every(({ answered }: any) => answered))
    if (view.status === 'active' && canEnd && chance.happens(0.6)) view = await tests.complete(view.id)
    if (view.status === 'completed') await tests.createResultRoute(view.id)
    return `is tested on ${route}`
  }

  /** Begins a test and answers its first question. */
  async beginTest(route: string) {
    const { id, activeAttempt } = await this.tests.start(route)
    await this.tests.startAttempt(id, activeAttempt!.id)
    await this.tests.confirm(id, activeAttempt!.id, this.answer(activeAttempt))
  }

  async reviews(deckId: string, most = 2) {
    const { items, sessionId } = await this.review.queue({ deckId, includeAll: true })
    const clientSessionId = sessionId ?? this.chance.uuid()
    items.sort((a, b) => (a.prompt < b.prompt ? -1 : 1))
    for (const { id, reviewState } of items.slice(0, most)) {
      await this.review.rate(
        { deckId, includeAll: true },
        {
          ...{ recallItemId: id, rating: this.chance.pick(['again', 'hard', 'good', 'easy'] as const) },
          ...{ clientSessionId, requestId: this.chance.uuid() },
          expectedStateVersion: reviewState.version ?? 0,
        },
      )
    }
    return `reviews ${items.length} of ${deckId}`
  }
}
