/** FNV-1a over the text's UTF-16 units. */
function hash(text: string): number {
  let value = 2166136261
  for (let index = 0; index < text.length; index += 1) {
    value = Math.imul(value ^ text.charCodeAt(index), 16777619) >>> 0
  }
  return value
}

/** Options stand in an order of their own in every attempt, and keep it there. */
export function orderOptions<Option extends { id: string }>(attemptId: string, options: readonly Option[]): Option[] {
  return options
    .map((option) => ({ option, rank: hash(`${attemptId}:${option.id}`) }))
    .sort((a, b) => a.rank - b.rank || (a.option.id < b.option.id ? -1 : 1))
    .map(({ option }) => option)
}
