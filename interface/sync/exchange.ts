import { errorCode } from '@/shared/errors'
import { fetchImage, isUndeliverable } from './images'
import { updateText } from './stageTexts'
import {
  sendable,
  SyncFailure,
  type AssetReference,
  type Send,
  type SyncState,
  type SyncStatus,
} from '@/native/requests'

const retryAfterFailureSeconds = 30
const knownKinds = new Set(['deck', 'card', 'folder', 'route', 'access'])

interface Handshake {
  protocolVersion: number
  generation: string
  capabilities: Record<string, unknown>
  projections: Record<string, number>
}
interface Operation {
  envelope: string
  fingerprint: string
  operationId: string
  assetRefs?: AssetReference[]
}
/** What is to be sent next. Before a deck's deletion the server's changes are read: it would take newer cards along. */
type Offer = Operation | { readFirst: true } | null
interface Receipt {
  operationId: string
  fingerprint: string
  status: string
  code?: string
  missingAssets?: string[]
  resultRoute?: object
}
interface Change {
  kind: string
  projectionVersion: number
}
interface SnapshotProgress {
  token: string
  offset: number
  scope: { scoped: boolean; versions: Record<string, number> }
}
interface SnapshotPage {
  protocolVersion: number
  snapshotToken: string
  cursor: string
  offset: number
  hasMore: boolean
  changes: Change[]
  scope: string[]
  projections: Record<string, number>
}
interface PendingImage extends AssetReference {
  /** What the server made it of, when that is on this device. */
  original?: AssetReference | null
}
interface PullPage {
  cursor: string
  hasMore: boolean
  changes: Change[]
  learningPosition?: number
  reviewPosition?: number
  reviewVersions?: object
  learningHistoryAccess?: object
}

export interface ExchangeHost {
  /** Synchronisation requests of the local library. */
  local: Send
  /** Requests to the server. */
  remote: Send
  /** The account is still the open one and its server can be reached. */
  isActive: () => boolean
  /** The account may change materials. */
  canWrite?: () => boolean
  onStatus?: (status: SyncStatus) => void
  /** How many of the waiting edits the server has answered, or how many of its records came in, whose number is unknown. */
  onProgress?: (done: number, expected?: number) => void
  /** The local library has changed, and more of it may follow at once. */
  onApplied?: () => void
  /** The local library holds something new, and the screens should show it. */
  onChanges?: () => void
  /** In milliseconds since 1970. */
  now?: () => number
}

/**
 * Brings the account's library on this device and the one on the server together: local edits go out one by one, the
 * server's changes come in page by page. Where it stands is kept by the native half, so it may end at any step.
 */
export class SyncExchange {
  private readonly local: Send
  private readonly remote: Send
  private readonly isActive: () => boolean
  private readonly canWrite: () => boolean
  private readonly onStatus: (status: SyncStatus) => void
  private readonly onProgress: (done: number, expected?: number) => void
  private readonly onApplied: () => void
  private readonly onChanges: () => void
  private readonly now: () => number

  private active?: Promise<SyncStatus>
  private requested = false
  private manual = false
  /** The local library took something that `onChanges` hasn't told of yet. */
  private changed = false
  /** Receipts that the local library was given. */
  private receipts = 0
  /** The edits that waited when the pass began, and those of them that were answered. */
  private waiting = 0
  private answered = 0
  /** The newest of the sends, which run one after another. */
  private sending: Promise<unknown> = Promise.resolve()
  /** The same of the reads. */
  private reading: Promise<unknown> = Promise.resolve()

  constructor(host: ExchangeHost) {
    this.local = host.local
    this.remote = host.remote
    this.isActive = host.isActive
    this.canWrite = host.canWrite ?? (() => true)
    this.onStatus = host.onStatus ?? (() => {})
    this.onProgress = host.onProgress ?? (() => {})
    this.onApplied = host.onApplied ?? (() => {})
    this.onChanges = host.onChanges ?? (() => {})
    this.now = host.now ?? Date.now
  }

  /** The next pass reads the whole library of the server anew. */
  requireSnapshot() {
    return this.local({ type: 'require_snapshot' })
  }

