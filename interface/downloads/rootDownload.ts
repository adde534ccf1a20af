import { errorCode } from '@/shared/errors'
import { fetchImage, isUndeliverable } from '@/sync/images'
import { SyncFailure, type AssetReference, type Send } from '@/native/requests'
import type { DownloadThumbnails } from './downloadThumbnails'
import type { DownloadState } from '@/sync/inventory'

const attempts = 3
const imagesAtOnce = 3
/** Stands for a material that isn't here: no server material has this checksum. */
export const noChecksum = '0'.repeat(64)

/** A deck or program as the library lists it. */
export interface Root {
  id: string
  kind: 'deck' | 'program'
  state: DownloadState
  token: string | null
  offset: number
  complete: number
  manifest: { checksum: string } | null
  checksum: string | null
  snapshotCursor: string | null
  verifiedCursor: string | null
  thumbnailsComplete: number
}

/** What the server says of a material's state on this device. */
export interface Verdict {
  decision: 'current' | 'changed' | 'blocked' | 'deleted'
  cursor?: string
  position?: number
}

interface Page {
  snapshotToken: string
  cursor: string
  offset: number
  hasMore: boolean
  manifest: { checksum: string }
}
interface Boundary {
  cursor: string | null
  revision: number
}
type Staging = Pick<Root, 'token' | 'offset' | 'complete' | 'manifest' | 'snapshotCursor'>

export interface RootHost {
  /** Requests about downloads to the local library. */
  local: Send
  remote: Send
  thumbnails: DownloadThumbnails
  /** The downloads changed; with true also what the library shows. */
  onChange: (reads?: boolean) => void
}

const refused = ({ decision }: Verdict) => decision === 'blocked' || decision === 'deleted'
const nothingStaged = (): Staging => ({ token: null, offset: 0, complete: 0, manifest: null, snapshotCursor: null })

export type RootImage = AssetReference & { downloadRootId?: string }

/** An image of a program is asked for in the name of the deck that it comes from. */
export const fetchRootImage = (remote: Send, { id, kind }: Pick<Root, 'id' | 'kind'>, reference: RootImage) =>
  fetchImage(remote, reference, kind === 'program' ? { deck: reference.downloadRootId, program: id } : { deck: id })

export function verify(
  remote: Send,
  root: Pick<Root, 'id' | 'kind'>,
  checksum: string,
  token?: string,
  after?: string,
) {
  const { id, kind } = root
  return remote<Verdict>(
    kind === 'program'
      ? { type: 'program_verify', id, checksum, token }
      : { type: 'download_verify', id, checksum, token, after },
  )
}

/**
 * Brings one deck or program to the server's present state. Every step is kept by the library, so it may end anywhere
 * and go on another time.
 */
export class RootDownload {
  private readonly program: boolean
  private staging: Staging
  private damaged = false

  constructor(
    private readonly host: RootHost,
    private readonly root: Root,
    private readonly stillCurrent: () => boolean,
  ) {
    this.program = root.kind === 'program'
    this.staging = root
  }

  /** Answers false when the material kept changing: later is a better time. */
  async run(): Promise<boolean> {
    const { root } = this
    const gaveUp = root.state === 'failed' || root.state === 'no_space' || root.state === 'quota'
    if (gaveUp && !root.checksum) return true
    if (root.state !== 'queued') {
      const settled = await this.verifyPresent(gaveUp)
      if (settled) return true
      await this.restart()
    }
    for (let attempt = 0; attempt < attempts; attempt++) {
      if (await this.attempt()) return true
    }
    return false
  }

  /** Whether nothing needs to be fetched. */
  private async verifyPresent(gaveUp: boolean): Promise<boolean> {
    const { root, host } = this
    const boundary = await this.boundary()
    const verdict = await this.recheck(root.checksum ?? noChecksum, root.verifiedCursor ?? undefined)
    if (refused(verdict)) {
      if (root.state !== verdict.decision) await this.move(verdict.decision as DownloadState, verdict.position)
      return true
    }
    if (gaveUp) return true
    const here = root.state === 'ready' || root.state === 'checking'
    if (!here || verdict.decision !== 'current' || !verdict.cursor) return false
    if (root.state === 'checking' || !root.thumbnailsComplete) await this.completeThumbnails()
    await this.confirm(root.checksum ?? noChecksum, root.verifiedCursor, verdict.cursor, boundary.revision)
    if (root.state === 'checking' || !root.thumbnailsComplete) host.onChange(true)
    return true
  }

