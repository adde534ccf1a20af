const SHORT_SIDE = 600
const GALLERY_ASIDE = 136
const GALLERY_BELOW = 132
/** What the arrows and the space around them take of both sides: a card for reading has to be readable between them. */
const ARROWS = 2 * 52
const EDGES = 2 * 16
const WORTH = 1.1
/** A card gives way to the arrows unless that would make it much smaller. */
const YIELDS = 0.8

export interface StageRoom {
  width: number
  height: number
}

export interface CardSizeOptions {
  gallery: boolean
  expanded: boolean
  /** A phone shows the card as wide as its screen, or whole. */
  phone: boolean
}

export interface CardSize {
  scale: number
  galleryAside: boolean
  arrowsAside: boolean
  /** Enlarging gains enough to be offered. */
  canExpand: boolean
}

/** How large a card stands on the stage, and where its linked cards and the arrows find room. */
export function cardSize(page: StageRoom, room: StageRoom, { gallery, expanded, phone }: CardSizeOptions): CardSize {
  const inside = (width: number, height: number) => Math.max(0.1, Math.min(width / page.width, height / page.height))
  if (phone) {
    const whole = inside(room.width, room.height)
    const across = Math.max(0.1, room.width / page.width)
    const canExpand = across / whole >= WORTH
    return { scale: expanded && canExpand ? across : whole, galleryAside: false, arrowsAside: false, canExpand }
  }

  const arrowsAside = inside(room.width - ARROWS, room.height) >= YIELDS * inside(room.width, room.height)
  const width = room.width - (arrowsAside ? ARROWS : EDGES)
  const largest = SHORT_SIDE / Math.min(page.width, page.height)
  const aside = inside(width - GALLERY_ASIDE, room.height)
  const below = inside(width, room.height - GALLERY_BELOW)
  const galleryAside = gallery && aside >= Math.min(below, largest)
  const full = !gallery ? inside(width, room.height) : galleryAside ? aside : below
  const standard = Math.min(largest, full)
  return { scale: expanded ? full : standard, galleryAside, arrowsAside, canExpand: full / standard >= WORTH }
}