  /** Asks for a pass; a manual one doesn't wait for the time of the next attempt. Answers how the last pass ended. */
  run(manual = false): Promise<SyncStatus> {
    this.requested = true
    this.manual ||= manual
    this.active ??= this.drain()
    return this.active
  }

  /** Sends the waiting edits, and reads only if a deck's deletion is among them. */
  flushPending(): Promise<void> {
    return this.sendPending()
  }

  /**
   * Looks whether the server still has the images that came from here or were brought here, and sends those again that
   * it lost: no other device can get them.
   */
  async offerImages(): Promise<void> {
    if (!this.canWrite()) return
    await this.uploadImages(await this.local<AssetReference[]>({ type: 'sent_assets' }))
  }

  private async drain(): Promise<SyncStatus> {
    let status: SyncStatus = { phase: 'idle' }
    let rebased = false
    // Lets `run` keep this drain before it can end.
    await Promise.resolve()
    try {
      while (this.requested && this.isActive()) {
        const manual = this.manual
        this.requested = this.manual = false
        status = await this.pass(manual)
        if (this.isActive()) this.onStatus(status)
        if (status.rebased && !rebased) rebased = this.requested = this.manual = true
      }
    } finally {
      this.active = undefined
    }
    return status
  }

  private async pass(manual: boolean): Promise<SyncStatus> {
    try {
      const state = await this.state()
      if (!manual && state.retryAfter && state.retryAfter > this.now() / 1000) return { phase: 'pending', ...state }
      this.onStatus({ phase: 'syncing', ...state })
      this.waiting = sendable(state)
      this.answered = 0
      const undeliverable = await this.exchange()
      const recorded = await this.local<SyncStatus>({ type: 'record_run', succeeded: true, retry_at: null })
      if (recorded.rebased) this.onChanges()
      const leftBehind = (recorded.withdrawn ?? 0) > (state.withdrawn ?? 0)
      return { ...recorded, undeliverable, leftBehind, phase: recorded.pending ? 'pending' : 'ready' }
    } catch (error) {
      // What was taken in before the connection was lost is in the library already.
      this.announceChanges()
      if (!this.isActive()) return { phase: 'idle' }
      const retryAt = Math.floor(this.now() / 1000) + retryAfterFailureSeconds
      const recorded = await this.local<SyncState>({ type: 'record_run', succeeded: false, retry_at: retryAt }).catch(
        () => undefined,
      )
      return { ...recorded, phase: 'error', error }
    }
  }

  /** Answers how many images the server couldn't deliver. */
  private async exchange(): Promise<number> {
    const handshake = await this.handshake()
    await this.sendPending(handshake)

    const state = await this.state()
    const cursor = await this.inTurn(() => this.startingPoint(state, handshake))
    // A snapshot can put edits back into the queue.
    if (state.needsSnapshot) await this.sendPending(handshake)

    await this.inTurn(() => this.pull(cursor))
    this.announceChanges()
    const undeliverable = await this.downloadImages()
    this.assertActive()
    return undeliverable
  }

  /** Answers the cursor to pull from, after the snapshot that it may take to have one. */
  private async startingPoint(state: SyncState, { projections }: Handshake) {
    if (state.needsSnapshot || !state.cursor) return this.snapshot()
    const outdated = Object.keys(projections).filter((name) => projections[name] !== state.projections?.[name])
    // Its cursor is of no use: changes of the other kinds since ours would be left out.
    if (outdated.length) await this.snapshot(outdated)
    return state.cursor
  }

  /** Reads never overlap: a send may need one in the middle of a pass. */
  private inTurn<T>(read: () => Promise<T>): Promise<T> {
    const done = this.reading.then(read)
    this.reading = done.catch(() => undefined)
    return done
  }

  private noteChange() {
    this.changed = true
    this.onApplied()
  }

  /** Screens read the library anew then, so a pass that brought nothing must not tell of it. */
  private announceChanges() {
    if (!this.changed) return
    this.changed = false
    this.onChanges()
  }

  private assertActive() {
    if (!this.isActive()) throw new SyncFailure('Профиль изменился.')
  }

  private state() {
    return this.local<SyncState>({ type: 'state' })
  }

