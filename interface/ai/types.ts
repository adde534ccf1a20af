import type { CardBundle } from '@/document/types'
import type { ResolvedLinkTarget } from '@/material/types'
import type { AiAction } from './actions'

/** What the assistant works with, as the server names it. Records come from outside: most members may be missing. */

export interface AiTarget {
  kind?: 'card' | 'deck' | 'section' | null
  workspace_id?: string | null
  card_id?: string | null
  logical_card_id?: string | null
  deck_id?: string | null
  root_deck_id?: string | null
  draft_id?: string | null
  node_id?: string | null
  scope?: 'source' | 'draft' | null
  route_id?: string | null
  section_id?: string | null
  card_key?: string | null
}

export interface LinkContext {
  deck_id: string
  scope: 'source' | 'draft'
  draft_id?: string | null
}

export interface CellAddress {
  row_id: string
  column_id: string
}

/** A piece of one block's text; offsets count characters of its text index. */
export interface TextSelection {
  node_id: string
  text: string
  start: number
  end: number
  table_cell?: CellAddress
  source_fingerprint?: string
}

export interface Admission {
  reason?: string | null
  actor_count?: number
  actor_limit?: number
  workspace_count?: number
  workspace_limit?: number
}

export interface RequestDecision {
  key?: string
  state?: string
  code?: string
  reason?: string | null
  reused?: boolean
  admission?: Admission | null
}

export type Payload = Record<string, unknown>

export interface Candidate {
  id: string
  payload?: Payload | null
}

export interface AiOperation {
  id: string
  type: AiAction
  status: 'queued' | 'running' | 'completed' | 'failed' | 'cancelled'
  outcome?: 'success' | 'refusal' | null
  error_code?: string | null
  phase?: string | null
  units_state?: string | null
  units_spent?: number
  unit_price?: number | null
  allowance_mode?: string | null
  created_at: string
  workspace_id?: string
  actor_user_id?: string
  section?: string | null
  target?: AiTarget | null
  history_target?: AiTarget | null
  link_context?: LinkContext | null
  parameters?: Record<string, unknown> | null
  result?: Record<string, unknown> | null
  result_available?: boolean
  content_unavailable_reason?: string | null
  suggestions?: Candidate[] | null
  can_cancel?: boolean
  can_remove_from_history?: boolean
  history_removed?: boolean
  repeat_scope?: RepeatScope | null
  source?: { title?: string; available?: boolean; reason?: string | null; target?: AiTarget | null } | null
  request_decision?: RequestDecision | null
}

export interface RepeatScope {
  version: number
  kind: string
  table_cell?: (CellAddress & { node_id?: string }) | null
  selection?: TextSelection | null
  source_fingerprint?: string | null
}

export interface Allowance {
  available: number
  granted?: number
  monthly_available?: number
  purchased_available?: number
  reserved?: number
  period_end?: string | null
  next_grant_at?: string | null
  prices: Partial<Record<AiAction, number>>
  price_version?: string | null
}

export interface CoverageAvailability {
  enabled: boolean
  reason?: string | null
  missing_fields?: string[]
  target?: AiTarget | null
}

export interface Availability {
  ready: boolean
  effective?: boolean
  target: AiTarget | null
  history_target?: AiTarget | null
  allowed_actions: AiAction[]
  action_readiness?: Partial<Record<AiAction, boolean>>
  action_availability?: Partial<Record<AiAction, { available: boolean; retry_at?: string | null }>>
  permissions: { generate?: boolean; target?: boolean; history?: boolean; admin?: boolean }
  temporarily_unavailable?: boolean
  mode?: string
  connections?: { adapter?: string }[]
  workspace_allowance?: Allowance | null
  estimated_prices?: Partial<Record<AiAction, number | null>>
  price_comparison?: { average_units?: number } | null
  admission?: Admission | null
  card_links?: { enabled: boolean; reason?: string | null; quote?: { units: number } | null }
  coverage_actions?: Partial<Record<AiAction, CoverageAvailability>>
  assessment?: { included?: boolean; enabled?: boolean; mode?: string; quote?: unknown; reason?: string | null }
}

