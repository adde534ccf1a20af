import { inject, type InjectionKey, type Ref } from 'vue'
import type { DiagramViewMode } from '@/document/rendererTypes'
import type { DrawingController } from '../drawing/drawingController'
import type { EditorSession } from './session'
import type { BlockGestures } from './useBlockGestures'
import type { BlockActions } from './useBlocks'
import type { CardLinks } from './useCardLinks'
import type { FocusedEditing } from './useFocusedEditing'
import type { ImageEditing } from './useImages'
import type { TableEditing } from './useTableEditing'
import type { TextEditing } from './useTextEditing'

/** The parts of one open editor, for the components inside its workspace. */
export interface EditorContext {
  session: EditorSession
  blocks: BlockActions
  gestures: BlockGestures
  text: TextEditing
  focused: FocusedEditing
  tables: TableEditing
  images: ImageEditing
  links: CardLinks
  drawing: DrawingController
  diagramMode: Ref<DiagramViewMode>
  /** Larger tools, for fingers. */
  touchDensity: Readonly<Ref<boolean>>
  openMenu: (nodeId: string, at: { x: number; y: number }, returnFocus?: HTMLElement) => void
}

export const editorKey: InjectionKey<EditorContext> = Symbol('card editor')

export function useEditor(): EditorContext {
  const editor = inject(editorKey)
  if (!editor) throw new Error('Outside of a card editor')
  return editor
}
