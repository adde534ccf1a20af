import { computed, inject, onScopeDispose } from 'vue'
import { nativeImageDropKey } from '@/shared/provided'
import { isNodeType, type EditorSession } from './session'
import type { BlockGestures } from './useBlockGestures'
import type { ImageEditing } from './useImages'

/** Pictures dragged onto the page: inside the web view, or handed over by the window, which sees those of other programs. */
export function useImageDrops(session: EditorSession, gestures: BlockGestures, images: ImageEditing) {
  const allowed = computed(() => !isNodeType(session.editingNode.value, 'drawing'))

  function cellUnder(x: number, y: number) {
    const at = gestures.cellAt({ clientX: x, clientY: y })
    return { x: Math.floor(at.x), y: Math.floor(at.y) }
  }

  const subscribe = inject(nativeImageDropKey, undefined)
  let stopDrops: (() => void) | undefined
  let closed = false
  void subscribe?.(({ point, read }) => {
    const box = session.page.value?.getBoundingClientRect()
    const over = box && point.x >= box.left && point.x <= box.right && point.y >= box.top && point.y <= box.bottom
    if (!over || !allowed.value) return
    void images.insertWhenRead(read, cellUnder(point.x, point.y))
    session.page.value?.focus({ preventScroll: true })
  }).then((stop) => (closed ? stop() : (stopDrops = stop)))
  onScopeDispose(() => {
    closed = true
    stopDrops?.()
  })

  return {
    onDragOver(event: DragEvent) {
      if (!event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      event.dataTransfer.dropEffect = allowed.value ? 'copy' : 'none'
    },
    onDrop(event: DragEvent) {
      const files = [...(event.dataTransfer?.files ?? [])]
      if (!files.length) return
      event.preventDefault()
      if (allowed.value) void images.addImagesFromFiles(files, cellUnder(event.clientX, event.clientY))
    },
  }
}
