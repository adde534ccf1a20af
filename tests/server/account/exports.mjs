// Exports of decks made by the server, the permission to make them on a device, and incident reports.
import { newId } from './ids.mjs'
import { signed } from './keys.mjs'
import { Answer, Refusal } from './routing.mjs'
import { zip } from './zip.mjs'

const DAY = 86_400
const exportsOf = (service) => (service.exports ??= new Map())

function readableDeck({ workspace, user }, id) {
  const deck = workspace.living('deck', id)
  if (!deck) throw new Refusal(404)
  if (workspace.withdrawn.has(deck.id) || !user.canRead) throw new Refusal(403)
  return deck
}

/** Given twice: clients differ in where they look for the members. */
function view({ workspace: _, bytes, ...job }) {
  const members = { ...job, bytes: bytes.length }
  return { ...members, data: members }
}

function start(context) {
  const { service, workspace, body } = context
  const deck = readableDeck(context, body.deck_id)
  if (body.mode !== 'full') throw new Refusal(422, 'validation', { message: 'Такой экспорт недоступен.' })
  const cards = workspace.all('card', deck.id)
  const images = cards.flatMap((card) => card.data.assetRefs ?? [])
  const job = {
    id: newId(),
    workspace,
    status: 'queued',
    error_message: null,
    expires_at: new Date((service.now() + DAY) * 1000).toISOString(),
    cards_count: cards.length,
    assets_count: new Set(images.map((image) => image.bytesHash)).size,
    warnings: [],
    bytes: zip('deck.json', JSON.stringify({ deck: deck.data, cards: cards.map((card) => card.data.bundle) })),
  }
  exportsOf(service).set(job.id, job)
  return view(job)
}

function jobOf({ service, workspace, params }) {
  const job = exportsOf(service).get(params.export)
  if (job?.workspace !== workspace) throw new Refusal(404)
  return job
}

/** Each look takes the work one step further. */
function status(context) {
  const job = jobOf(context)
  job.status = { queued: 'processing', processing: 'ready' }[job.status] ?? job.status
  return view(job)
}

function download(context) {
  const { status, bytes } = jobOf(context)
  if (status !== 'ready') throw new Refusal(409, 'deck_export_not_ready')
  return new Answer(200, bytes, { 'content-type': 'application/vnd.sorvela.deck+zip' })
}

function permission(context) {
  const { service, session, user, workspace, params } = context
  readableDeck(context, params.deck)
  const now = service.now()
  return {
    data: signed({
      audience: 'sorvela-native',
      version: 1,
      capability: 'archive_export',
      user_id: user.id,
      workspace_id: workspace.id,
      device_id: session.id,
      deck_id: params.deck,
      issued_at: now,
      expires_at: now + DAY,
    }),
  }
}

/** Native tests choose the number: "number=…" at the start of the comment. */
function report({ body }) {
  if (Buffer.byteLength(JSON.stringify(body)) > 8192) throw new Refusal(413)
  return { number: /^number=(\S*)/.exec(body.comment ?? '')?.[1] ?? newId() }
}

export const routes = [
  ['POST /device-sessions/deck-exports', start],
  ['GET /device-sessions/deck-exports/:export', status],
  ['GET /device-sessions/deck-exports/:export/download', download],
  ['POST /device-sessions/decks/:deck/archive-export-permission', permission],
  ['POST /incident-reports', report],
]

export const actions = {
  /** Gives an export the archive a test wants to be downloaded (base64), and ends the waiting for it. */
  archive(service, id, bytes) {
    const job = exportsOf(service).get(id)
    if (!job) throw new Error(`no export ${id}`)
    Object.assign(job, { bytes: Buffer.from(bytes, 'base64'), status: 'ready' })
  },
}
