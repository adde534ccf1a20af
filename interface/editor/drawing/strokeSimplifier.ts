import type { Point } from '@/document/geometry'

const MAX_RUN = 12
const TOLERANCE_SQUARED = 0.4225
const REVISIT_GRID = 0.25

/**
 * Thins a stroke while it is being drawn. Points that lie on a straight run are dropped, except where the pen comes back
 * to a place it has been: those crossings carry the shape of small loops.
 */
export class StrokeSimplifier {
  private readonly committed: Point[] = []
  private run: Point[]
  private readonly visited = new Set<string>()

  constructor(start: Point) {
    this.run = [start]
    this.visited.add(place(start))
  }

  add(point: Point) {
    const last = this.run.at(-1)!
    if (last.x === point.x && last.y === point.y) return
    const here = place(point)
    const revisited = here !== place(last) && this.visited.has(here)
    this.visited.add(here)
    if (!revisited && this.run.length < MAX_RUN && staysStraight(this.run, point)) {
      this.run.push(point)
      return
    }
    this.committed.push(this.run[0]!)
    this.run = this.run.length > 1 ? [last, point] : [point]
  }

  get points(): Point[] {
    const ends = this.run.length > 1 ? [this.run[0]!, this.run.at(-1)!] : this.run
    return [...this.committed, ...ends]
  }
}

const place = ({ x, y }: Point) => `${Math.round(x / REVISIT_GRID)}:${Math.round(y / REVISIT_GRID)}`

/** Every point between the run's start and `end` lies close to that segment, and in order along it. */
function staysStraight(run: readonly Point[], end: Point): boolean {
  const start = run[0]!
  const dx = end.x - start.x
  const dy = end.y - start.y
  const length = dx * dx + dy * dy
  let reached = 0
  for (const point of run.slice(1)) {
    const along = ((point.x - start.x) * dx + (point.y - start.y) * dy) / length
    const away = (point.x - start.x - along * dx) ** 2 + (point.y - start.y - along * dy) ** 2
    if (!(along > reached && along < 1) || away > TOLERANCE_SQUARED) return false
    reached = along
  }
  return true
}
