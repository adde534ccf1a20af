import { missingMaterials } from './missingDecks'
import { findStep, nextDestination, openPreparedDiagnostic, openPreparedFinal } from './programRoute'
import { resumeRun } from './programRun'
import { programTest, startPreparedStudy } from './programStudy'
import type { Prediction } from './commands'
import type { ProgramAction, ProgramState } from './types'

/** Where a pause or a put-off review leads, and what is sent with the decision. */
export interface Way {
  next: ProgramAction
  fields: Record<string, unknown>
  /** Null: only the server can open what follows. */
  local: { destination: ProgramAction; prediction: Prediction } | null
}

/** Goes on behind a pause as far as this device can without the server. */
export function goOn(state: ProgramState): Way {
  const { route, next } = nextDestination(state, state.route)
  if (findStep(route, next.target.module_id)?.availability === 'missing') throw new Error(missingMaterials)
  const ahead = { ...state, route }
  const { kind, target } = next

  const started = kind === 'start_module_program_study' && !target.program_study_run_id
  const study = started ? startPreparedStudy(ahead, target.module_id) : null
  if (study) {
    const prediction = { route: study.route, startedStudy: study.run, checkpoint: null }
    return { next, fields: { preparedStudy: study.input }, local: { destination: study.destination, prediction } }
  }

  const opened = openPreparedDiagnostic(ahead, next) ?? openPreparedFinal(ahead, next)
  const { study: run } = state
  const isResumed = run !== null && run.id === target.program_study_run_id
  // A run that waited for a review goes on, or ends, wherever that leads.
  const resumed = run && (isResumed || run.status === 'review_due') ? resumeRun(run) : undefined
  const isHere =
    isResumed ||
    programTest(state, target.test_session_id) !== null ||
    (next.available && (kind === 'start_updated_module' || kind === 'open_notes_result_route'))
  const destination = opened?.destination ?? (isHere ? next : null)
  if (!destination) return { next, fields: {}, local: null }
  const entered = { ...route, transition: null, primary_action: destination, resume_destination: destination }
  const prediction = { route: entered, continuedStudy: resumed, checkpoint: null }
  return { next, fields: opened?.input ?? {}, local: { destination, prediction } }
}
