import { diagramKind, isFlowchart } from './diagramKind'

// Drawing holds up the whole window, and its cost grows faster than the diagram: these sizes take a few seconds.
const mostItems = 700
const mostItemsOf: Record<string, number> = { mindmap: 250, c4: 400, venn: 200 }
const valuesInItem = 3
const mostCells = 500
const mostBits = 10_000
const mostDays = 100_000
const mostNesting = 10
const mostMeasuring = 1_000_000
const mostTimelineWords = 25_000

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

const dayMs = 864e5
const isoDate = /^\d{4}-\d\d-\d\d$/

/** The days from 1970 to a date of a plan, told by its year alone unless it is a timestamp. */
function dayOf(date: string, format: string, isEnd: boolean): number | undefined {
  if (/^x$/i.test(format) && date && Number.isFinite(Number(date))) {
    // The renderer takes a start for milliseconds whatever the format says.
    const inSeconds = format === 'X' && (isEnd || !/^\d+$/.test(date))
    return (Number(date) * (inSeconds ? 1000 : 1)) / dayMs
  }
  const [year] = /\d{4}/.exec(date.slice(Math.max(0, format.indexOf('YYYY')))) ?? /\d{4}/.exec(date) ?? []
  return year ? (Number(year) - 1970) * daysOf.y! : undefined
}

/** With excluded days a plan is walked through day by day, task after task: for how many in all. */
function walkedDays(lines: string[]): number {
  const formats = lines.flatMap((line) => /^\s*dateFormat\s+([^#]*)/i.exec(line)?.[1]!.trim() ?? [])
  const format = formats.at(-1) ?? ''
  const tasks = lines.flatMap((line) => {
    const [, times] = /:(.*)/.exec(line) ?? []
    if (!times) return []
    const [end = '', start = ''] = times.split(',').reverse()
    return { end: end.trim(), start: dayOf(start.trim(), format, false) }
  })
  const starts = [Date.now() / dayMs, ...tasks.flatMap(({ start }) => start ?? [])]
  const [first, last] = [Math.min(...starts), Math.max(...starts)]

  // What begins or ends with another task may reach as far as any of them.
  return sum(
    tasks.map(({ end, start = first }) => {
      const [, amount, unit] = /^(\d+(?:\.\d+)?)(ms|[smhdwMy])$/.exec(end) ?? []
      if (unit) return Number(amount) * daysOf[unit]!
      if (isoDate.test(end)) return 0 // taken as it is
      return Math.max(0, (dayOf(end, format, true) ?? (/^until\s/.test(end) ? last : start)) - start)
    }),
  )
}

/**
 * A text too wide for its place is measured anew for every word that is tried on a line, and a word for every letter:
 * the work grows with the square of both. Letters that are written as entities count for more.
 */
function measuring(source: string, kind: string): number {
  const effort = (texts: string[], least: number) =>
    sum(texts.map((text) => (text.length > least ? (text.length + 3 * count(text, /[<>&]/g)) ** 2 : 0)))
  const parts = source.split(kind === 'xychart' ? /[\n,]/ : '\n')
  const words = parts.flatMap((part) => part.split(/[\s"]+/))
  // Texts in signs, and the notes of states, may go on over many lines.
  const texts = [
    ...parts,
    ...source.split('"').filter((_, index) => index % 2),
    ...(/^(?:mindmap|kanban)/.test(kind) ? (source.match(/[[({][^[\](){}]*/g) ?? []) : []),
    ...(kind === 'statediagram' ? source.split(/\bnote\b/).filter((text) => /\bend\s?$/.test(text)) : []),
  ]
  return effort(words, 30) + effort(texts, 200) / 8
}

/** Each block within a block is laid out twice as often as the one around it. */
function nesting(source: string): number {
  let depth = 0
  const blocks = source
    .replace(/^ *(?:(?:style|class|classDef)\s|acc(?:Title|Descr) *:)\s*.*/gm, '')
    // Elsewhere these words may begin a statement or name a node: no end after them is sure, and a block may be one.
    .replace(/(?:%%|\b(?:style|class|classDef|accTitle|accDescr)\b\s*).*/g, (rest) => rest.replace(/\bend\b/g, ''))
  const depths = blocks.match(/\b(?:block|end)\b/g)?.map((word) => (depth += word === 'block' ? 1 : -1)) ?? []
  return Math.max(0, ...depths)
}

/** Answers whether drawing the source would take longer than anybody waits. */
export function isTooLarge(text: string): boolean {
  // The renderer drops lines of comment before it reads anything.
  const source = text.replace(/^ *%%.+\n?/gm, '')
  const lines = source.split(/[\n;]/).filter((line) => /^\s*(?!%%)\S/.test(line))
  const kind = diagramKind(source)

  const formulas = source.split('$$').filter((_, index) => index % 2)
  if (count(formulas.join(), /&|\\\\/g) > mostCells) return true
  // A flowchart has too many ways to write a text: its drawing ends when its time is over.
  if (!isFlowchart(source) && measuring(source, kind) > mostMeasuring) return true

  let items = lines.length + count(source, /\s[&:]\s/g)
  if (kind === 'block') {
    const written = source.replace(/"[^"]*"/g, '')
    if (nesting(written) > mostNesting + 1) return true
    const spaces = [...source.matchAll(/\bspace:(\d+)/g)].map(([, width]) => Number(width))
    items = count(written, /\S+/g) + sum(spaces)
  } else if (kind === 'journey') {
    items += count(source, /,/g)
  } else if (kind === 'xychart') {
    items += count(source, /,/g) / valuesInItem
  } else if (kind === 'timeline') {
    // Here every word lays out the whole page anew.
    const words = source.split(/[:\n]/).map((text) => count(text, /\S+/g))
    if (sum(words.map((amount) => amount ** 2)) > mostTimelineWords) return true
  } else if (kind === 'packet') {
    const places = lines.flatMap((line) => line.split(':')[0]!.match(/\d+/g) ?? [])
    if (sum(places.map(Number)) > mostBits * 10 || places.some((place) => Number(place) > mostBits)) return true
  } else if (kind === 'gantt' && lines.some((line) => /^\s*excludes\s/i.test(line))) {
    if (walkedDays(lines) > mostDays) return true
  }
  return items > (mostItemsOf[kind] ?? mostItems)
}
