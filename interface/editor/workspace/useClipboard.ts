import type { TableCellAddress } from '@/document/rendererTypes'
import { parseFragment, toHtml } from '@/document/richText'
import { applyTokenColors } from '@/document/tokens'
import { closeOpened } from '../controls/popover'
import { turnedStrokes, type DrawingController } from '../drawing/drawingController'
import { exceedsLimits } from '../model/editorHistory'
import { editBundle } from '../model/bundleEdit'
import { removeBlocks } from '../model/blockOperations'
import { internalClipboard } from '../model/internalClipboard'
import {
  insertPastedTable,
  insertPastedText,
  pasteBlocks,
  pastedRichText,
  type PasteRefusal,
} from '../model/pasteBlocks'
import {
  classifyPaste,
  imageTypes,
  NODES_TYPE,
  parseTablePaste,
  pasteLimits,
  readMarker,
  STROKES_TYPE,
  TEXT_TYPE,
  truncatedMessage,
  type ClipboardMarker,
} from '../model/pasteFormats'
import { readWords } from '../model/pastedWords'
import { selectedRichText } from '../text/richTextDom'
import { rangeIn } from '../text/selectedText'
import { fillCells } from '../model/tableOperations'
import { groupMembers } from '../model/selection'
import { isNodeType, limitMessage, type EditorSession } from './session'
import { pasteRejectionMessage, unsupportedMessage, type ImageEditing } from './useImages'
import type { TableEditing } from './useTableEditing'
import type { TextEditing } from './useTextEditing'

const messages = {
  expired: 'Скопированные блоки больше недоступны. Скопируйте их в Сорвеле ещё раз.',
  'cross-card-image': 'Изображения пока нельзя копировать между карточками. Добавьте файл заново.',
  'drawing-outside': 'Рисунок целиком не помещается на карточке.',
  'drawing-limit': 'Вставка рисунка превысит лимит данных карточки.',
  'drawing-unavailable': 'Чтобы вставить штрихи, покажите и разблокируйте рисунок.',
  tableTooLarge: 'Таблица слишком большая. Допустимо до 50 строк, 12 столбцов и 600 ячеек.',
  clipped: 'Часть данных не поместилась. Добавьте строки или столбцы и повторите вставку.',
} satisfies Record<PasteRefusal, string> & Record<string, string>

const hasWords = ({ text, html, tsv }: ReturnType<typeof readWords>) =>
  `${text}${tsv}`.trim() !== '' || pastedRichText({ html }) !== ''

/** The event brings files of the file manager only; a copied picture has to be asked for, at once. */
async function copiedImages(types: readonly string[]): Promise<File[]> {
  const items = await navigator.clipboard.read()
  const pictures = items.flatMap((item) => {
    const type = item.types.find((each) => imageTypes.includes(each))
    return type ? [item.getType(type).then((blob) => new File([blob], '', { type }))] : []
  })
  // An empty clipboard says nothing, anything foreign does.
  if (pictures.length === 0 && types.length > 0) throw new Error(unsupportedMessage)
  return Promise.all(pictures)
}

interface ClipboardParts {
  text: TextEditing
  tables: TableEditing
  images: ImageEditing
  drawing: DrawingController
  focusPage: () => void
}

