import { shallowReactive, watch } from 'vue'
import { documentByteSize, documentProblems, maxDocumentBytes } from '@/document/validation'
import { DrawingController } from '../drawing/drawingController'
import { keepInSight } from '../model/blockOperations'
import { internalClipboard } from '../model/internalClipboard'
import { isNodeType, type EditorSession } from './session'

export function useDrawing(session: EditorSession) {
  const node = () => {
    const editing = session.editingNode.value
    return isNodeType(editing, 'drawing') && !editing.hidden && !editing.locked ? editing : null
  }

  const strokesOf = (nodeId: string) => {
    const found = session.nodeById(nodeId)
    return isNodeType(found, 'drawing') ? found.strokes : undefined
  }

  const drawing = shallowReactive(
    new DrawingController({
      cardId: () => session.history.bundle.id,
      page: () => session.document.value.card,
      zoom: () => session.zoom.value,
      node,
      strokes: strokesOf,
      replace(nodeId, strokes) {
        const { document } = session.history.bundle
        const nodes = document.nodes.map((each) => (each.id === nodeId ? { ...each, strokes } : each))
        // Only the drawing can have outgrown its limits here: the other blocks need no new look.
        const drawn = { ...document, nodes: nodes.filter((each) => each.id === nodeId) } as typeof document
        if (documentProblems(drawn).length > 0) return false
        if (strokes.length > 0 && JSON.stringify(nodes).length > maxDocumentBytes * 0.45) {
          const next = { ...document, nodes } as typeof document
          if (documentByteSize(next) > maxDocumentBytes && documentByteSize(next) > documentByteSize(document))
            return false
        }
        const before = new Set(strokesOf(nodeId))
        const laid = strokes.filter((stroke) => !before.has(stroke))
        return session.commit(({ document: draft }) => {
          const node = draft.nodes.find((each) => each.id === nodeId)
          if (!isNodeType(node, 'drawing')) return
          node.strokes = strokes
          keepInSight(draft, node, laid)
        })
      },
      warn: (message) => session.notify(message, 'warning'),
      copied: () => internalClipboard.copiedStrokes,
      copy: (strokes) => internalClipboard.copyStrokes(strokes),
    }),
  )

  watch(
    () => node()?.id,
    () => drawing.reset(),
  )
  // As functions: a list holding a shallow ref fires on every commit, changed or not.
  watch([() => session.document.value.card.orientation, () => session.zoom.value], () => drawing.resetSelection())
  // An undo may take away the very strokes that are selected.
  watch(
    () => node()?.strokes.length ?? 0,
    (count) => {
      if ([...drawing.selected].some((index) => index >= count)) drawing.resetSelection()
    },
  )
  return drawing
}
