// A device as the server sees it: signs in, sends operations, and keeps what it is told.
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { request } from 'node:https'
import { newId } from './account/ids.mjs'
import type { Server } from './server.mjs'

export interface Reply {
  status: number
  text: string
  body: any
}
interface Change {
  kind: string
  id: string
  action: string
  revision: number
  data?: any
}

export class Device {
  readonly key = randomBytes(32).toString('hex')
  /** The last answer to a sign-in or refresh. */
  issued: any
  cursor = ''
  generation = ''
  /** Newest record of everything, as a library would hold it. */
  readonly records = new Map<string, Change>()
  private readonly acknowledged = new Map<string, number>()

  constructor(readonly server: Server) {}

  static async login(server: Server, email = 'anna@example.org', password = 'secret') {
    const device = new Device(server)
    const about = { app_version: '0.3.10', name: 'lab', os_version: '6.1.0', platform: 'linux', protocol_version: 1 }
    const reply = await device.send('POST', '/device-sessions/login', {
      ...{ ...about, device_key: device.key, email, password },
    })
    if (reply.status !== 200) throw new Error(reply.text)
    device.issued = reply.body
    return device
  }

  /** One request, signed in with the given token. */
  send(method: string, path: string, body?: unknown, token = this.issued?.access_token): Promise<Reply> {
    const headers = {
      ...(token && { authorization: `Bearer ${token}`, 'x-device-key': this.key }),
      ...(body !== undefined && { 'content-type': 'application/json' }),
    }
    const ca = readFileSync(this.server.certificates)
    return new Promise((done, fail) => {
      const outgoing = request(`${this.server.origin}/api/v1${path}`, { method, headers, ca }, (incoming) => {
        const chunks: Buffer[] = []
        incoming.on('data', (chunk) => chunks.push(chunk))
        incoming.on('error', fail)
        incoming.on('end', () => {
          const text = Buffer.concat(chunks).toString()
          const isJson = incoming.headers['content-type'] === 'application/json' && text !== ''
          done({ status: incoming.statusCode!, text, body: isJson ? JSON.parse(text) : undefined })
        })
      })
      outgoing.on('error', fail)
      outgoing.end(body === undefined ? undefined : JSON.stringify(body))
    })
  }

  /** A request that has to succeed; its answer. */
  async ask(method: string, path: string, body?: unknown) {
    const reply = await this.send(method, path, body)
    if (reply.status >= 300) throw new Error(`${method} ${path}: ${reply.status} ${reply.text}`)
    return reply.body
  }

  refresh(refreshToken = this.issued.refresh_token, requestId: string = randomUUID()) {
    const body = { app_version: '0.3.10', device_key: this.key, protocol_version: 1 }
    return this.send('POST', '/device-sessions/refresh', {
      ...{ ...body, refresh_token: refreshToken, request_id: requestId },
    })
  }

  /** An operation as it is queued: sent twice, it is the same one. */
  async operation(kind: string, id: string, action: string, payload: object = {}) {
    this.generation ||= (
      await this.ask('POST', '/sync/bootstrap', { protocolVersion: 1, generationOnly: true })
    ).generation
    const known = [this.records.get(`${kind} ${id}`)?.revision ?? 0, this.acknowledged.get(`${kind} ${id}`) ?? 0]
    const baseRevision = action === 'create' ? null : Math.max(...known)
    const about = { action, baseRevision, dependsOn: [], generation: this.generation, id, kind }
    const envelope = JSON.stringify({ ...about, operationId: randomUUID(), payload, protocolVersion: 1 })
    return { envelope, fingerprint: createHash('sha256').update(envelope).digest('hex') }
  }

  /** Sends an edit; its receipt. The next edit builds on an applied one. */
  async edit(kind: string, id: string, action: string, payload?: object) {
    const receipt = await this.ask('POST', '/sync/push', await this.operation(kind, id, action, payload))
    if (receipt.status === 'applied') this.acknowledged.set(`${kind} ${id}`, receipt.revision)
    return receipt
  }

  /** Creates a deck; its id. */
  async newDeck(title: string) {
    const id = newId()
    await this.edit('deck', id, 'create', { deckKind: 'deck', lineId: newId(), title })
    return id
  }

  keep(changes: Change[]) {
    for (const change of changes) this.records.set(`${change.kind} ${change.id}`, change)
  }

  /** Everything anew. */
  async snapshot() {
    this.records.clear()
    let page: any = {}
    do {
      const { snapshotToken, offset } = page
      const body = { protocolVersion: 1, generationOnly: false, snapshotToken, offset }
      page = await this.ask('POST', '/sync/bootstrap', body)
      this.keep(page.changes)
    } while (page.hasMore)
    this.cursor = page.cursor
  }

  /** What is new since the last time. */
  async pull() {
    if (!this.cursor) return this.snapshot()
    for (let more = true; more;) {
      const cursor = [...this.cursor].map((letter) => `%${letter.charCodeAt(0).toString(16)}`).join('')
      const page = await this.ask('GET', `/sync/pull?cursor=${cursor}&limit=10`)
      this.keep(page.changes)
      this.cursor = page.cursor
      more = page.hasMore
    }
  }

  /** What its library holds. */
  get library() {
    return [...this.records.values()].filter(({ action }) => action === 'upsert').sort((a, b) => (a.id < b.id ? -1 : 1))
  }
}

/** The whole card, as an edit sends it. */
export const card = (id: string, deckId: string, title: string, more: object = {}) => ({
  assetRefs: [],
  bundle: {
    ...{ id, deckId, title, contentVersion: 1, document: { schemaVersion: 2, card: {}, nodes: [] } },
    ...{ meta: { source: 'local', tags: [] }, assets: [], recallItems: [], quizzes: [], ...more },
  },
})
