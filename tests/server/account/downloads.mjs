// Decks as devices keep them for work without a connection: every record as a text, so that both sides hash the same.
import { freeze, frozenPage } from './frozen.mjs'
import { sha256 } from './ids.mjs'
import { cardsIn } from './library.mjs'
import { Refusal } from './routing.mjs'
import { readCursor } from './snapshots.mjs'
import { recordOf } from './workspace.mjs'

const PAGE = 10
const TOKEN_SECONDS = 3600
const KINDS = ['folder', 'deck', 'card', 'route']
const texts = new WeakMap()

function cardPackage({ id, data }) {
  const payload = JSON.stringify({
    schema_version: 1,
    purpose: 'card_quiz',
    cardId: id,
    quizzes: data.bundle.quizzes,
  })
  return { purpose: 'card_quiz', schemaVersion: 1, payload, checksum: sha256(payload) }
}

/** An entity as one entry. `more` joins its data. */
export function entryOf(entity, more) {
  if (!more && texts.has(entity)) return texts.get(entity)
  const record = recordOf(entity)
  const packages = entity.kind === 'card' && { packages: [cardPackage(entity)] }
  record.data = { ...record.data, ...packages, ...more }
  const text = JSON.stringify(record)
  if (!more) texts.set(entity, text)
  return text
}

/** What a deck needs, so ordered that nothing names what comes later. */
export function contentsOf(workspace, deck) {
  const cards = cardsIn(workspace, deck)
  const sources = [...new Set(cards.map(({ deckId }) => deckId))].filter((id) => id !== deck.id)
  const decks = [...sources.map((id) => workspace.living('deck', id)).filter(Boolean), deck]
  const folders = decks.flatMap(({ data }) => {
    const chain = []
    for (let at = data.folderId; at; at = chain[0]?.data.parentId) chain.unshift(workspace.living('folder', at))
    return chain
  })
  return [...new Set([...folders, ...decks]), ...cards, ...workspace.all('route', deck.id)]
}

/** `kinds`: those to be counted, each from zero. */
export function manifestOf(entries, kinds = KINDS) {
  const records = entries.map((text) => JSON.parse(text))
  const images = new Map()
  for (const { data } of records) for (const image of data.assetRefs ?? []) images.set(image.bytesHash, image.byteCount)
  const counts = Object.fromEntries(kinds.map((kind) => [kind, records.filter((each) => each.kind === kind).length]))
  return {
    checksum: sha256(entries.map(sha256).join('')),
    counts: {
      ...counts,
      assets: images.size,
      packages: records.reduce((sum, { data }) => sum + (data.packages?.length ?? 0), 0),
    },
    bytes: [...images.values()].reduce((sum, bytes) => sum + bytes, 0),
  }
}

/** A deck a device may read, or the refusal that tells it what became of it. */
function readable({ workspace, user, params }) {
  const deck = workspace.get('deck', params.deck)
  const decision = workspace.withdrawn.get(params.deck)
  if (!deck || deck.action === 'deleted' || decision === 'deleted') throw new Refusal(404)
  if (decision || !user.canRead) throw new Refusal(403, 'download_access_denied')
  return deck
}

const entriesOf = (workspace, deck) => contentsOf(workspace, deck).map((entity) => entryOf(entity))

/** A page of a list of entries. `fresh` makes the list for a request without a token. */
export function downloadPage({ service, workspace, body }, id, fresh) {
  const owner = `download of ${id} to ${workspace.id}`
  let { snapshotToken } = body
  if (!snapshotToken) {
    const { entries, manifest } = fresh()
    const head = { cursor: service.cursor(workspace), expiresAt: service.now() + TOKEN_SECONDS, manifest }
    snapshotToken = freeze(service, owner, entries, head)
  }
  const { head, page, offset, hasMore } = frozenPage(service, owner, snapshotToken, body.offset, PAGE)
  return { snapshotToken, ...head, offset, hasMore, entries: page }
}

function snapshot(context) {
  const { workspace } = context
  const deck = readable(context)
  const fresh = () => {
    const entries = entriesOf(workspace, deck)
    return { entries, manifest: manifestOf(entries) }
  }
  return { version: 1, deckId: deck.id, ...downloadPage(context, deck.id, fresh) }
}

function verify({ service, workspace, params, body, user }) {
  if (body.after) readCursor(service, workspace, body.after)
  if (body.snapshotToken && !service.frozen.has(body.snapshotToken)) throw new Refusal(410)
  const deck = workspace.get('deck', params.deck)
  if (!deck) throw new Refusal(404)
  const decision = deck.action === 'deleted' ? 'deleted' : workspace.withdrawn.get(deck.id)
  if (decision || !user.canRead) return { decision: decision ?? 'blocked', position: workspace.sequence }
  const isCurrent = manifestOf(entriesOf(workspace, deck)).checksum === body.checksum
  return isCurrent ? { decision: 'current', cursor: service.cursor(workspace) } : { decision: 'changed' }
}

// One grey point: whoever wants to see cards lets the devices draw them (`renderThumbnails`).
const point = {
  mimeType: 'image/png',
  width: 1,
  height: 1,
  base64: 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGP4DwABAQEAsTj2FAAAAABJRU5ErkJggg==',
  bytesHash: 'd44c0303173ecdb8ba72a7ab688f020583b31865537e2f9ab57e56aeec687807',
}

/** A small image for each target: {kind, id}. */
export function thumbnailsOf(workspace, targets) {
  const { renderThumbnails } = workspace.service.settings
  return (targets ?? []).map(({ kind, id }) => {
    const deck = kind === 'deck' ? workspace.living('deck', id) : null
    const cover = deck && (deck.data.coverCardId ?? cardsIn(workspace, deck)[0]?.id)
    const card = workspace.living('card', deck ? cover : id)
    return {
      ...{ kind, id, cardId: card?.id ?? id },
      editorRevision: card && !renderThumbnails ? card.data.editorRevision : -1,
      contentVersion: card && !renderThumbnails ? card.data.bundle.contentVersion : -1,
      image: point,
    }
  })
}

function thumbnails(context) {
  readable(context)
  return thumbnailsOf(context.workspace, context.body.targets)
}

export const routes = [
  ['POST /sync/downloads/:deck/snapshot', snapshot],
  ['POST /sync/downloads/:deck/verify', verify],
  ['POST /sync/downloads/:deck/thumbnails', thumbnails],
]
