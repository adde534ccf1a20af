import { computed, nextTick, shallowRef, watch } from 'vue'
import type { TableCellAddress } from '@/document/rendererTypes'
import type { CardNode, CardNodeType } from '@/document/types'
import type { EditorSession } from './session'
import type { TextEditing } from './useTextEditing'

interface Opened {
  node: CardNode
  cell: TableCellAddress | null
}

export type FocusedEditing = ReturnType<typeof useFocusedEditing>

const written = new Set<CardNodeType>(['text', 'code', 'diagram'])

/** Writing in a block over the whole window: a page fitted to a small screen is too small to write on. */
export function useFocusedEditing(
  session: EditorSession,
  text: TextEditing,
  screen: { /** It may be asked for. */ offered: () => boolean; /** It opens by itself. */ automatic: () => boolean },
) {
  const { history } = session
  const opened = shallowRef<Opened | null>(null)
  const node = computed(() =>
    opened.value?.node.id === session.editingNodeId.value ? session.editingNode.value : null,
  )
  const cell = computed(() => (node.value && opened.value?.cell) || null)

  session.onLeave(() => (opened.value = null))
  watch(
    session.editingNodeId,
    () => {
      const next = session.editingNode.value
      if (next && written.has(next.type) && screen.automatic()) open()
    },
    // Before anything else puts the caret into the page.
    { flush: 'sync' },
  )

  function open() {
    const current = session.editingNode.value
    if (!current || (!written.has(current.type) && !text.cell.value)) return
    beginStep()
    opened.value = { node: session.editingNode.value!, cell: current.type === 'table' ? text.cell.value : null }
  }

  function beginStep() {
    history.endEditTransaction()
    history.beginEditTransaction()
  }

  function apply() {
    const address = cell.value
    const id = session.editingNodeId.value
    if (!address) return session.select(id ? { kind: 'node', id } : { kind: 'none' })
    beginStep()
    opened.value = null
    void nextTick(() => text.resume(address.nodeId, address))
  }

  /** What was written stays one undo step away. */
  function cancel() {
    const before = opened.value?.node
    if (before) {
      session.commit((draft) => {
        const { nodes } = draft.document
        const at = nodes.findIndex((each) => each.id === before.id)
        if (at >= 0) nodes[at] = structuredClone(before)
      })
    }
    apply()
  }

  return { node, cell, open, apply, cancel, offered: computed(screen.offered) }
}
