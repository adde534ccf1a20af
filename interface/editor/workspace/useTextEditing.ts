import { nextTick, onScopeDispose, shallowRef, watch } from 'vue'
import type { TableCellAddress } from '@/document/rendererTypes'
import { sampleText } from '@/document/factories'
import { editedRichText, tidyEditable } from '@/document/text/richTextView'
import type { CardNode } from '@/document/types'
import { letterOf } from '@/shared/fieldKeys'
import { pastedRichText } from '../model/pasteBlocks'
import { fitColors, groundOf } from '../model/pastedColors'
import { cutHtml, pasteLimits, truncatedMessage } from '../model/pasteFormats'
import { readWords } from '../model/pastedWords'
import { setCellHtml } from '../model/tableOperations'
import * as dom from '../text/richTextDom'
import { rangeIn, readSelection, selectRange, showSelection, type TextPlace } from '../text/selectedText'
import { isNodeType, type EditorSession } from './session'
import { useTextFormatting } from './useTextFormatting'
import { useTextSteps } from './useTextSteps'

/** How long typing may rest in the page before it is written into the card. Whoever reads the card doesn't wait. */
const settleDelay = 250

export type TextEditing = ReturnType<typeof useTextEditing>

interface PendingText {
  nodeId: string
  cell: TableCellAddress | null
  html: string
}

