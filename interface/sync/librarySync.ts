import { reactive } from 'vue'
import type { Account, AwaitedLearning, LearningPlan, LibraryWork } from '@/profile/account'
import { localLibrary } from '@/native/bridge'
import { DownloadRunner } from '@/downloads/downloadRunner'
import { DownloadThumbnails } from '@/downloads/downloadThumbnails'
import { setRunningSyncPhase, startIncidentEvent, failIncidentEvent } from '@/incident/trail'
import type { IncidentPhase } from '@/incident/report'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import type { LocalThumbnails } from '@/material/thumbnails'
import { errorCode, errorText } from '@/shared/errors'
import { useUiStore } from '@/shared/ui'
import { SyncExchange } from './exchange'
import { fetchImage, isUndeliverable } from './images'
import type { Inventory } from './inventory'
import { newsTexts, type DisputedVersion, type Problem, type SyncDetails } from './issues'
import { LearningImport } from './learningImport'
import { sendable, type AssetReference, type Send, type SyncState, type SyncStatus } from '@/native/requests'
import type { Progress } from './panelStatus'
import { SyncRunner, type SyncPhase } from './runner'
import { ServerGate } from './serverGate'
import { stageFailure } from './stageTexts'

const workingPhases: SyncPhase[] = ['changes', 'catalog', 'downloads', 'learning']
/** Shorter ones are over before anybody could read how far they are. */
const LONG_EXCHANGE = 50
const noDetails = (): SyncDetails => ({ cards: [], versions: [], failures: [], learningResultsOnDevice: false })

/** How long nothing more may be changed before it is sent. While learning, everyone pauses to think. */
const editsRestMs = 5000
const learningRestMs = 30_000
/** Whoever comes back to the window after this long may have worked on another device meanwhile. */
const outdatedAfterMs = 60_000
/** Images that the server didn't deliver are asked for again, less often while nothing else goes on. */
const seekImagesEveryMs = { synchronised: 60_000, idle: 300_000 }
const awaitedEveryMs = 300
const offerImagesEveryMs = 3_600_000
const cardImagesPatienceMs = 3000
const followedAtMost = 3

interface State {
  phase: SyncPhase
  status: SyncStatus
  /** How far a long exchange is. The number of records to come is unknown. */
  progress?: Progress
  problem?: Problem
  inventory?: Inventory
  /** The user asked for the synchronisation that runs, or that waits for the connection. */
  manual: boolean
  /** A whole synchronisation succeeded since the library was opened. */
  settled: boolean
  issuesOpen: boolean
  details: SyncDetails
  detailsLoading: boolean
  detailsError: string
  reloading: boolean
  reloadStatus: string
}

interface Host {
  account: Account
  library: LocalLibraryAdapter
  thumbnails: LocalThumbnails
}

/** The synchronisation of an account's library as the window runs it and its screens show it. */
export class LibrarySync implements LibraryWork {
  readonly state = reactive<State>({
    ...{ phase: 'idle', status: { phase: 'idle' }, manual: false, settled: false, issuesOpen: false },
    ...{ details: noDetails(), detailsLoading: false, detailsError: '', reloading: false, reloadStatus: '' },
  })
  readonly account: Account
  private readonly library: LocalLibraryAdapter
  private readonly gate: ServerGate
  private readonly exchange: SyncExchange
  /** The materials kept on this device. */
  readonly downloads: DownloadRunner
  private readonly learning: LearningImport
  private readonly runner: SyncRunner
  private readonly runningRequests: IncidentPhase[] = []
  private reachable = false
  private waitsForConnection = false
  private newestDetails = 0
  private readonly choosing = new Set<string>()
  private inventoryOutdated = false
  private readingInventory = false
  private editsTimer?: ReturnType<typeof setTimeout>
  private settledAt = 0
  private imagesOfferedAt = 0
  private imagesSoughtAt = 0
  /** Synchronisations in a row that ended with work for another one. */
  private followed = 0
  private learningTimer?: ReturnType<typeof setTimeout>
  /** Learners who wait for what the server makes of their material. */
  private waiting = 0

