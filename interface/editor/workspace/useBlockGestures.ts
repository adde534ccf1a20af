import { computed, nextTick, onScopeDispose, shallowRef } from 'vue'
import { shapeFromDrag, type Point } from '@/document/geometry'
import { cellBounds, gridCell } from '@/document/page'
import type { CardNode, ShapeNode } from '@/document/types'
import {
  clampOffset,
  isLine,
  lineEnds,
  movedBlock,
  reaches,
  resizedBlock,
  snap,
  snapStep,
  type Box,
  type Corner,
} from '../model/blockGeometry'
import { isBlocked, NOTHING, selectedNodes, selectNodes, toggleNode, type Selection } from '../model/selection'
import { focusText, trimTrailingBlanks } from '../text/richTextDom'
import type { EditorSession } from './session'

export type PointerMode = 'move' | Corner

const doublePressMs = 350
const doublePressReach = 8

interface GestureOptions {
  /** Height in cells that a text block's words need. */
  textHeight: (nodeId: string) => number
  /** Width / height of an image's picture. */
  imageRatio: (node: CardNode) => number
  /** A press opened a block's inner editor at this place of the window. */
  opened: (node: CardNode, at: Point) => void
}

export type BlockGestures = ReturnType<typeof useBlockGestures>

/**
 * Pressing, dragging and resizing blocks. While the pointer moves, only `liveNodes` changes: the card itself is touched
 * once, on release, so a cancelled gesture leaves no trace.
 */
