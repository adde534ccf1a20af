const colors = [
  '#E91E63', '#D81B60', '#C2185B', '#E53935', '#FB8C00', '#FBC02D', '#FDD835', '#9CCC65', '#66BB6A', '#43A047',
  '#26A69A', '#4DB6AC', '#26C6DA', '#4DD0E1', '#1E88E5', '#42A5F5', '#3949AB', '#5C6BC0', '#7E57C2', '#9575CD',
  '#9C27B0', '#AB47BC', '#BA68C8', '#CE93D8',
] // prettier-ignore

export function initials(name: string): string {
  const words = name
    .trim()
    .split(/\s+/)
    .filter(Boolean)
    .map((word) => [...word])
  const [first, last] = [words[0], words.at(-1)]
  if (!first || !last) return 'User'
  const letters = words.length > 1 ? [first[0], last[0]] : [first[0], first[1] ?? first[0]]
  return letters.join('').toUpperCase()
}

export function avatarColor(name: string): string {
  const lower = name.toLowerCase()
  let hash = 5381
  for (let index = 0; index < lower.length; index += 1) hash = (Math.imul(hash, 33) + lower.charCodeAt(index)) | 0
  return colors[Math.abs(hash) % colors.length]!
}
