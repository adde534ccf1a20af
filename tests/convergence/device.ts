// One device: the native half without windows, the interface's own exchange, and a way to the server that can fail.
import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { onTestFinished } from 'vitest'
import { DownloadRunner } from '@/downloads/downloadRunner'
import { DownloadThumbnails } from '@/downloads/downloadThumbnails'
import { LibraryIndex } from '@/material/libraryIndex'
import { readSnapshot } from '@/material/records'
import { implicitRoute } from '@/material/routes'
import { LocalThumbnails } from '@/material/thumbnails'
import { SyncExchange } from '@/sync/exchange'
import { LearningImport } from '@/sync/learningImport'
import type { Send } from '@/native/requests'
import { SyncRunner, type SyncPhase, type SyncStage } from '@/sync/runner'
import { ServerGate } from '@/sync/serverGate'
import { Device as Session } from '../server/device'
import type { Server } from '../server/server.mjs'

const executable = fileURLToPath(new URL('../../build/convergence_device', import.meta.url))

export const unavailable = { code: 'unavailable', message: 'Сервер недоступен.' }

const killed = { code: 'killed', message: 'Процесс закончился.' }

/** What may happen around a request; it may throw. */
export interface Trouble {
  beforeRequest(device: LocalDevice, type: string): Promise<void>
  afterRequest(device: LocalDevice, type: string): Promise<void>
  beforeCommand(device: LocalDevice): void
  /** What the command did is stored, and nobody knows yet. */
  afterCommand?(device: LocalDevice): void
}

/** What is sent arrives, and its answer doesn't. */
export const losingAnswers: Trouble = {
  async beforeRequest() {},
  async afterRequest(_, type) {
    if (type === 'push') throw unavailable
  },
  beforeCommand() {},
}

/** Hears what the library stored of the learning, and what the server made of each operation. */
export interface Witness {
  stored(request: any): void
  answered(operation: any, receipt: any): void
}

export class LocalDevice {
  /** Used without an account: its library is the device's own. */
  signedOut = false
  /** Seconds by which its clock is wrong. */
  clock = 0
  /** Whether it can reach the server at all. */
  online = true
  trouble?: Trouble
  witness?: Witness
  private child?: ChildProcessWithoutNullStreams
  private readonly waiting: { done: (answer: any) => void; fail: (error: unknown) => void }[] = []
  /** Rises with each start: what an earlier one began no longer counts. */
  private life = 0

  constructor(
    readonly name: string,
    private readonly folder: string,
    private readonly session: Session,
  ) {}

  private start() {
    const { profile, lease } = this.session.issued
    const { issued_at } = JSON.parse(Buffer.from(lease.payload, 'base64').toString())
    mkdirSync(this.folder, { recursive: true })
    const child = spawn(executable, [this.folder, JSON.stringify({ profile, lease, issued_at })])
    this.child = child
    this.life++
    child.stdin.on('error', () => {}) // told by its end
    child.on('exit', (code, signal) => {
      if (this.child === child) this.end({ code: 'crashed', message: `Ended by itself: ${code ?? signal}` })
    })
    child.stderr.on('data', (text) => console.error(`${this.name}: ${text}`))
    createInterface(child.stdout).on('line', (line) => {
      if (this.child === child) this.waiting.shift()?.done(JSON.parse(line))
    })
    return child
  }

  /** As when the process is killed or the power fails. */
  kill() {
    this.child?.kill('SIGKILL')
    this.end(killed)
  }

  /** The same device after another account has signed in. Only one of them may be at work. */
  async usedBy(server: Server, email: string) {
    this.kill()
    return new LocalDevice(this.name, this.folder, await Session.login(server, email))
  }

  /** Whether its database can grow, until the process ends. */
  disk(disk: 'full' | 'free') {
    return this.tell({ disk })
  }

  /** Copies the whole profile, as the learner's own backup does. */
  backUp() {
    if (!existsSync(this.folder)) return
    this.kill()
    rmSync(this.backup, { recursive: true, force: true })
    cpSync(this.folder, this.backup, { recursive: true })
  }

  /** Puts the backup back, if there is one. */
  restore() {
    if (!existsSync(this.backup)) return
    this.kill()
    rmSync(this.folder, { recursive: true })
    cpSync(this.backup, this.folder, { recursive: true })
  }

  private get backup() {
    return `${this.folder}.backup`
  }

  private end(failure: { code: string; message: string }) {
    this.child = undefined
    for (const { fail } of this.waiting.splice(0)) fail(failure)
  }

