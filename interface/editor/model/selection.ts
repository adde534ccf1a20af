import type { CardDocument, CardNode } from '@/document/types'

export type Selection =
  | { kind: 'none' }
  | { kind: 'node'; id: string }
  | { kind: 'nodes'; ids: readonly string[] }
  | { kind: 'group'; id: string }

export const NOTHING: Selection = { kind: 'none' }

/** One frame on the page: a single block or a whole group. */
export interface SelectionEntry {
  key: string
  groupId?: string
  nodes: CardNode[]
}

export const groupMembers = (document: CardDocument, groupId: string) =>
  document.nodes.filter((node) => node.groupId === groupId)

/** Selects these blocks with every group among them whole; one block or one group is selected as such. */
export function selectNodes(document: CardDocument, ids: Iterable<string>): Selection {
  const chosen = new Set(ids)
  const groups = new Set(document.nodes.filter((node) => chosen.has(node.id)).map((node) => node.groupId))
  groups.delete(undefined)
  const nodes = document.nodes.filter((node) => chosen.has(node.id) || (node.groupId && groups.has(node.groupId)))
  const [first] = nodes
  if (!first) return NOTHING
  if (first.groupId && nodes.every((node) => node.groupId === first.groupId))
    return { kind: 'group', id: first.groupId }
  if (nodes.length === 1) return { kind: 'node', id: first.id }
  return { kind: 'nodes', ids: nodes.map((node) => node.id) }
}

export function selectedNodes(document: CardDocument, selection: Selection): CardNode[] {
  switch (selection.kind) {
    case 'none':
      return []
    case 'node':
      return document.nodes.filter((node) => node.id === selection.id)
    case 'group':
      return groupMembers(document, selection.id)
    case 'nodes': {
      const ids = new Set(selection.ids)
      return document.nodes.filter((node) => ids.has(node.id))
    }
  }
}

export function selectionEntries(document: CardDocument, selection: Selection): SelectionEntry[] {
  const entries = new Map<string, SelectionEntry>()
  for (const node of selectedNodes(document, selection)) {
    const groupId = selection.kind === 'node' ? undefined : node.groupId
    const key = groupId ?? node.id
    const entry = entries.get(key)
    if (entry) entry.nodes.push(node)
    else entries.set(key, { key, groupId, nodes: [node] })
  }
  return [...entries.values()]
}

/** Adds a block (its whole group) to the selection, or takes it out when all of it is in already. */
export function toggleNode(document: CardDocument, selection: Selection, node: CardNode): Selection {
  const unit = (node.groupId ? groupMembers(document, node.groupId) : [node]).map((member) => member.id)
  const current = new Set(selectedNodes(document, selection).map((member) => member.id))
  const all = unit.every((id) => current.has(id))
  for (const id of unit) all ? current.delete(id) : current.add(id)
  return selectNodes(document, current)
}

/** What an operation works on: the block edited inside, else the selection. */
export function operationTargets(document: CardDocument, selection: Selection, editingNodeId: string | null) {
  if (editingNodeId) return document.nodes.filter((node) => node.id === editingNodeId)
  return selectedNodes(document, selection)
}

/** A locked member holds its whole group. */
export function isBlocked(document: CardDocument, nodes: readonly CardNode[]): boolean {
  const lockedGroups = new Set(document.nodes.filter((node) => node.locked).map((node) => node.groupId))
  lockedGroups.delete(undefined)
  return nodes.some((node) => node.locked || (node.groupId !== undefined && lockedGroups.has(node.groupId)))
}

/** Drops what no longer exists, for example after undo. */
export function survivingSelection(document: CardDocument, selection: Selection): Selection {
  return selection.kind === 'none' || selectedNodes(document, selection).length > 0 ? selection : NOTHING
}
