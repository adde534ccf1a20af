import type { newOperationId } from '@/native/identifiers'
import type { QuizAnswer } from '@/learning/quizAttempt'
import { secondsIso, type ReviewRating } from '@/learning/reviewScheduler'
import type { CardSnapshot } from '@/material/types'
import { errorCode, hasCode, isServerAway } from '@/shared/errors'
import { finishReview, makeTransition } from './checkpoints'
import {
  expectedCheckpoint,
  ProgramCommands,
  startingOver,
  type Prediction,
  type ProgramHost,
  type Receipt,
} from './commands'
import { finalResult } from './finalAssessment'
import { missingMaterials } from './missingDecks'
import { goOn } from './goOn'
import { notCurrent, programProblem } from './problems'
import { createNotesStudy } from './programNotes'
import { findStep, openPreparedDiagnostic, openPreparedFinal, reviewAction } from './programRoute'
import { advanceRun, findItem, focusRun, isDone, mustWaitForServer, stepUnavailable, waitMessage } from './programRun'
import { completeSection, programTest, restoreSection, startPreparedStudy } from './programStudy'
import { createProgramTests } from './programTests'
import type {
  Checkpoint,
  ProgramAction,
  ProgramActionKind,
  ProgramRoute,
  ProgramRouteView,
  ProgramRun,
  ProgramState,
  ProgramStep,
  Transition,
} from './types'

/** What the learner decided at a pause, and where it leads. */
export interface Resolved {
  snapshot: ProgramRouteView
  transition: Transition
  /** The pause was already over. */
  stale: boolean
  destination: ProgramAction | null
}

/** What the learner wants of the AI in the final assessment. */
export type FinalAiChoice = { enabled?: boolean; quotes?: unknown }

type OperationId = ReturnType<typeof newOperationId>

/** A run with the card of its open item. */
export type RunView = ProgramRun & { current_card: CardSnapshot | null }

const commits: Partial<Record<ProgramActionKind, string>> = {
  start_program: 'start_cycle',
  repeat_program: 'repeat_cycle',
  start_module_program_study: 'start_study',
  resume_module_program_study: 'start_study',
  restore_section: 'restore_section',
  start_module_diagnostic: 'start_diagnostic',
  resume_module_diagnostic: 'start_diagnostic',
  start_updated_module: 'start_updated_module',
  start_final_assessment: 'start_final',
  resume_final_assessment: 'start_final',
}

const leadsTo = (transition: Transition | null, kind: ProgramActionKind, module?: string) =>
  transition?.state === 'pending' && transition.next.kind === kind && transition.next.target.module_id === module

/** The route with the topics of the current module as far as its study has come. */
function withProgress(route: ProgramRoute, study: ProgramRun | null): ProgramRoute {
  const statusOf = (key: string | undefined, before: string) => {
    const own = study?.sections.filter((section) => section.section_key === key) ?? []
    if (own.length === 0 || before === 'skipped') return before
    if (own.every(isDone)) return 'completed'
    return own.some(({ status }) => status === 'active' || status === 'completed') ? 'in_progress' : before
  }
  const steps = route.steps.map((step) =>
    study && step.id === study.module_id && step.status !== 'completed'
      ? { ...step, steps: step.steps?.map((part) => ({ ...part, status: statusOf(part.section_key, part.status) })) }
      : step,
  )
  const { primary_action: action } = route
  const section = study?.sections.find(({ id }) => id === study.progress_section_id)
  // The action is as old as the last pause; since then the learner has come to another part of the topic.
  const isOwn = section && action?.target.program_study_run_id === study?.id
  return { ...route, steps, primary_action: isOwn ? { ...action!, context: section.title } : action }
}

/** In a completed cycle no topic can be taken back: there is nowhere left to learn it. */
function withoutLateRecovery(route: ProgramRoute): ProgramRoute {
  if (route.cycle.status !== 'completed') return route
  const close = (step: ProgramStep) => ({
    ...step,
    steps: step.steps?.map((part) => ({ ...part, recovery_action: null })),
  })
  return { ...route, steps: route.steps.map(close) }
}

