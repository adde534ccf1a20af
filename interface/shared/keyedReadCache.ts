export interface KeyedReadCacheOptions<T> {
  /** How long a loaded value is answered without asking again. */
  freshMs?: number
  /** How many values nobody uses are kept, and for how long. */
  inactiveLimit?: number
  inactiveMs?: number
  /** Shrinks a value when its last consumer lets go. */
  retain?: (data: T) => T
  onApply?: (key: string, data: T) => void
  onError?: (key: string, error: unknown) => void
  onEvict?: (key: string, data: T | undefined) => void
  now?: () => number
}

/** The state of an entry at one moment; a value read before a later change no longer fits it. */
export interface ReadStamp {
  generation: number
  revision: number
  applied: number
}

interface Entry<T> {
  data?: T
  loaded: boolean
  error?: unknown
  loadedAt: number
  dirty: boolean
  revision: number
  applied: number
  consumers: number
  usedAt: number
  pending?: Promise<T>
}

/** One loaded value for each key, shared by every screen that reads it; a late answer never replaces a newer one. */
export class KeyedReadCache<T> {
  private readonly entries = new Map<string, Entry<T>>()
  private generation = 0
  private timer?: ReturnType<typeof setTimeout>
  private readonly freshMs: number
  private readonly inactiveLimit: number
  private readonly inactiveMs: number
  private readonly now: () => number

  constructor(private readonly options: KeyedReadCacheOptions<T> = {}) {
    this.freshMs = options.freshMs ?? 30_000
    this.inactiveLimit = options.inactiveLimit ?? 5
    this.inactiveMs = options.inactiveMs ?? 300_000
    this.now = options.now ?? Date.now
  }

  peek(key: string): T | undefined {
    return this.entries.get(key)?.data
  }

  /** Keeps the entry while a screen shows it; call the answer to let go. */
  acquire(key: string): () => void {
    const entry = this.touch(key)
    entry.consumers += 1
    let held = true
    return () => {
      if (!held) return
      held = false
      entry.consumers -= 1
      if (this.entries.get(key) !== entry) return
      entry.usedAt = this.now()
      this.shrink(entry)
      this.prune()
    }
  }

  invalidate(key?: string) {
    const entries = key === undefined ? [...this.entries.values()] : [this.entries.get(key)]
    for (const entry of entries) {
      if (!entry) continue
      entry.revision += 1
      entry.dirty = true
    }
  }

  stamp(key: string): ReadStamp {
    const entry = this.entries.get(key)
    return { generation: this.generation, revision: entry?.revision ?? 0, applied: entry?.applied ?? 0 }
  }

  beginMutation(key: string): ReadStamp {
    this.touch(key)
    this.invalidate(key)
    return this.stamp(key)
  }

  /** Takes over the value a change answered, unless something newer happened to the entry since the stamp. */
  accept(key: string, data: T, stamp: ReadStamp): boolean {
    const entry = this.entries.get(key)
    if (!entry || stamp.generation !== this.generation) return false
    if (entry.revision !== stamp.revision || entry.applied !== stamp.applied) return false
    this.apply(key, entry, data)
    return true
  }

  read(key: string, loader: () => Promise<T>, force = false): Promise<T> {
    this.prune()
    const entry = this.touch(key)
    if (force) this.invalidate(key)
    if (entry.pending) return entry.pending
    if (entry.loaded && !entry.dirty && this.now() - entry.loadedAt < this.freshMs) {
      return Promise.resolve(entry.data as T)
    }
    const pending: Promise<T> = this.load(key, entry, loader).finally(() => {
      if (entry.pending === pending) entry.pending = undefined
      this.shrink(entry)
      this.prune()
    })
    entry.pending = pending
    return pending
  }

  reset() {
    this.generation += 1
    clearTimeout(this.timer)
    const dropped = [...this.entries]
    this.entries.clear()
    for (const [key, entry] of dropped) this.options.onEvict?.(key, entry.data)
  }

  private async load(key: string, entry: Entry<T>, loader: () => Promise<T>): Promise<T> {
    const { generation } = this
    const current = () => this.generation === generation && this.entries.get(key) === entry
    while (current()) {
      const { revision, applied } = entry
      const changed = () => entry.revision !== revision || entry.applied !== applied
      try {
        const data = await loader()
        if (!current()) break
        if (!changed()) {
          this.apply(key, entry, data)
          return data
        }
      } catch (error) {
        if (!current()) break
        if (!changed()) {
          entry.error = error
          entry.dirty = true
          this.options.onError?.(key, error)
          throw error
        }
      }
      if (entry.loaded && !entry.dirty) return entry.data as T
    }
    throw new DOMException('Read owner was reset', 'AbortError')
  }

  private apply(key: string, entry: Entry<T>, data: T) {
    entry.data = data
    entry.loaded = true
    entry.error = undefined
    entry.loadedAt = this.now()
    entry.dirty = false
    entry.applied += 1
    this.options.onApply?.(key, data)
  }

  private touch(key: string): Entry<T> {
    let entry = this.entries.get(key)
    if (!entry) {
      entry = { loaded: false, loadedAt: 0, dirty: true, revision: 0, applied: 0, consumers: 0, usedAt: 0 }
      this.entries.set(key, entry)
    }
    entry.usedAt = this.now()
    return entry
  }

  private shrink(entry: Entry<T>) {
    if (entry.consumers === 0 && entry.loaded && this.options.retain) entry.data = this.options.retain(entry.data as T)
  }

  private prune() {
    clearTimeout(this.timer)
    const now = this.now()
    const idle = [...this.entries]
      .filter(([, entry]) => entry.consumers === 0 && !entry.pending)
      .sort(([, a], [, b]) => b.usedAt - a.usedAt)
    const kept = idle.filter(([key, entry], position) => {
      if (position < this.inactiveLimit && now - entry.usedAt < this.inactiveMs) return true
      this.entries.delete(key)
      this.options.onEvict?.(key, entry.data)
      return false
    })
    const oldest = kept.at(-1)?.[1]
    if (oldest) this.timer = setTimeout(() => this.prune(), Math.max(1, oldest.usedAt + this.inactiveMs - now))
  }
}
