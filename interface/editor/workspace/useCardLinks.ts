import { computed, nextTick, shallowRef } from 'vue'
import type { EditorGateway, LinkTarget } from '@/material/types'
import { translate } from '@/document/dictionary'
import { extractCardLinks, refreshCardLinks, registerCardReference } from '@/document/references'
import { escapeHtml } from '@/document/richText'
import { editedRichText } from '@/document/text/richTextView'
import type { CardDocumentMeta, CardLink } from '@/document/types'
import { useLinkedCards, useLinkHighlight } from '@/links/linkedCards'
import { setCellHtml } from '../model/tableOperations'
import { cardLinkSelector, insertHtml, linkAt, wordRange } from '../text/richTextDom'
import { selectRange } from '../text/selectedText'
import { isNodeType, type EditorSession } from './session'
import type { TextEditing } from './useTextEditing'

interface OpenDialog {
  root: HTMLElement
  caret: Range
  range: Range
  anchor: HTMLAnchorElement | null
  text: string
  target: LinkTarget | null
}

export type CardLinks = ReturnType<typeof useCardLinks>

export function useCardLinks(session: EditorSession, text: TextEditing, gateway: () => EditorGateway | undefined) {
  const dialog = shallowRef<OpenDialog | null>(null)
  const scrollRequest = shallowRef({ target: '', count: 0 })

  const links = computed<CardLink[]>((previous) => {
    const next = extractCardLinks(session.document.value).filter((link) => link.target !== session.history.bundle.id)
    // Typing beside a link changes nothing here; an equal list must not start a new look-up.
    return previous && JSON.stringify(previous) === JSON.stringify(next) ? previous : next
  })

  const items = useLinkedCards(
    () => links.value,
    () => gateway()?.resolveLinkTargets,
  )
  const highlight = useLinkHighlight(() => items.value)

  const unavailable = computed(
    () => new Set(items.value.filter((item) => item.state === 'unavailable').map((item) => item.id)),
  )

  function showTile(target: string) {
    const item = items.value.find((each) => each.id === target)
    if (!item) return
    highlight.arm(item)
    scrollRequest.value = { target, count: scrollRequest.value.count + 1 }
  }

  async function openDialog() {
    const root = text.root.value
    const range = text.currentRange()
    if (!root || !range) return
    const anchor = linkAt(root, range)
    const place = anchor ? document.createRange() : wordRange(range)
    if (anchor) place.selectNode(anchor)
    const label = (anchor?.textContent ?? place.toString()).replaceAll('\u00ad', '').trim()
    const opened: OpenDialog = { root, caret: range.cloneRange(), range: place, anchor, text: label, target: null }
    dialog.value = opened
    const key = anchor?.dataset.cardRef ?? anchor?.dataset.cardId
    const cardId = items.value.find((item) => item.id === key)?.cardId ?? anchor?.dataset.cardId
    if (!cardId) return
    try {
      const [target] = (await gateway()?.getLinkTargets([cardId])) ?? []
      if (dialog.value === opened && target) dialog.value = { ...opened, target }
    } catch {
      if (dialog.value === opened) session.notify(translate('linkDialog.targetFailed'), 'error')
    }
  }

  function apply(label: string, target: LinkTarget) {
    const open = dialog.value
    dialog.value = null
    if (!open || !open.root.isConnected) return
    let document = session.document.value
    let attributes: string
    if (target.reference.kind === 'direct') {
      attributes = `href="#${escapeHtml(target.id)}" data-card-id="${escapeHtml(target.id)}"`
    } else {
      document = structuredClone(document)
      const marker = `card-ref-${crypto.randomUUID().replaceAll('-', '')}`
      const key = registerCardReference(document, target.reference, marker)
      attributes = `href="#${key}" data-card-ref="${key}"`
    }
    change(open.root, document.meta, () => {
      const others = new Set(open.root.querySelectorAll(cardLinkSelector))
      selectRange(open.range)
      insertHtml(`<a ${attributes}>${escapeHtml(label.trim())}</a>`)
      for (const link of open.root.querySelectorAll(cardLinkSelector)) if (!others.has(link)) softenSpaces(link)
    })
  }

  function removeLinks() {
    text.withSelection((root) => {
      const range = text.currentRange()
      if (!range) return
      const touched = [...root.querySelectorAll(cardLinkSelector)].filter((link) => range.intersectsNode(link))
      change(root, session.document.value.meta, () => {
        for (const link of touched) link.replaceWith(...link.childNodes)
      })
    })
  }

  /** Rewrites the text being edited and the card's list of links in one step. */
  function change(root: HTMLElement, meta: CardDocumentMeta, edit: () => void) {
    const nodeId = session.editingNodeId.value
    const cell = text.cell.value
    text.settle()
    root.focus({ preventScroll: true })
    text.asStep(edit)
    const html = editedRichText(root.innerHTML)
    text.discardPending()
    session.commit((draft) => {
      draft.document.meta = structuredClone(meta)
      const node = draft.document.nodes.find((each) => each.id === nodeId)
      if (isNodeType(node, 'text')) node.content.html = html
      else if (isNodeType(node, 'table') && cell) setCellHtml(node, cell.rowId, cell.columnId, html)
      draft.links = refreshCardLinks(draft.document)
    })
  }

  return {
    items,
    unavailable,
    activeTarget: highlight.active,
    armed: highlight.armed,
    point: highlight.point,
    press: highlight.press,
    scrollRequest,
    showTile,
    dialog,
    openDialog,
    async closeDialog() {
      const open = dialog.value
      dialog.value = null
      await nextTick()
      // The text has the focus again, but its caret went to the beginning.
      if (open?.root.isConnected) selectRange(open.caret)
    },
    apply,
    removeLinks,
  }
}

/** The web view makes the spaces around what it inserts unbreakable: a line could no longer end beside the link. */
function softenSpaces(link: Element) {
  const { previousSibling: before, nextSibling: after } = link
  if (before instanceof Text && /\S\u00a0$/.test(before.data)) before.replaceData(before.length - 1, 1, ' ')
  if (after instanceof Text && /^\u00a0\S/.test(after.data)) after.replaceData(0, 1, ' ')
}