function routeView(state: ProgramState): ProgramRouteView | null {
  const { notesStudy, problem } = state
  if (!state.route) return null
  const route = withProgress(withoutLateRecovery(state.route), state.study)
  if (state.pendingFinalAi || state.pendingFinalAiRetry) return { ...route, final_ai_sync_pending: true }
  const notes = notesStudy?.state as { completedAt?: string | null } | null | undefined
  const waits = !problem && Boolean(notes?.completedAt) && route.cycle.notes_phase === 'route_due'
  return waits ? { ...route, notes_sync_pending: true } : route
}

/** Learning programs as their screens work with them: with the server or without. */
export class ProgramLearning {
  private readonly commands: ProgramCommands

  constructor(private readonly host: ProgramHost) {
    this.commands = new ProgramCommands(host)
  }

  get revision() {
    return this.host.revision()
  }

  async get(id: string): Promise<ProgramRouteView | null> {
    return (await this.open(id)).route
  }

  /** `refused`: the server didn't take what was last done on this device. */
  async open(id: string): Promise<{ route: ProgramRouteView | null; refused: boolean }> {
    const state = await this.commands.read(id)
    return { route: routeView(state), refused: Boolean(state.refused) }
  }

  /* ---- The way through the program ---- */

  canPerform({ kind, available, target }: ProgramAction): boolean {
    const opens = kind === 'resume_required_review' || kind === 'open_program_review' || commits[kind] !== undefined
    return available && (opens || (kind === 'open_notes_result_route' && Boolean(target.study_route_id)))
  }

  /** Does what a button of the route says. Answers what to open then; null: the route has changed. */
  perform(id: string, action: ProgramAction): Promise<ProgramAction | null> {
    return startingOver(() => this.performOnce(id, action))
  }

  private async performOnce(id: string, action: ProgramAction): Promise<ProgramAction | null> {
    const state = await this.commands.readToAct(id)
    const { route } = state
    const { kind, target } = action
    // The button may be older than what it asked for the last time.
    if (route && (kind === 'start_program' || (target.cycle_id && target.cycle_id !== route.cycle.id))) return null
    const step = route && findStep(route, target.module_id)
    const deckIsMissing = target.deck_id !== undefined && state.unavailableDeckIds?.includes(target.deck_id)
    if (step?.availability === 'missing' || deckIsMissing) throw new Error(missingMaterials)
    if (kind === 'start_updated_module' && !this.host.isOnline()) {
      throw new Error('Подключитесь к сети, чтобы начать обновлённый модуль.')
    }
    // Begun already, by an action whose answer was lost or on another device.
    if (kind === 'start_updated_module' && !step?.update_pending) return null
    // A pause that leads to the same place is over now.
    const transition = route?.transition ?? null
    const resolve = async () => (await this.resolveTransition(id, route!.cycle.id, transition!, 'continue')).destination
    const isNext = leadsTo(transition, kind, target.module_id)
    if (isNext && state.externalReviewCompleted) return resolve()
    // Its test is done, but what follows wasn't prepared for this device.
    if (state.pending > 0 && programTest(state, target.test_session_id)?.status === 'completed') {
      await this.settled(id, state)
      return this.performOnce(id, action)
    }
    if (kind === 'open_program_review' || this.isOpen(state, action)) return action
    const begins = kind === 'start_program' || kind === 'repeat_program'
    const cycle = begins && !state.pendingCycle ? preparedCycle(state) : null
    if (cycle) {
      await this.commands.commit(id, state, commits[kind]!, { preparedCycleId: cycle.route.cycle.id })
      return null
    }
    const studies = kind === 'resume_module_program_study'
    if (isNext || (studies && leadsTo(transition, 'start_module_program_study', target.module_id))) return resolve()

    const local = await this.performHere(id, state, action)
    if (local) return local
    if (state.pending === 0) return this.performThere(id, state, action)
    // What was asked for may be among that which waits.
    await this.settled(id, state)
    return this.performOnce(id, action)
  }

