/** Props and events of the card renderer: `ReadonlyCardSurface.vue` (a page) and `CardNodeView.vue` (one node). */

import type { InjectionKey, Ref } from 'vue'
import type { CardBundle, CardNode, ImageCrop } from './types'

export type SurfaceScaleMode = 'fit-inside' | 'fit-width' | 'short-side'

export interface ReadonlyCardSurfaceProps {
  bundle: CardBundle
  activeCardLinkTargetId?: string
  cardLinksEnabled?: boolean
  /** Drawing for a picture or for paper: fixed size, links dead. */
  capture?: boolean
  fitToContainer?: boolean
  scaleMode?: SurfaceScaleMode
  selectableText?: boolean
  surfaceWidth?: number
  surfaceHeight?: number
}

export interface CardLinkEvents {
  cardLinkClick: [target: string]
  cardLinkFocus: [target: string]
  cardLinkBlur: [target: string]
  cardLinkPointerEnter: [target: string]
  cardLinkPointerLeave: [target: string]
}

/** What shows through a block without a colour of its own. */
export const pageColorKey: InjectionKey<Readonly<Ref<string>>> = Symbol('page colour')

export interface PageSize {
  width: number
  height: number
}

export interface TableCellAddress {
  nodeId: string
  rowId: string
  columnId: string
}

export type FormulaViewMode = 'default' | 'preview'
export type DiagramViewMode = 'source' | 'default' | 'preview'

export interface CardNodeViewProps {
  node: CardNode
  assetUrl?: string
  /** Pixels for each grid cell before scaling: the document's `rowHeight`. */
  gridStep?: number
  isEditing?: boolean
  textSelectable?: boolean
  /** The block has the whole window for itself. */
  focusedEditing?: boolean
  cardLinksEnabled?: boolean
  unavailableCardLinkTargets?: ReadonlySet<string>
  activeCardLinkTargetId?: string
  formulaMode?: FormulaViewMode
  diagramEditorMode?: DiagramViewMode
  drawingSurface?: PageSize
  /** Indexes of stored strokes not to draw. */
  drawingHiddenStrokes?: ReadonlySet<number> | readonly number[]
  /** Replaces the stored crop while the learner crops. */
  imageCrop?: ImageCrop | null
  isCroppingImage?: boolean
  selectedTableCells?: TableCellAddress[]
  bindTextElement?: (element: HTMLElement | null, node: CardNode) => void
}

export interface CardNodeViewEvents extends CardLinkEvents {
  textFocus: [node: CardNode, event: FocusEvent]
  textInput: [node: CardNode, html: string]
  textBlur: [node: CardNode, event: FocusEvent]
  textPaste: [node: CardNode, event: ClipboardEvent]
  tableCellFocus: [cell: TableCellAddress, event: FocusEvent]
  tableCellInput: [node: CardNode, rowId: string, columnId: string, html: string]
  tableCellBlur: [cell: TableCellAddress, event: FocusEvent]
  tableCellPaste: [cell: TableCellAddress, event: ClipboardEvent]
  tableCellSelectionPointerDown: [cell: TableCellAddress, event: PointerEvent]
  tableCellKeyboardSelect: [cell: TableCellAddress, event: KeyboardEvent]
  tableCellTextPointerDown: [cell: TableCellAddress, event: PointerEvent]
  /** `boundary` is the index of the column (row) on the left of (above) the dragged line. */
  tableColumnResizePointerDown: [node: CardNode, boundary: number, event: PointerEvent]
  tableColumnResizeByKeyboard: [node: CardNode, boundary: number, delta: number]
  tableRowResizePointerDown: [node: CardNode, boundary: number, event: PointerEvent]
  tableRowResizeByKeyboard: [node: CardNode, boundary: number, delta: number]
  codeInput: [node: CardNode, code: string]
  formulaInput: [node: CardNode, latex: string]
  formulaEscape: [node: CardNode]
  diagramSourceInput: [node: CardNode, source: string]
  diagramEscape: [node: CardNode]
  imageCropPointerDown: [node: CardNode, event: PointerEvent]
}

export type CardNodeEmit = <Event extends keyof CardNodeViewEvents>(
  event: Event,
  ...values: CardNodeViewEvents[Event]
) => void
