import type { StartBody } from './client'
import type { DisplayContext, Snapshot, AiTarget } from './types'
import type { AiAction } from './actions'
import { textsOf } from './foreign'

/** A start that the server has not confirmed yet. It is kept until it has, also over a restart. */
export interface PendingStart {
  body: StartBody & { idempotency_key: string; target: AiTarget & { workspace_id: string } }
  expiresAt: string
  context?: DisplayContext
  section?: string
  contentIdentity?: string
}

/** An action chosen without a server, to be started later. */
export interface OfflineDraft {
  /** Which deck, card, route and section were open. */
  target: string
  requestTarget: AiTarget
  action: AiAction
  parameters: Record<string, unknown>
  snapshot?: Snapshot
  contentIdentity?: string
}

const followedLimit = 150

/** What the assistant keeps on this device for one user. Reading never fails; whether a write succeeded is answered. */
export class AiStorage {
  constructor(
    private readonly user: string,
    private readonly workspace: string,
    private readonly storage: Storage = localStorage,
  ) {}

  private key = (name: string, rest = '') => `sorvela:ai:${name}${name && ':'}${this.user}${rest}`

  private read(key: string): unknown {
    try {
      return JSON.parse(this.storage.getItem(key) ?? 'null')
    } catch {
      return null
    }
  }

  private write(key: string, value: unknown): boolean {
    try {
      if (value === undefined || value === null) this.storage.removeItem(key)
      else this.storage.setItem(key, JSON.stringify(value))
      return true
    } catch {
      return false
    }
  }

  private texts(key: string): string[] {
    return [...new Set(textsOf(this.read(key)))]
  }

  get followed() {
    return this.texts(this.key('')).slice(0, followedLimit)
  }
  set followed(ids: string[]) {
    this.write(this.key(''), ids.length ? ids : null)
  }

  get hidden() {
    return this.texts(this.key('hidden'))
  }
  set hidden(ids: string[]) {
    this.write(this.key('hidden'), ids)
  }

  private readonly pendingPrefix = () => this.key('pending', ':')

  /** Another window of the application may have changed it. */
  isPendingKey = (key: string | null) => key === null || key.startsWith(this.pendingPrefix())

  get pendingStarts(): PendingStart[] {
    const prefix = this.pendingPrefix()
    return this.keys(prefix).flatMap((key) => {
      const record = this.read(key) as Partial<PendingStart> | null
      const body = record?.body
      const valid =
        body?.idempotency_key === key.slice(prefix.length) &&
        typeof body.target?.workspace_id === 'string' &&
        !Number.isNaN(Date.parse(String(record?.expiresAt)))
      return valid && body.target.workspace_id === this.workspace ? [record as PendingStart] : []
    })
  }

  keepPendingStart = (start: PendingStart) => this.write(this.pendingPrefix() + start.body.idempotency_key, start)
  forgetPendingStart = (key: string) => this.write(this.pendingPrefix() + key, null)

  get draft(): OfflineDraft | null {
    const draft = this.read(this.key('draft', `:${this.workspace}`)) as OfflineDraft | null
    return draft && typeof draft.action === 'string' && typeof draft.target === 'string' ? draft : null
  }
  keepDraft = (draft: OfflineDraft | null) => this.write(this.key('draft', `:${this.workspace}`), draft)

  private revisionKey = (operation: string) => this.key('device-revision', `:${this.workspace}:${operation}`)
  /** What the card was when an operation was started with it, and what answers applied since have made of it. */
  revisionsOf(operation: string): string[] {
    const value = this.read(this.revisionKey(operation))
    return typeof value === 'string' ? [value] : textsOf(value)
  }
  keepRevisions = (operation: string, identities: string[]) =>
    this.write(this.revisionKey(operation), identities.length > 1 ? identities : identities[0])
  forgetRevisions = (operation: string) => this.write(this.revisionKey(operation), null)

  /** How the panel was left: "placement", "width" and "footer-height" are plain texts. */
  layout(name: 'placement' | 'width' | 'footer-height') {
    const key = this.key(name)
    return {
      read: () => {
        try {
          return this.storage.getItem(key)
        } catch {
          return null
        }
      },
      write: (value: string | null) => {
        try {
          if (value === null) this.storage.removeItem(key)
          else this.storage.setItem(key, value)
        } catch {
          // The panel then opens as it does for the first time.
        }
      },
    }
  }

  private keys(prefix: string): string[] {
    try {
      const count = this.storage.length
      const keys = Array.from({ length: count }, (_, index) => this.storage.key(index) ?? '')
      return keys.filter((key) => key.startsWith(prefix))
    } catch {
      return []
    }
  }

  /** After the account was deleted nothing of it stays. */
  clear() {
    for (const name of ['', 'hidden', 'placement', 'width']) this.write(this.key(name), null)
    for (const name of ['pending', 'draft', 'device-revision']) {
      for (const key of this.keys(this.key(name, ':'))) this.write(key, null)
    }
  }
}