/** What an answer is about, in words. */
export interface DisplayContext {
  deckTitle?: string
  sectionTitle?: string
  cardTitle?: string
  textBlock?: { nodeId: string; type: string; label: string; available: boolean }
  selection?: string
  cellLabel?: string
}

export type ActionContext =
  | { kind: 'multiple' | 'unsupported' | 'card' | 'deck' | 'section' }
  | { kind: 'table_cell'; hasText: boolean }
  | { kind: 'selection' | 'block'; nodeType: string }

/** What is sent of a card; its fields depend on the action. */
export type Snapshot = Record<string, unknown> & { version?: number }

export interface AppliedCandidate {
  id: string
  added: boolean
  reason?: string
}

export type ApplyResult = boolean | { candidates: AppliedCandidate[] }

/** How a screen lets the assistant work on what it shows. Only the card editor has the parts that change a card. */
export interface Integration {
  key: string
  section: 'library' | 'content'
  title: string
  /** Reactive, like the other getters below. */
  readonly target: AiTarget
  readonly revision?: string
  readonly linkContext?: LinkContext
  readonly contentIdentity?: string
  readonly actionContext?: ActionContext
  readonly assessmentReady?: boolean
  describeTarget?(target?: AiTarget, cell?: CellAddress | null): DisplayContext
  snapshot?(action: AiAction): Snapshot
  repeatSnapshot?(operation: AiOperation): Snapshot
  prepareSnapshot?(snapshot: Snapshot, parameters: Record<string, unknown>, signal: AbortSignal): Promise<Snapshot>
  cardLinkSnapshot?(): Snapshot
  actionUnavailable?(action: AiAction): string | undefined
  candidateUnavailable?(operation: AiOperation, candidate: Candidate): string | undefined
  isApplied?(id: string, operation: AiOperation): boolean
  applicationNote?(operation: AiOperation): string | undefined
  apply?(
    operation: AiOperation,
    candidates: Candidate[],
    extra: Record<string, unknown> | undefined,
    confirm: () => Promise<boolean>,
  ): Promise<ApplyResult>
  /** Takes the selection away, so that requests are about the whole card again. */
  chooseWholeCard?(): void
  /** Writes down what is still being typed, before the card is read. */
  settle?(): void
  /** Lets the author change a proposed question before it is applied. */
  editQuestion?(operation: AiOperation, candidate: Candidate, changed: (payload: Payload) => void): void
  /** Questions whose place a proposed one may take, when there is no free one. */
  replacements?(operation: AiOperation): { key: string; label: string }[]
  /** Marks on the page what an answer is about; null takes the mark away. */
  highlightTarget?(operation: AiOperation | null): void
  highlightLink?(candidate: Candidate | null): void
  /** Answers false when it is no longer there. */
  revealTarget?(operation: AiOperation): boolean
  openCard?(cardId: string): void
  /** The card as a layout would leave it, with pictures of both. */
  previewArrangement?(operation: AiOperation): Promise<{
    document: unknown
    source: string
    arranged: string
    /** How many paragraphs and lists its texts have more of. */
    structure: unknown
    remainingProblems?: number
  }>
  /** The card with one improvement in it, and the blocks that differ. Fails when it doesn't fit. */
  previewImprovement?(operation: AiOperation, candidate: Candidate): Promise<{ bundle: CardBundle; changed: string[] }>
  resolveCardLinks?(referenceKeys: string[]): Promise<ResolvedLinkTarget[]>
}

export const isActive = ({ status }: AiOperation) => status === 'queued' || status === 'running'

export const isRefusal = ({ outcome }: AiOperation) => outcome === 'refusal'
