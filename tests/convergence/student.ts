// Goes through a learning program at random, by the ways that its screens offer.
import type { QuizAnswer } from '@/learning/quizAttempt'
import { createReviewAdapter, ratingToSend } from '@/learning/reviewAdapter'
import { LocalLibraryAdapter } from '@/material/localLibrary'
import { PendingWrites } from '@/native/pendingWrites'
import { ProgramLearning } from '@/program/programLearning'
import { programProblem } from '@/program/problems'
import { findItem, stepUnavailable } from '@/program/programRun'
import type { Checkpoint, ProgramAction, ProgramRouteView } from '@/program/types'
import type { LocalDevice } from './device'
import type { Chance } from './random'

const start: ProgramAction = { kind: 'start_program', label: 'Начать', available: true, target: {} }
const ratings = ['again', 'hard', 'good', 'easy'] as const

/** How many actions a device has dropped because the server didn't take them. One that waits for the access goes on. */
export const actionsGivenUp = async (device: LocalDevice): Promise<number> =>
  (
    await device.rows(
      "SELECT json(count(*)) FROM local_outbox WHERE entity_kind='program_learning' AND sync_retired=1 AND sequence>0",
    )
  )[0]

export class Student {
  readonly programs: ProgramLearning
  private readonly review
  /** The screen that is open: where the last action led. Null: the page of the program. */
  private place: ProgramAction | null = null
  /** An action was refused, and the device should hear why. */
  shouldSynchronise = false
  /** Something was stored whose outcome only the server knows. */
  leftToServer = false
  /** The device told why the server didn't take its last actions. */
  wasRefused = false
  /** Cards that this learner has learned here, as far as the program still knows of it. */
  private readonly learned = new Set<string>()
  private givenUp = 0

  constructor(
    private readonly chance: Chance,
    readonly device: LocalDevice,
    private readonly program: string,
    /** How much the learner knows: the share of right answers. */
    private readonly knows: number,
    /** Questions that were ever answered, on any device. */
    private readonly rated: Set<string>,
  ) {
    const library = new LocalLibraryAdapter({
      ...{ identity: ['user', 'workspace', device.name], canWrite: () => true, isActive: () => true },
      ...{ writes: new PendingWrites(), send: (_, command) => device.command(command) },
    })
    this.programs = new ProgramLearning({
      send: (request) => device.program(request as any),
      remote: (request) => device.remote(request as any),
      library: (id) => library.forProgram(id),
      isActive: () => true,
      isOnline: () => device.online,
      flush: () => device.flush(),
      synchronise: () => void (this.shouldSynchronise = true),
      invalidate: () => library.reads.invalidate(),
      revision: () => 0,
      accessLost: () => {
        throw new Error('The program was refused.')
      },
    })
    this.review = createReviewAdapter(
      (request: any): Promise<any> => device.review(request),
      () => {},
    )
  }

  /** The learner goes back to the program's page, as after a failure or a restart. */
  leave() {
    this.place = null
  }

  /** One thing that the open screen allows; what was done. */
  async any(): Promise<string> {
    const { place, chance } = this
    if (place && chance.happens(0.1)) {
      this.leave()
      return 'goes back to the program'
    }
    if (!place) return this.onPage()
    const { target } = place
    if (target.test_session_id) return this.tested(target.test_session_id)
    if (target.checkpoint_id) return this.reviews(target.cycle_id!, target.checkpoint_id)
    if (target.program_study_run_id) return this.studies(target)
    if (target.study_route_id) return this.notes(target.study_route_id)
    this.leave()
    return 'nothing opens'
  }

  private async onPage(): Promise<string> {
    const { programs, program, chance } = this
    const route = await programs.get(program)
    const action = route ? route.primary_action : start
    const recoveries = route?.steps.flatMap(({ steps }) => steps?.flatMap((each) => each.recovery_action ?? []) ?? [])
    if (route?.transition?.state === 'pending' && chance.happens(0.5)) return this.goesOn(route)
    if (route?.final_assessment?.state === 'awaiting_decision') {
      await programs.finishFinal(program, route.cycle.id, 'finish_now')
      return 'finishes by the test'
    }
    if (recoveries?.length && chance.happens(0.2)) {
      // Offered for as long as the module is shown, but possible only before the topic's notes are done.
      return this.does(chance.pick(recoveries)).catch((error) => {
        const refusals = [stepUnavailable, programProblem('program_study_definition_changed')]
        this.wasRefused = true // or will be, when the server hears of it
        if (!refusals.includes(error.message)) throw error
        return "can't take a topic back any more"
      })
    }
    if (action?.kind === 'repeat_program' && chance.happens(0.3)) return this.reviewsFreely()
    if (chance.happens(0.05)) return this.reviewsFreely()
    return action ? this.does(action) : 'has nothing to do'
  }

  private async does(action: ProgramAction) {
    if (!this.programs.canPerform(action)) return `can't do ${action.kind}`
    this.place = await this.programs.perform(this.program, action)
    return `${action.kind} → ${this.place?.kind}`
  }

  /** What the panel of a pause offers. */
  private async goesOn(route: ProgramRouteView) {
    const { cycle, transition } = route
    const decision = transition!.review_offer && this.chance.happens(0.6) ? 'start_review' : 'continue'
    const answer = await this.programs.resolveTransition(this.program, cycle.id, transition!, decision)
    this.place = answer.stale ? null : answer.destination
    return `${decision} after ${transition!.boundary_key.split(':')[0]} → ${this.place?.kind}`
  }

