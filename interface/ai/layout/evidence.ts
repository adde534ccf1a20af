import type { Problem } from './types'

export type Comparison =
  | { safe: true; removed: Problem[]; remaining: Problem[] }
  | { safe: false; reason: 'incomparable_diagnostics' | 'new_problem' | 'problem_worsened' | 'no_problem_removed' }

const keyOf = ({ code, blocks }: Problem) => [code, ...blocks.toSorted()].join(' ')
const tolerance = 0.01

function deficits(problems: readonly Problem[]) {
  const result = new Map<string, number>()
  for (const problem of problems) {
    const key = keyOf(problem)
    result.set(key, (result.get(key) ?? 0) + problem.deficit)
  }
  return result
}

/** Whether a card with some faults left is better than it was in every respect: fewer of them, none new, none worse. */
export function compareEvidence(before: readonly Problem[], after: readonly Problem[]): Comparison {
  if ([...before, ...after].some(({ code }) => code === 'native_not_ready')) {
    return { safe: false, reason: 'incomparable_diagnostics' }
  }
  const old = deficits(before)
  const left = deficits(after)
  for (const [key, deficit] of left) {
    const known = old.get(key)
    if (known === undefined) return { safe: false, reason: 'new_problem' }
    if (deficit > known + tolerance) return { safe: false, reason: 'problem_worsened' }
  }
  const removed = before.filter((problem) => !left.has(keyOf(problem)))
  return removed.length ? { safe: true, removed, remaining: [...after] } : { safe: false, reason: 'no_problem_removed' }
}