export function useBlockGestures(session: EditorSession, options: GestureOptions) {
  const { document, selection, editingNodeId, zoom, page } = session
  const liveNodes = shallowRef<ReadonlyMap<string, CardNode>>(new Map())
  const marquee = shallowRef<Box | null>(null)
  const active = shallowRef(false)
  let cancel: (() => void) | null = null
  let lastPress = { id: '', at: 0, x: 0, y: 0 }

  const cellAt = ({ clientX, clientY }: { clientX: number; clientY: number }): Point => {
    const box = page.value!.getBoundingClientRect()
    const size = gridCell * zoom.value
    return { x: (clientX - box.left) / size, y: (clientY - box.top) / size }
  }

  /** A press must end typing elsewhere, and copying and pasting are for whoever has the focus. */
  const takeFocus = () => page.value?.focus({ preventScroll: true })

  /** A finger on its way to scroll or to enlarge the page presses first. What that press changed is put back. */
  function rememberBeforeTouch(event: PointerEvent): (() => void) | undefined {
    if (event.pointerType !== 'touch') return
    const restoreSelection = session.rememberSelection()
    const editing = editingNodeId.value
    const caret = getSelection()
    const line = caret?.rangeCount ? caret.getRangeAt(0).getClientRects()[0] : undefined
    return async () => {
      restoreSelection()
      await nextTick()
      // The field is a new one: leaving the block removed that with the caret.
      const fields = '[contenteditable="true"], textarea, math-field'
      const block = editing ? page.value?.querySelector(`[data-card-node-id="${editing}"]`) : null
      const place = line && { x: line.left, y: (line.top + line.bottom) / 2 }
      const under = place && window.document.elementFromPoint(place.x, place.y)?.closest<HTMLElement>(fields)
      const field = under ?? block?.querySelector<HTMLElement>(fields)
      if (!field || !block?.contains(field)) return
      if (place && field.isContentEditable) focusText(field, place.x, place.y)
      else field.focus({ preventScroll: true })
    }
  }

  /** Follows one pointer until it is released; `finish` gets false when the gesture was taken away. */
  function follow(event: PointerEvent, move: (event: PointerEvent) => void, finish: (kept: boolean) => void) {
    active.value = true
    const mine = (other: PointerEvent) => other.pointerId === event.pointerId
    const onMove = (next: PointerEvent) => mine(next) && move(next)
    const onUp = (next: PointerEvent) => mine(next) && end(true)
    const onCancel = (next: PointerEvent) => mine(next) && end(false)
    const onKey = (key: KeyboardEvent) => {
      if (key.key !== 'Escape') return
      key.preventDefault()
      key.stopImmediatePropagation()
      end(false)
    }
    const end = (kept: boolean) => {
      window.removeEventListener('pointermove', onMove)
      window.removeEventListener('pointerup', onUp)
      window.removeEventListener('pointercancel', onCancel)
      window.removeEventListener('keydown', onKey, true)
      cancel = null
      active.value = false
      finish(kept)
    }
    window.addEventListener('pointermove', onMove)
    window.addEventListener('pointerup', onUp)
    window.addEventListener('pointercancel', onCancel)
    window.addEventListener('keydown', onKey, true)
    cancel = () => end(false)
  }

  function onNodePointerDown(event: PointerEvent, node: CardNode) {
    if (event.button !== 0 || !event.isPrimary || active.value) return
    event.stopPropagation()
    const editing = editingNodeId.value === node.id
    // Text, cells, code and formulas take the press themselves; a picture or a shape can still be dragged.
    if (editing && node.type !== 'image' && node.type !== 'shape') return
    // A press that begins a drag must not start selecting the words under it.
    event.preventDefault()
    const restore = rememberBeforeTouch(event)
    takeFocus()
    const blocked = isBlocked(document.value, [node])
    if (event.shiftKey) {
      session.select(
        blocked ? selectNodes(document.value, [node.id]) : toggleNode(document.value, selection.value, node),
      )
      return
    }
    // When the hand pressed, not when a busy page came to hear of it.
    const now = event.timeStamp
    const again =
      lastPress.id === node.id &&
      now - lastPress.at <= doublePressMs &&
      Math.abs(lastPress.x - event.clientX) < doublePressReach &&
      Math.abs(lastPress.y - event.clientY) < doublePressReach
    lastPress = { id: node.id, at: again ? 0 : now, x: event.clientX, y: event.clientY }
    if (again && !editing) {
      if (blocked) session.select(selectNodes(document.value, [node.id]))
      else {
        session.editBlock(node.id)
        options.opened(node, { x: event.clientX, y: event.clientY })
      }
      return
    }
    beginPointer(event, node, 'move', restore)
  }

  function beginPointer(event: PointerEvent, node: CardNode, mode: PointerMode, restore = rememberBeforeTouch(event)) {
    if (!event.isPrimary || active.value || !page.value) return
    event.preventDefault()
    event.stopPropagation()
    const before = selection.value
    const editing = editingNodeId.value === node.id
    const chosen = selectedNodes(document.value, before)
    // Only a resize or an open block is about one member of a group.
    const alone = before.kind === 'node' && mode === 'move' && !editing
    const stays = !alone && chosen.some((each) => each.id === node.id)
    const next: Selection = stays ? before : selectNodes(document.value, [node.id])
    session.select(next, { keepEditing: editing })
    if (node.type === 'drawing' || isBlocked(document.value, selectedNodes(document.value, next))) return

    const start = cellAt(event)
    const moving =
      mode === 'move' ? selectedNodes(document.value, next).filter((each) => each.type !== 'drawing') : [node]
    const step = mode === 'move' ? snapStep(moving) : snapStep([node])
    let textHeight = 0
    const track = (move: PointerEvent) => {
      const now = cellAt(move)
      const offset = { x: snap(now.x - start.x, step), y: snap(now.y - start.y, step) }
      if (mode !== 'move') live([resized(node, mode, now, offset, move.shiftKey)])
      else if (moving.length === 1) {
        const box = movedBlock(document.value, moving[0]!, offset, () => (textHeight ||= options.textHeight(node.id)))
        live([{ ...moving[0]!, ...box }])
      } else {
        const { x, y } = clampOffset(document.value, moving, offset)
        live(moving.map((each) => ({ ...each, x: each.x + x, y: each.y + y })))
      }
    }
    const live = (nodes: readonly CardNode[]) => (liveNodes.value = new Map(nodes.map((each) => [each.id, each])))

    follow(event, track, (kept) => {
      const moved = liveNodes.value
      liveNodes.value = new Map()
      if (!kept) {
        if (restore) restore()
        else if (!editing) session.select(before)
        return
      }
      if (moved.size === 0) return
      session.commit((draft) => {
        for (const each of draft.document.nodes) {
          const place = moved.get(each.id)
          if (!place) continue
          if (each.type === 'text' && place.h < each.h) each.content.html = trimTrailingBlanks(each.content.html)
          Object.assign(each, { x: place.x, y: place.y, w: place.w, h: place.h })
          if (each.type === 'shape' && place.type === 'shape' && place.line) each.line = place.line
        }
      })
    })
  }

  function resized(node: CardNode, mode: Corner, pointer: Point, offset: Point, keepRatio: boolean): CardNode {
    if (isLine(node)) return draggedLine(node, mode, pointer)
    const ratio = keepRatio && node.type === 'image' ? options.imageRatio(node) : null
    return { ...node, ...resizedBlock(document.value, node, mode, offset, ratio) }
  }

  function draggedLine(node: ShapeNode, mode: Corner, pointer: Point): CardNode {
    const ends = lineEnds(node)
    const { columns, rows } = cellBounds(document.value, 'shape')
    const to = {
      x: Math.max(0, Math.min(columns, snap(pointer.x, 0.5))),
      y: Math.max(0, Math.min(rows, snap(pointer.y, 0.5))),
    }
    const [start, end] = mode === 'resize-start' ? [to, ends.end] : [ends.start, to]
    return shapeFromDrag(node, start, end, columns, rows, { minimum: 0.5, minimumLine: 1.5 })
  }

  function onCardPointerDown(event: PointerEvent) {
    if (event.button !== 0 || !event.isPrimary || active.value || !page.value) return
    const restore = rememberBeforeTouch(event)
    takeFocus()
    session.clearSelection()
    const start = cellAt(event)
    session.pastePoint.value = { x: Math.floor(start.x), y: Math.floor(start.y) }
    const track = (move: PointerEvent) => {
      const now = cellAt(move)
      marquee.value = {
        x: Math.min(start.x, now.x),
        y: Math.min(start.y, now.y),
        w: Math.abs(now.x - start.x),
        h: Math.abs(now.y - start.y),
      }
    }
    follow(event, track, (kept) => {
      const area = marquee.value
      marquee.value = null
      if (!kept) restore?.()
      if (!kept || !area || (area.w < 0.2 && area.h < 0.2)) return
      const hits = document.value.nodes.filter(
        (node) => !node.hidden && node.type !== 'drawing' && !isBlocked(document.value, [node]) && reaches(area, node),
      )
      session.select(
        hits.length
          ? selectNodes(
              document.value,
              hits.map((node) => node.id),
            )
          : NOTHING,
      )
    })
  }

  const abortPointerOperation = () => cancel?.()
  onScopeDispose(abortPointerOperation)

  return {
    active,
    liveNodes,
    marquee,
    shownNodes: computed(() => document.value.nodes.map((node) => liveNodes.value.get(node.id) ?? node)),
    cellAt,
    onNodePointerDown,
    onCardPointerDown,
    beginPointer,
    abortPointerOperation,
    follow,
  }
}