  /** Whether the material is here now, or known to be out of reach. */
  private async attempt(): Promise<boolean> {
    let step: 'fetch' | 'activate' | 'finish' = 'fetch'
    try {
      await this.stage()
      const { token, manifest, snapshotCursor } = this.staging
      if (!token || !manifest) throw new SyncFailure('Снимок колоды неполный.')
      const ask = () => this.verify(manifest.checksum, token, snapshotCursor ?? undefined)
      if (!(await this.fetchImages(ask))) return true

      const boundary = await this.boundary()
      const verdict = await ask()
      if (await this.isRefused(verdict)) return true
      if (verdict.decision !== 'current' || !verdict.cursor) {
        await this.restart()
        return false
      }
      step = 'activate'
      await this.host.local({
        type: 'activate',
        id: this.root.id,
        token,
        checksum: manifest.checksum,
        cursor: verdict.cursor,
        general_cursor: boundary.cursor,
        revision: boundary.revision,
      })
      step = 'finish'
      this.host.onChange()
      return await this.finish(manifest.checksum, verdict.cursor)
    } catch (error) {
      const code = errorCode(error)
      if (code === 'http_410' || code === 'download_asset_changed') {
        await this.restart()
        return false
      }
      // The library changed since the server was asked: what was fetched still holds.
      if (code === 'local_conflict' && step !== 'finish') return false
      if (code === 'local_storage' && step === 'activate') {
        // The snapshot isn't what it claims to be. It would be kept and found wrong for as long as the server has it.
        await this.restart()
        if (!this.damaged) {
          this.damaged = true
          return false
        }
      }
      throw error
    }
  }

  /** The material is in the library; it shows once it is whole and the server has confirmed it. */
  private async finish(checksum: string, cursor: string): Promise<boolean> {
    await this.completeThumbnails()
    const boundary = await this.boundary()
    const verdict = await this.recheck(checksum, cursor)
    if (await this.isRefused(verdict)) return true
    if (verdict.decision !== 'current' || !verdict.cursor) {
      await this.restart()
      return false
    }
    await this.confirm(checksum, cursor, verdict.cursor, boundary.revision)
    this.host.onChange(true)
    return true
  }

  private async stage() {
    const { id } = this.root
    const fetch = (token: string | undefined, offset: number) => {
      const page = this.host.remote<Page>({
        type: this.program ? 'program_snapshot' : 'download_snapshot',
        ...{ id, token, offset },
      })
      page.catch(() => undefined) // told to whoever waits for it
      return page
    }
    let next: Promise<Page> | undefined
    while (!this.staging.complete) {
      const { token, offset } = this.staging
      const page = await (next ?? fetch(token ?? undefined, offset))
      this.check()
      // The next page is on its way while this one is stored.
      next = page.hasMore ? fetch(page.snapshotToken, page.offset) : undefined
      await this.host.local({ type: 'stage', id, after: offset, page })
      this.staging = {
        token: page.snapshotToken,
        offset: page.offset,
        complete: page.hasMore ? 0 : 1,
        manifest: page.manifest,
        snapshotCursor: page.cursor,
      }
      this.host.onChange()
    }
  }

  /** Answers false when the server refused the material meanwhile. */
  private async fetchImages(ask: () => Promise<Verdict>): Promise<boolean> {
    const { id } = this.root
    const missing = await this.host.local<RootImage[]>({ type: 'missing_assets', id })
    // Several are on their way or being stored at a time.
    const waiting = missing.values()
    let goesOn = true
    const work = async () => {
      for (const reference of waiting) {
        if (!goesOn) return
        const write = (base64: string | null) => {
          this.check()
          return this.host.local({ type: 'write_asset', id, reference, base64 })
        }
        try {
          const base64 = await fetchRootImage(this.host.remote, this.root, reference)
          if (!goesOn) return
          await write(base64)
        } catch (error) {
          if (!isUndeliverable(error)) throw error
          const verdict = await ask()
          if (await this.isRefused(verdict)) goesOn = false
          if (verdict.decision === 'changed') throw new SyncFailure('Колода изменилась.', 'http_410')
          if (!goesOn) return
          await write(null)
        }
      }
    }
    const stop = (error: unknown) => {
      goesOn = false
      throw error
    }
    const ends = await Promise.allSettled(Array.from({ length: imagesAtOnce }, () => work().catch(stop)))
    for (const end of ends) if (end.status === 'rejected') throw end.reason
    return goesOn
  }

  private async isRefused(verdict: Verdict) {
    if (!refused(verdict)) return false
    await this.move(verdict.decision as DownloadState, verdict.position)
    return true
  }

  private completeThumbnails() {
    const { program, stillCurrent } = this
    return this.host.thumbnails
      .complete({ root: this.root.id, program, fromServer: true, stillCurrent })
      .then(() => this.check())
  }

  private check() {
    if (!this.stillCurrent()) throw new SyncFailure('Загрузка остановлена.')
  }

  private async restart() {
    await this.move('queued')
    this.staging = nothingStaged()
  }

  private async move(state: DownloadState, position?: number) {
    this.check()
    await this.host.local({ type: 'transition', id: this.root.id, state, position })
    this.host.onChange(true)
  }

  private boundary() {
    return this.host.local<Boundary>({ type: 'sync_boundary' })
  }

  private async verify(checksum: string, token?: string, after?: string) {
    const verdict = await verify(this.host.remote, this.root, checksum, token, after)
    this.check()
    return verdict
  }

  private async recheck(checksum: string, after?: string) {
    try {
      return await this.verify(checksum, undefined, after)
    } catch (error) {
      // The server no longer knows that place in its changes, so it compares the whole material.
      if (errorCode(error) !== 'http_410' || after === undefined) throw error
      return this.verify(checksum)
    }
  }

  private confirm(checksum: string, after: string | null, cursor: string, revision: number) {
    return this.host.local({ type: 'record_verification', id: this.root.id, checksum, after, cursor, revision })
  }
}
