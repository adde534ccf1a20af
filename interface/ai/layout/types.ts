import type { CardNodeType, Orientation, WrapMode } from '@/document/types'
import type { Box } from '@/editor/model/blockGeometry'
import type { RegionProfile } from './regions'

/** What an arrangement moves as one. All boxes are in cells of the page, as drawn. */
export interface LayoutBlock {
  id: string
  nodeIds: string[]
  type: CardNodeType | 'group'
  source: Box
  /** What it really covers of that, in its source place. */
  parts: Box[]
  locked: boolean
  isLine: boolean
  /** May move, but keeps its size. */
  rigid: boolean
  /** A rectangle with one text or formula on it. */
  panel?: { backingId: string; contentId: string }
  /** Opens the card and stands over everything else. */
  lead: boolean
}

/** Columns of blocks that have to stay side by side. With a single one, blocks that stay below one another. */
export interface Grid {
  /** What each gets of the width, and the cells that it can't do without. */
  columns: { share: number; least: number }[]
  /** From top to bottom, the blocks of each column. */
  rows: Unit[][][]
  /** A heading with its text, a picture with its caption: closer together than other blocks. */
  joined?: boolean
  /** The author's own columns, not those of an arrangement that is tried. */
  own?: boolean
}

/** What is moved as one. */
export type Unit = LayoutBlock | Grid

/** Parts of one text, to be read one after the other, and what stays right above a certain block. */
export interface Relation {
  before: string
  after: string
  joined?: boolean
}

/** What was drawn as one. It moves as a whole, and with ink in it not at all. */
export interface Figure {
  nodeIds: string[]
  ink: Box[]
}

export interface LayoutInput {
  orientation: Orientation
  /** It stands on a ground of its own: an arrangement that doesn't know it would only spoil it. */
  composed: boolean
  figures: Figure[]
  /** Its places were chosen and say more than any recipe keeps: it is mended where it stands, or left as it is. */
  deliberate: boolean
  /** The pages that may be tried, the card's own first. */
  surfaces: Orientation[]
  blocks: LayoutBlock[]
  relations: Relation[]
  /** All but what opens the card, in the order of reading. */
  units: Unit[]
}

/** What a block needs at a width. Heights and widths are in cells, without the edge of a panel. */
export interface Sample {
  w: number
  h: number
  /** Diagrams can be drawn larger than they must be. */
  mostH: number
  fits: boolean
  wrapMode?: WrapMode
  /** Shares of a table's rows and columns that make it as low as this. */
  rows?: number[]
  columns?: number[]
  /** Pixels that the words of each column take: the highest cell, and the longest word. */
  columnNeeds?: { height: number; word: number }[]
}

export interface Placed {
  box: Box
  sample?: Sample
  /** What a diagram covers of its box, once it was drawn. */
  region?: RegionProfile
}

export interface Candidate {
  recipe: string
  orientation: Orientation
  gap: number
  places: Map<string, Placed>
}

export type ProblemCode =
  | 'surface_not_allowed'
  | 'block_coverage'
  | 'invalid_geometry'
  | 'outside_margins'
  | 'backing_margin'
  | 'locked_geometry'
  | 'rigid_geometry'
  | 'content_overflow'
  | 'diagram_labels_too_small'
  | 'diagram_labels_overlap'
  | 'protected_regions_overlap'
  | 'group_internal_overlap'
  | 'reading_order'
  | 'native_not_ready'
  | 'native_node_coverage'
  | 'render.node_overflow'
  | 'render.table_cell_overflow'

export type Side = 'left' | 'top' | 'right' | 'bottom'

export interface Problem {
  code: ProblemCode
  blocks: string[]
  /** How many pixels are missing. */
  deficit: number
  /** Something is covered or leaves the page, where others of the kind only stand too close. */
  severe?: boolean
  /** The same for each side of the page that a block is too close to. */
  sides?: Partial<Record<Side, number>>
}
