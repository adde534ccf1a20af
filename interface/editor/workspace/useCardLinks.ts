import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import type { EditorGateway, LinkTarget, ResolvedLinkTarget } from '@/desktop/localLibraryTypes'
import { translate } from '@/document/dictionary'
import { extractCardLinks, refreshCardLinks, registerCardReference } from '@/document/references'
import { escapeHtml } from '@/document/richText'
import { editedRichText } from '@/document/text/richTextView'
import type { CardDocumentMeta, CardLink } from '@/document/types'
import { setCellHtml } from '../model/tableOperations'
import { cardLinkSelector, insertHtml, linkAt, wordRange } from '../text/richTextDom'
import { selectRange } from '../text/selectedText'
import { isNodeType, type EditorSession } from './session'
import type { TextEditing } from './useTextEditing'

export type LinkState = 'available' | 'loading' | 'failed' | 'unavailable'

export interface GalleryItem {
  id: string
  referenceKey: string
  title: string
  deckTitle: string
  orientation: 'portrait' | 'landscape'
  thumbnail: { url: string | null; status: string } | null
  state: LinkState
  resolvedCardId: string | null
}

interface OpenDialog {
  root: HTMLElement
  range: Range
  anchor: HTMLAnchorElement | null
  text: string
  target: LinkTarget | null
}

const armedMs = 5000
const resolveDelay = 120
const chunk = 50

export type CardLinks = ReturnType<typeof useCardLinks>

export function useCardLinks(session: EditorSession, text: TextEditing, gateway: () => EditorGateway | undefined) {
  const resolved = shallowRef<ReadonlyMap<string, ResolvedLinkTarget | LinkState>>(new Map())
  const dialog = shallowRef<OpenDialog | null>(null)
  const chosenTarget = shallowRef('')
  /** Under the pointer or with the keyboard's focus, on the page or in the gallery. */
  const pointedTarget = shallowRef('')
  const activeTarget = computed(() => pointedTarget.value || chosenTarget.value)
  const armed = shallowRef(false)
  const scrollRequest = shallowRef({ target: '', count: 0 })
  let armedTimer: ReturnType<typeof setTimeout> | undefined
  let resolveTimer: ReturnType<typeof setTimeout> | undefined
  let generation = 0

  const links = computed<CardLink[]>((previous) => {
    const next = extractCardLinks(session.document.value).filter((link) => link.target !== session.history.bundle.id)
    // Typing beside a link changes nothing here; an equal list must not start a new look-up.
    return previous && JSON.stringify(previous) === JSON.stringify(next) ? previous : next
  })

  watch(
    [links, () => gateway()?.editorContextKey],
    () => {
      const run = ++generation
      clearTimeout(resolveTimer)
      const open = links.value.filter((link) => typeof (resolved.value.get(link.referenceKey) ?? '') === 'string')
      if (open.length === 0) return
      resolveTimer = setTimeout(() => void resolve(open, run), resolveDelay)
    },
    { immediate: true },
  )

  async function resolve(open: readonly CardLink[], run: number) {
    const library = gateway()
    if (!library) return
    const note = (entries: Iterable<readonly [string, ResolvedLinkTarget | LinkState]>) =>
      (resolved.value = new Map([...resolved.value, ...entries]))
    note(open.map((link) => [link.referenceKey, 'loading'] as const))
    for (let start = 0; start < open.length; start += chunk) {
      const part = open.slice(start, start + chunk)
      try {
        const answers = await library.resolveLinkTargets(part.map((link) => link.reference))
        if (run !== generation) return
        const found = new Map(answers.map((answer) => [answer.referenceKey, answer]))
        note(part.map((link) => [link.referenceKey, found.get(link.referenceKey) ?? 'unavailable'] as const))
      } catch {
        if (run !== generation) return
        note(part.map((link) => [link.referenceKey, 'failed'] as const))
      }
    }
  }

  const items = computed<GalleryItem[]>(() =>
    links.value.map((link) => {
      const known = resolved.value.get(link.referenceKey) ?? 'loading'
      const target = typeof known === 'string' ? null : known
      return {
        id: link.anchorKey,
        referenceKey: link.referenceKey,
        title: target?.title || link.label || 'Связанная карточка',
        deckTitle: target?.deckTitle ?? '',
        orientation: target?.orientation ?? 'landscape',
        thumbnail: target?.thumbnail ?? null,
        state: typeof known === 'string' ? known : known.state,
        resolvedCardId: target?.resolvedCardId ?? null,
      }
    }),
  )

  const unavailable = computed(
    () => new Set(items.value.filter((item) => item.state === 'unavailable').map((item) => item.id)),
  )

  function deactivate() {
    clearTimeout(armedTimer)
    armed.value = false
    chosenTarget.value = ''
  }

  const ownPlaces = `.link-gallery, ${cardLinkSelector}`
  const pressed = (event: PointerEvent) => (event.target as Element).closest?.(ownPlaces) ?? deactivate()
  window.addEventListener('pointerdown', pressed, true)
  onScopeDispose(() => {
    window.removeEventListener('pointerdown', pressed, true)
    generation++
    clearTimeout(armedTimer)
    clearTimeout(resolveTimer)
  })
  watch(items, (list) => {
    const gone = (target: string) => !list.some((item) => item.id === target)
    if (gone(chosenTarget.value)) deactivate()
    if (gone(pointedTarget.value)) pointedTarget.value = ''
  })

  /** The first press shows where the card is linked from; a second one within five seconds opens it. */
  function activate(item: GalleryItem, open: (cardId: string) => void) {
    if (item.state !== 'available') return
    if (armed.value && chosenTarget.value === item.id) {
      deactivate()
      if (item.resolvedCardId) open(item.resolvedCardId)
      return
    }
    chosenTarget.value = item.id
    armed.value = true
    clearTimeout(armedTimer)
    armedTimer = setTimeout(deactivate, armedMs)
  }

  function showTile(target: string) {
    const item = items.value.find((each) => each.id === target)
    if (!item) return
    armed.value = false
    activate(item, () => {})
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
    const opened: OpenDialog = { root, range: place, anchor, text: label, target: null }
    dialog.value = opened
    const key = anchor?.dataset.cardRef ?? anchor?.dataset.cardId
    const cardId = items.value.find((item) => item.id === key)?.resolvedCardId ?? anchor?.dataset.cardId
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
    activeTarget,
    armed,
    point: (target: string) => (pointedTarget.value = target),
    scrollRequest,
    activate,
    showTile,
    deactivate,
    dialog,
    openDialog,
    closeDialog: () => (dialog.value = null),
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
