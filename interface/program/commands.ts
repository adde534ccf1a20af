import { newOperationId } from '@/native/identifiers'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import type { TestState } from '@/learning/testEngine'
import type { TestEntry } from '@/learning/testsAdapter'
import { errorCode } from '@/shared/errors'
import { finishReview } from './checkpoints'
import { markMissingDecks } from './missingDecks'
import { programProblem, receiptProblem } from './problems'
import type { Checkpoint, ProgramRoute, ProgramRun, ProgramState, ReviewContext, Transition } from './types'

export type Send = <T>(request: Record<string, unknown>) => Promise<T>

export interface ProgramHost {
  /** A request to the programs on this device. */
  send: Send
  /** A request of the synchronisation to the server. */
  remote: Send
  /** The library as a program shows it. */
  library(id: string): Pick<LocalLibraryAdapter, 'getViewCard' | 'editor'>
  /** The account is open and its materials may be read. */
  isActive(): boolean
  isOnline(): boolean
  /** Sends what waits for the server. */
  flush(): Promise<unknown>
  /** Brings the program as the server has it now. */
  synchronise(id: string): void
  invalidate(): void
  /** Reactive; rises whenever a program may have changed. */
  revision(): number
  accessLost(id: string): void
}

/** What an action is expected to do; shown until the server has answered. */
export interface Prediction {
  route: ProgramRoute
  startedStudy?: ProgramRun
  continuedStudy?: ProgramRun
  /** Null ends the open review; without it the review stays. */
  checkpoint?: Checkpoint | null
}

/** The parts of the program that an action works on, as they are after it. */
interface Work {
  study?: ProgramRun
  test?: TestState
  review?: Checkpoint
  notesStudy?: unknown
}

export interface Receipt {
  status: string
  code?: string | null
  program?: {
    route: ProgramRoute | null
    study: ProgramRun | null
    review: Checkpoint | null
    tests: TestEntry[] | null
    transition?: Transition & { stale?: boolean; transition?: Transition }
    sessionId?: string
    runId?: string
    aiOperation?: unknown
  }
}

const pending: Receipt = { status: 'pending' }
const isRefused = ({ status }: Receipt) => status !== 'applied' && status !== 'pending'

const patienceMs = 1000
const later = (ms: number) => new Promise<Receipt>((done) => setTimeout(done, ms, pending))

/** Reads programs and records what the learner does in them. */
export class ProgramCommands {
  constructor(readonly host: ProgramHost) {}

  async read(id: string): Promise<ProgramState> {
    const state = markMissingDecks(await this.host.send<ProgramState>({ type: 'read', id })) as ProgramState
    if (!state.externalReviewCompleted || !state.route || !state.review) return state
    const { route, transition, study } = await finishReview(state, state.route, state.review)
    return { ...state, route, study, review: { ...state.review, transition } }
  }

  /** For an action, which has to fit the program. */
  async readToAct(id: string): Promise<ProgramState> {
    const state = await this.read(id)
    if (state.problem) {
      // A refused action is dropped once the device has the program as it is now.
      this.host.synchronise(id)
      throw new Error(programProblem(state.problem))
    }
    return state
  }

  /** What reviews are made of; null when it isn't on this device, and only the server can tell what is due. */
  async reviewContext(id: string): Promise<ReviewContext | null> {
    type Answer = Omit<ReviewContext, 'learned'> & { learnedCards: ReviewContext['learned'] }
    const answer = await this.host.send<Answer | null>({ type: 'review_context', id })
    return answer && { items: answer.items, members: answer.members, learned: answer.learnedCards ?? {} }
  }

  /** Stores the action, and tells what the server made of it if it can be reached now. */
  async commit(
    id: string,
    state: ProgramState,
    action: string,
    fields: Record<string, unknown>,
    work: Work = {},
    projection?: Prediction,
    operation = newOperationId(),
  ): Promise<Receipt> {
    const { host } = this
    if (!host.isActive()) throw new Error('Откройте программу снова.')
    const payload = { programParticipationId: id, cycleId: state.route?.cycle.id ?? null, ...fields }
    const change = { action, ...work, projection, workRevision: state.workRevision, payload }
    await host.send({ type: 'commit', id, operation, change })
    host.invalidate()
    if (!host.isOnline()) return pending
    const answer = this.deliver(id, operation)
    // What the device can foresee needn't wait for a slow server.
    const isForeseen = projection !== undefined || Object.values(work).some(Boolean)
    const receipt = await (isForeseen ? Promise.race([answer, later(patienceMs)]) : answer)
    if (isRefused(receipt)) {
      throw Object.assign(new Error(receiptProblem(receipt.code ?? null)), { code: receipt.code })
    }
    return receipt
  }

  private async deliver(id: string, operation: string): Promise<Receipt> {
    const { host } = this
    try {
      await host.flush()
      const receipt = await host.send<Receipt>({ type: 'receipt', id, operation })
      host.invalidate()
      if (isRefused(receipt)) host.synchronise(id)
      return receipt
    } catch {
      return pending
    }
  }
}

const rounds = 3

/** The server's answers may come in between reading a program and storing an action: then the action starts over. */
export async function startingOver<T>(action: () => Promise<T>): Promise<T> {
  for (let round = 1; ; round++) {
    try {
      return await action()
    } catch (error) {
      if (round === rounds || errorCode(error) !== 'local_conflict') throw error
    }
  }
}

/** Lets the server compare the review that it makes itself. */
export const expectedCheckpoint = (checkpoint: Checkpoint | null) =>
  checkpoint && { id: checkpoint.id, recallIds: checkpoint.items.map((item) => item.recall_id) }