  /** Before an action whose outcome only the server knows: it has to know all earlier ones, and hears of it once. */
  private async settled(id: string, state: ProgramState): Promise<ProgramState> {
    if (state.pending === 0) return state
    if (this.host.isOnline()) await this.host.flush().catch(() => undefined)
    const now = await this.commands.readToAct(id)
    if (now.pending > 0) throw new Error(waitMessage)
    return now
  }

  /** There is nothing to start: the screen only has to open. */
  private isOpen({ study, tests, review, notesStudy }: ProgramState, { kind, target }: ProgramAction) {
    if (kind === 'resume_module_program_study') return study !== null && study.id === target.program_study_run_id
    if (target.test_session_id) {
      return tests?.some(({ id, data }) => id === target.test_session_id && Boolean(data.snapshot)) ?? false
    }
    if (target.checkpoint_id) return review?.id === target.checkpoint_id
    return target.study_route_id !== undefined && notesStudy?.routeId === target.study_route_id
  }

  /** What was prepared for this device starts without the server. */
  private async performHere(id: string, state: ProgramState, action: ProgramAction): Promise<ProgramAction | null> {
    const { kind, target } = action
    if (!state.route) return null
    const final = openPreparedFinal(state, action)
    if (final) {
      await this.commands.commit(id, state, 'start_final', { ...final.input, aiInputs: aiInputs(state.route, {}) })
      return final.destination
    }
    const diagnostic = openPreparedDiagnostic(state, action)
    if (diagnostic) {
      await this.commands.commit(id, state, 'start_diagnostic', diagnostic.input)
      return diagnostic.destination
    }
    if (kind === 'start_module_program_study' || kind === 'resume_module_program_study') {
      const started = startPreparedStudy(state, target.module_id)
      if (!started) return null
      const fields = { ...moduleFields(state.route, target.module_id), preparedStudy: started.input }
      await this.commands.commit(
        id,
        state,
        'start_study',
        fields,
        {},
        {
          route: started.route,
          startedStudy: started.run,
        },
      )
      return started.destination
    }
    const restored = kind === 'restore_section' && restoreSection(state, target.module_id, target.section_key ?? '')
    if (!restored) {
      // Were it stored and then refused, all that the learner does until then would be lost with it.
      if (kind === 'restore_section' && !this.host.isOnline()) throw new Error(stepUnavailable)
      return null
    }
    const { route, run, input, destination } = restored
    await this.commands.commit(id, state, 'restore_section', input, {}, { route, ...(run && { continuedStudy: run }) })
    return destination ?? { ...action, kind: 'return_to_program_route' }
  }

  private async performThere(id: string, state: ProgramState, action: ProgramAction): Promise<ProgramAction | null> {
    const { kind, target } = action
    const name = commits[kind]
    if (!name) return null
    const { section_key: sectionKey, deck_id: deckId, module_id: module } = target
    const fields = { ...moduleFields(state.route, module), sectionKey, deckId }
    const inputs = aiInputs(state.route, name === 'start_final' ? {} : [])
    const receipt = await this.commands.commit(id, state, name, { ...fields, aiInputs: inputs })
    if (receipt.status === 'pending') throw new Error(waitMessage)
    // With its lessons and tests on the device, the new cycle goes on offline as well.
    if (name === 'start_cycle' || name === 'repeat_cycle') this.host.synchronise(id)
    const { sessionId, runId } = receipt.program ?? {}
    if (!sessionId && !runId) return null
    const opened = {
      ...(sessionId && { test_session_id: sessionId }),
      ...(runId && { program_study_run_id: runId }),
    }
    return { ...action, target: { ...target, ...opened } }
  }

