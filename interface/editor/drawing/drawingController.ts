import {
  clipSegment,
  hitsStroke,
  intoMargins,
  keepsMargins,
  lassoTakes,
  moveStrokes,
  storedPoints,
  strokeBounds,
} from '@/document/drawing'
import type { Point } from '@/document/geometry'
import { gridCell } from '@/document/page'
import type { CardPage, ColorToken, DrawingNode, DrawingStroke, OpacityToken, StrokeWidthToken } from '@/document/types'
import type { CopiedStrokes } from '../model/internalClipboard'
import { StrokeSimplifier } from './strokeSimplifier'

export interface Pen {
  color: ColorToken
  width: StrokeWidthToken
  opacity: OpacityToken
}

/** Ink on its way into the card, in page pixels. */
export interface InkLine extends Pen {
  points: readonly Point[]
}

export interface StrokeTransform {
  center: Point
  angle: number
  offset: Point
}

export interface SelectionFrame {
  corners: Point[]
  baseHandle: Point
  handle: Point
}

export interface DrawingHost {
  cardId: () => string
  page: () => CardPage
  zoom: () => number
  /** The drawing being edited; none while it is locked, hidden or left. */
  node: () => DrawingNode | null
  /** What a drawing of the card holds now, also after it was left; none once it is gone. */
  strokes: (nodeId: string) => DrawingStroke[] | undefined
  /** Stores new strokes in the card; false when its limits refuse them. */
  replace: (nodeId: string, strokes: DrawingStroke[]) => boolean
  warn: (message: string) => void
  copied: () => CopiedStrokes | null
  copy: (strokes: CopiedStrokes) => void
}

const limits = { samples: 16_000, pendingStrokes: 8, pendingPoints: 28_000, lasso: 384 } as const
const hitTolerance = 5
const handleReach = 12
const handleDistance = 22
const leastMove = 2
const sliceMs = 6

export const drawingMessages = {
  busy: 'Подождите, пока обработаются предыдущие штрихи.',
  lost: 'Карточка достигла лимита данных. Последний штрих не добавлен.',
  limit: 'Карточка достигла лимита данных или блоков.',
  edge: 'Часть выделения за краем карточки. Переместите штрихи внутрь.',
  wide: 'Линия такой толщины выйдет за край. Переместите штрих внутрь карточки.',
  outside: 'Рисунок целиком не помещается на карточке.',
  pasteLimit: 'Вставка рисунка превысит лимит данных карточки.',
} as const

interface PendingStroke extends InkLine {
  cardId: string
  nodeId: string
  page: CardPage
}

type Gesture = { pointerId: number; start: Point; last: Point; ended: boolean } & (
  | { kind: 'stroke'; line: StrokeSimplifier; samples: number }
  | { kind: 'lasso'; polygon: Point[] }
  | { kind: 'move' | 'rotate'; before: StrokeTransform | null }
)

/** Recording and selecting strokes. Finished strokes reach the card between events, so the pen never waits for it. */
export class DrawingController {
  mode: 'draw' | 'select' = 'draw'
  pen: Pen = { color: 'ink', width: 'medium', opacity: 'solid' }
  selected: ReadonlySet<number> = new Set()
  transform: StrokeTransform | null = null
  invalidTransform = false
  selecting = false
  pending: readonly PendingStroke[] = []
  /** Redrawn once a frame while the pointer moves. */
  currentLine: InkLine | null = null
  lasso: readonly Point[] = []

  private gesture: Gesture | null = null
  private blocked = false
  private waiting: (() => void)[] = []
  private working = false
  private frame = 0
  private selectionRun = 0

  constructor(private readonly host: DrawingHost) {}

  get formatting(): Partial<Pen> {
    if (this.mode === 'draw') return this.pen
    const strokes = this.selectedStrokes
    const shared = <Value>(read: (stroke: DrawingStroke) => Value) => {
      const values = new Set(strokes.map(read))
      return values.size === 1 ? [...values][0] : undefined
    }
    return {
      color: shared((stroke) => stroke.color),
      width: shared((stroke) => stroke.width),
      opacity: shared((stroke) => stroke.opacity ?? 'solid'),
    }
  }

  get selectedStrokes(): DrawingStroke[] {
    const strokes = this.host.node()?.strokes ?? []
    return [...this.selected].sort((a, b) => a - b).flatMap((index) => strokes[index] ?? [])
  }

  get canChangeSelection(): boolean {
    return this.selected.size > 0 && !this.blocked && !this.selecting && this.pending.length === 0
  }

