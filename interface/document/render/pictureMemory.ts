/**
 * The web view keeps every picture in sight unpacked, four bytes for each of its pixels. That is nothing for one
 * photograph and gigabytes for a card, or a deck to print, that is full of them.
 */
const fullSizePixels = 64_000_000
const smallPicture = 1_000_000
/** How much finer than its frame a copy is, for print and enlarged cards. */
const detail = 2

let pixelsInSight = 0
let unpacking: Promise<unknown> = Promise.resolve()

interface Holding {
  /** The address of a smaller copy, to be shown instead. */
  copy?: string
  release(): void
}

/** To be asked for a picture that has loaded and is still hidden: showing it is what unpacks it. */
export async function holdPicture(image: HTMLImageElement, enlarged = 1): Promise<Holding> {
  const { naturalWidth, naturalHeight, offsetWidth, offsetHeight } = image
  const pixels = naturalWidth * naturalHeight
  const scale = Math.max(offsetWidth / naturalWidth, offsetHeight / naturalHeight) * detail * enlarged
  if (pixels <= smallPicture || pixelsInSight + pixels <= fullSizePixels || !(scale > 0 && scale < 1)) {
    pixelsInSight += pixels
    return { release: () => void (pixelsInSight -= pixels) }
  }
  const turn = unpacking.then(() => smallerCopy(image, scale))
  unpacking = turn.catch(() => undefined)
  const copy = await turn.catch(() => undefined)
  return { copy, release: () => copy && URL.revokeObjectURL(copy) }
}

async function smallerCopy(image: HTMLImageElement, scale: number): Promise<string | undefined> {
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(image.naturalWidth * scale))
  canvas.height = Math.max(1, Math.round(image.naturalHeight * scale))
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  const file = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/webp', 0.95))
  canvas.width = canvas.height = 0 // its memory would wait for the garbage collector
  return file ? URL.createObjectURL(file) : undefined
}