  constructor(private readonly host: Host) {
    const { account, library } = host
    this.account = account
    this.library = library
    const { isActive } = account
    this.gate = new ServerGate({
      remote: this.traced(() => 'request', account.sync),
      isActive,
      isOnline: () => account.online,
    })
    this.exchange = new SyncExchange({
      local: this.local,
      remote: this.gate.request,
      isActive: () => this.gate.isOpen,
      canWrite: () => account.canWrite,
      onStatus: (status) => this.showStatus(status),
      onProgress: (ready, expected) => this.showProgress(ready, expected),
      onApplied: () => library.outdate(),
      onChanges: () => {
        if (!isActive()) return
        library.reads.invalidate()
        this.refreshInventory()
        void host.thumbnails.refresh()
      },
    })
    const thumbnailRequests: Send = (request) => localLibrary(account.identity, { type: 'thumbnails', request })
    this.downloads = new DownloadRunner({
      local: (request) => localLibrary(account.identity, { type: 'downloads', request }),
      remote: this.gate.request,
      thumbnails: new DownloadThumbnails(host.thumbnails, thumbnailRequests, this.gate.request, isActive),
      isActive,
      isOnline: () => account.online,
      onChange: (reads) => {
        if (reads) library.reads.invalidate()
        this.refreshInventory()
        // A deck that is ready can be learned while the others are still on their way.
        if (this.waiting) void this.learning.run().catch(() => undefined)
      },
    })
    this.learning = new LearningImport(
      (request) => localLibrary(account.identity, { type: 'learning', request }),
      this.gate.request,
      () => isActive() && library.reads.invalidate(),
    )
    this.runner = new SyncRunner({
      gate: this.gate,
      exchange: this.exchange,
      downloads: this.downloads,
      importLearning: () => this.learning.run(),
      onPhase: (...phase) => this.showPhase(...phase),
    })
    void this.readState().catch(() => undefined)
    this.refreshInventory()
  }

  /* ---- For the window ---- */

  get working() {
    return workingPhases.includes(this.state.phase)
  }

  connected() {
    this.refreshInventory()
    const isNews = !this.reachable || this.state.phase === 'error'
    this.reachable = true
    if (this.waitsForConnection) void this.runManually()
    else if (isNews) this.run()
    else if (!this.working) void this.findLostImages('idle')
  }

  returned() {
    if (!this.working && Date.now() - this.settledAt > outdatedAfterMs) this.run()
  }

  disconnected() {
    this.reachable = this.waitsForConnection = this.state.manual = false
    this.pause()
    this.state.phase = 'idle'
    this.showRunningRequest()
    void this.downloads.prepareOfflinePreviews()
  }

  run() {
    clearTimeout(this.editsTimer)
    void this.runner.run()
  }

  pause() {
    clearTimeout(this.editsTimer)
    clearTimeout(this.learningTimer)
    this.runner.pause()
  }

  flush() {
    return this.exchange.flushPending()
  }

  libraryChanged() {
    this.refreshInventory()
    void this.host.thumbnails.refresh()
    this.readState().then(
      () => this.run(),
      (error) => useUiStore().showToast(errorText(error), 'error'),
    )
  }

  incidentState() {
    const { status, problem, phase } = this.state
    const isAway = this.account.connectionChecked && !this.account.online
    return {
      ...((problem?.code === 'local_no_space' || this.state.inventory?.availableBytes === 0) && { lowDiskSpace: true }),
      pendingOperations: this.pending,
      frozenOperations: status.frozen,
      conflicts: status.conflicts,
      syncStatus: phase === 'error' ? 'failed' : isAway ? 'paused' : 'idle',
    }
  }

  /** An edit was stored. Whoever corrects a refused one waits for the verdict; others are soon at the next. */
  edited() {
    this.refreshInventory()
    if (!this.account.canWrite) return
    const correctable = this.state.details.failures.some(({ editableField }) => editableField)
    if (correctable) return this.run()
    clearTimeout(this.editsTimer)
    this.editsTimer = setTimeout(() => this.run(), editsRestMs)
  }

  learned() {
    clearTimeout(this.learningTimer)
    this.learningTimer = setTimeout(() => void this.sendLearning(), learningRestMs)
  }

  rested() {
    if (!this.learningTimer) return
    clearTimeout(this.learningTimer)
    void this.sendLearning()
  }

  awaitedLearning(plan: LearningPlan) {
    const request = { type: 'awaited', ...plan }
    return localLibrary<AwaitedLearning>(this.account.identity, { type: 'learning', request })
  }

  async bringLearning(plan: LearningPlan) {
    const { deck } = plan
    // Right after the start nobody knows yet whether there is a connection.
    if (!this.account.connectionChecked) await this.account.checkConnection()
    this.learning.hurry(deck)
    if (deck) this.downloads.hurry(deck)
    this.waiting += 1
    let isOver = false
    const pass = Promise.resolve(this.runner.run()).then(() => (isOver = true))
    try {
      while (!isOver && (await this.awaitedLearning(plan))) {
        await Promise.race([pass, new Promise((done) => setTimeout(done, awaitedEveryMs))])
      }
    } finally {
      this.waiting -= 1
    }
  }