  get selectionFrame(): SelectionFrame | null {
    const box = strokeBounds(this.selectedStrokes, this.host.page())
    if (!box) return null
    const { left, top, right, bottom } = box
    const distance = handleDistance / this.host.zoom()
    const above = top >= distance
    const middle = (left + right) / 2
    const at = (x: number, y: number) => transformed({ x, y }, this.transform)
    return {
      corners: [at(left, top), at(right, top), at(right, bottom), at(left, bottom)],
      baseHandle: at(middle, above ? top : bottom),
      handle: at(middle, above ? top - distance : bottom + distance),
    }
  }

  private get frameCenter(): Point {
    const box = strokeBounds(this.selectedStrokes, this.host.page())
    return box ? { x: (box.left + box.right) / 2, y: (box.top + box.bottom) / 2 } : { x: 0, y: 0 }
  }

  setMode(mode: 'draw' | 'select') {
    this.cancelGesture()
    this.mode = mode
    this.resetSelection()
  }

  pointerDown(pointerId: number, point: Point) {
    const node = this.host.node()
    if (!node || this.blocked || this.gesture) return false
    const common = { pointerId, start: point, last: point, ended: false }
    if (this.mode === 'draw') {
      const points = this.pending.reduce((sum, stroke) => sum + stroke.points.length, 0)
      if (this.pending.length >= limits.pendingStrokes || points >= limits.pendingPoints) {
        this.host.warn(drawingMessages.busy)
        return false
      }
      const start = intoMargins(point, this.pen.width, this.host.page())
      this.gesture = { ...common, start, last: start, kind: 'stroke', line: new StrokeSimplifier(start), samples: 1 }
    } else if (this.selecting) return false
    else {
      const frame = this.selectionFrame
      const handle = frame && distance(point, frame.handle) <= handleReach / this.host.zoom()
      const kind = handle ? 'rotate' : frame && inside(point, frame.corners) ? 'move' : 'lasso'
      this.gesture =
        kind === 'lasso'
          ? { ...common, kind, polygon: [point] }
          : {
              ...common,
              kind,
              before: this.transform ?? { center: this.frameCenter, angle: 0, offset: { x: 0, y: 0 } },
            }
    }
    this.schedulePreview()
    return true
  }

  /** Every position the pointer passed since the last event. */
  pointerMove(pointerId: number, points: readonly Point[]) {
    const gesture = this.gesture
    if (!gesture || gesture.pointerId !== pointerId) return
    for (const point of points) {
      if (gesture.ended) break
      if (gesture.kind === 'stroke') this.extendStroke(gesture, point)
      else if (gesture.kind === 'lasso') this.extendLasso(gesture, point)
      else gesture.last = point
    }
    this.schedulePreview()
  }

  private extendStroke(gesture: Gesture & { kind: 'stroke' }, point: Point) {
    const clipped = clipSegment(gesture.last, point, this.pen.width, this.host.page())
    const end = clipped?.to ?? gesture.last
    gesture.line.add(end)
    gesture.last = end
    // The ink ends at the page's edge; coming back starts no second line.
    if (distance(end, point) > 0.01 || ++gesture.samples >= limits.samples) gesture.ended = true
  }

  private extendLasso(gesture: Gesture & { kind: 'lasso' }, point: Point) {
    if (distance(gesture.last, point) < leastMove / this.host.zoom()) return
    gesture.polygon.push(point)
    gesture.last = point
    if (gesture.polygon.length >= limits.lasso) gesture.polygon = gesture.polygon.filter((_, index) => index % 2 === 0)
  }

  pointerUp(pointerId: number, point: Point, rotateBy = this.rotationOf(point)) {
    const gesture = this.gesture
    if (!gesture || gesture.pointerId !== pointerId) return
    if (!gesture.ended && gesture.kind !== 'rotate') this.pointerMove(pointerId, [point])
    this.gesture = null
    this.currentLine = null
    this.lasso = []
    if (gesture.kind === 'stroke') this.finishStroke(gesture)
    else if (gesture.kind === 'lasso') void this.finishLasso(gesture)
    else {
      const moved = distance(gesture.start, point) >= leastMove / this.host.zoom()
      const before = gesture.before!
      if (!moved) {
        this.transform = isIdle(before) ? null : before
        if (gesture.kind === 'move' && !this.transform) this.selectAt(point)
        return
      }
      this.transform = this.transformAt(gesture, point, rotateBy)
      this.applyTransform()
    }
  }

  cancelGesture() {
    const gesture = this.gesture
    this.gesture = null
    this.currentLine = null
    this.lasso = []
    if (gesture && (gesture.kind === 'move' || gesture.kind === 'rotate')) {
      this.transform = isIdle(gesture.before!) ? null : gesture.before
    }
  }

  resetSelection() {
    this.selectionRun++
    this.selecting = false
    this.selected = new Set()
    this.transform = null
    this.invalidTransform = false
  }

