// Images. Bytes are kept once by their hash; an image of a workspace is an id, chosen by the device, for them.
import { createHmac, randomBytes } from 'node:crypto'
import { newId, sha256 } from './ids.mjs'
import { Refusal } from './routing.mjs'

const LARGEST = 10 * 1024 * 1024
const GRANT_SECONDS = 300
const signatures = {
  'image/png': /^\x89PNG\r\n\x1a\n/,
  'image/jpeg': /^\xff\xd8\xff/,
  'image/gif': /^GIF8[79]a/,
  'image/webp': /^RIFF[^]{4}WEBP/,
}

const reference = ({ assetId, bytesHash, mimeType, byteCount }) => ({ assetId, bytesHash, mimeType, byteCount })

/** Keeps an image that came with its bytes in base64. */
export function storeImage(service, workspace, image) {
  const bytes = Buffer.from(image.base64 ?? '', 'base64')
  const sound =
    bytes.length === image.byteCount &&
    bytes.length <= LARGEST &&
    sha256(bytes) === image.bytesHash &&
    signatures[image.mimeType]?.test(bytes.toString('latin1', 0, 16)) &&
    (workspace.images.get(image.assetId)?.bytesHash ?? image.bytesHash) === image.bytesHash
  if (!sound) throw new Refusal(422, 'asset_invalid', { message: 'Изображение повреждено.' })
  service.images.set(image.bytesHash, bytes)
  const known = workspace.images.get(image.assetId)
  if (!known) return void workspace.images.set(image.assetId, reference(image))
  // What the service had made of it is made again.
  known.lost = false
  const made = known.canonical && workspace.images.get(known.canonical.assetId)
  if (made) made.lost = false
}

const isStaged = (workspace, { assetId, bytesHash }) => {
  const known = workspace.images.get(assetId)
  return known?.bytesHash === bytesHash && !known.lost
}

/** Ids of the images a card names and nobody has sent yet. */
export const missingImages = (service, workspace, references) => [
  ...new Set((references ?? []).filter((image) => !isStaged(workspace, image)).map(({ assetId }) => assetId)),
]

/** The service's own form of an image: here the same picture with other bytes, under an id of its own. */
function canonicalImage(service, workspace, image) {
  const known = workspace.images.get(image.assetId)
  if (known.canonical) return known.canonical
  const bytes = Buffer.concat([service.images.get(image.bytesHash), Buffer.from([0])])
  const canonical = { assetId: newId(), bytesHash: sha256(bytes), mimeType: image.mimeType, byteCount: bytes.length }
  service.images.set(canonical.bytesHash, bytes)
  workspace.images.set(canonical.assetId, { ...canonical, canonical })
  known.canonical = canonical
  return canonical
}

/** The images of a card as they are kept, and what became of each id the device sent. */
export function acceptImages(service, workspace, references) {
  const assetMapping = {}
  const assetRefs = (references ?? []).map((image) => {
    const sent = { handle: image.handle, ...reference(image) }
    const kept = service.settings.canonicalImages
      ? { handle: image.handle, ...reference(canonicalImage(service, workspace, image)) }
      : sent
    const isCanonical = service.settings.canonicalImages && kept.assetId === sent.assetId
    if (!isCanonical) assetMapping[sent.assetId] ??= { ...kept, originalHash: sent.bytesHash }
    return kept
  })
  return { assetRefs, assetMapping }
}

/** The image a request names: of its own workspace, or of the deck or program it names. */
function find({ service, workspace, params, query }) {
  const deck = query.get('deck')
  if (deck && workspace.withdrawn.has(deck.toUpperCase())) throw new Refusal(403, 'download_access_denied')
  const image = workspace.images.get(params.id) ?? service.catalog.images.get(params.id)
  if (!image || image.lost) throw new Refusal(404)
  return image
}

const grant = (service, { params, query }, expires) =>
  createHmac('sha256', (service.grantKey ??= randomBytes(32)))
    .update([params.id, query.get('deck'), query.get('program'), expires].join(' '))
    .digest('hex')

function permit(context) {
  find(context)
  const expires = context.service.now() + GRANT_SECONDS
  return { expires, signature: grant(context.service, context, expires) }
}

function bytes(context) {
  const { service, query } = context
  const image = find(context)
  const expires = Number(query.get('expires'))
  if (expires < service.now() || query.get('signature') !== grant(service, context, expires)) {
    throw new Refusal(403, 'asset_url_expired')
  }
  return { base64: service.images.get(image.bytesHash).toString('base64'), bytesHash: image.bytesHash }
}

export const routes = [
  ['POST /sync/assets/check', ({ workspace, body }) => ({ staged: isStaged(workspace, body) })],
  [
    'POST /sync/assets/upload',
    ({ service, workspace, body }) => {
      storeImage(service, workspace, body)
      return { staged: true }
    },
  ],
  ['GET /sync/assets/:id', permit],
  ['GET /sync/assets/:id/bytes', bytes],
]

export const actions = {
  /** Forgets the images that devices sent and no card names yet. */
  loseImages(service, name) {
    const { workspace } = service.user(name)
    const named = new Set(
      [...workspace.entities.values()].flatMap(({ data }) => data?.assetRefs ?? []).map(({ assetId }) => assetId),
    )
    for (const [id, { canonical }] of workspace.images) {
      if (!named.has(id) && !named.has(canonical?.assetId)) workspace.images.delete(id)
    }
  },
  /** Loses also those that cards use, until somebody sends them again or a backup brings them back. */
  loseUsedImages(service, name, lost = true) {
    for (const image of service.user(name).workspace.images.values()) image.lost = lost
  },
  expireGrants(service) {
    service.grantKey = undefined
  },
}
