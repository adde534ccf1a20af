// Drawing holds up the whole window, and its cost grows faster than the diagram: these sizes take a few seconds.
const mostItems = 700
const mostItemsOf: Record<string, number> = { mindmap: 250, c4: 400 }
const mostCells = 500
const mostBits = 10_000
const mostDays = 100_000

const daysOf: Record<string, number> = {
  ms: 1 / 864e5,
  s: 1 / 86_400,
  m: 1 / 1440,
  h: 1 / 24,
  d: 1,
  w: 7,
  M: 31,
  y: 366,
}

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0
const sum = (numbers: number[]) => numbers.reduce((total, each) => total + each, 0)

/** With excluded days a plan is walked through day by day, task after task. */
function plannedDays(task: string): number {
  const times = task.slice(task.lastIndexOf(':') + 1)
  const [, amount, unit] = /(\d+(?:\.\d+)?)(ms|[smhdwMy])\s*$/.exec(times) ?? []
  if (unit) return Number(amount) * daysOf[unit]!
  const years = (times.match(/\b\d{4}\b/g) ?? []).map(Number)
  return years.length > 1 ? (Math.max(...years) - Math.min(...years)) * daysOf.y! : 0
}

/** Answers whether drawing the source would take longer than anybody waits. */
export function isTooLarge(source: string): boolean {
  const lines = source.split(/[\n;]/).filter((line) => /^\s*(?!%%)\S/.test(line))
  const kind = /^\s*(c4|[a-z]+)/i.exec(lines[0] ?? '')?.[1]!.toLowerCase() ?? ''

  const formulas = source.split('$$').filter((_, index) => index % 2)
  if (count(formulas.join(), /&|\\\\/g) > mostCells) return true

  let items = lines.length + count(source, /\s[&:]\s/g)
  if (kind === 'block') {
    const spaces = [...source.matchAll(/\bspace:(\d+)/g)].map(([, width]) => Number(width))
    items = count(source.replace(/"[^"]*"/g, ''), /\S+/g) + sum(spaces)
  } else if (kind === 'packet') {
    const places = lines.flatMap((line) => line.split(':')[0]!.match(/\d+/g) ?? [])
    if (sum(places.map(Number)) > mostBits * 10 || places.some((place) => Number(place) > mostBits)) return true
  } else if (kind === 'gantt' && lines.some((line) => /^\s*excludes\s/i.test(line))) {
    if (sum(lines.map(plannedDays)) > mostDays) return true
  }
  return items > (mostItemsOf[kind] ?? mostItems)
}