  /** Another card or another drawing: nothing of the former one may reach it. */
  reset({ dropPending = false } = {}) {
    this.cancelGesture()
    this.resetSelection()
    this.mode = 'draw'
    if (dropPending) {
      this.pending = []
      this.settleWaiting()
    }
  }

  /** While a save, undo or redo runs no new stroke begins. */
  setBlocked(blocked: boolean) {
    this.blocked = blocked
    if (blocked) this.cancelGesture()
  }

  waitForStrokes(): Promise<void> {
    return this.pending.length === 0 ? Promise.resolve() : new Promise((resolve) => this.waiting.push(resolve))
  }

  private finishStroke(gesture: Gesture & { kind: 'stroke' }) {
    const node = this.host.node()
    if (!node) return
    const { points } = gesture.line
    const total = this.pending.reduce((sum, stroke) => sum + stroke.points.length, points.length)
    if (total > limits.pendingPoints || gesture.samples >= limits.samples) return this.host.warn(drawingMessages.lost)
    const stroke = { ...this.pen, points, cardId: this.host.cardId(), nodeId: node.id, page: this.host.page() }
    this.pending = [...this.pending, stroke]
    if (!this.working) this.workLater()
  }

  private workLater() {
    this.working = true
    setTimeout(() => {
      const [next] = this.pending
      if (next) this.store(next)
      this.pending = this.pending.filter((stroke) => stroke !== next)
      if (this.pending.length > 0) return this.workLater()
      this.working = false
      this.settleWaiting()
    })
  }

  private store({ points, cardId, nodeId, page, color, width, opacity }: PendingStroke) {
    // Leaving the drawing right after the pen was lifted must not cost the last stroke.
    const strokes = cardId === this.host.cardId() ? this.host.strokes(nodeId) : undefined
    if (!strokes) return
    const stroke: DrawingStroke = { color, width, points: storedPoints(points, page) }
    if (opacity !== 'solid') stroke.opacity = opacity
    // Rounding to stored units may step over the margin by one.
    const fitted = keepsMargins(stroke) ? [stroke] : moveStrokes([stroke], {}, page, true)
    if (!fitted || !this.host.replace(nodeId, [...strokes, ...fitted])) this.host.warn(drawingMessages.lost)
  }

  private settleWaiting() {
    for (const resolve of this.waiting.splice(0)) resolve()
  }

  private async finishLasso(gesture: Gesture & { kind: 'lasso' }) {
    const { polygon, start } = gesture
    const reach = hitTolerance / this.host.zoom()
    if (polygon.length < 3 || polygon.every((point) => distance(point, start) <= reach)) return this.selectAt(start)
    this.resetSelection()
    const run = this.selectionRun
    const strokes = this.host.node()?.strokes ?? []
    const page = this.host.page()
    const found = new Set<number>()
    this.selecting = true
    let sliceEnd = performance.now() + sliceMs
    for (const [index, stroke] of strokes.entries()) {
      if (lassoTakes(stroke, polygon, page)) found.add(index)
      if (performance.now() < sliceEnd) continue
      await new Promise((resolve) => setTimeout(resolve))
      if (run !== this.selectionRun) return
      sliceEnd = performance.now() + sliceMs
    }
    this.selecting = false
    this.selected = found
  }

  private selectAt(point: Point) {
    const strokes = this.host.node()?.strokes ?? []
    const page = this.host.page()
    const hit = strokes.findLastIndex((stroke) => hitsStroke(stroke, point, page, hitTolerance / this.host.zoom()))
    this.resetSelection()
    if (hit >= 0) this.selected = new Set([hit])
  }

  rotate(radians: number) {
    if (!this.canChangeSelection) return
    const before = this.transform ?? { center: this.frameCenter, angle: 0, offset: { x: 0, y: 0 } }
    this.transform = { ...before, angle: before.angle + radians }
    this.applyTransform()
  }

  private applyTransform() {
    const { transform } = this
    if (!transform) return
    const { center, angle, offset } = transform
    const moved = moveStrokes(this.selectedStrokes, { center, angle, dx: offset.x, dy: offset.y }, this.host.page())
    this.invalidTransform = !moved
    if (!moved) return this.host.warn(drawingMessages.edge)
    if (this.changeSelected(moved)) this.transform = null
  }

  private changeSelected(strokes: readonly DrawingStroke[]): boolean {
    const node = this.host.node()
    if (!node) return false
    const all = [...node.strokes]
    ;[...this.selected].sort((a, b) => a - b).forEach((index, order) => (all[index] = strokes[order]!))
    const stored = this.host.replace(node.id, all)
    if (!stored) this.host.warn(drawingMessages.limit)
    return stored
  }

