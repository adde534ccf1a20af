// A learning program as the server describes it. Names inside the route and its parts are the server's.
import type { QuizAnswer } from '@/learning/quizAttempt'
import type { ReplayableItem } from '@/learning/reviewScheduler'
import type { TestEntry } from '@/learning/testsAdapter'
import type { TestState } from '@/learning/testEngine'

export type ProgramActionKind =
  | 'start_program'
  | 'repeat_program'
  | 'start_module_program_study'
  | 'resume_module_program_study'
  | 'restore_section'
  | 'start_module_diagnostic'
  | 'resume_module_diagnostic'
  | 'start_updated_module'
  | 'start_final_assessment'
  | 'resume_final_assessment'
  | 'resume_required_review'
  | 'open_program_review'
  | 'open_notes'
  | 'open_notes_result_route'
  | 'return_to_program_route'

export interface ProgramTarget {
  cycle_id?: string | null
  module_id?: string
  program_study_run_id?: string
  section_id?: string
  item_id?: string
  test_session_id?: string
  checkpoint_id?: string
  deck_id?: string
  study_route_id?: string
  section_key?: string
}

/** A button of the route, and where it leads. */
export interface ProgramAction {
  kind: ProgramActionKind
  label: string
  available: boolean
  /** A title shown with it. */
  context?: string | null
  target: ProgramTarget
}

export interface ProgramSubStep {
  id: string
  kind: 'module_diagnostic' | 'learning' | 'test'
  status: string
  title?: string
  section_key?: string
  availability?: string
  recovery_action?: ProgramAction | null
  checkpoint_id?: string | null
}

export interface ProgramStep {
  id: string
  kind: 'module' | 'final_notes' | 'final_assessment'
  status: string
  order: number
  title: string
  module_version?: number
  availability?: string
  learning_route_availability?: string
  unavailable_reason?: string | null
  update_pending?: boolean
  updated_deck_id?: string | null
  program_module_id?: string
  diagnostic_session_id?: string | null
  program_study_run_id?: string | null
  steps?: ProgramSubStep[]
  route_id?: string | null
  session_id?: string | null
}

export interface Completed {
  kind: string
  title: string
  summary?: string
  module_id?: string
  section_key?: string
  questions_completed?: number
}

/** The pause between two pieces of work. */
export interface Transition {
  id: string
  boundary_key: string
  event_kind: 'activity_completed' | 'review_completed' | 'review_deferred'
  revision: number
  state: 'pending' | 'resolved' | 'superseded'
  decision: 'continue' | 'start_review' | null
  completed: Completed
  next: ProgramAction
  destination: ProgramAction | null
  review_offer: {
    checkpoint_id: string
    remaining_count: number
    can_defer: boolean
    consecutive_deferrals: number
  } | null
}

export interface TestGrade {
  grade: number
  score_percent: number
  correct: number
  questions_total: number
  weak_topics: {
    key: string | null
    title: string
    correct: number
    questions_total: number
    errors: number
    score_percent: number
  }[]
}

export interface FinalResult extends TestGrade {
  test_grade: number
  notes_grade: number | null
  certificate_id: string | null
}

export interface ProgramCycle {
  id: string
  status: string
  started_at: string | null
  completed_at: string | null
}

export interface ProgramRoute {
  program: { id?: string; title: string; template_deck_id: string | null; [key: string]: unknown }
  cycle: ProgramCycle & { current_module_order: number | null; notes_phase: string }
  cycles: (ProgramCycle & { final_result: FinalResult | null })[]
  steps: ProgramStep[]
  summary: { completed_modules: number; total_modules: number; current_step: number; total_steps: number }
  primary_action: ProgramAction | null
  resume_destination: ProgramAction | null
  transition: Transition | null
  final_assessment: {
    state: string
    test_status: string | null
    test_result: TestGrade | null
    can_finish_now: boolean
    ai_complete: boolean
    ai: {
      included: boolean
      items: unknown[]
      completed: number
      card_versions: Record<string, number>
      quote?: AiQuote | null
    }
  } | null
  final_result: FinalResult | null
}

export interface AiStep {
  required: boolean
  included?: boolean
  completed: boolean
  status: string | null
  operation_id: string | null
  result_operation_id: string | null
  /** The price that the learner agrees to by asking. */
  quote?: AiQuote | null
  included_quote?: AiQuote | null
}

export interface AiQuote {
  units?: number
}

export interface ProgramQuizOption {
  id: string
  text: string
  explanation?: string | null
  is_correct?: boolean
  is_selected?: boolean
  feedback_state?: string
}

