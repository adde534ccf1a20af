import { newOperationId } from '@/native/identifiers'
import type { QuizAnswer } from '@/learning/quizAttempt'
import { secondsIso } from '@/learning/reviewScheduler'
import { applyTestAction, testView, type TestAction, type TestState, type TestView } from '@/learning/testEngine'
import { testActionFields, testFromEntry } from '@/learning/testsAdapter'
import { expectedCheckpoint, startingOver, type Prediction, type ProgramCommands } from './commands'
import { finalResult } from './finalAssessment'
import { notCurrent } from './problems'
import { completeDiagnostic, programTest } from './programStudy'
import type { ProgramState } from './types'

interface Outcome {
  prediction?: Prediction
  fields?: Record<string, unknown>
}

/** The tests of one program, with the members of the library's own tests. */
export function createProgramTests(commands: ProgramCommands, id: string) {
  const show = (state: TestState): TestView => ({
    ...testView(state),
    programParticipationId: id,
    studyRouteId: null as never, // a program's test belongs to no route of a deck
  })

  const testOf = (state: ProgramState, testId: string) => {
    const test = programTest(state, testId)
    if (!test) throw notCurrent(state, 'Откройте актуальную попытку на странице программы.')
    return test
  }

  /** What the end of a test does to the program. */
  async function outcome(state: ProgramState, test: TestState, at: string): Promise<Outcome> {
    if (test.status !== 'completed') return {}
    if (test.kind === 'program_final') return { prediction: { route: finalResult(state, test) } }
    const context = await commands.reviewContext(id)
    const boundary = context && (await completeDiagnostic(state, test, at, context))
    if (!boundary) return {}
    const { route, transition, checkpoint } = boundary
    return {
      prediction: { route, ...(checkpoint && { checkpoint: { ...checkpoint, transition } }) },
      fields: { expectedCheckpoint: expectedCheckpoint(checkpoint) },
    }
  }

  const act = (testId: string, action: TestAction) => startingOver(() => actOnce(testId, action))

  async function actOnce(testId: string, action: TestAction): Promise<TestView> {
    const state = await commands.readToAct(id)
    const test = testOf(state, testId)
    const now = secondsIso(state.utc)
    const at = now > test.startedAt ? now : test.startedAt
    const next = applyTestAction(test, action, at)
    if (next === test) return show(test)
    const { prediction, fields } = await outcome(state, next, at)
    const testRevision = (state.tests?.find((entry) => entry.id === testId) as { revision?: number }).revision
    const place = { sessionId: testId, testRevision, testAction: action.type, at }
    const payload = { ...place, ...testActionFields(next, action), ...fields }
    const receipt = await commands.commit(id, state, 'test_action', payload, { test: next }, prediction)
    const answered = receipt.program?.tests?.find((entry) => entry.id === testId)
    return show(answered?.data.snapshot ? testFromEntry(answered) : next)
  }

  const get = async (testId: string) => show(testOf(await commands.read(id), testId))
  return {
    get,
    startAttempt: (testId: string, attemptId: string) => act(testId, { type: 'startAttempt', attemptId }),
    openAttempt: (testId: string, attemptId: string) => act(testId, { type: 'openAttempt', attemptId }),
    contextOpened: (testId: string, attemptId: string) => act(testId, { type: 'contextOpened', attemptId }),
    confirm: (testId: string, attemptId: string, answer: QuizAnswer) =>
      act(testId, { type: 'confirm', attemptId, answer, key: newOperationId() }),
    next: (testId: string) => act(testId, { type: 'next' }),
    skip: (testId: string) => act(testId, { type: 'skip' }),
    complete: (testId: string) => act(testId, { type: 'complete' }),
    /** A program's test waits until the learner comes back. */
    abandon: get,
  }
}