  private async tell(request: object): Promise<any> {
    const child = this.child ?? this.start()
    const answered = new Promise<any>((done, fail) => this.waiting.push({ done, fail }))
    child.stdin.write(`${JSON.stringify(request)}\n`)
    this.trouble?.beforeCommand(this)
    const answer = await answered
    this.trouble?.afterCommand?.(this)
    if (!this.child) throw killed
    if (answer.error) throw answer.error
    return answer.ok
  }

  command(command: object) {
    const time = Math.floor(Date.now() / 1000)
    // The lease tells how late it is at least, however wrong the clock.
    return this.tell({ command, now: time + this.clock, since: time - 2, local: this.signedOut })
  }

  /** What was made without an account goes into it. */
  async signIn() {
    await this.tell({ hand_over: true })
    this.signedOut = false
  }

  /** The library as its screens see it. The server's ids differ from run to run, so the order mustn't hang on them. */
  async library(): Promise<Library> {
    const snapshot = readSnapshot(await this.command({ type: 'snapshot' }))
    if (this.signedOut) {
      const index = new LibraryIndex(snapshot, { canWrite: true, installation: true })
      for (const { id } of snapshot.decks) {
        if (snapshot.routes.some((route) => route.deckId === id && route.isDefault)) continue
        const route = implicitRoute(id, index.members(id), true)
        snapshot.routes.push({ ...route, structure: { ...route.structure, isDefault: true } })
      }
    }
    const library = snapshot as unknown as Library
    const place = ({ deckId, structure }: Library['routes'][number]) => `${deckId} ${structure.title}`
    library.routes.sort((a, b) => (place(a) < place(b) ? -1 : 1))
    return library
  }

  /** Looks at the device without anything happening to it. */
  async undisturbed<T>(look: () => Promise<T>): Promise<T> {
    const { trouble } = this
    this.trouble = undefined
    try {
      return await look()
    } finally {
      this.trouble = trouble
    }
  }

  /** The rows of a query whose first column is JSON. */
  rows(sql: string): Promise<any[]> {
    return this.tell({ rows: sql })
  }

  private readonly family =
    (type: string): Send =>
    async (request) => {
      const answer = await this.command({ type, request })
      this.witness?.stored(request)
      return answer
    }
  readonly sync = this.family('sync')
  readonly learning = this.family('learning')
  readonly review = this.family('review')
  readonly program = this.family('program')

  /** A request to the server, as the native half sends it. */
  readonly remote: Send = async ({ type, ...request }) => {
    const life = this.life
    if (!this.online) throw unavailable
    await this.trouble?.beforeRequest(this, type)
    const [method, path, body] = address(type, request)
    let reply = await this.session.send(method, `/sync${path}`, body)
    if (reply.status === 401) {
      this.session.issued = (await this.session.refresh()).body
      reply = await this.session.send(method, `/sync${path}`, body)
    }
    if (reply.status >= 500) throw unavailable
    if (reply.status >= 400) throw { code: reply.body?.code ?? `http_${reply.status}`, message: reply.text }
    if (type === 'push') this.witness?.answered(JSON.parse(request.envelope as string), reply.body)
    await this.trouble?.afterRequest(this, type)
    if (life !== this.life) throw unavailable
    return reply.body
  }

  private connect() {
    if (!this.child) this.start()
    const life = this.life
    const isActive = () => this.child !== undefined && life === this.life
    const isOnline = () => this.online
    const gate = new ServerGate({ remote: this.remote, isActive, isOnline })
    const exchange = new SyncExchange({ local: this.sync, remote: gate.request, isActive })
    return { isActive, isOnline, gate, exchange }
  }

  /** Sends what waits, and reads nothing. */
  flush() {
    return this.connect().exchange.flushPending()
  }

  /** Sends images again that the server lost. */
  offerImages() {
    return this.connect().exchange.offerImages()
  }

  /** Synchronises everything, which has to succeed, so many times. */
  async settle(times = 1) {
    for (; times > 0; times--) {
      const { phase, stage, error } = await this.synchronise(true)
      if (phase !== 'settled') throw new Error(`${this.name}: ${phase} ${stage} ${JSON.stringify(error)}`)
    }
  }

