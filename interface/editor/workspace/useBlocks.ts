import { computed } from 'vue'
import {
  newCodeNode,
  newDiagramNode,
  newDrawingNode,
  newFormulaNode,
  newShapeNode,
  newTableNode,
  newTextNode,
} from '@/document/factories'
import type { CardNode, ShapeKind } from '@/document/types'
import {
  groupBlocks,
  insertBlock,
  insertDrawing,
  layerPlace,
  moveBlocks,
  moveLayer,
  placeCopies,
  removeBlocks,
  turnPage,
  ungroupBlocks,
  type LayerMove,
} from '../model/blockOperations'
import { groupMembers, isBlocked, selectNodes } from '../model/selection'
import { isNodeType, type EditorSession } from './session'

export type BlockActions = ReturnType<typeof useBlocks>

/** Everything that arranges whole blocks, for toolbars, menus and keys alike. */
export function useBlocks(session: EditorSession) {
  const { commit, document, selection, editingNodeId, targets, targetsBlocked } = session
  const idsOf = (nodes: readonly CardNode[]) => new Set(nodes.map((node) => node.id))
  const movable = computed(() => (targetsBlocked.value ? [] : targets.value.filter((node) => node.type !== 'drawing')))

  function insert(node: CardNode, { edit = false } = {}) {
    session.leaveBlock()
    if (!commit((draft) => insertBlock(draft.document, node))) return
    if (edit) session.editBlock(node.id)
    else session.select({ kind: 'node', id: node.id })
  }

  /** The page's one drawing: the existing one is opened, otherwise an empty one is laid over the page. */
  function openDrawing() {
    const existing = document.value.nodes.find((node) => isNodeType(node, 'drawing'))
    const node = existing ?? newDrawingNode(document.value)
    if (!existing && !commit((draft) => insertDrawing(draft.document, node))) return
    session.editBlock(node.id)
  }

  function removeSelected() {
    const ids = idsOf(targets.value)
    if (ids.size === 0 || targetsBlocked.value) return
    session.leaveBlock()
    commit((draft) => removeBlocks(draft, ids))
    session.clearSelection()
  }

  function duplicateSelected() {
    const sources = movable.value
    if (sources.length === 0) return
    session.leaveBlock()
    const group = selection.value.kind === 'group' ? [selection.value.id] : []
    let copies: CardNode[] = []
    if (commit((draft) => (copies = placeCopies(draft.document, sources, new Set(group)))))
      session.selectIds(idsOf(copies))
  }

  function moveSelectedByGrid(x: number, y: number) {
    const ids = idsOf(movable.value)
    if (ids.size === 0) return
    session.leaveBlock()
    commit((draft) => moveBlocks(draft.document, ids, { x, y }))
  }

  const canGroup = computed(() => selection.value.kind === 'nodes' && !editingNodeId.value && !targetsBlocked.value)
  const canUngroup = computed(() => selection.value.kind === 'group' && !editingNodeId.value && !targetsBlocked.value)

  function groupSelection() {
    if (!canGroup.value) return
    const ids = idsOf(targets.value)
    commit((draft) => groupBlocks(draft.document, ids))
    session.selectIds(ids)
  }

  function ungroupSelectedGroup() {
    if (selection.value.kind !== 'group' || !canUngroup.value) return
    const groupId = selection.value.id
    const ids = idsOf(targets.value)
    commit((draft) => ungroupBlocks(draft.document, groupId))
    session.selectIds(ids)
  }

  const groupAction = computed(() => {
    if (editingNodeId.value) return { label: 'Выйдите из редактирования блока', enabled: false, run: () => {} }
    if (selection.value.kind === 'group') {
      return { label: 'Разгруппировать', enabled: canUngroup.value, run: ungroupSelectedGroup }
    }
    const many = selection.value.kind === 'nodes'
    return { label: many ? 'Сгруппировать' : 'Выберите несколько блоков', enabled: canGroup.value, run: groupSelection }
  })

  /** The one block whose place among the layers can change. */
  const layerNode = computed(() => {
    const [node, ...more] = targets.value
    return node && more.length === 0 && selection.value.kind === 'node' && !isBlocked(document.value, [node])
      ? node
      : null
  })
  const layer = computed(() => (layerNode.value ? layerPlace(document.value, layerNode.value.id) : null))

  function changeLayer(move: LayerMove) {
    const node = layerNode.value
    if (node) commit((draft) => moveLayer(draft.document, node.id, move))
  }

  const setOn = (ids: ReadonlySet<string>, change: (node: CardNode) => void) =>
    commit((draft) => draft.document.nodes.filter((node) => ids.has(node.id)).forEach(change))

  function lockNode(node: CardNode) {
    if (node.type === 'drawing' || node.locked) return
    session.leaveBlock()
    setOn(new Set([node.id]), (each) => (each.locked = true))
    session.select({ kind: 'node', id: node.id })
  }

  const unlock = (nodes: readonly CardNode[]) => setOn(idsOf(nodes), (node) => delete node.locked)

  function setNodeHidden(node: CardNode, hidden: boolean) {
    if (editingNodeId.value === node.id) session.leaveBlock()
    setOn(new Set([node.id]), (each) => {
      if (hidden) each.hidden = true
      else delete each.hidden
    })
    const alone = selection.value.kind === 'node' && selection.value.id === node.id
    if (!hidden && alone && node.groupId) session.select({ kind: 'group', id: node.groupId })
  }

  /** A locked group is freed whole, as is one whose lock holds a block that isn't locked itself. */
  const unlockable = computed(() => {
    if (!targetsBlocked.value) return null
    const [first] = targets.value
    const group = first?.groupId
    return group && (selection.value.kind === 'group' || (selection.value.kind === 'node' && !first.locked))
      ? { label: 'Разблокировать блоки группы', run: () => unlock(groupMembers(document.value, group)) }
      : { label: 'Разблокировать блок', run: () => unlock(targets.value) }
  })

  function toggleCardOrientation() {
    session.clearSelection()
    commit((draft) => turnPage(draft.document))
  }

  return {
    movable,
    addText: () => insert(newTextNode()),
    addTable: () => insert(newTableNode()),
    addCode: () => insert(newCodeNode()),
    addFormula: () => insert(newFormulaNode(), { edit: true }),
    addDiagram: () => insert(newDiagramNode(), { edit: true }),
    addShape: (kind: ShapeKind) => insert(newShapeNode(kind)),
    openDrawing,
    removeSelected,
    duplicateSelected,
    moveSelectedByGrid,
    groupAction,
    groupSelection,
    ungroupSelectedGroup,
    layer,
    changeLayer,
    lockNode,
    unlockable,
    unlock,
    setNodeHidden,
    toggleCardOrientation,
    selectWhole: (node: CardNode) => session.select(selectNodes(document.value, [node.id])),
  }
}
