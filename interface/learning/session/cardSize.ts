const SHORT_SIDE = 600
const GALLERY = 196
const EDIT_BUTTON = 46
const ARROWS = 2 * (18 + 44 + 4)
const WORTH = 1.1

export interface StageRoom {
  width: number
  height: number
}

export interface CardSize {
  scale: number
  galleryAside: boolean
  arrowsAside: boolean
  /** Enlarging would gain enough to offer it. */
  canExpand: boolean
}

const fitting = (page: StageRoom, width: number, height: number) =>
  Math.max(0.1, Math.min(width / page.width, height / page.height))

/** How large a card stands on the stage, and where its linked cards and arrows find room. */
export function cardSize(page: StageRoom, room: StageRoom, hasGallery: boolean, expanded: boolean): CardSize {
  const arrowsAside = room.width > 820
  const width = room.width - (arrowsAside ? ARROWS : 0)
  const galleryAside = hasGallery && width - GALLERY >= page.width * fitting(page, width, room.height) * 0.7
  const standardWidth = width - (galleryAside ? GALLERY : 0) - (width > SHORT_SIDE ? EDIT_BUTTON : 0)
  const standard = Math.min(SHORT_SIDE / Math.min(page.width, page.height), fitting(page, standardWidth, room.height))
  const full = fitting(page, width - (galleryAside ? GALLERY : 0), room.height)
  return {
    scale: expanded ? Math.max(standard, full) : standard,
    galleryAside,
    arrowsAside,
    canExpand: full / standard >= WORTH,
  }
}