export interface ProgramQuiz {
  id: string
  prompt: string
  items: ProgramQuizOption[]
  confirmed_at?: string | null
  response_kind?: QuizAnswer['responseKind']
  selected_item_ids?: string[]
  is_correct?: boolean
}

export interface ProgramItem {
  id: string
  card_id: string
  status: string
  completed_at: string | null
  quiz: ProgramQuiz | null
  quiz_confirmed_at: string | null
  answers: { id: string; is_correct: boolean; explanation: string | null }[]
  recall: unknown
  recall_seen_at: string | null
}

export interface ProgramSection {
  id: string
  section_key: string
  kind: 'learning' | 'test' | 'notes' | 'notes_check' | 'notes_ai'
  status: 'pending' | 'active' | 'completed' | 'skipped'
  title: string
  section_title?: string
  items: ProgramItem[]
}

export interface ProgramRun {
  id: string
  module_id: string
  status: 'active' | 'review_due' | 'completed'
  sections: ProgramSection[]
  aiSteps: Record<string, AiStep>
  progress_section_id: string | null
  progress_item_id: string | null
  current_section_id: string | null
  current_item_id: string | null
  current_card: unknown
  current_quiz: ProgramQuiz | null
  current_recall: unknown
  current_ai: AiStep | null
  blocking_review: { checkpoint_id: string; cycle_id: string } | null
  transition: Transition | null
  instruction: unknown
  waiting_for_sync: boolean
  return_action: { kind: 'return_to_program_route' }
}

export interface CheckpointItem {
  id: string
  card_id: string
  question: string
  answer: string
  context: unknown
  position: number
  recall_id: string
  deck_id: string
  state_version: number
  recall_revision: string
}

/** A review that the program asks for between two topics. */
export interface Checkpoint {
  id: string
  kind: 'gate'
  status: 'due' | 'in_progress' | 'pending_sync' | 'completed' | 'skipped_not_due'
  sample_size: number
  remaining_count: number
  completed_count: number
  unavailable_count: number
  can_defer: boolean
  current_item: CheckpointItem | null
  items: CheckpointItem[]
  return_action: { kind: 'return_to_program_route' }
  transition?: Transition | null
  continuation?: ProgramAction | null
}

export interface PreparedTest {
  id: string
  checksum: string
}

export interface PreparedStudy {
  id: string
  moduleId: string
  moduleVersion: number
  sections: ProgramSection[]
  skipped: string[]
  ai: Record<string, AiStep>
}

/** What the rules read of a program: its state and the material prepared for steps taken without the server. */
export interface ProgramProjection {
  route: ProgramRoute
  study: ProgramRun | null
  tests: TestEntry[] | null
  /** Tests changed on this device, by id. */
  localTests?: Record<string, TestState>
  review: Checkpoint | null
  notesStudy: { routeId: string; [key: string]: unknown } | null
  preparedCycle?: { version: number; previous: string | null; route: ProgramRoute } | null
  preparedDiagnostics?: { moduleId: string; moduleVersion: number; test: PreparedTest }[] | null
  preparedStudies?: PreparedStudy[] | null
  preparedRestorations?: Record<string, ProgramSection[]> | null
  preparedNotes?: { routeId: string } | null
  preparedFinal?: PreparedTest | null
  pendingRecommendations?: Record<string, true>
  pendingFinalAi?: true
  unavailableDeckIds?: string[]
  moduleBindings?: { id: string; deckId: string }[]
  notesDeckId?: string | null
}

/** The program as this device shows it: the server's state with what was done since. */
export interface ProgramState extends ProgramProjection {
  /** Actions that the server hasn't applied yet. */
  pending: number
  /** Why they no longer fit the program. */
  problem: string | null
  /** Why the server refused what was last done on this device. */
  refused?: string | null
  workRevision: number
  utc: number
  aiBaseline: unknown
  pendingFinalAiRetry?: true
  /** A new cycle was asked for, and the server has yet to open it. */
  pendingCycle?: true
  /** The open review was done in the ordinary queue. */
  externalReviewCompleted?: boolean
}

/** The route as the screens get it. */
export interface ProgramRouteView extends ProgramRoute {
  final_ai_sync_pending?: true
  notes_sync_pending?: true
}

/** The questions a checkpoint may be made of. */
export interface ReviewContext {
  items: (ReplayableItem & {
    deckId: string
    cardId: string
    prompt: string
    answer: string
    context?: unknown
  })[]
  /** Those already in the program's review queue. */
  members: string[]
  /** When cards were learned, by their id. */
  learned: Record<string, string> | null
}
