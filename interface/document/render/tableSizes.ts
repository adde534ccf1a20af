/** A missing or meaningless size counts as one share. */
export function relativeSizes(values: readonly unknown[]): number[] {
  return values.map((value) => (typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 1))
}

/** Sizes as grid tracks that keep their shares whatever their content needs. */
export function gridTracks(values: readonly unknown[]): string {
  return relativeSizes(values)
    .map((size) => `minmax(0, ${size}fr)`)
    .join(' ')
}

/** Moves the line after `boundary` by a fraction of the whole; only the two neighbours change. */
export function resizeBoundary(values: readonly unknown[], boundary: number, fraction: number): number[] {
  const sizes = relativeSizes(values)
  const before = sizes[boundary]
  const after = sizes[boundary + 1]
  if (before === undefined || after === undefined) return sizes
  const total = sizes.reduce((sum, size) => sum + size, 0)
  const pair = before + after
  const least = Math.min(0.05 * total, 0.45 * pair)
  sizes[boundary] = Math.min(pair - least, Math.max(least, before + fraction * total))
  sizes[boundary + 1] = pair - sizes[boundary]!
  return sizes
}