  /**
   * Brings the images of a card that is being opened and lacks them; answers whether there are new ones. The card opens
   * without those that take long, and shows them later.
   */
  async fetchCardImages(card: string) {
    if (!this.account.online) return false
    let isOpen = false
    const fetching = this.bringCardImages(card).then((fetched) => {
      if (fetched && isOpen) this.library.reads.invalidate()
      return fetched
    })
    const patience = new Promise<void>((done) => setTimeout(done, cardImagesPatienceMs))
    const fetched = await Promise.race([fetching, patience])
    isOpen = true
    return fetched ?? false
  }

  private async bringCardImages(card: string) {
    let fetched = false
    try {
      for (const reference of await this.local<AssetReference[]>({ type: 'pending_card_assets', id: card })) {
        try {
          const base64 = await fetchImage(this.gate.request, reference)
          if (!this.account.isActive()) break
          await this.local({ type: 'write_asset', reference, base64 })
          fetched = true
        } catch (error) {
          if (!isUndeliverable(error)) throw error
        }
      }
    } catch {
      // No others can come now either; the next synchronisation tells the user why.
    }
    if (fetched) void this.host.thumbnails.refresh()
    return fetched
  }

  /* ---- For the panel and its dialog ---- */

  get pending() {
    return Math.max(this.state.status.pending ?? 0, this.library.pendingOperations)
  }

  /** Somebody waits for it, or there is no whole library yet. */
  get busy() {
    return this.state.manual || (!this.state.settled && this.account.online && this.working)
  }

  /** As the user asks; without a connection it is looked for first. */
  async synchronise() {
    if (this.busy) return
    this.state.manual = true
    if (this.account.online) return this.runManually()
    this.waitsForConnection = true
    await this.account.checkConnection()
  }

  /** Reads the whole library anew from the server. */
  async reload() {
    const { state } = this
    if (!this.account.online || this.busy || this.working || state.reloading) return
    state.reloading = true
    state.reloadStatus = ''
    await this.runManually(true)
    state.reloading = false
    state.reloadStatus =
      state.phase === 'error'
        ? stageFailure(state.problem)
        : state.phase === 'settled'
          ? 'Данные библиотеки обновлены.'
          : 'Загрузка прервана. Проверьте связь с сервером.'
  }

  /** They open complete, so that their buttons don't move, unless the device is too busy to tell them at once. */
  async openIssues() {
    this.state.reloadStatus = ''
    const late = new Promise((resolve) => setTimeout(resolve, 300))
    await Promise.race([this.loadDetails(), late])
    this.state.issuesOpen = true
  }

  async loadDetails() {
    const { state } = this
    const load = ++this.newestDetails
    state.detailsLoading = true
    try {
      const details = await this.local<SyncDetails>({ type: 'sync_details' })
      if (load !== this.newestDetails) return
      state.details = details
      state.detailsError = ''
    } catch {
      if (load === this.newestDetails) state.detailsError = 'Не удалось загрузить сведения о синхронизации'
    } finally {
      if (load === this.newestDetails) state.detailsLoading = false
    }
  }

  /** Settles what two devices changed differently; the rest of both versions stays. */
  async choose(version: DisputedVersion, choice: 'local' | 'server') {
    // It is listed until the details were read again, and a double click would find it settled.
    if (this.choosing.has(version.operationId)) return
    this.choosing.add(version.operationId)
    try {
      await this.local({
        ...{ type: 'resolve', operation: version.operationId, choice, copy_id: null },
        ...{ expected_revision: version.serverRevision, expected_local_sequence: version.localSequence },
      })
      this.library.reads.invalidate()
    } catch (error) {
      useUiStore().showToast(errorText(error), 'error')
    }
    await this.loadDetails()
    this.choosing.delete(version.operationId)
    this.run()
  }

  /* ---- */

  /** Reads once more when something changed meanwhile, however often. */
  private refreshInventory() {
    this.inventoryOutdated = true
    if (!this.readingInventory) void this.readInventory()
  }

  private async readInventory() {
    this.readingInventory = true
    while (this.inventoryOutdated) {
      this.inventoryOutdated = false
      const inventory = await this.downloads.list().catch(() => undefined)
      if (inventory && this.account.isActive()) this.state.inventory = inventory
    }
    this.readingInventory = false
  }