export function useClipboard(session: EditorSession, parts: ClipboardParts) {
  const editorInstanceId = crypto.randomUUID()
  const { text: writing, tables, images, drawing } = parts

  const isField = (target: EventTarget | null) =>
    target instanceof HTMLElement && target.closest('input, select, textarea, math-field') !== null
  const isEditable = (target: EventTarget | null) => target instanceof HTMLElement && target.isContentEditable

  /** Words that are being written, with their colours; other programs get them as they look. */
  function copyText(data: DataTransfer, root: HTMLElement): boolean {
    const range = rangeIn(root)
    if (!range || range.collapsed) return false
    const rich = selectedRichText(root, range)
    const shown = parseFragment(rich)
    applyTokenColors(shown)
    data.setData(TEXT_TYPE, rich)
    data.setData('text/html', toHtml(shown))
    data.setData('text/plain', String(document.getSelection()))
    return true
  }

  function copyBlocks(data: DataTransfer): boolean {
    const nodes = session.targets.value
    if (nodes.length === 0 || !document.getSelection()?.isCollapsed) return false
    const ids = new Set(nodes.map((node) => node.id))
    const groups = new Set(nodes.flatMap((node) => node.groupId ?? []))
    const whole = [...groups].filter((id) => groupMembers(session.document.value, id).every((node) => ids.has(node.id)))
    const sourceCardId = session.history.bundle.id
    const marker: ClipboardMarker = { schemaVersion: 1, editorInstanceId, sourceCardId, copyToken: crypto.randomUUID() }
    internalClipboard.stageSelection({ groupedSourceIds: new Set(whole), nodes, sourceCardId })
    try {
      data.setData(NODES_TYPE, JSON.stringify(marker))
    } catch {
      internalClipboard.clear()
      return false
    }
    return internalClipboard.commitPayload(marker)
  }

  function copyStrokes(data: DataTransfer): boolean {
    if (!drawing.copy()) return false
    data.clearData()
    data.setData(STROKES_TYPE, '1')
    return true
  }

  /** What is written in, drawn or selected is copied, and removed when it is cut. */
  function take(event: ClipboardEvent, { cut }: { cut: boolean }) {
    const data = event.clipboardData
    if (!data || isField(event.target)) return
    if (isEditable(event.target)) {
      const written = (event.target as HTMLElement).closest<HTMLElement>('.card-rich-text')
      if (!written || !copyText(data, written)) return
      if (cut) document.execCommand('delete')
    } else if (isNodeType(session.editingNode.value, 'drawing')) {
      if (!copyStrokes(data)) return
      if (cut) drawing.remove()
    } else {
      if (!copyBlocks(data)) return
      if (cut && !session.targetsBlocked.value) {
        const ids = new Set(session.targets.value.map((node) => node.id))
        session.leaveBlock()
        session.commit((draft) => removeBlocks(draft, ids))
        session.clearSelection()
      }
    }
    event.preventDefault()
  }
  const onCopy = (event: ClipboardEvent) => take(event, { cut: false })
  const onCut = (event: ClipboardEvent) => take(event, { cut: true })

  function onPaste(event: ClipboardEvent) {
    const data = event.clipboardData
    if (!data || event.defaultPrevented || isField(event.target)) return
    if (isNodeType(session.editingNode.value, 'drawing') && data.types.includes(STROKES_TYPE) && drawing.paste()) {
      return event.preventDefault()
    }
    const files = [...data.files]
    const words = readWords(data)
    const { text: plain, html, tsv, own } = words
    if (isEditable(event.target) && hasWords(words)) return
    const found = readMarker(data.getData(NODES_TYPE))
    const marker = found && internalClipboard.isCurrentPayload(found) ? found : null
    event.preventDefault()
    if (!found && !hasWords(words) && files.length === 0) {
      void images.insertWhenRead(() => copiedImages(data.types), session.pastePoint.value)
      return
    }
    const paste = classifyPaste({ internalPayload: marker, files, tsv, text: plain, html })
    closeOpened()
    session.leaveBlock()
    switch (paste.kind) {
      case 'internal-nodes':
        pasteCopied(paste.payload.sourceCardId)
        break
      case 'files':
        // The list goes whole: the insertion names every file it can't take.
        void images.addImagesFromFiles(files, session.pastePoint.value, pasteRejectionMessage)
        break
      case 'table':
        insertTable(paste.rows)
        break
      case 'html':
        insertText({ html: paste.html, text: plain, own }, paste.truncated)
        break
      case 'text':
        insertText({ html: '', text: paste.text }, paste.truncated)
        break
      case 'unsupported':
        if (found) session.notify(messages.expired, 'warning')
        else if (paste.reason === 'table-too-large') session.notify(messages.tableTooLarge, 'error')
        else session.notify(unsupportedMessage, 'error')
    }
    parts.focusPage()
  }

  function pasteCopied(sourceCardId: string) {
    const copied = internalClipboard.selectionForSource(sourceCardId)
    if (!copied) return session.notify(messages.expired, 'warning')
    const { bundle } = session.history
    const attempt: { result: ReturnType<typeof pasteBlocks> } = { result: [] }
    const pasted = editBundle(bundle, (draft) => {
      attempt.result = pasteBlocks(draft, copied, (strokes, source) =>
        turnedStrokes({ strokes, orientation: source.w > source.h ? 'landscape' : 'portrait' }, draft.document.card),
      )
    })
    const nodes = attempt.result
    if (typeof nodes === 'string') return session.notify(messages[nodes], 'warning')
    if (exceedsLimits(bundle, pasted)) {
      const withDrawing = nodes.some((node) => node.type === 'drawing')
      return session.notify(withDrawing ? messages['drawing-limit'] : limitMessage, 'warning')
    }
    session.commit((draft) => Object.assign(draft, { document: pasted.document }))
    session.selectIds(nodes.map((node) => node.id))
    const groups = new Set(nodes.flatMap((node) => node.groupId ?? []))
    // The page's one drawing has other strokes too, which were not copied.
    const drawings = copied.nodes.filter((node) => node.type === 'drawing')
    const next = [...nodes.filter((node) => node.type !== 'drawing'), ...drawings]
    internalClipboard.replaceSelection({ groupedSourceIds: groups, nodes: next, sourceCardId: copied.sourceCardId })
  }

  function insertText(words: { html: string; text: string; own?: boolean }, truncated = false) {
    const text = words.text.slice(0, pasteLimits.maxTextCharacters)
    let id: string | null = null
    const added = session.commit(
      (draft) => (id = insertPastedText(draft, { ...words, text }, session.pastePoint.value)),
    )
    if (!id) return session.notify(unsupportedMessage, 'error')
    // A full card has said so.
    if (!added) return
    session.selectIds([id])
    if (truncated || text.length < words.text.length) session.notify(truncatedMessage, 'warning')
  }

  function insertTable(rows: readonly (readonly string[])[]) {
    let id: string | null = null
    const added = session.commit((draft) => (id = insertPastedTable(draft, rows, session.pastePoint.value)))
    if (added && id) session.selectIds([id])
  }

  /** Into text being written: rich text at the caret. Pictures and files go on to the page. */
  function onTextPaste(event: ClipboardEvent) {
    const data = event.clipboardData
    if (!data || !hasWords(readWords(data))) return
    event.preventDefault()
    event.stopPropagation()
    writing.paste(data)
  }

  function onCellPaste(cell: TableCellAddress, event: ClipboardEvent) {
    const data = event.clipboardData
    const table = tables.node.value
    if (!data || table?.id !== cell.nodeId) return
    const { text: plain, tsv } = readWords(data)
    const parsed = parseTablePaste(tsv, plain)
    if (!parsed.ok && parsed.reason === 'invalid') return onTextPaste(event)
    event.preventDefault()
    event.stopPropagation()
    if (!parsed.ok) return session.notify(messages.tableTooLarge, 'error')
    const selected = session.selectedCells.value
    const first = table.content.rows
      .flatMap((row) =>
        table.content.columns.map((column) => ({ nodeId: table.id, rowId: row.id, columnId: column.id })),
      )
      .find((each) => selected.some(({ rowId, columnId }) => rowId === each.rowId && columnId === each.columnId))
    let result = { filled: [] as TableCellAddress[], dropped: false }
    // The focused cell shows what is typed in it, not the card: it must let go first.
    const field = event.target as HTMLElement
    field.blur()
    const filled = session.updateNode(
      table.id,
      'table',
      (draft) => (result = fillCells(draft, first ?? cell, parsed.rows)),
    )
    // Only after the page shows the new words: an element with the caret in it keeps its old ones.
    setTimeout(() => session.editingNodeId.value === table.id && field.focus({ preventScroll: true }))
    if (!filled) return
    session.selectedCells.value = result.filled
    if (result.dropped) session.notify(messages.clipped, 'warning')
  }

  return { onCopy, onCut, onPaste, onTextPaste, onCellPaste }
}