  private async handshake() {
    this.assertActive()
    const answer = await this.remote<Handshake>({ type: 'bootstrap', generation_only: true })
    checkProtocol(answer)
    return answer
  }

  /** Sends never overlap: closing the window may ask for one in the middle of a pass. */
  private sendPending(handshake?: Handshake): Promise<void> {
    const send = this.sending.then(async () => {
      if (!this.isActive() || !this.canWrite()) return
      if (!handshake) {
        if (!sendable(await this.state())) return
        handshake = await this.handshake()
      }
      await this.uploadEdits(handshake)
    })
    this.sending = send.catch(() => undefined)
    return send
  }

  private async uploadEdits(handshake: Handshake) {
    const { generation, capabilities } = handshake
    const supported = (name: string) => (capabilities?.[name] === 1 ? true : undefined)
    const skipped: string[] = []
    const next = {
      generation,
      skipped,
      study_import: supported('localStudyImport'),
      test_import: supported('localTestImport'),
      workspace_card_links: supported('workspaceCardLinks'),
    }
    this.assertActive()
    if (!this.canWrite()) return
    let operation = await this.local<Offer>({ type: 'prepare', ...next })
    while (operation && this.canWrite()) {
      if ('readFirst' in operation) {
        await this.inTurn(async () => this.pull(await this.startingPoint(await this.state(), handshake)))
        operation = await this.local<Offer>({ type: 'prepare', ...next, changes_read: true })
        continue
      }
      const receipt = await this.deliver(operation)
      this.assertActive()
      if (!this.canWrite()) return
      this.receipts += 1
      // What was learned before the account is put into the queue on the way.
      this.onProgress(++this.answered, Math.max(this.waiting, this.answered))
      // The library offers a blocked operation again: once a pass is enough.
      if (receipt.status === 'blocked') skipped.push(operation.operationId)
      try {
        operation = await this.local<Offer>({ type: 'ack', receipt, next })
      } finally {
        this.noteChange() // the receipt is stored even when nothing can be prepared
      }
      // The route made of a test's mistakes may have another id now, and the screens hold the old one.
      if (receipt.resultRoute) this.announceChanges()
    }
    this.onProgress(0)
  }

  /** Answers the receipt. An edit that the account's plan has no room for holds back only itself. */
  private async deliver(operation: Operation): Promise<Receipt> {
    try {
      const receipt = await this.push(operation)
      if (receipt.status !== 'blocked' || receipt.code !== 'assets_required') return receipt
      const complete = await this.uploadImages(operation.assetRefs ?? [], receipt.missingAssets)
      return complete ? await this.push(operation) : receipt
    } catch (error) {
      const code = errorCode(error)
      if (code !== 'limit_reached' && code !== 'entitlement_denied') throw error
      const { operationId, fingerprint } = operation
      return { operationId, fingerprint, status: 'blocked', code }
    }
  }

  private async push({ envelope, fingerprint, operationId }: Operation) {
    this.assertActive()
    if (!this.canWrite()) throw new SyncFailure('Изменение материалов недоступно.', 'entitlement_denied')
    const receipt = await this.remote<Receipt>({ type: 'push', envelope, fingerprint })
    if (receipt.operationId !== operationId) throw new SyncFailure('Сервер вернул другую операцию.')
    return receipt
  }

  /** Answers whether the server has them all. A lost or damaged file holds back only the edits that need it. */
  private async uploadImages(references: AssetReference[], missing?: string[]) {
    let complete = true
    for (const reference of references) {
      if (missing && !missing.includes(reference.assetId)) continue
      this.assertActive()
      const { staged } = await this.remote<{ staged: boolean }>({ type: 'check', reference })
      if (staged === true) continue
      const base64 = await this.local<string>({ type: 'read_asset', reference }).catch((error) => {
        if (errorCode(error) !== 'local_missing') throw error
      })
      if (base64 === undefined) complete = false
      else {
        await this.remote({ type: 'upload', reference, base64 }).catch((error) => {
          if (errorCode(error) !== 'asset_invalid') throw error
          complete = false
        })
      }
    }
    return complete
  }