  resolveTransition(
    id: string,
    cycle: string,
    transition: Transition,
    decision: 'continue' | 'start_review',
    finalAi: FinalAiChoice = {},
  ): Promise<Resolved> {
    return startingOver(() => this.resolveTransitionOnce(id, cycle, transition, decision, finalAi))
  }

  private async resolveTransitionOnce(
    id: string,
    cycle: string,
    transition: Transition,
    decision: 'continue' | 'start_review',
    finalAi: FinalAiChoice,
  ): Promise<Resolved> {
    const state = await this.commands.readToAct(id)
    const { route, review: open } = state
    requireCycle(route, cycle)
    const checkpointId = transition.review_offer?.checkpoint_id
    const fields = { transitionId: transition.id, revision: transition.revision, decision, finalAi, checkpointId }
    const inputs = { aiInputs: aiInputs(route, []) }
    if (decision === 'start_review') {
      const begins = open?.id === checkpointId && open?.current_item
      const review = begins ? { ...open, transition: null, continuation: transition.next } : undefined
      const payload = { ...fields, ...inputs }
      const here = review ? beginReview(state, review) : null
      const receipt = await this.commands.commit(id, state, 'resolve_transition', payload, { review }, here?.prediction)
      return resolved(receipt, here && { ...here, route: here.prediction.route, transition })
    }
    const way = route.transition?.state === 'pending' ? goOn(state) : null
    const payload = { ...fields, ...inputs, ...way?.fields }
    const local = way?.local
    const current = local ? state : await this.settled(id, state)
    const receipt = await this.commands.commit(id, current, 'resolve_transition', payload, {}, local?.prediction)
    const here = local && { route: local.prediction.route, transition, destination: local.destination }
    return resolved(receipt, here ?? null)
  }

  /* ---- Studying a module ---- */

  async getStudy(id: string, cycle: string, module: string, run: string): Promise<RunView> {
    const state = await this.commands.read(id)
    const study = studyOf(state, cycle, module, run)
    return this.runView(id, study, study.progress_item_id ?? study.current_item_id, state)
  }

  async openStudyItem(id: string, cycle: string, module: string, run: string, item: string): Promise<RunView> {
    const state = await this.commands.read(id)
    const study = studyOf(state, cycle, module, run)
    const found = findItem(study, item)
    if (!found || (!found.item.completed_at && study.progress_item_id !== item)) {
      throw new Error(stepUnavailable)
    }
    return this.runView(id, study, item, state)
  }

  confirmStudyQuiz(id: string, cycle: string, module: string, run: string, item: string, answer: QuizAnswer) {
    return startingOver(() => this.advance(id, cycle, module, run, item, answer))
  }

  completeStudyItem(id: string, cycle: string, module: string, run: string, item: string) {
    return startingOver(() => this.advance(id, cycle, module, run, item))
  }

  private async advance(id: string, cycle: string, module: string, run: string, item: string, answer?: QuizAnswer) {
    const state = await this.commands.readToAct(id)
    const at = secondsIso(state.utc)
    let study = advanceRun(studyOf(state, cycle, module, run), item, at, answer)
    const place = { ...moduleFields(state.route, module), runId: run, itemId: item, at }
    const fields: Record<string, unknown> = { ...place, ...answer }
    let prediction: Prediction | undefined

    const endsSection = !answer && findItem(study, item)?.section.status === 'completed'
    const context = endsSection ? await this.commands.reviewContext(id) : null
    if (context) {
      const outcome = await completeSection(state, study, item, at, context)
      study = outcome.run
      const { boundary } = outcome
      if (boundary) {
        const { route, transition, checkpoint } = boundary
        prediction = { route, ...(checkpoint && { checkpoint: { ...checkpoint, transition } }) }
      }
      if (outcome.topicCompleted) fields.expectedCheckpoint = expectedCheckpoint(boundary?.checkpoint ?? null)
    }
    const action = answer ? 'confirm_study' : 'complete_study'
    const { program } = await this.commands.commit(id, state, action, fields, { study }, prediction)
    if (program?.study?.id === run) study = program.study
    else if (program) study = { ...study, waiting_for_sync: false, transition: program.route?.transition ?? null }
    return this.runView(id, study, answer ? item : study.progress_item_id, state)
  }

