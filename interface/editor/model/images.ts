import { newImageNode } from '@/document/factories'
import { bringToFront } from '@/document/stacking'
import type { CardAsset, CardBundle, CardDocument, ImageCrop } from '@/document/types'
import { gridCell, gridRows } from '@/document/page'
import { fitImageSize } from '@/document/geometry'
import { newIdentifier } from '@/document/identifiers'
import { clamp } from './blockGeometry'
import { freePlace } from './blockOperations'
import type { Point } from '@/document/geometry'
import { imageExtensions, pasteLimits, type PictureType, type RejectedFile, type RejectionReason } from './pasteFormats'
import { pictureType, withoutTraces } from './pictureTraces'

export interface PreparedImage {
  asset: CardAsset
  file: File
}

interface ImageTools {
  /** The picture's size in pixels; rejects what can't be decoded. */
  measure: (file: File) => Promise<{ width: number; height: number }>
  address: (file: File) => string
  now: () => Date
}

/** Checks and measures files in their order. One bad file never stops the others. */
export async function prepareImages(files: readonly File[], tools: ImageTools) {
  const images: PreparedImage[] = []
  const rejectedFiles: RejectedFile[] = []
  let total = 0
  for (const [index, given] of files.entries()) {
    const reject = (reason: RejectionReason) => rejectedFiles.push({ file: given, reason })
    if (index >= pasteLimits.maxFiles) {
      reject('too-many-images')
      continue
    }
    const type = await pictureType(given).catch(() => null)
    if (!type) reject(type === null ? 'decode-failed' : 'unsupported-type')
    else if (given.size > pasteLimits.maxFileBytes) reject('image-too-large')
    else if (total + given.size > pasteLimits.maxBatchBytes) reject('batch-too-large')
    else {
      const file = await withoutTraces(given, type).catch(() => null)
      const size = file && (await tools.measure(file).catch(() => null))
      if (!file || !size?.width || !size.height) {
        reject('decode-failed')
        continue
      }
      total += given.size
      const asset: CardAsset = {
        id: newIdentifier('asset'),
        name: file.name || clipboardName(type, index + 1, tools.now()),
        mimeType: type,
        url: tools.address(file),
        source: 'local',
        ...size,
        file,
      }
      images.push({ asset, file })
    }
  }
  return { images, rejectedFiles }
}

function clipboardName(type: PictureType, position: number, now: Date): string {
  const stamp = now.toISOString().replace(/[-:]/g, '').replace('T', '-').slice(0, 15)
  return `clipboard-image-${stamp}-${position}.${imageExtensions[type]}`
}

export function insertImages(draft: CardBundle, assets: readonly CardAsset[], anchor: Point | null): string[] {
  const { document } = draft
  const used = new Set<string>()
  const nodes = assets.map((asset, index) => {
    const node = newImageNode(asset.id)
    const page = { width: document.grid.columns * gridCell, height: gridRows(document.card) * gridCell }
    const size = fitImageSize({ width: asset.width!, height: asset.height! }, page)
    Object.assign(node, size, placeFor(document, size, anchor, index, used))
    return node
  })
  draft.assets.push(...assets)
  document.nodes.push(...nodes)
  bringToFront(document.nodes, nodes)
  return nodes.map((node) => node.id)
}

/** Successive images step one cell right and down, wrapping at the page's end, never exactly on one another. */
function placeFor(
  document: CardDocument,
  size: { w: number; h: number },
  anchor: Point | null,
  order: number,
  used: Set<string>,
): Point {
  const columns = document.grid.columns - size.w + 1
  const places = columns * (gridRows(document.card) - size.h + 1)
  const lastX = columns - 1
  const lastY = places / columns - 1
  const start = anchor ? { x: clamp(anchor.x, 0, lastX), y: clamp(anchor.y, 0, lastY) } : freePlace(document, size)
  const origin = start.y * columns + start.x
  const at = (index: number): Point => ({ x: index % columns, y: Math.floor(index / columns) })
  const key = ({ x, y }: Point) => `${x}:${y}`
  let place = start
  for (let step = order; step < order + places; step++) {
    place = at((origin + step * (columns + 1)) % places)
    if (!used.has(key(place))) break
  }
  if (used.has(key(place))) {
    const free = Array.from({ length: places }, (_, index) => at(index)).find((each) => !used.has(key(each)))
    place = free ?? place
  }
  used.add(key(place))
  return place
}

export const defaultCrop: Readonly<ImageCrop> = { positionX: 50, positionY: 50, zoom: 1 }

export function movedCrop(crop: ImageCrop, dx: number, dy: number): ImageCrop {
  return { ...crop, positionX: clamp(crop.positionX - dx, 0, 100), positionY: clamp(crop.positionY - dy, 0, 100) }
}

export function zoomedCrop(crop: ImageCrop, steps: number): ImageCrop {
  return { ...crop, zoom: clamp((Math.round(crop.zoom * 10) + steps) / 10, 1, 3) }
}

export function isDefaultCrop(crop: ImageCrop): boolean {
  return crop.positionX === 50 && crop.positionY === 50 && crop.zoom === 1
}
