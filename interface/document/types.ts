/** The one definition of a card: what is stored, exchanged, edited and drawn. Keys are the stored JSON keys. */

export type Orientation = 'portrait' | 'landscape'

/** A name of the colour table in `tokens.ts`; documents never hold raw colours. */
export type ColorToken = string
export type BorderWidthToken = 'thin' | 'medium' | 'bold'
export type StrokeWidthToken = BorderWidthToken | 'marker' | 'wide-marker' | 'wide-marker-36'
export type RadiusToken = 'square' | 'soft' | 'round' | 'pill'
export type OpacityToken = 'solid' | 'soft' | 'light' | 'faint'
export type FontSizeToken = 'small' | 'medium' | 'large'

export type TextAlign = 'left' | 'center' | 'right' | 'justify'
export type BlockAlign = 'left' | 'center' | 'right'
export type WrapMode = 'words' | 'syllables' | 'characters'

export interface CardBundle {
  id: string
  title: string
  description: string
  assignment: CardAssignment | null
  assignmentEditable: boolean
  deckId: string
  documentHash: string
  contentVersion: number
  document: CardDocument
  assets: CardAsset[]
  recallItems: RecallItem[]
  quizzes: Quiz[]
  links: CardLink[]
  meta: CardBundleMeta
}

export interface CardBundleMeta {
  source?: string
  tags?: string[]
  [key: string]: unknown
}

export interface CardAsset {
  id: string
  name: string
  mimeType: string
  /** A data or object URL for display; empty in stored and sent bundles. */
  url: string
  source: 'local' | 'api'
  width?: number
  height?: number
  /** The picked file, only while the image is unsaved. A JSON copy of the bundle would lose it. */
  file?: File
}

export type QuestionContext = { kind: 'card' } | { kind: 'node'; nodeId: string } | { kind: 'group'; groupId: string }

export interface RecallItem {
  /** A ULID, absent until saved. */
  id?: string
  clientKey?: string
  /** What an account's server calls it, when that isn't its id. */
  serverId?: string
  prompt: string
  answer: string
  context: QuestionContext
  /** Set on a question that comes from a learning program's template and may not be replaced. */
  programTemplateProtected?: boolean
}

export interface Quiz {
  id?: string
  clientKey?: string
  prompt: string
  /** 1-based place in the list. */
  position: number
  context: QuestionContext
  programTemplateProtected?: boolean
  items: QuizItem[]
}

export interface QuizItem {
  id?: string
  clientKey?: string
  text: string
  explanation: string
  isCorrect: boolean
}

export interface CardAssignment {
  version: 2
  aspects: AssignmentAspect[]
  sources: AssignmentSource[]
}

export interface AssignmentAspect {
  key: string
  requirement: string
}

export interface AssignmentSource {
  key: string
  reference: AssignmentReference
}

export type AssignmentReference =
  { kind: 'direct'; card_id: string } | { kind: 'line_card'; line_id: string; card_key: string }

/** A card named by itself, or by the deck line it comes from when it need not be present here. */
export type CardReference = { kind: 'direct'; cardId: string } | { kind: 'line_card'; lineId: string; cardKey: string }

/** Derived from the anchors of the document on every save; never edited by hand. */
export interface CardLink {
  id: string
  label: string
  anchorKey: string
  referenceKey: string
  reference: CardReference
  target: string
}

export interface CardDocument {
  schemaVersion: 2
  card: CardPage
  grid: CardGrid
  nodes: CardNode[]
  annotations: unknown[]
  meta: CardDocumentMeta
}

export interface CardPage {
  orientation: Orientation
  width: number
  height: number
  background: { fill: ColorToken; opacity: 'solid' }
}

export interface CardGrid {
  columns: number
  rowHeight: number
  gap: number
}

export interface CardDocumentMeta {
  editorVersion?: string
  visualTokenSet?: string
  cardReferences?: RegisteredReference[]
  programSourceLinks?: ProgramSourceLink[]
  layoutTextOrder?: unknown
  [key: string]: unknown
}

export interface RegisteredReference {
  marker: string
  reference: CardReference
}

export interface ProgramSourceLink {
  sourceDeckLineId?: string
  lineageId?: string
  sourceCardKey?: string
  cardKey?: string
  resolvedCardId: string
}

export type CardNode = TextNode | ImageNode | ShapeNode | TableNode | CodeNode | FormulaNode | DiagramNode | DrawingNode

export type CardNodeType = CardNode['type']
export type CardNodeOf<Type extends CardNodeType> = Extract<CardNode, { type: Type }>

/** Position and size are in grid cells; a higher `z` is further in front. */
export interface CardNodeFrame {
  id: string
  x: number
  y: number
  w: number
  h: number
  z: number
  hidden?: boolean
  locked?: boolean
  groupId?: string
}