  private async runView(id: string, run: ProgramRun, itemId: string | null, state: ProgramState): Promise<RunView> {
    const found = findItem(run, itemId)
    if (!found || !itemId) return { ...run, current_card: null }
    const view = focusRun(run, itemId)
    if (state.pendingRecommendations?.[itemId] && view.current_ai) {
      const asked = { status: 'pending_sync', operation_id: null, result_operation_id: null }
      view.current_ai = { ...view.current_ai, ...asked }
    }
    if (mustWaitForServer(run, itemId)) return { ...view, waiting_for_sync: true, current_card: null }
    return { ...view, current_card: await this.getCard(id, found.item.card_id) }
  }

  getCard(id: string, card: string): Promise<CardSnapshot> {
    return this.host.library(id).getViewCard(card)
  }
  editor(id: string) {
    return this.host.library(id).editor
  }

  /* ---- Tests and notes ---- */

  assessments(id: string) {
    return createProgramTests(this.commands, id)
  }
  notesStudy(id: string) {
    return createNotesStudy(this.commands, id)
  }

  finishFinal(id: string, cycle: string, decision: 'finish_now' | 'wait'): Promise<ProgramRouteView> {
    return startingOver(() => this.finishFinalOnce(id, cycle, decision))
  }

  private async finishFinalOnce(id: string, cycle: string, decision: 'finish_now' | 'wait'): Promise<ProgramRouteView> {
    const state = await this.commands.readToAct(id)
    requireCycle(state.route, cycle)
    const session = state.route.steps.find(({ kind }) => kind === 'final_assessment')?.session_id
    const test = decision === 'finish_now' ? programTest(state, session) : null
    const prediction = test ? { route: finalResult(state, test, true) } : undefined
    const { program } = await this.commands.commit(id, state, 'finish_final', { decision }, {}, prediction)
    const route = program ? program.route : prediction?.route
    if (!route) throw new Error(waitMessage)
    return route
  }

  /* ---- Reviews between topics ---- */

  async getReview(id: string, cycle: string, checkpoint: string): Promise<Checkpoint> {
    const state = await this.commands.read(id)
    const { route, review } = state
    if (route?.cycle.id === cycle && review?.id === checkpoint) return review
    const transition = route?.transition
    const isOver = transition?.event_kind === 'review_completed' && transition.boundary_key === `review:${checkpoint}`
    if (!isOver) throw notCurrent(state, 'Откройте актуальную контрольную точку на странице программы.')
    const rated = transition.completed.questions_completed ?? 0
    return {
      ...{ id: checkpoint, kind: 'gate', status: 'completed', sample_size: rated, remaining_count: 0 },
      ...{ completed_count: rated, unavailable_count: 0, can_defer: false, current_item: null, items: [] },
      ...{ return_action: { kind: 'return_to_program_route' }, transition },
    }
  }

  rateReview(id: string, cycle: string, checkpoint: string, item: string, rating: ReviewRating) {
    return startingOver(() => this.rateReviewOnce(id, cycle, checkpoint, item, rating))
  }

