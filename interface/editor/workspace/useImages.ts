import { computed, onScopeDispose, shallowRef } from 'vue'
import type { CardNode, ImageCrop, ImageNode } from '@/document/types'
import { gridCell } from '@/document/page'
import { errorText } from '@/shared/errors'
import { defaultCrop, insertImages, isDefaultCrop, movedCrop, prepareImages, zoomedCrop } from '../model/images'
import type { RejectedFile, RejectionReason } from '../model/pasteFormats'
import { isNodeType, type EditorSession } from './session'
import type { BlockGestures } from './useBlockGestures'

export const unsupportedMessage = 'Этот тип данных нельзя вставить на карточку.'
const unsupportedImage = 'Не удалось вставить файл. Поддерживаются JPEG, PNG и WebP до 5 MB.'
const rejections: Record<Exclude<RejectionReason, 'unsupported-type'>, string> = {
  'too-many-images': 'За одну вставку можно добавить не более 10 изображений.',
  'batch-too-large': 'Общий размер изображений превышает 25 MB.',
  'image-too-large': 'Изображение больше 5 MB. Выберите файл меньшего размера.',
  'decode-failed': 'Не удалось прочитать одно или несколько изображений. Попробуйте другой файл.',
}

/** The reason that tells most about all of them. */
function reasonMessage(files: readonly RejectedFile[]): string {
  const reasons = new Set(files.map(({ reason }) => reason))
  const found = (Object.keys(rejections) as (keyof typeof rejections)[]).find((reason) => reasons.has(reason))
  return found ? rejections[found] : unsupportedImage
}

/** A paste may be meant for anything; only pictures get an answer about pictures. */
export function pasteRejectionMessage(files: readonly RejectedFile[]): string {
  const message = reasonMessage(files)
  const pictures = files.every(({ file }) => file.type.startsWith('image/'))
  return message === unsupportedImage && !pictures ? unsupportedMessage : message
}

export type ImageEditing = ReturnType<typeof useImages>