  /** One synchronisation, as the user starts it: what was edited, and with `all` also downloads and learning. */
  async synchronise(all: boolean): Promise<Outcome> {
    const { isActive, isOnline, gate, exchange } = this.connect()
    const remote = gate.request
    if (!all) {
      const { phase, error } = await exchange.run(true)
      return { phase: phase === 'error' ? phase : 'settled', error, stage: 'changes' }
    }
    const local = this.family('thumbnails')
    // Nobody looks at the pictures.
    const pictures = new LocalThumbnails({ local, render: async () => point, isActive, changed: () => {} })
    const thumbnails = new DownloadThumbnails(pictures, local, remote, isActive)
    const downloads = new DownloadRunner({
      ...{ local: this.family('downloads'), remote, thumbnails, isActive, isOnline, onChange: () => {} },
    })
    const learning = new LearningImport(this.learning, remote, () => {})
    let outcome: Outcome = { phase: 'idle' }
    const runner = new SyncRunner({
      ...{ gate, exchange, downloads },
      importLearning: () => learning.run(),
      onPhase: (phase, error, stage) => void (outcome = { phase, error, stage }),
    })
    await runner.run(true)
    return outcome
  }
}

/** Three devices of one account. They are gone when the test ends; one that does nothing costs nothing. */
export async function devicesOf(server: Server, email: string) {
  if (!existsSync(executable)) throw new Error('Build convergence_device first.')
  const folder = mkdtempSync(join(tmpdir(), 'sorvela-devices-'))
  const make = async (name: string) => new LocalDevice(name, join(folder, name), await Session.login(server, email))
  const devices = await Promise.all([make('А'), make('Б'), make('В')])
  onTestFinished(() => {
    for (const device of devices) device.kill()
    rmSync(folder, { recursive: true })
  })
  return devices
}

export interface Library {
  folders: { id: string; title: string; parentId: string | null }[]
  decks: { id: string; title: string; kind: string; folderId: string | null; cardIds: string[] }[]
  cards: { id: string; deckId: string }[]
  routes: { id: string; deckId: string; structure: any; isDefault: number }[]
}

export interface Outcome {
  phase: SyncPhase
  error?: any
  stage?: SyncStage
}

const point = {
  ...{ mimeType: 'image/png', width: 1, height: 1 },
  base64: 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGP4DwABAQEAsTj2FAAAAABJRU5ErkJggg==',
}

function address(type: string, request: any): [method: string, path: string, body?: object] {
  const page = request.token ? { snapshotToken: request.token, offset: request.offset } : {}
  const query = new URLSearchParams(
    Object.entries(request)
      .filter(([key, value]) => key !== 'id' && value !== undefined)
      .map(([key, value]) => [key, String(value)]),
  )
  switch (type) {
    case 'bootstrap':
      return [
        ...(['POST', '/bootstrap'] as const),
        {
          protocolVersion: 1,
          generationOnly: request.generation_only,
          projectionScope: request.projection_scope,
          snapshotToken: request.snapshot_token,
          offset: request.snapshot_token && request.offset,
        },
      ]
    case 'push':
      return ['POST', '/push', request]
    case 'pull':
      return ['GET', `/pull?cursor=${encodeURIComponent(request.cursor)}&limit=10`]
    case 'check':
      return ['POST', '/assets/check', request.reference]
    case 'upload':
      return ['POST', '/assets/upload', { ...request.reference, base64: request.base64 }]
    case 'download':
      return ['GET', `/assets/${request.id}?${query}`]
    case 'download_bytes':
      return ['GET', `/assets/${request.id}/bytes?${query}`]
    case 'library_page':
      return ['GET', `/library?${query}`]
    case 'program_library':
      return ['GET', `/programs?${query}`]
    case 'library_access':
      return ['POST', '/library/access', { ids: request.ids }]
    case 'download_snapshot':
      return ['POST', `/downloads/${request.id}/snapshot`, page]
    case 'download_verify':
      return [
        ...(['POST', `/downloads/${request.id}/verify`] as const),
        { checksum: request.checksum, snapshotToken: request.token, after: request.after },
      ]
    case 'download_thumbnails':
      return ['POST', `/downloads/${request.id}/thumbnails`, { targets: request.targets }]
    case 'program_snapshot':
      return ['POST', `/programs/${request.id}/snapshot`, page]
    case 'program_verify':
      return ['POST', `/programs/${request.id}/verify`, { checksum: request.checksum, snapshotToken: request.token }]
    case 'program_thumbnails':
      return ['POST', `/programs/${request.id}/decks/${request.deck}/thumbnails`, { targets: request.targets }]
    case 'program_ai':
      return ['GET', `/programs/${request.id}/ai/${request.operation}`]
    case 'program_final_state':
      return ['GET', `/programs/${request.id}/final-state/${request.cycle}`]
    case 'learning_snapshot':
      return ['POST', `/learning/${request.id}/snapshot`, { ...page, review: true, reviewEligibility: true }]
    default:
      throw new Error(`unknown request ${type}`)
  }
}