  setStyle(style: Partial<Pen>) {
    if (this.mode === 'draw') {
      this.pen = { ...this.pen, ...style }
      return
    }
    if (!this.canChangeSelection) return
    const restyled = this.selectedStrokes.map((stroke) => {
      const next = { ...stroke, ...style }
      if (next.opacity === 'solid') delete next.opacity
      return next
    })
    if (style.width && !restyled.every(keepsMargins)) return this.host.warn(drawingMessages.wide)
    this.changeSelected(restyled)
  }

  copy(): boolean {
    const strokes = this.selectedStrokes
    if (strokes.length === 0) return false
    this.host.copy({ strokes, orientation: this.host.page().orientation })
    return true
  }

  get canPaste(): boolean {
    return this.host.copied() !== null && !this.blocked
  }

  paste(): boolean {
    const copied = this.host.copied()
    const node = this.host.node()
    if (!copied || !node || this.blocked) return false
    const strokes = turnedStrokes(copied, this.host.page())
    if (!strokes) {
      this.host.warn(drawingMessages.outside)
      return true
    }
    const first = node.strokes.length
    if (!this.host.replace(node.id, [...node.strokes, ...besideTwins(strokes, node.strokes, this.host.page())])) {
      this.host.warn(drawingMessages.pasteLimit)
      return true
    }
    this.setMode('select')
    this.selected = new Set(strokes.map((_, index) => first + index))
    return true
  }

  remove() {
    const node = this.host.node()
    if (!node || !this.canChangeSelection) return
    const kept = node.strokes.filter((_, index) => !this.selected.has(index))
    if (this.host.replace(node.id, kept)) this.resetSelection()
  }

  private rotationOf(point: Point): number {
    const gesture = this.gesture
    if (gesture?.kind !== 'rotate') return 0
    const { center, offset } = gesture.before!
    const pivot = { x: center.x + offset.x, y: center.y + offset.y }
    const angle = (at: Point) => Math.atan2(at.y - pivot.y, at.x - pivot.x)
    return angle(point) - angle(gesture.start)
  }

  private transformAt(gesture: Gesture & { kind: 'move' | 'rotate' }, point: Point, rotateBy: number): StrokeTransform {
    const { center, angle, offset } = gesture.before!
    if (gesture.kind === 'rotate') return { center, offset, angle: angle + rotateBy }
    const dx = point.x - gesture.start.x
    const dy = point.y - gesture.start.y
    return { center, angle, offset: { x: offset.x + dx, y: offset.y + dy } }
  }

  private schedulePreview() {
    if (this.frame) return
    this.frame = requestAnimationFrame(() => {
      this.frame = 0
      const gesture = this.gesture
      if (gesture?.kind === 'stroke') this.currentLine = { ...this.pen, points: gesture.line.points }
      else if (gesture?.kind === 'lasso') this.lasso = [...gesture.polygon]
      else if (gesture) this.transform = this.transformAt(gesture, gesture.last, this.rotationOf(gesture.last))
    })
  }
}

/** Strokes copied from a page, brought onto this one whole. Stored strokes turn with their page; a copy must not. */
export function turnedStrokes({ strokes, orientation }: CopiedStrokes, page: CardPage): DrawingStroke[] | null {
  if (orientation === page.orientation) return moveStrokes(strokes, {}, page, true) ?? null
  const center = { x: page.width / 2, y: page.height / 2 }
  const angle = page.orientation === 'landscape' ? -Math.PI / 2 : Math.PI / 2
  return moveStrokes(strokes, { angle, center }, page, true) ?? null
}

/** A copy that lies exactly on its original would look as if nothing had been pasted. */
function besideTwins(strokes: DrawingStroke[], present: readonly DrawingStroke[], page: CardPage): DrawingStroke[] {
  const taken = new Set(present.map(({ points }) => points.join()))
  for (let shift = 0; ; shift += gridCell) {
    const copy = moveStrokes(strokes, { dx: shift, dy: shift }, page)
    if (!copy) return strokes
    if (!copy.every(({ points }) => taken.has(points.join()))) return copy
  }
}

function transformed(point: Point, transform: StrokeTransform | null): Point {
  if (!transform) return point
  const { center, angle, offset } = transform
  const dx = point.x - center.x
  const dy = point.y - center.y
  return {
    x: center.x + dx * Math.cos(angle) - dy * Math.sin(angle) + offset.x,
    y: center.y + dx * Math.sin(angle) + dy * Math.cos(angle) + offset.y,
  }
}

const isIdle = ({ angle, offset }: StrokeTransform) => angle === 0 && offset.x === 0 && offset.y === 0
const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)

function inside(point: Point, corners: readonly Point[]): boolean {
  const sides = corners.map((corner, index) => {
    const next = corners[(index + 1) % corners.length]!
    return (next.x - corner.x) * (point.y - corner.y) - (next.y - corner.y) * (point.x - corner.x)
  })
  return sides.every((side) => side >= 0) || sides.every((side) => side <= 0)
}