export interface TextNode extends CardNodeFrame {
  type: 'text'
  content: { format: 'html'; html: string }
  style: TextStyle
}

export interface TextStyle {
  textRole: 'title' | 'body' | 'note'
  align: TextAlign
  wrapMode: WrapMode
  opacity: OpacityToken
  color?: ColorToken
  highlightColor: ColorToken
  borderColor: ColorToken
  borderWidth: BorderWidthToken
  radius?: RadiusToken
  blockFormat?: 'p' | 'h0' | 'h1' | 'h2' | 'h3' | 'small'
  inlineFormat?: 'bold' | 'italic' | 'underline' | 'superscript' | 'subscript'
  listFormat?: 'insertUnorderedList' | 'insertOrderedList'
  selectedAlign?: 'justifyLeft' | 'justifyCenter' | 'justifyRight' | 'justifyFull'
}

export interface ImageNode extends CardNodeFrame {
  type: 'image'
  assetId?: string
  placeholder?: ImagePlaceholder
  fit: 'cover' | 'contain'
  crop: ImageCrop | null
  /** Shown until the asset arrives; never saved. */
  previewUrl?: string
  style: {
    radius: RadiusToken
    opacity: number
    backgroundColor?: ColorToken
    borderColor?: ColorToken
    borderWidth?: BorderWidthToken
  }
}

export interface ImagePlaceholder {
  kind: 'upload'
  label: string
  hint?: string
  required?: boolean
}

export interface ImageCrop {
  positionX: number
  positionY: number
  zoom: number
}

export type ShapeKind = 'rectangle' | 'ellipse' | 'line' | 'arrow'
export type ShapeMarker = 'none' | 'arrow' | 'open-arrow'

/** End points in percent of the node's box. */
export interface ShapeLine {
  x1: number
  y1: number
  x2: number
  y2: number
}

export interface ShapeNode extends CardNodeFrame {
  type: 'shape'
  shape: ShapeKind
  line?: ShapeLine
  style: {
    fill: ColorToken
    stroke: ColorToken
    strokeWidth: BorderWidthToken
    strokeStyle?: 'solid' | 'dashed' | 'dotted'
    opacity: OpacityToken
    radius?: RadiusToken
    startMarker?: ShapeMarker
    endMarker?: ShapeMarker
  }
}

export interface TableNode extends CardNodeFrame {
  type: 'table'
  content: { columns: TableColumn[]; rows: TableRow[] }
  style: {
    variant: 'simple'
    headerRow: boolean
    backgroundColor?: ColorToken
    headerBackgroundColor?: ColorToken
    borderColor?: ColorToken
    borderWidth?: BorderWidthToken
  }
}

export interface TableColumn {
  id: string
  /** Relative to the other columns. */
  width?: number
}

export interface TableRow {
  id: string
  /** Relative to the other rows. */
  height?: number
  cells: TableCell[]
}

export interface TableCell {
  columnId: string
  /** Always the plain text of the cell, also when `html` holds its rich form. */
  text: string
  html?: string
  wrapMode?: WrapMode
  align?: TextAlign
  backgroundColor?: ColorToken
}

export type CodeLanguage = 'plain' | 'javascript' | 'typescript' | 'python' | 'sql' | 'bash' | 'php' | 'go'

export interface CodeNode extends CardNodeFrame {
  type: 'code'
  content: { language: CodeLanguage; code: string }
  style: {
    lineNumbers: boolean
    fontSize?: FontSizeToken
    color?: ColorToken
    backgroundColor?: ColorToken
    borderColor?: ColorToken
    borderWidth?: BorderWidthToken
  }
}

export interface FormulaNode extends CardNodeFrame {
  type: 'formula'
  content: { latex: string }
  style: { align: BlockAlign; fontSize: FontSizeToken; color: ColorToken }
}

export type DiagramTheme = 'neutral' | 'default' | 'redux-color' | 'forest' | 'dark'
export type DiagramLayoutProfile = 'compact-flowchart'

export interface DiagramNode extends CardNodeFrame {
  type: 'diagram'
  content: { engine: 'mermaid'; source: string; description: string }
  style: {
    align: BlockAlign
    scale: 'fit' | 'original'
    layoutProfile?: DiagramLayoutProfile
    theme: DiagramTheme
  }
}

/** Always covers the whole page; a document holds at most one after normalisation. */
export interface DrawingNode extends CardNodeFrame {
  type: 'drawing'
  strokes: DrawingStroke[]
}

export interface DrawingStroke {
  color: ColorToken
  width: StrokeWidthToken
  opacity?: OpacityToken
  /** x0, y0, x1, y1, … as integers 0..4096 of a portrait frame that turns with the page. */
  points: number[]
}