  private async pause() {
    this.leave()
    const route = await this.programs.get(this.program)
    return route?.transition?.state === 'pending' ? this.goesOn(route) : 'the screen is over'
  }

  private answer(options: { id: string }[], right?: string): QuizAnswer {
    const { chance } = this
    if (right && chance.happens(this.knows)) return { responseKind: 'selected', selectedItemIds: [right] }
    if (chance.happens(0.3)) return { responseKind: 'unknown', selectedItemIds: [] }
    return { responseKind: 'selected', selectedItemIds: [chance.pick(options).id] }
  }

  private async studies(target: ProgramAction['target']) {
    const { programs, program, chance } = this
    const place = [program, target.cycle_id!, target.module_id!, target.program_study_run_id!] as const
    const view = await programs.getStudy(...place)
    if (view.transition || view.status !== 'active') return this.pause()
    if (view.waiting_for_sync) {
      this.leave()
      return 'waits for the server'
    }
    const { section, item } = findItem(view, view.progress_item_id)!
    if (item.quiz && !item.quiz_confirmed_at) {
      const right = item.answers.find((each) => each.is_correct)?.id
      await programs.confirmStudyQuiz(...place, item.id, this.answer(item.quiz.items, right))
      return `answers in ${section.kind}`
    }
    const step = view.current_ai
    if (section.kind === 'notes_ai' && !step?.completed && (step?.required || chance.happens(0.4))) {
      if (step?.operation_id) await programs.readAi(program, step.operation_id)
      else await programs.recommendation(...place, item.id, null)
      return 'asks the AI'
    }
    const after = await programs.completeStudyItem(...place, item.id)
    if (section.kind === 'learning' || section.kind === 'notes') this.learned.add(item.card_id)
    if (after.transition?.completed.kind === 'topic') await this.checkReview()
    return `completes ${section.kind}`
  }

  /** What was learned and never asked is due at the end of every topic. */
  private async checkReview() {
    const givenUp = await actionsGivenUp(this.device)
    if (givenUp > this.givenUp) this.learned.clear()
    this.givenUp = givenUp
    const { review, problem } = await this.device.program<any>({ type: 'read', id: this.program })
    if (problem) return
    const asked: string[] = review?.items.map((item: any) => item.recall_id) ?? []
    const questions: any[] = await this.device.rows(
      `SELECT value FROM local_program_materials, json_each(snapshot,'$.reviewCandidates')`,
    )
    const due = questions.filter(({ id, cardId }) => this.learned.has(cardId) && !this.rated.has(id))
    const missing = due.filter(({ id }) => !asked.includes(id))
    if (missing.length && asked.length < 10) throw new TypeError(`no review of ${missing.map(({ prompt }) => prompt)}`)
  }

  private async tested(id: string) {
    const tests = this.programs.assessments(this.program)
    const view = await tests.get(id)
    if (view.status !== 'active') return this.pause()
    const attempt = view.activeAttempt!
    if (!attempt.confirmedAt) {
      await tests.startAttempt(id, attempt.id)
      const { tests: entries } = await this.device.program<any>({ type: 'read', id: this.program })
      const asked = entries.find((each: any) => each.id === id)?.data.snapshot.attempts
      const question = asked?.find((each: any) => each.id === attempt.id)?.definition
      const right = question?.items.find((each: any) => each.is_correct)?.id
      await tests.confirm(id, attempt.id, this.answer(attempt.items, right))
      return 'answers in a test'
    }
    const isLast = view.sections.every(({ steps }) => steps.every(({ answered }) => answered))
    await (isLast ? tests.complete(id) : tests.next(id))
    return isLast ? `completes a test` : 'goes on in a test'
  }

  private async reviews(cycle: string, id: string) {
    const { programs, program, chance } = this
    const checkpoint: Checkpoint = await programs.getReview(program, cycle, id)
    const item = checkpoint.current_item
    if (!item) return this.pause()
    if (checkpoint.can_defer && chance.happens(0.1)) {
      this.place = (await programs.deferReview(program, cycle, id)).destination
      return `puts a review off → ${this.place?.kind}`
    }
    this.rated.add(item.recall_id)
    await programs.rateReview(program, cycle, id, item.id, chance.pick(ratings))
    return 'rates a question'
  }

  /** The program's questions in the ordinary review. */
  private async reviewsFreely() {
    const place = { programParticipationId: this.program }
    const { items, sessionId } = await this.review.queue(place)
    const [item] = items
    if (!item) return 'has nothing to review'
    const make = () => this.chance.uuid()
    const answer = ratingToSend(null, item, this.chance.pick(ratings), sessionId ?? make(), make as any)
    this.rated.add(item.id)
    await this.review.rate(place, answer)
    return 'rates a question outside the program'
  }

  private async notes(route: string) {
    const { sessions, quizzes } = this.programs.notesStudy(this.program)
    const view = await sessions.getSession(route)
    if (view.progress.completedAt) return this.pause()
    const quiz = view.activeAttempt
    if (quiz && !quiz.confirmedAt) {
      await quizzes.confirm(quiz.id, this.answer(quiz.items))
      return 'answers about a note'
    }
    await sessions.next(route)
    return 'goes on in the notes'
  }
}