/** The caret and the formatting of the text block or table cell that is being written in. */
export function useTextEditing(session: EditorSession) {
  const root = shallowRef<HTMLElement | null>(null)
  const cell = shallowRef<TableCellAddress | null>(null)
  const formatting = shallowRef<dom.TextFormatting | null>(null)
  const elements = new Map<string, HTMLElement>()
  // A kept Range would be updated by the page at every letter; its ends alone cost nothing.
  let range: StaticRange | null = null
  let pending: PendingText | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let reading: ReturnType<typeof setTimeout> | undefined

  function settle() {
    const text = pending
    pending = null
    clearTimeout(timer)
    const node = text && session.nodeById(text.nodeId)
    if (!node) return
    if (isNodeType(node, 'text')) {
      session.history.typeInto(node, (draft) => (draft.content.html = editedRichText(text.html)))
    } else if (isNodeType(node, 'table') && text.cell) {
      const { rowId, columnId } = text.cell
      session.history.typeInto(node, (draft) => setCellHtml(draft, rowId, columnId, editedRichText(text.html)))
    }
  }
  session.onSettle(settle)
  session.onLeave(() => {
    settle()
    root.value = null
    cell.value = null
    formatting.value = null
    range = null
  })

  function typed(nodeId: string, address: TableCellAddress | null, html: string) {
    if (
      pending &&
      (pending.nodeId !== nodeId ||
        pending.cell?.columnId !== address?.columnId ||
        pending.cell?.rowId !== address?.rowId)
    ) {
      settle()
    }
    // Steady typing rests in the page for long; a draft of it has to begin with the first letter.
    if (!pending) session.history.changes++
    pending = { nodeId, cell: address, html }
    session.history.isDirty = true
    clearTimeout(timer)
    timer = setTimeout(settle, settleDelay)
  }

  function focused(event: FocusEvent, address: TableCellAddress | null) {
    document.execCommand('defaultParagraphSeparator', false, 'p')
    root.value = event.currentTarget as HTMLElement
    if (!root.value?.isContentEditable) root.value = (event.target as HTMLElement).closest('[contenteditable]')
    cell.value = address
    onSelectionChange()
  }

  /** Takes note of the caret; the selection is lost with the focus. */
  function noteCaret() {
    const current = root.value && rangeIn(root.value)
    if (current) range = new StaticRange(current)
  }

  /** Asking the page for the caret and its format costs more than a keystroke may, so a run of typing asks rarely. */
  function onSelectionChange() {
    reading ??= setTimeout(readFormatting, 80)
  }

  function readFormatting() {
    clearTimeout(reading)
    reading = undefined
    noteCaret()
    const next = root.value && dom.readFormatting(root.value)
    const same = next && formatting.value && sameFormatting(next, formatting.value)
    if (next && !same) formatting.value = next
  }

  /**
   * Text is dragged by hand, as it is stored: the web view would give it the look of its old place. It also goes on
   * selecting for a moment after a drag has begun, and would take away what is selected by the drop.
   */
  let dragged: StaticRange | null = null
  function onDragStart({ target }: DragEvent) {
    const selected = root.value?.contains(target as Node) ? rangeIn(root.value) : null
    dragged = selected && new StaticRange(selected)
  }
  function onDrop(event: DragEvent) {
    const from = asLive(dragged)
    dragged = null
    if (!from) return
    const place = document.caretRangeFromPoint(event.clientX, event.clientY)
    const field = (event.target as Element).closest<HTMLElement>('.card-rich-text[contenteditable]')
    if (!place || !field?.contains(place.startContainer)) return selectRange(from)
    event.preventDefault()
    const rich = dom.selectedRichText(root.value!, from)
    const isOntoItself = from.comparePoint(place.startContainer, place.startOffset) === 0
    const takeAway = () => {
      selectRange(from)
      if (!event.ctrlKey) document.execCommand('delete')
    }
    const putDown = () => {
      selectRange(place)
      dom.insertHtml(rich)
    }
    if (isOntoItself) selectRange(from)
    else if (field === root.value) withSelection(() => (takeAway(), putDown()))
    else {
      withSelection(takeAway)
      field.focus({ preventScroll: true })
      selectRange(place)
      withSelection(putDown)
      steps.joinLast()
    }
  }

  document.addEventListener('selectionchange', onSelectionChange)
  document.addEventListener('keydown', onKey, true)
  document.addEventListener('dragstart', onDragStart, true)
  document.addEventListener('drop', onDrop, true)
  onScopeDispose(() => {
    document.removeEventListener('selectionchange', onSelectionChange)
    document.removeEventListener('keydown', onKey, true)
    document.removeEventListener('dragstart', onDragStart, true)
    document.removeEventListener('drop', onDrop, true)
    clearTimeout(timer)
    clearTimeout(reading)
  })

  function asLive(range: StaticRange | null): Range | null {
    if (!range || !root.value?.contains(range.startContainer) || !root.value.contains(range.endContainer)) return null
    const live = document.createRange()
    try {
      live.setStart(range.startContainer, range.startOffset)
      live.setEnd(range.endContainer, range.endOffset)
      return live
    } catch {
      return null // the text was changed under it
    }
  }
  const liveRange = () => asLive(range)

  function currentRange() {
    if (document.activeElement === root.value) noteCaret()
    return liveRange()
  }

  const steps = useTextSteps(session, root, currentRange, (look) => {
    readFormatting()
    capture()
    if (look) remember((style) => Object.assign(style, look))
  })

  /** The card's undo step at which the block was opened, and how many were taken back since. */
  let inside = { from: 0, undone: 0 }
  watch(session.editingNodeId, () => (inside = { from: session.history.position, undone: 0 }), { flush: 'sync' })

  /** Takes back, or repeats, the last change made while the block was open; its caret stays. */
  function step(direction: 'undo' | 'redo'): boolean {
    const nodeId = session.editingNodeId.value
    if (!root.value || !nodeId) return false
    if (steps.go(direction)) return true
    const back = direction === 'undo'
    const here = inside
    if (back ? session.history.position <= here.from : here.undone === 0) return false
    const returnCaret = takeCaret()
    if (!session[direction]()) return false
    returnCaret()
    inside = { from: here.from, undone: here.undone + (back ? 1 : -1) }
    return true
  }

  /** For a change of the card around and under the caret. Answers how to go on writing where it was. */
  function takeCaret(): () => void {
    const { value: element } = root
    const nodeId = session.editingNodeId.value
    if (!element || !nodeId) return () => {}
    const place = currentRange()
    const selection = place && readSelection(element, place)
    const address = cell.value
    return () => {
      // An element with the caret keeps its text, whatever the card says.
      element.blur()
      session.editBlock(nodeId)
      void nextTick(() => resume(nodeId, address, selection))
    }
  }

  /** Puts the caret back into a block or cell whose element is a new one. */
  function resume(nodeId: string, address: TableCellAddress | null, selection?: TextPlace | null) {
    const block = session.page.value?.querySelector(`[data-card-node-id="${nodeId}"]`)
    const place = address && `[data-row-id="${address.rowId}"][data-column-id="${address.columnId}"] `
    const element = block?.querySelector<HTMLElement>(`${place ?? ''}[contenteditable]`)
    if (!element) return
    element.focus({ preventScroll: true })
    if (selection) showSelection(element, selection)
    else dom.placeCaretAtEnd(element)
  }

  function onKey(event: KeyboardEvent) {
    if (event.target !== root.value || event.isComposing) return
    // On its way out the text no longer tells where its caret was.
    if (event.key === 'Tab') noteCaret()
    const letter = (event.ctrlKey || event.metaKey) && !event.altKey ? letterOf(event) : ''
    const format = ({ b: 'bold', i: 'italic', u: 'underline' } as const)[letter]
    if (letter === 'z' || letter === 'y') step(letter === 'z' && !event.shiftKey ? 'undo' : 'redo')
    else if (format) formats.setTextInlineFormat(format)
    else return
    event.preventDefault()
  }

  /** Toolbars and menus take the focus away; a command works where the caret was. */
  function withSelection(change: (root: HTMLElement) => void) {
    const element = root.value
    if (!element?.isConnected) return
    if (document.activeElement === element) noteCaret()
    else element.focus({ preventScroll: true })
    const place = liveRange()
    if (place) selectRange(place)
    steps.during(() => change(element))
    tidyEditable(element)
    readFormatting()
    capture()
  }

  function capture() {
    const id = session.editingNodeId.value
    if (root.value && id) typed(id, cell.value, root.value.innerHTML)
  }

  const { remember, ...formats } = useTextFormatting(session, { root, formatting, withSelection, settle })

  async function openText(nodeId: string, at: { x: number; y: number } | null) {
    await nextTick()
    const element = elements.get(nodeId)
    // It may be written in elsewhere, over the whole window.
    if (!element?.isContentEditable) return
    if (at) return dom.focusText(element, at.x, at.y)
    element.focus({ preventScroll: true })
    dom.placeCaretAtEnd(element)
  }

  /**
   * A letter typed while nothing has the caret: it goes into the text that is being written, or into the selected block,
   * whose sample text it replaces. Without a letter only that is taken away. Answers whether there was anything to do.
   */
  function write(letter: string): boolean {
    if (root.value?.isConnected) {
      if (letter) withSelection(() => document.execCommand('insertText', false, letter))
      return letter !== ''
    }
    const [node, ...more] = session.targets.value
    if (!isNodeType(node, 'text') || more.length || session.editingNodeId.value || session.targetsBlocked.value) {
      return false
    }
    const sample = node.content.html === sampleText
    if (!letter && !sample) return false
    session.editBlock(node.id)
    void openText(node.id, null).then(() => {
      // Over the whole window the text has an element of its own.
      const element = root.value
      if (!element) return
      if (sample) {
        document.getSelection()!.selectAllChildren(element)
        document.execCommand('delete')
      }
      if (letter) document.execCommand('insertText', false, letter)
    })
    return true
  }

  return {
    ...formats,
    root,
    write,
    cell,
    formatting,
    bindTextElement(element: HTMLElement | null, node: CardNode) {
      if (element) elements.set(node.id, element)
      else elements.delete(node.id)
    },
    elementOf: (nodeId: string) => elements.get(nodeId) ?? null,

    textInput: (node: CardNode, html: string) => typed(node.id, null, html),
    cellInput: (node: CardNode, rowId: string, columnId: string, html: string) =>
      typed(node.id, { nodeId: node.id, rowId, columnId }, html),
    textFocus: (_node: CardNode, event: FocusEvent) => focused(event, null),
    cellFocus: (address: TableCellAddress, event: FocusEvent) => focused(event, address),
    /** Code, formulas and diagram sources have no markup to tidy and are written at once. */
    plainInput(node: CardNode, value: string) {
      const current = session.nodeById(node.id)
      if (isNodeType(current, 'code')) session.history.typeInto(current, (draft) => (draft.content.code = value))
      else if (isNodeType(current, 'formula'))
        session.history.typeInto(current, (draft) => (draft.content.latex = value))
      else if (isNodeType(current, 'diagram'))
        session.history.typeInto(current, (draft) => (draft.content.source = value))
    },
    settle,
    step,
    takeCaret,
    resume,
    canRedo: steps.canRedo,
    asStep: steps.during,
    /** For whoever writes the same text into the card itself. */
    discardPending() {
      pending = null
      clearTimeout(timer)
    },
    withSelection,
    leaveText() {
      noteCaret()
      // Or the text, no longer held by the caret, would be drawn as it was before the last letters.
      settle()
    },
    currentRange,

    openText,
    /** Opens a block by its menu or its row in the list, ready to write. */
    async openBlock(nodeId: string) {
      session.editBlock(nodeId)
      const node = session.editingNode.value
      if (isNodeType(node, 'text')) await openText(nodeId, null)
      else if (isNodeType(node, 'table')) {
        await nextTick()
        const { rows, columns } = node.content
        resume(nodeId, { nodeId, rowId: rows[0]!.id, columnId: columns[0]!.id })
      }
    },

    /** Pasted rich text lands at the caret, cleaned; answers whether there was any. */
    paste(data: DataTransfer): boolean {
      const words = readWords(data)
      const { html, truncated } = cutHtml(words.html)
      const text = words.text.slice(0, pasteLimits.maxTextCharacters)
      const pasted = pastedRichText({ html, text })
      const node = session.editingNode.value
      if (!pasted || !node) return false
      const rich = words.own ? pasted : fitColors(pasted, groundOf(session.document.value, node, cell.value))
      if (truncated || text.length < words.text.length) session.notify(truncatedMessage, 'warning')
      // One pasted line joins the line it is pasted into.
      const single = /^<p>((?:(?!<\/?p\b).)*)<\/p>$/s.exec(rich)
      withSelection(() => dom.insertHtml(single ? single[1]! : rich))
      return true
    },
  }
}

const sameFormatting = (a: dom.TextFormatting, b: dom.TextFormatting) =>
  a.block === b.block &&
  a.list === b.list &&
  a.align === b.align &&
  a.link === b.link &&
  a.color === b.color &&
  a.highlight === b.highlight &&
  a.inline.join() === b.inline.join()
