import { computed, shallowReactive, shallowRef } from 'vue'
import type { TableCellAddress } from '@/document/rendererTypes'
import type { CardBundle, CardNode, CardNodeOf, CardNodeType } from '@/document/types'
import type { ToastType } from '@/shared/ui'
import { editable } from '../model/cardForms'
import { EditorHistory, type CommitOptions, type EditorHistoryOptions } from '../model/editorHistory'
import {
  isBlocked,
  NOTHING,
  operationTargets,
  selectNodes,
  survivingSelection,
  type Selection,
} from '../model/selection'

export interface SessionOptions extends Pick<EditorHistoryOptions, 'save' | 'catchUp'> {
  initialDirty: boolean
  notify: (message: string, type: ToastType) => void
}

export const limitMessage = 'Карточка достигла лимита данных или блоков.'

export type EditorSession = ReturnType<typeof createSession>

/** One open card: its content and history, what is selected and which block is edited inside. */
export function createSession(opened: CardBundle, options: SessionOptions) {
  const settlers = new Set<() => void>()
  const history = shallowReactive(
    new EditorHistory(editable(opened), {
      save: options.save,
      catchUp: options.catchUp,
      initialDirty: options.initialDirty,
      onLimit: () => options.notify(limitMessage, 'warning'),
      settleInput: () => settlers.forEach((settle) => settle()),
    }),
  )

  const selection = shallowRef<Selection>(NOTHING)
  const editingNodeId = shallowRef<string | null>(null)
  const selectedCells = shallowRef<readonly TableCellAddress[]>([])
  const cellAnchor = shallowRef<TableCellAddress | null>(null)
  /** The cell last pressed on the empty page: what is pasted lands there. */
  const pastePoint = shallowRef<{ x: number; y: number } | null>(null)
  const zoom = shallowRef(1)
  const page = shallowRef<HTMLElement | null>(null)

  const document = computed(() => history.bundle.document)
  const editingNode = computed(() => nodeById(editingNodeId.value))
  const targets = computed(() => operationTargets(document.value, selection.value, editingNodeId.value))
  const targetsBlocked = computed(() => isBlocked(document.value, targets.value))

  const nodeById = (id: string | null | undefined) => document.value.nodes.find((node) => node.id === id) ?? null

  function select(next: Selection, { keepEditing = false } = {}) {
    if (!keepEditing) leaveBlock()
    selection.value = next
  }

  const selectIds = (ids: Iterable<string>) => select(selectNodes(document.value, ids))

  function editBlock(id: string) {
    if (editingNodeId.value === id) return
    leaveBlock()
    const node = nodeById(id)
    if (!node || node.hidden || isBlocked(document.value, [node])) return
    selection.value = { kind: 'node', id }
    editingNodeId.value = id
    history.beginEditTransaction()
  }

  const leavers = new Set<() => void>()

  /** What was typed becomes one undo step when its block is left. */
  function leaveBlock() {
    if (!editingNodeId.value) return
    leavers.forEach((leave) => leave())
    history.endEditTransaction()
    editingNodeId.value = null
    selectedCells.value = []
    cellAnchor.value = null
  }

  const clearSelection = () => select(NOTHING)

  /** Answers how to return to what is selected and edited now. */
  function rememberSelection(): () => void {
    const before = selection.value
    const edited = editingNodeId.value
    const [cells, anchor] = [selectedCells.value, cellAnchor.value]
    return () => {
      if (edited && edited !== editingNodeId.value) editBlock(edited)
      selection.value = before
      selectedCells.value = cells
      cellAnchor.value = anchor
    }
  }

  const commit = (change: (draft: CardBundle) => void, commitOptions?: CommitOptions) =>
    history.commit(change, commitOptions)

  /** Changes one block, if it is still there and of the expected kind. */
  function updateNode<Type extends CardNodeType>(
    id: string,
    type: Type,
    change: (node: CardNodeOf<Type>) => void,
    commitOptions?: CommitOptions,
  ) {
    return commit((draft) => {
      const node = draft.document.nodes.find((each) => each.id === id)
      if (node?.type === type) change(node as CardNodeOf<Type>)
    }, commitOptions)
  }

  function afterHistoryStep(done: boolean) {
    if (!done) return false
    if (editingNodeId.value) leavers.forEach((leave) => leave())
    const drawing = editingNode.value?.type === 'drawing' ? editingNode.value.id : null
    editingNodeId.value = drawing
    selectedCells.value = []
    selection.value = drawing ? survivingSelection(document.value, { kind: 'node', id: drawing }) : NOTHING
    return true
  }

  /** Shows what was saved elsewhere. What is still there stays selected, and a block that is the same stays open. */
  function startAnew(newer: CardBundle) {
    const edited = editingNode.value
    const { value: before } = selection
    history.startAnew(editable(newer))
    if (edited && nodeById(edited.id) === edited) return
    leaveBlock()
    if (edited) editBlock(edited.id)
    selection.value =
      before.kind === 'nodes' ? selectNodes(document.value, before.ids) : survivingSelection(document.value, before)
  }

  return {
    history,
    startAnew,
    notify: options.notify,
    document,
    selection,
    editingNodeId,
    editingNode,
    selectedCells,
    cellAnchor,
    pastePoint,
    zoom,
    page,
    targets,
    targetsBlocked,
    nodeById,
    select,
    selectIds,
    clearSelection,
    rememberSelection,
    editBlock,
    leaveBlock,
    commit,
    updateNode,
    undo: () => afterHistoryStep(history.undo()),
    redo: () => afterHistoryStep(history.redo()),
    /** Runs before anything reads the card: typed text that is still on its way is put in. */
    onSettle: (settle: () => void) => void settlers.add(settle),
    onLeave: (leave: () => void) => void leavers.add(leave),
  }
}

export const isNodeType = <Type extends CardNodeType>(
  node: CardNode | null | undefined,
  type: Type,
): node is CardNodeOf<Type> => node?.type === type
