import type { MathfieldElement } from 'mathlive'

/** Where the cursor stands in a formula. */
export interface Place {
  /** The signs before the cursor within its own group, as LaTeX. */
  before: string[]
  /** Nothing follows in the group. */
  isLast: boolean
  /** What the group belongs to, as LaTeX: a fraction, a root, an index, brackets. Empty at the top. */
  holder: string
  /** Up to two signs before that: what an index belongs to. */
  base: string[]
  /** The first of the holder's groups, as the upper part of a fraction. */
  isFirst: boolean
  /** Whether the group is an upper index. */
  isUpper: boolean
  /** Offsets: before the holder, before the group, and after the holder. */
  from: number
  start: number
  end: number
}

/** The field tells of the sign at each offset how deep it lies. Every group begins with an empty one. */
export function placeOf(field: MathfieldElement, position = field.position): Place {
  // The field also measures where the sign is drawn, which takes its time.
  const known: ReturnType<MathfieldElement['getElementInfo']>[] = []
  const sign = (offset: number) => (known[offset] ??= field.getElementInfo(offset))
  const depthAt = (offset: number) => sign(offset)?.depth ?? -1
  const latexAt = (offset: number) => sign(offset)?.latex ?? ''
  const depth = depthAt(position)
  const begins = (offset: number) => depthAt(offset) === depth && !latexAt(offset)

  const before: string[] = []
  let start = position
  // Nothing ends at the top of a formula: there the last signs tell enough.
  for (; start > 0 && !begins(start) && (depth || before.length < 20); start--)
    if (depthAt(start) === depth) before.unshift(latexAt(start))
  if (depth <= 0)
    return { before, isLast: false, holder: '', base: [], isFirst: true, isUpper: false, from: 0, start, end: 0 }

  let last = position
  while (depthAt(last + 1) >= depth && !begins(last + 1)) last++
  let end = last
  while (depthAt(end) >= depth) end++
  let from = start
  let groups = 0
  for (; depthAt(from) >= depth; from--) if (begins(from)) groups++

  const group = field.getValue(start, last)
  const holder = latexAt(end)
  return {
    before,
    isLast: last === position,
    holder,
    base: [from - 1, from].filter((offset) => depthAt(offset) === depth - 1).map(latexAt),
    isFirst: groups === 1,
    isUpper: holder.includes(`^${group}`) || holder.includes(`^{${group}}`),
    from,
    start,
    end,
  }
}

export const isEmpty = (signs: string[]) => signs.every((sign) => sign === '\\placeholder{}')
export const isIndex = (holder: string) => /^(?:\\[a-zA-Z]+(?:\{(?:[^{}]|\{[^{}]*\})*\})?)?[_^]/.test(holder)
export const isFraction = (holder: string) => /^\\[dtc]?frac/.test(holder)
export const isRoot = (holder: string) => holder.startsWith('\\sqrt')
export const isAccent = (holder: string) => /^\\(?:vec|hat|bar|d*dot|tilde)(?![a-z])/.test(holder)
/** Not brackets, and no cell of a matrix or system. */
export const isArgument = (holder: string) => holder !== '' && !/^\\(?:left|begin)/.test(holder)
/** Only these have equations in an index: ∑ with i = 1. */
export const takesLimits = (holder: string) =>
  /^\\(?:sum|prod|coprod|big\w+|lim\w*|max|min|sup|inf)(?![a-z])/.test(holder)
