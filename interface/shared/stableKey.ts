/**
 * A text that is equal for structurally equal values, whatever the order in which their members were set: JSON with sorted
 * keys and no spaces. Answers of the AI name content by hashes of this text, so its form is fixed.
 */
export function stableKey(value: unknown): string {
  if (value === undefined || value === null) return 'null'
  if (Array.isArray(value)) return `[${value.map(stableKey).join(',')}]`
  if (typeof value === 'object') {
    const members = Object.entries(value)
      .filter(([, member]) => member !== undefined)
      .sort(([a], [b]) => (a < b ? -1 : 1))
    return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${stableKey(member)}`).join(',')}}`
  }
  return JSON.stringify(value) ?? 'null'
}