  /** Reads the server's whole library, or all records of some kinds. Answers the cursor to go on from. */
  private async snapshot(projections?: string[]): Promise<string> {
    const scoped = projections !== undefined
    let { receipts } = this
    let progress = await this.local<SnapshotProgress | null>({ type: 'snapshot_state' })
    if (progress) {
      const { scope } = progress
      if (scope.scoped !== scoped || projections?.some((name) => !(name in scope.versions))) {
        await this.local({ type: 'reset_snapshot' })
        progress = null
      }
    }
    for (;;) {
      this.assertActive()
      let page: SnapshotPage
      try {
        page = await this.remote<SnapshotPage>({
          type: 'bootstrap',
          generation_only: false,
          snapshot_token: progress?.token,
          offset: progress?.offset,
          projection_scope: projections,
        })
      } catch (error) {
        if (errorCode(error) !== 'http_410' || !progress) throw error
        await this.local({ type: 'reset_snapshot' })
        progress = null
        continue
      }
      checkProtocol(page)
      checkChanges(page.changes)
      this.assertActive()
      // Closing the window sends edits meanwhile. What they created isn't in this page and would be deleted here.
      if (receipts !== this.receipts) {
        receipts = this.receipts
        progress = await this.local<SnapshotProgress | null>({ type: 'snapshot_state' })
        continue
      }
      const { snapshotToken: token, cursor, offset, hasMore, changes } = page
      const versions = Object.fromEntries(
        Object.entries(page.projections).filter(([name]) => page.scope.includes(name)),
      )
      await this.local({
        type: 'stage_snapshot',
        token,
        cursor,
        offset: progress?.offset ?? 0,
        after: offset,
        more: hasMore,
        changes,
        versions,
        scoped,
      })
      if (!hasMore) {
        this.onProgress(0)
        this.noteChange()
        return cursor
      }
      progress = { token, offset, scope: { scoped, versions } }
      this.onProgress(offset)
    }
  }

  private async pull(cursor: string) {
    for (;;) {
      this.assertActive()
      let page: PullPage
      try {
        page = await this.remote<PullPage>({ type: 'pull', cursor })
      } catch (error) {
        if (errorCode(error) !== 'http_410') throw error
        cursor = await this.snapshot()
        continue
      }
      checkChanges(page.changes)
      this.assertActive()
      const { needsSnapshot } = await this.local<SyncState>({
        type: 'apply',
        cursor: page.cursor,
        changes: page.changes,
        learning_position: page.learningPosition,
        review_position: page.reviewPosition,
        review_versions: page.reviewVersions,
        learning_history_access: page.learningHistoryAccess,
      })
      if (page.changes.length) this.noteChange()
      if (needsSnapshot) {
        cursor = await this.snapshot()
        continue
      }
      cursor = page.cursor
      if (!page.hasMore) return
    }
  }

  private async downloadImages(): Promise<number> {
    const references = await this.local<PendingImage[]>({ type: 'pending_assets' })
    const failures: unknown[] = []
    let undeliverable = 0
    for (const { original, ...reference } of references) {
      this.assertActive()
      try {
        const base64 = await fetchImage(this.remote, reference).catch(async (error) => {
          if (errorCode(error) !== 'http_404' || !original) throw error
          // The server made this image of ours. Given the original once more, it may make it again.
          await this.uploadImages([original])
          return fetchImage(this.remote, reference)
        })
        this.assertActive()
        await this.local({ type: 'write_asset', reference, base64 })
        this.noteChange()
      } catch (error) {
        if (isUndeliverable(error)) undeliverable += 1
        else failures.push(error)
      }
    }
    if (failures.length) throw failures[0]
    this.announceChanges()
    return undeliverable
  }
}

/** As if the server had refused this version. */
const needsUpdate = () => new SyncFailure(updateText, 'http_426')

function checkProtocol({ protocolVersion }: { protocolVersion: number }) {
  if (protocolVersion !== 1) throw needsUpdate()
}

function checkChanges(changes: Change[]) {
  if (changes.some(({ kind, projectionVersion }) => !knownKinds.has(kind) || projectionVersion !== 1)) {
    throw needsUpdate()
  }
}
