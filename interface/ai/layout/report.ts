import type { Orientation } from '@/document/types'
import { layoutHash } from './compactAnswer'
import type { Evidence } from './evidence'
import { layoutPolicy } from './policy'
import type { Candidate, Problem } from './types'

/** What a search for an arrangement did and why it ended so. Nobody reads it back: it is there to be looked at. */
export interface LayoutReport {
  format: 'sorvela.card-layout-report'
  version: 5
  sourceHash: string
  mode: 'native'
  policy: typeof layoutPolicy
  status: LayoutStatus
  applicable: boolean
  previewReady: boolean
  nativeValidationPassed: boolean
  selectedGap: number | null
  selection: { kind: string; quality: readonly number[]; attemptId: number } | null
  diagnostics: Problem[]
  finalists: number[]
  attempts: Attempt[]
  phases: { gap: number; rewraps: boolean; selected: boolean }[]
  local: number[]
  baseline: { passed: boolean; comfortable: boolean; diagnostics: Problem[] }
  baselineEvidence: Evidence | null
  stats: Stats
  partial: { attemptId: number; needsManualReview: true; evidence: Evidence } | null
  compaction: { status: string; reason?: string } | null
  textStructure: TextStructureSize & { remainingDebt: number }
  refinement: number[]
}

export type LayoutStatus = 'fitted' | 'unchanged' | 'fast_search_stopped' | 'render_error' | 'runtime_error'

export interface TextStructureSize {
  plannedParagraphs: number
  plannedLists: number
}

export type AttemptKind = 'local' | 'catalogue' | 'refinement' | 'diagram-growth' | 'diagram-reflow'

export interface Attempt {
  attemptId: number
  kind: AttemptKind
  gap: number
  /** Which form of the card's texts and diagrams was arranged. */
  representation: string
  orientation: Orientation
  family: string
  recipe: string
  geometryFingerprint: string
  outcome: 'passed' | 'rejected'
  reason: string | null
  diagnostics: Problem[]
}

interface Stats {
  samples: number
  fullRenders: number
  evaluations: number
  initial: number
  numericalFits: number
  numericalRejections: number
  uniqueRenders: number
  cachedRechecks: number
  cacheHits: number
  workMs: number
  attemptOutcomes: Record<string, number>
  objectFitOrientations: Orientation[]
  fitBudget: number | null
}

/** Recipes that differ only in a share or a split are of one family. */
const familyOf = (recipe: string) => recipe.replace(/-[\d.]+/g, '')

const fingerprintOf = ({ orientation, places }: Candidate) =>
  layoutHash([orientation, [...places].map(([id, { box }]) => [id, box.x, box.y, box.w, box.h])])

/** Takes notes while a card is arranged. */
export class LayoutLog {
  readonly stats: Stats = {
    samples: 0,
    fullRenders: 0,
    evaluations: 0,
    initial: 0,
    numericalFits: 0,
    numericalRejections: 0,
    uniqueRenders: 0,
    cachedRechecks: 0,
    cacheHits: 0,
    workMs: 0,
    attemptOutcomes: {},
    objectFitOrientations: [],
    fitBudget: null,
  }
  readonly attempts: Attempt[] = []
  readonly phases: LayoutReport['phases'] = []
  private readonly begun = performance.now()

  /** Answers the attempt's number. */
  note(kind: AttemptKind, representation: string, candidate: Candidate, problems: readonly Problem[], passed: boolean) {
    const { gap, orientation, recipe } = candidate
    const reason = passed ? null : (problems[0]?.code ?? 'no_improvement')
    const attemptId = this.attempts.length + 1
    this.attempts.push({
      attemptId,
      kind,
      gap,
      representation,
      orientation,
      family: familyOf(recipe),
      recipe,
      geometryFingerprint: fingerprintOf(candidate),
      outcome: passed ? 'passed' : 'rejected',
      reason,
      diagnostics: [...problems],
    })
    const outcomes = this.stats.attemptOutcomes
    outcomes[reason ?? 'passed'] = (outcomes[reason ?? 'passed'] ?? 0) + 1
    return attemptId
  }

  report(
    found: Pick<
      LayoutReport,
      | 'sourceHash'
      | 'status'
      | 'selection'
      | 'baseline'
      | 'baselineEvidence'
      | 'partial'
      | 'compaction'
      | 'textStructure'
    >,
  ): LayoutReport {
    const isGood = found.status === 'fitted' || found.status === 'unchanged'
    const selected = this.attempts.find(({ attemptId }) => attemptId === found.selection?.attemptId)
    const ids = (...kinds: AttemptKind[]) =>
      this.attempts.filter(({ kind }) => kinds.includes(kind)).map(({ attemptId }) => attemptId)
    return {
      format: 'sorvela.card-layout-report',
      version: 5,
      mode: 'native',
      policy: layoutPolicy,
      applicable: isGood,
      previewReady: isGood,
      nativeValidationPassed: isGood,
      selectedGap: selected?.gap ?? null,
      diagnostics: selected?.diagnostics ?? found.baseline.diagnostics,
      finalists: ids('catalogue'),
      attempts: this.attempts,
      phases: this.phases,
      local: ids('local'),
      refinement: ids('refinement'),
      stats: { ...this.stats, workMs: Math.round(performance.now() - this.begun) },
      ...found,
    }
  }
}
