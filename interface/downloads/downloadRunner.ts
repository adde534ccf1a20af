import { errorCode, hasCode, isServerAway, type ErrorCode } from '@/shared/errors'
import type { Catalog, CatalogDeck, CatalogPage, Denied } from '@/sync/catalog'
import { isUndeliverable } from '@/sync/images'
import type { DownloadState, Inventory } from '@/sync/inventory'
import { SyncFailure } from '@/native/requests'
import type { Downloads } from '@/sync/runner'
import {
  fetchRootImage,
  noChecksum,
  RootDownload,
  verify,
  type Root,
  type RootHost,
  type RootImage,
} from './rootDownload'

const readyRootsInARun = 12
const restMs = 30_000
const longRestMs = 60_000
const tellEveryMs = 3000

/** Nothing is wrong with the material: it is tried again soon. */
const isPassing = (error: unknown) => isServerAway(error) || hasCode(error, 'http_429', 'local_conflict')
const failureStates: Partial<Record<ErrorCode, DownloadState>> = {
  local_no_space: 'no_space',
  local_download_quota: 'quota',
  http_403: 'blocked',
  download_access_denied: 'blocked',
  http_404: 'deleted',
}

export interface DownloadsHost extends RootHost {
  /** The account is still the open one. */
  isActive: () => boolean
  /** Its server can be reached. */
  isOnline: () => boolean
  /** In milliseconds since 1970. */
  now?: () => number
}

type List = Omit<Inventory, 'items'> & { items: (Inventory['items'][number] & Root & { downloadable: number })[] }
interface ProgramPage {
  data: { id: string }[]
  denied: string[]
  nextCursor: string | null
  offset: number
}

/** Keeps the decks and programs of an account on this device, as the server has them. */
export class DownloadRunner implements Downloads, Catalog {
  private running?: Promise<void>
  private preparing?: Promise<void>
  private readyOffset = 0
  private awaited?: string
  /** How often the user changed his mind about a material. */
  private readonly choices = new Map<string, number>()
  /** Materials that are left alone until a time. */
  private readonly retryAt = new Map<string, number>()
  /** The library shows something new that the screens weren't told of. */
  private untold = false
  private toldAt = 0
  private readonly now: () => number

  constructor(private readonly host: DownloadsHost) {
    this.now = host.now ?? Date.now
  }

  list() {
    return this.host.local<List>({ type: 'list' })
  }

  /* ---- The catalog ---- */

  library(cursor: string | undefined, offset: number) {
    return this.host.remote<CatalogPage>({ type: 'library_page', cursor, offset })
  }
  access(ids: string[]) {
    return this.host.remote<Denied>({ type: 'library_access', ids })
  }
  known() {
    return this.host.local<string[]>({ type: 'known_library_ids' })
  }
  async deny(ids: string[], position: number) {
    if (ids.length && (await this.host.local({ type: 'deny_library', ids, position }))) this.host.onChange(true)
  }
  async replace(decks: CatalogDeck[], downloadable: string[]) {
    this.host.onChange(await this.host.local<boolean>({ type: 'replace_library', decks, downloadable }))
  }

  /* ---- The user's wishes ---- */

  /** Whether a deck is to be on this device. */
  async offline(id: string, keep: boolean) {
    this.choices.set(id, this.choice(id) + 1)
    await this.host.local({ type: 'set_offline', id, keep })
    await this.retryFailed()
    this.host.onChange(true)
  }

  async retryFailed() {
    await this.host.local({ type: 'retry_downloads' })
    this.retryAt.clear()
  }

  /**
   * The server may have recovered, or another device may have given it an image back that it had lost. Answers whether the
   * decks without it have to be brought anew.
   */
  async findLostImages(): Promise<boolean> {
    const lost = await this.host.local<(Pick<Root, 'id' | 'kind'> & { reference: RootImage })[]>({
      type: 'lost_images',
    })
    for (const { reference, ...root } of lost) {
      if (!this.isOpen) return false
      try {
        const base64 = await fetchRootImage(this.host.remote, root, reference)
        if (root.kind === 'deck') {
          await this.retryFailed()
          return true
        }
        // A program couldn't be used while it is brought anew.
        await this.host.local({ type: 'write_asset', id: root.id, reference, base64 })
        this.host.onChange(true)
      } catch (error) {
        if (!isUndeliverable(error)) throw error
      }
    }
    return false
  }

  /** Somebody waits for a material: it comes next, and isn't left alone. */
  hurry(id: string) {
    this.retryAt.delete(id)
    this.awaited = id
  }

  /* ---- */

  /** Works on everything that isn't as it should be, and asks the server about some of the rest. */
  run(): Promise<void> {
    this.running ??= this.drain().finally(() => (this.running = undefined))
    return this.running
  }

  /** Without the server: draws what was downloaded, so that it can be used. */
  prepareOfflinePreviews(): Promise<void> {
    this.preparing ??= this.drawDownloaded()
      .catch(() => undefined)
      .finally(() => (this.preparing = undefined))
    return this.preparing
  }

  private get isOpen() {
    return this.host.isActive() && this.host.isOnline()
  }

  private choice(id: string) {
    return this.choices.get(id) ?? 0
  }

  private rest(id: string, ms = restMs) {
    this.retryAt.set(id, this.now() + ms)
  }

  /** Told of news, the screens read the whole library, and many decks may come in within a minute. */
  private readonly rootChanged = (reads = false) => {
    this.untold ||= reads
    if (this.untold && this.now() - this.toldAt > tellEveryMs) this.tell()
    else this.host.onChange()
  }
  private tell() {
    this.untold = false
    this.toldAt = this.now()
    this.host.onChange(true)
  }

