import { newEntityId, newOperationId } from '@/native/identifiers'
import { createStudyAdapter, type StudyStateAnswer } from '@/learning/studyAdapter'
import type { StudyRun } from '@/learning/studyEngine'
import type { SendLearning } from '@/learning/testsAdapter'
import { expectedCheckpoint, startingOver, type Prediction, type ProgramCommands } from './commands'
import { completeNotes } from './finalAssessment'
import { notCurrent } from './problems'

interface StudyCommit {
  id: string
  action: string
  state: StudyRun
  workRevision: number
  serverRevision: number | null
  payload: Record<string, unknown> & { at: string }
}

/** The learner's work with the notes before the final assessment: a study whose steps belong to the program. */
export function createNotesStudy(commands: ProgramCommands, id: string) {
  /** The run as the step that is being stored was worked out from it. */
  let basis = ''
  const runOf = (notes: unknown) => JSON.stringify((notes as { state?: unknown } | null)?.state ?? null)

  async function read(route: unknown): Promise<StudyStateAnswer> {
    const state = await commands.readToAct(id)
    const { notesStudy, utc, workRevision } = state
    if (!notesStudy || notesStudy.routeId !== route) {
      throw notCurrent(state, 'Откройте актуальную работу с конспектом на странице программы.')
    }
    basis = runOf(notesStudy)
    return { ...(notesStudy as unknown as StudyStateAnswer), utc, workRevision }
  }

  async function commit(change: StudyCommit) {
    const state = await commands.readToAct(id)
    // The server may have taken earlier steps meanwhile, which changes nothing here.
    if (change.workRevision !== state.workRevision && runOf(state.notesStudy) !== basis) {
      throw new Error('Работа с конспектом изменилась. Откройте её снова.')
    }
    let prediction: Prediction | undefined
    const fields: Record<string, unknown> = {}
    const context = change.state.completedAt ? await commands.reviewContext(id) : null
    if (context) {
      const { route, transition, checkpoint } = await completeNotes(state, change.payload.at, context)
      prediction = { route, ...(checkpoint && { checkpoint: { ...checkpoint, transition } }) }
      fields.expectedCheckpoint = expectedCheckpoint(checkpoint)
    }
    const place = {
      runId: change.id,
      studyAction: change.action,
      studyRevision: state.notesStudy?.serverRevision ?? null,
    }
    const payload = { ...change.payload, ...place, ...fields }
    await commands.commit(id, state, 'notes_study', payload, { notesStudy: change.state }, prediction)
  }

  const send = async (request: Record<string, unknown>) =>
    request.type === 'study_state' ? read(request.route) : startingOver(() => commit(request.change as StudyCommit))

  return createStudyAdapter({
    send: send as SendLearning,
    library: commands.host.library(id),
    learningChanged: () => undefined, // told by the commit
    newId: () => newEntityId(),
    newOperation: newOperationId,
    participationId: id,
  })
}