export function useImages(session: EditorSession, gestures: BlockGestures) {
  const inserting = shallowRef(0)
  const crop = shallowRef<{ nodeId: string; draft: ImageCrop } | null>(null)
  const addresses = new Set<string>()
  let closed = false

  const addressOf = (file: Blob) => {
    const address = URL.createObjectURL(file)
    addresses.add(address)
    return address
  }
  onScopeDispose(() => {
    closed = true
    addresses.forEach((address) => URL.revokeObjectURL(address))
  })

  async function addImagesFromFiles(
    files: readonly File[],
    anchor: { x: number; y: number } | null,
    rejectionMessage = (rejected: readonly RejectedFile[]) => reasonMessage(rejected.slice(0, 1)),
  ) {
    if (files.length === 0) return
    inserting.value++
    try {
      const tools = { measure: imageSize, address: addressOf, now: () => new Date() }
      const { images, rejectedFiles } = await prepareImages(files, tools)
      if (closed) return images.forEach(({ asset }) => URL.revokeObjectURL(asset.url))
      session.leaveBlock()
      let ids: string[] = []
      if (images.length > 0) {
        const assets = images.map((image) => image.asset)
        if (!session.commit((draft) => (ids = insertImages(draft, assets, anchor)))) return
        session.selectIds(ids)
      }
      if (images.length > 1) session.notify(`Добавлено изображений: ${images.length}`, 'info')
      if (rejectedFiles.length > 0) {
        session.notify(rejectionMessage(rejectedFiles), images.length > 0 ? 'warning' : 'error')
      }
    } finally {
      inserting.value--
    }
  }

  /** Reading dropped files takes a moment in which a save must wait. */
  async function insertWhenRead(read: () => Promise<readonly File[]>, anchor: { x: number; y: number } | null) {
    inserting.value++
    try {
      const files = await read()
      if (!closed) await addImagesFromFiles(files, anchor)
    } catch (failure) {
      if (!closed) session.notify(errorText(failure, unsupportedMessage), 'error')
    } finally {
      inserting.value--
    }
  }

  const assetOf = (node: CardNode | null) =>
    isNodeType(node, 'image') ? session.history.bundle.assets.find((asset) => asset.id === node.assetId) : undefined

  const urls = computed(() => new Map(session.history.bundle.assets.map((asset) => [asset.id, asset.url])))
  const urlOf = (node: CardNode) =>
    isNodeType(node, 'image') && node.assetId ? urls.value.get(node.assetId) : undefined

  const cropNode = computed(() => {
    const node = session.nodeById(crop.value?.nodeId)
    return isNodeType(node, 'image') ? node : null
  })

  const cropToKeep = () => (crop.value && !isDefaultCrop(crop.value.draft) ? crop.value.draft : null)
  const cropChanged = computed(() => JSON.stringify(cropToKeep()) !== JSON.stringify(cropNode.value?.crop ?? null))

  function changeDraft(change: (draft: ImageCrop) => ImageCrop) {
    if (crop.value) crop.value = { ...crop.value, draft: change(crop.value.draft) }
  }

  /** The picture follows the hand: the window over it moves the other way. */
  function dragCrop(node: CardNode, event: PointerEvent) {
    const start = crop.value
    if (!start || start.nodeId !== node.id || event.button !== 0 || !event.isPrimary || gestures.active.value) return
    event.preventDefault()
    event.stopPropagation()
    const width = node.w * gridCell * session.zoom.value
    const height = node.h * gridCell * session.zoom.value
    gestures.follow(
      event,
      (move) => {
        const dx = ((move.clientX - event.clientX) / width) * 100
        const dy = ((move.clientY - event.clientY) / height) * 100
        changeDraft(() => movedCrop(start.draft, dx, dy))
      },
      (kept) => {
        if (!kept && crop.value) crop.value = start
      },
    )
  }

  function applyCrop() {
    const current = crop.value
    const next = cropToKeep()
    crop.value = null
    if (!current) return
    session.updateNode(current.nodeId, 'image', (node) => (node.crop = next))
  }
  session.onLeave(() => (crop.value = null))

  return {
    inserting,
    addImagesFromFiles,
    insertWhenRead,
    addressOf,
    urlOf,
    ratioOf(node: CardNode) {
      const { width, height } = assetOf(node) ?? {}
      return width && height ? width / height : node.w / node.h
    },
    crop,
    cropNode,
    cropChanged,
    startCrop(node: ImageNode) {
      crop.value = { nodeId: node.id, draft: node.crop ?? { ...defaultCrop } }
    },
    cancelCrop: () => (crop.value = null),
    resetCrop: () => changeDraft(() => ({ ...defaultCrop })),
    zoomCrop: (steps: number) => changeDraft((draft) => zoomedCrop(draft, steps)),
    moveCrop: (x: number, y: number) => changeDraft((draft) => movedCrop(draft, x, y)),
    dragCrop,
    applyCrop,
  }
}

async function imageSize(file: File): Promise<{ width: number; height: number }> {
  if ('createImageBitmap' in window) {
    const bitmap = await createImageBitmap(file)
    const { width, height } = bitmap
    const empty = isEmpty(bitmap)
    bitmap.close()
    return empty ? { width: 0, height: 0 } : { width, height }
  }
  const address = URL.createObjectURL(file)
  try {
    const image = new Image()
    image.src = address
    await image.decode()
    return { width: image.naturalWidth, height: image.naturalHeight }
  } finally {
    URL.revokeObjectURL(address)
  }
}

/** The web view reads a damaged file without complaint, even when nothing but its size is left, and draws nothing. */
function isEmpty(bitmap: ImageBitmap): boolean {
  const rows = 64
  const canvas = Object.assign(document.createElement('canvas'), { width: bitmap.width, height: rows })
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  for (let top = 0; top < bitmap.height; top += rows) {
    context.drawImage(bitmap, 0, -top)
    const pixels = new Uint32Array(context.getImageData(0, 0, bitmap.width, rows).data.buffer)
    if (pixels.some((pixel) => pixel !== 0)) return false
  }
  return true
}