  private async rateReviewOnce(id: string, cycle: string, checkpoint: string, item: string, rating: ReviewRating) {
    const state = await this.commands.readToAct(id)
    const { review, route } = state
    const rated = review?.current_item
    if (route?.cycle.id !== cycle || review?.id !== checkpoint || rated?.id !== item) {
      throw new Error('Контрольная точка изменилась. Откройте программу снова.')
    }
    const items = review.items.filter((each) => each.id !== item)
    let next: Checkpoint = {
      ...review,
      items,
      current_item: items[0] ?? null,
      remaining_count: items.length,
      completed_count: review.completed_count + 1,
      status: items.length > 0 ? review.status : 'pending_sync',
      can_defer: review.can_defer && items.length > 0,
    }
    let prediction: Prediction | undefined
    if (items.length === 0 && (await this.commands.reviewContext(id))) {
      const finished = await finishReview(state, route, next)
      next = { ...next, status: 'completed', transition: finished.transition }
      prediction = { route: finished.route, ...(finished.study && { continuedStudy: finished.study }) }
    }
    const { recall_id: recallId, state_version: stateVersion, deck_id: deckId, recall_revision: recallRevision } = rated
    const fields = { checkpointId: checkpoint, itemId: item, rating, recallId, stateVersion, deckId, recallRevision }
    const { program } = await this.commands.commit(id, state, 'rate_checkpoint', fields, { review: next }, prediction)
    if (!program?.review) return next
    const { transition } = next.status === 'completed' && program.route ? program.route : next
    return { ...program.review, transition: program.review.transition ?? transition }
  }

  deferReview(id: string, cycle: string, checkpoint: string): Promise<Resolved> {
    return startingOver(() => this.deferReviewOnce(id, cycle, checkpoint))
  }

  private async deferReviewOnce(id: string, cycle: string, checkpoint: string): Promise<Resolved> {
    const state = await this.commands.readToAct(id)
    const { route } = state
    requireCycle(route, cycle)
    const { next, fields, local } = goOn(state)
    const payload = { checkpointId: checkpoint, aiInputs: aiInputs(route, []), ...fields }
    const current = local ? state : await this.settled(id, state)
    const receipt = await this.commands.commit(id, current, 'defer_review', payload, {}, local?.prediction)
    if (!local) return resolved(receipt, null)
    const { destination, prediction } = local
    const completed = { kind: 'review', title: 'Повторение отложено', summary: 'Сделанные оценки сохранены.' }
    const event = await makeTransition(route, `defer:${checkpoint}`, completed, next, null, 'review_deferred')
    const transition: Transition = { ...event, state: 'resolved', decision: 'continue', destination }
    const stale = route.transition?.state === 'superseded'
    return { ...resolved(receipt, { route: prediction.route, transition, destination }), ...(stale && { stale }) }
  }

  /* ---- What the AI says ---- */

  /** Asks for advice on a note. Answers the operation to follow; null while the request waits for the server. */
  recommendation(id: string, cycle: string, module: string, run: string, item: string, quote: unknown) {
    return startingOver(() => this.recommendationOnce(id, cycle, module, run, item, quote))
  }

  private async recommendationOnce(
    id: string,
    cycle: string,
    module: string,
    run: string,
    item: string,
    quote: unknown,
  ) {
    const state = await this.commands.readToAct(id)
    if (state.pendingRecommendations?.[item]) return null
    const study = studyOf(state, cycle, module, run)
    const found = findItem(study, item)
    const isReached = found?.item.completed_at || study.progress_item_id === item
    const step = study.current_item_id === item ? study.current_ai : study.aiSteps[item]
    if (study.status !== 'active' || found?.section.kind !== 'notes_ai' || !isReached || !step) {
      throw new Error('AI-проверка недоступна для этого шага.')
    }
    const card = await this.getCard(id, found.item.card_id)
    const { contentVersion } = card.bundle as { contentVersion?: number }
    const place = { ...moduleFields(state.route, module), runId: run, itemId: item, cardId: found.item.card_id }
    const receipt = await this.commands.commit(id, state, 'recommendation', { ...place, contentVersion, quote })
    return receipt.program?.aiOperation ?? null
  }

  async readAi<T>(id: string, operation: string): Promise<T> {
    const answer = await this.ask<T & { programRecommendation?: unknown }>(id, { type: 'program_ai', id, operation })
    const recommendation = answer.programRecommendation
    if (recommendation) {
      await this.host.send({ type: 'save_recommendation', id, recommendation })
      this.host.invalidate()
    }
    return answer
  }