  /** Only sends: reading the whole learning of a deck anew would cost far more than a few answers are worth. */
  private async sendLearning() {
    this.learningTimer = undefined
    if (!this.gate.isOpen) return
    if (this.working) return this.learned()
    // A whole synchronisation tells of a failure, and is tried again.
    const refused = this.state.status.conflicts ?? 0
    try {
      await this.flush()
      if (!this.account.isActive()) return
      this.library.learningChanged()
      // Refused because another device changed the deck: only the end of a whole synchronisation sends it in another way.
      const { conflicts } = await this.local<SyncState>({ type: 'state' })
      if (conflicts > refused) this.run()
    } catch {
      this.run()
    }
  }

  private async runManually(full = false) {
    this.waitsForConnection = false
    this.state.manual = true
    await this.runner.run(true, full)
    this.state.manual = false
  }

  private async readState() {
    const state = await this.local<SyncState>({ type: 'state' })
    if (this.account.isActive()) this.showStatus({ ...this.state.status, ...state })
  }

  /** In a hundred steps at most: each one draws the panel anew, while the same machine is busy synchronising. */
  private showProgress(ready: number, expected?: number) {
    const isStep = !expected || ready % Math.ceil(expected / 100) === 0
    if (isStep) this.state.progress = (expected ?? ready) >= LONG_EXCHANGE ? { ready, expected } : undefined
  }

  private showStatus(told: SyncStatus) {
    // What is told once isn't kept: the status is shown again whenever the library has changed.
    const { rescued, rescuedUnseen, ratingsDropped, learningLeftOnDevice, leftBehind, ...status } = told
    this.state.status = status
    this.state.progress = undefined
    if (status.phase === 'syncing') return
    // What the server can't take is settled without a change that would have the library read anew.
    if (status.pending === 0 && this.library.pendingOperations > 0) void this.library.refreshPendingOperations()
    const news = newsTexts(told)
    // Together, for a toast takes the place of the one before.
    if (news.length) useUiStore().showToast(news.join(' '), 'info', news.length * 10_000)
    if (this.state.issuesOpen || status.conflicts || status.localFailures || status.blocked) void this.loadDetails()
    else if (status.conflicts === 0) {
      this.newestDetails += 1
      this.state.detailsLoading = false
      this.state.details = noDetails()
    }
  }

  private showPhase(phase: SyncPhase, failure?: unknown, stage?: Problem['stage']) {
    const { state } = this
    state.phase = phase
    this.refreshInventory()
    if (phase === 'settled') {
      state.settled = true
      this.settledAt = Date.now()
      state.problem = undefined
      void this.offerImages()
      void this.findLostImages('synchronised')
      // Settling what two devices did can take several rounds: what is sent next has waited for the last one.
      const { status } = state
      this.followed = status.rebased && sendable(status) > 0 ? this.followed + 1 : 0
      if (this.followed && this.followed <= followedAtMost) {
        clearTimeout(this.editsTimer)
        this.editsTimer = setTimeout(() => this.run(), editsRestMs)
      }
    } else if (phase === 'error') {
      state.problem = { code: errorCode(failure), stage }
    }
    this.showRunningRequest()
  }

  /** Beside everything else, for nobody here misses them. */
  private async offerImages() {
    if (!this.state.manual && Date.now() - this.imagesOfferedAt < offerImagesEveryMs) return
    this.imagesOfferedAt = Date.now()
    await this.exchange.offerImages().catch(() => undefined)
  }

  private async findLostImages(when: keyof typeof seekImagesEveryMs) {
    if (Date.now() - this.imagesSoughtAt < seekImagesEveryMs[when]) return
    this.imagesSoughtAt = Date.now()
    if (await this.downloads.findLostImages().catch(() => false)) this.run()
  }

  private readonly local: Send = this.traced(
    (type) => (type === 'state' ? 'read_local' : type === 'record_run' ? 'finalize' : 'apply'),
    (request) => localLibrary(this.host.account.identity, { type: 'sync', request }),
  )

  /** Keeps each step for a report of a fault. */
  private traced(phaseOf: (type: string) => IncidentPhase, send: Send): Send {
    return async <T>(request: { type: string } & Record<string, unknown>): Promise<T> => {
      const phase = phaseOf(request.type)
      const end = startIncidentEvent({ operation: 'sync', phase })
      this.runningRequests.push(phase)
      this.showRunningRequest()
      try {
        const answer = await send<T>(request)
        end(this.account.isActive() ? 'ok' : 'cancelled')
        return answer
      } catch (error) {
        if (this.account.isActive()) failIncidentEvent(end, error)
        else end('cancelled')
        throw error
      } finally {
        this.runningRequests.splice(this.runningRequests.lastIndexOf(phase), 1)
        this.showRunningRequest()
      }
    }
  }

  private showRunningRequest() {
    setRunningSyncPhase(this.working ? (this.runningRequests.at(-1) ?? 'prepare') : undefined)
  }
}
