import type { Orientation } from '@/document/types'
import type { Problem } from './types'

/** What was wrong with a drawn card, and by which rules that was judged. */
export interface Evidence {
  gap: number
  policy: string
  orientation: Orientation
  problems: Problem[]
}

type Reason =
  | 'comparison_policy_mismatch'
  | 'incomparable_diagnostics'
  | 'unmeasured_problem'
  | 'new_problem'
  | 'severity_changed'
  | 'problem_worsened'
  | 'no_problem_removed'

export type Comparison = { safe: true; removed: Problem[]; remaining: Problem[] } | { safe: false; reason: Reason }

/** With a larger gap, what only stands close would count as a fault. */
export const comparisonGap = 1
const tolerance = 0.01

const unreadable = new Set<Problem['code']>(['native_not_ready', 'native_node_coverage'])
const keyOf = ({ code, blocks }: Problem) => [code, ...blocks.toSorted()].join(' ')

const byKey = (problems: readonly Problem[]) => {
  const result = new Map<string, Problem[]>()
  for (const problem of problems) result.set(keyOf(problem), [...(result.get(keyOf(problem)) ?? []), problem])
  return result
}
const severeOf = (problems: readonly Problem[]) => problems.filter(({ severe }) => severe).length

/** Largest first, so that of several faults of one kind each is held against one that was there. */
const deficitsOf = (problems: readonly Problem[]) => problems.map(({ deficit }) => deficit).sort((a, b) => b - a)

const sidesOf = (problems: readonly Problem[]) => {
  const result: Record<string, number> = {}
  for (const { sides } of problems) {
    for (const [side, missing] of Object.entries(sides ?? {})) result[side] = (result[side] ?? 0) + missing
  }
  return result
}

function isWorse(before: readonly Problem[], after: readonly Problem[]): boolean {
  const old = deficitsOf(before)
  if (deficitsOf(after).some((deficit, index) => deficit > old[index]! + tolerance)) return true
  const oldSides = sidesOf(before)
  return Object.entries(sidesOf(after)).some(([side, missing]) => missing > (oldSides[side] ?? 0) + tolerance)
}

/** Whether a card with some faults left is better than it was in every respect: fewer of them, none new, none worse. */
export function compareEvidence(before: Evidence, after: Evidence): Comparison {
  const refuse = (reason: Reason): Comparison => ({ safe: false, reason })
  const sameRules = (['policy', 'orientation', 'gap'] as const).every((rule) => before[rule] === after[rule])
  if (!sameRules || after.gap > comparisonGap) return refuse('comparison_policy_mismatch')
  const all = [...before.problems, ...after.problems]
  if (all.some(({ code }) => unreadable.has(code))) return refuse('incomparable_diagnostics')
  if (all.some(({ deficit }) => !Number.isFinite(deficit))) return refuse('unmeasured_problem')
  const old = byKey(before.problems)
  const left = byKey(after.problems)
  for (const [key, problems] of left) {
    const known = old.get(key)
    if (!known || known.length < problems.length) return refuse('new_problem')
    if (severeOf(problems) > severeOf(known)) return refuse('severity_changed')
    if (isWorse(known, problems)) return refuse('problem_worsened')
  }
  const removed = before.problems.filter((problem) => !left.has(keyOf(problem)))
  return removed.length ? { safe: true, removed, remaining: [...after.problems] } : refuse('no_problem_removed')
}