  /** Asks whether the AI is done with the final assessment. */
  async refreshFinal(id: string): Promise<ProgramRouteView | null> {
    const state = await this.commands.read(id)
    const { route, pending, problem, aiBaseline: baseline } = state
    const waits = route?.final_assessment?.state === 'awaiting_decision' && pending === 0 && !problem
    if (!waits || !this.host.isOnline()) return routeView(state)
    let result: unknown
    try {
      result = await this.ask(id, { type: 'program_final_state', id, cycle: route.cycle.id })
    } catch (error) {
      if (!this.host.isOnline() || isServerAway(error) || hasCode(error, 'http_429')) return routeView(state)
      throw error
    }
    const request = { type: 'save_final_state', id, baseline, previous: route.final_assessment, result }
    if (await this.host.send<boolean>(request)) this.host.invalidate()
    return this.get(id)
  }

  retryFinalAi(id: string, cycle: string, operation: OperationId, quotes: unknown): Promise<ProgramRouteView> {
    return startingOver(() => this.retryFinalAiOnce(id, cycle, operation, quotes))
  }

  private async retryFinalAiOnce(
    id: string,
    cycle: string,
    operation: OperationId,
    quotes: unknown,
  ): Promise<ProgramRouteView> {
    const state = await this.commands.readToAct(id)
    requireCycle(state.route, cycle)
    const waiting = { ...state.route, final_ai_sync_pending: true } as const
    if (state.pendingFinalAiRetry) return waiting
    const fields = { quotes, aiInputs: aiInputs(state.route, {}) }
    const receipt = await this.commands.commit(id, state, 'retry_final_ai', fields, {}, undefined, operation)
    return receipt.program?.route ?? waiting
  }

  private async ask<T>(id: string, request: Record<string, unknown>): Promise<T> {
    try {
      return await this.host.remote<T>(request)
    } catch (error) {
      if (errorCode(error) === 'program_access_changed') this.host.accessLost(id)
      throw error
    }
  }
}

/** The next cycle, when it can begin without the server. */
function preparedCycle({ preparedCycle: next, route }: ProgramState) {
  return next?.version === 1 && next.previous === (route?.cycle.id ?? null) ? next : null
}

function requireCycle(route: ProgramRoute | null, cycle: string) {
  if (route?.cycle.id !== cycle) throw new Error(programProblem('program_cycle_changed'))
}

function studyOf(state: ProgramState, cycle: string, module: string, run: string): ProgramRun {
  const { route, study } = state
  if (route?.cycle.id !== cycle || study?.id !== run || study.module_id !== module) {
    throw notCurrent(state, 'Откройте актуальное занятие на странице программы.')
  }
  return study
}

function moduleFields(route: ProgramRoute, moduleId: string | undefined) {
  return moduleId ? { moduleId, moduleVersion: findStep(route, moduleId)?.module_version } : {}
}

/** The notes that the AI of the final assessment looks at, as they were when the route was made. */
const aiInputs = (route: ProgramRoute | null, otherwise: object) =>
  route?.final_assessment?.ai.card_versions ?? otherwise

/** The pause is over as soon as its review begins. */
function beginReview({ route, study }: ProgramState, review: Checkpoint) {
  const destination = reviewAction(route, review.id)
  const prediction: Prediction = {
    route: { ...route, transition: null, primary_action: destination, resume_destination: destination },
    ...(study && { continuedStudy: { ...study, transition: null } }),
  }
  return { destination, prediction }
}

/** The server's word on a decision, or this device's until it comes. */
function resolved(
  { program }: Receipt,
  here: { route: ProgramRoute; transition: Transition; destination: ProgramAction } | null,
): Resolved {
  if (program) {
    const { route, transition: answer } = program
    if (!route || !answer) throw new Error(waitMessage)
    const transition = answer.transition ?? answer
    const destination = answer.destination ?? transition.destination
    return { snapshot: route, transition, stale: answer.stale === true, destination }
  }
  if (!here) throw new Error(waitMessage)
  return { snapshot: here.route, transition: here.transition, stale: false, destination: here.destination }
}
