// What devices send of their work: each operation takes effect once, and its receipt is kept.
//
// A function of `kinds` gets a Push and returns what its receipt says beside operation, fingerprint, kind and id:
//
//   applied(revision, extras)
//   conflict(code)            the newest version's number and time are added here
//   rejected(code, extras)
//   blocked(code)             not kept: judged anew next time
//
// or a promise of it, or throws a Refusal, for what is no receipt. Identity, generation, rights and access are checked
// before. Notes of a program come to the kind "program_note".
import { sha256 } from './ids.mjs'
import { Refusal } from './routing.mjs'
import { missingImages, storeImage } from './assets.mjs'
import { endSnapshots } from './snapshots.mjs'
import { checkLimits } from './limits.mjs'

/**
 * @typedef {object} Push
 * @property {import('./service.mjs').Service} service
 * @property {import('./workspace.mjs').Workspace} workspace
 * @property {any} user
 * @property {any} session  null for edits the tests make (`server.do.change`)
 * @property {{action: string, baseRevision: number | null, id: string, kind: string, operationId: string, payload: any}} envelope
 */
export const applied = (revision, extras = {}) => ({ status: 'applied', revision, ...extras })
export const conflict = (code) => ({ status: 'conflict', code })
export const rejected = (code, extras = {}) => ({ status: 'rejected', code, ...extras })
export const blocked = (code, extras = {}) => ({ status: 'blocked', code, ...extras })

function open({ envelope: text, fingerprint }) {
  try {
    if (sha256(text) === fingerprint) {
      const envelope = JSON.parse(text)
      if (typeof envelope.operationId === 'string' && typeof envelope.id === 'string') {
        return { ...envelope, payload: envelope.payload ?? {} }
      }
    }
  } catch {
    // no text, or not JSON
  }
  throw new Refusal(422, 'envelope_invalid', { message: 'Операция повреждена.' })
}

/** The deck an operation is about, if any. */
function deckOf(workspace, { kind, id, payload }) {
  if (kind === 'deck') return id
  return payload.bundle?.deckId ?? payload.sourceDeckId ?? payload.deckId ?? workspace.own(kind, id)?.deckId
}

/** What an operation comes to. */
async function judge(push) {
  const { service, workspace, user, envelope } = push
  const { kind, payload } = envelope
  const program = kind === 'program_learning'
  if (envelope.generation !== `g${service.generation}`) {
    return program ? conflict('program_cycle_changed') : rejected('operation_window_expired')
  }
  if (!user.canCreate) throw new Refusal(403, 'entitlement_denied')
  checkLimits(push)
  const deck = program ? undefined : deckOf(workspace, envelope)
  if (deck && workspace.withdrawn.has(deck)) return blocked('access_blocked')
  const missing = missingImages(service, workspace, payload.assetRefs)
  if (missing.length > 0) return blocked('assets_required', { missingAssets: missing })
  return take(push)
}

function take(push) {
  const { service, envelope } = push
  const note = envelope.kind === 'card' && envelope.payload.programParticipationId
  const work = service.kinds[note ? 'program_note' : envelope.kind]
  return work ? work(push) : rejected('validation')
}

async function push(context) {
  const { service, workspace, session, user, body, fault } = context
  const envelope = open(body)
  if (envelope.protocolVersion !== 1) throw new Refusal(426)
  // One after another: a step of learning may have to wait for the rules to load.
  return workspace.inTurn(async () => {
    const { operationId, kind, id } = envelope
    const kept = workspace.receipts.get(operationId)
    if (kept?.fingerprint === body.fingerprint) return JSON.parse(kept.text)
    const outcome = kept
      ? conflict('operation_reused')
      : (fault?.receipt ?? (await judge({ service, workspace, user, session, envelope })))
    const receipt = { operationId, fingerprint: body.fingerprint, status: outcome.status, kind, id, ...outcome }
    const newest = workspace.own(kind, id)
    if (receipt.status === 'conflict' && newest) {
      Object.assign(receipt, { serverRevision: newest.revision, serverRecordedAt: newest.recordedAt })
    }
    if (!kept && receipt.status !== 'blocked') {
      workspace.receipts.set(operationId, { fingerprint: body.fingerprint, text: JSON.stringify(receipt) })
    }
    // A snapshot that began before would make the device drop what it has just created.
    const created = receipt.status === 'applied' && envelope.action === 'create' && ['card', 'route'].includes(kind)
    if (created) endSnapshots(service, session)
    return receipt
  })
}

export const routes = [['POST /sync/push', push]]

export const actions = {
  /** An edit by another device, with the payload of an operation; never a conflict. Images may bring their `base64`. */
  change(service, name, kind, id, action, payload = {}) {
    const user = service.user(name)
    const { workspace } = user
    for (const image of payload.assetRefs ?? []) if (image.base64) storeImage(service, workspace, image)
    const envelope = { kind, id, action, payload, baseRevision: Number.MAX_SAFE_INTEGER, operationId: null }
    return workspace.inTurn(async () => {
      const outcome = await take({ service, workspace, user, session: null, envelope })
      if (outcome.status !== 'applied') throw new Error(`${action} of ${kind} ${id}: ${JSON.stringify(outcome)}`)
      return outcome
    })
  },
}