  private async drain() {
    try {
      await this.settleRoots()
    } finally {
      if (this.untold && this.host.isActive()) this.tell()
    }
  }

  private async settleRoots() {
    if (!this.isOpen) return
    await this.refreshPrograms()
    const host = { ...this.host, onChange: this.rootChanged }
    let firstFailure: unknown
    const roots = await this.work()
    while (roots.length) {
      if (!this.isOpen) return
      const next = roots.findIndex(({ id }) => id === this.awaited)
      const root = roots.splice(Math.max(next, 0), 1)[0]!
      if ((this.retryAt.get(root.id) ?? 0) > this.now()) continue
      this.retryAt.delete(root.id)
      const choice = this.choice(root.id)
      const stillCurrent = () => this.isOpen && this.choice(root.id) === choice
      try {
        const settled = await new RootDownload(host, root, stillCurrent).run()
        if (!settled) this.rest(root.id)
      } catch (error) {
        if (stillCurrent()) {
          const passing = await this.fail(root, error, stillCurrent)
          if (passing) firstFailure ??= error
        }
      }
      if (this.host.isActive()) this.rootChanged()
    }
    if (firstFailure) throw firstFailure
  }

  /** First what was here and has changed, then a few of the materials that are ready, in turn, then all others. */
  private async work() {
    const { items, expected } = await this.list()
    const wanted = new Set(expected)
    const roots = items.filter(({ id, downloadable }) => wanted.has(id) || downloadable)
    const ready = roots.filter(({ state }) => state === 'ready')
    const start = ready.length ? this.readyOffset % ready.length : 0
    const turn = [...ready.slice(start), ...ready.slice(0, start)].slice(0, readyRootsInARun)
    this.readyOffset = start + turn.length
    const others = roots.filter(({ state }) => state !== 'ready')
    const isKnown = ({ checksum }: Root) => checksum !== null
    return [...others.filter(isKnown), ...turn, ...others.filter((root) => !isKnown(root))]
  }

  /** Notes why a material isn't here. Answers whether the whole run counts as failed. */
  private async fail(root: Root, error: unknown, stillCurrent: () => boolean): Promise<boolean> {
    // The account has to sign in again; its materials stay as they are.
    if (hasCode(error, 'http_401', 'device_revoked')) throw error
    const code = errorCode(error)
    if (isPassing(error)) {
      this.rest(root.id, code === 'http_429' ? longRestMs : restMs)
      if (code === 'http_429') throw error
      return code !== 'local_conflict'
    }
    let state = (code && failureStates[code]) ?? 'failed'
    if (root.kind === 'program' && (state === 'blocked' || state === 'deleted')) {
      // One of its decks may have been refused, which the next version of the program takes into account.
      const verdict = await verify(this.host.remote, root, root.checksum ?? noChecksum).catch(() => undefined)
      if (!stillCurrent()) return false
      state = verdict?.decision === 'deleted' ? 'deleted' : verdict?.decision === 'changed' ? 'queued' : 'blocked'
    }
    await this.host.local({ type: 'transition', id: root.id, state }).catch(() => this.rest(root.id))
    this.rootChanged(true)
    return false
  }

  private async refreshPrograms() {
    try {
      await this.readPrograms()
    } catch (error) {
      if (errorCode(error) !== 'http_410') throw error
      await this.readPrograms()
    }
  }

  private async readPrograms() {
    const { local, remote, onChange } = this.host
    const programs = new Map<string, object>()
    const replace = async () => {
      const changed = await local({ type: 'replace_program_library', programs: [...programs.values()] })
      if (changed) onChange(true)
    }
    let cursor: string | undefined
    let offset = 0
    do {
      let page: ProgramPage
      try {
        page = await remote<ProgramPage>({ type: 'program_library', cursor, offset })
      } catch (error) {
        // A server without learning programs.
        if (errorCode(error) === 'http_404' && offset === 0) return replace()
        throw error
      }
      if (page.denied.length && (await local({ type: 'deny_programs', ids: page.denied }))) onChange(true)
      for (const program of page.data) programs.set(program.id, program)
      cursor = page.nextCursor ?? undefined
      if (cursor !== undefined && offset >= page.offset) {
        throw new SyncFailure('Список программ вернул неверный курсор.')
      }
      offset = page.offset
    } while (cursor !== undefined)
    await replace()
  }

  /** Draws the notes that the learner has changed in a program: nobody else does, and the server knows them later. */
  async drawNotes(program: string) {
    const { thumbnails, onChange, isActive } = this.host
    await thumbnails.complete({ root: program, program: true, fromServer: false, stillCurrent: isActive })
    if (isActive()) onChange(true)
  }

  private async drawDownloaded() {
    const { local, thumbnails, onChange, isActive, isOnline } = this.host
    const stillCurrent = () => isActive() && !isOnline()
    const { items } = await this.list()
    for (const { id, kind, state, thumbnailsComplete } of items) {
      if (!stillCurrent()) return
      const program = kind === 'program'
      const drawn = thumbnailsComplete && !program
      if (state !== 'checking' && (state !== 'ready' || drawn)) continue
      try {
        await thumbnails.complete({ root: id, program, fromServer: false, stillCurrent })
        if (!stillCurrent()) return
        await local({ type: 'complete_cached_thumbnails', id })
        onChange(true)
      } catch {
        if (stillCurrent()) onChange()
      }
    }
  }
}
