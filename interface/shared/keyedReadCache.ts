export interface KeyedReadCacheOptions<T> {
  /** How long a loaded value is answered without asking again. */
  freshMs?: number
  /** Asked of an older value, which may spare loading it again. */
  stillHolds?: (data: T) => Promise<boolean>
  /** How many values are kept, and for how long after their last use. */
  limit?: number
  keptMs?: number
  onApply?: (key: string, data: T) => void
}

interface Entry<T> {
  value?: { data: T; loadedAt: number }
  /** Grows when what was loaded, or is being loaded, no longer holds. */
  revision: number
  usedAt: number
  pending?: Promise<T>
}

/** One loaded value for each key, shared by every screen that reads it; a late answer never replaces a newer one. */
export class KeyedReadCache<T> {
  private readonly entries = new Map<string, Entry<T>>()
  private timer?: ReturnType<typeof setTimeout>
  private readonly freshMs: number
  private readonly limit: number
  private readonly keptMs: number

  constructor(private readonly options: KeyedReadCacheOptions<T> = {}) {
    this.freshMs = options.freshMs ?? 30_000
    this.limit = options.limit ?? 5
    this.keptMs = options.keptMs ?? 300_000
  }

  invalidate(key?: string) {
    const entries = key === undefined ? [...this.entries.values()] : [this.entries.get(key)]
    for (const entry of entries) {
      if (!entry) continue
      entry.revision += 1
      entry.value = undefined
    }
  }

  /** Whether the value was read lately, or is being read. */
  has = (key: string) => this.entries.has(key)

  /** What `read` would answer without asking. */
  atHand(key: string): T | undefined {
    const value = this.entries.get(key)?.value
    return value && Math.abs(Date.now() - value.loadedAt) < this.freshMs ? value.data : undefined
  }

  read(key: string, loader: () => Promise<T>, force = false): Promise<T> {
    this.prune()
    const entry = this.entries.get(key) ?? { revision: 0, usedAt: 0 }
    this.entries.set(key, entry)
    entry.usedAt = Date.now()
    if (force) this.invalidate(key)
    if (entry.pending) return entry.pending
    const known = this.atHand(key)
    if (known !== undefined) return Promise.resolve(known)
    entry.pending = this.load(key, entry, loader).finally(() => {
      entry.pending = undefined
      this.prune()
    })
    return entry.pending
  }

  reset() {
    clearTimeout(this.timer)
    this.entries.clear()
  }

  private async load(key: string, entry: Entry<T>, loader: () => Promise<T>): Promise<T> {
    while (this.entries.get(key) === entry) {
      const { revision } = entry
      const overtaken = () => this.entries.get(key) !== entry || entry.revision !== revision
      try {
        const { value } = entry
        const holds = value && (await this.options.stillHolds?.(value.data))
        const data = holds ? value.data : await loader()
        if (overtaken()) continue
        entry.value = { data, loadedAt: Date.now() }
        this.options.onApply?.(key, data)
        return data
      } catch (error) {
        if (!overtaken()) throw error
      }
    }
    throw new DOMException('Read owner was reset', 'AbortError')
  }

  private prune() {
    clearTimeout(this.timer)
    const now = Date.now()
    const idle = [...this.entries].filter(([, entry]) => !entry.pending).sort(([, a], [, b]) => b.usedAt - a.usedAt)
    const kept = idle.filter(([key, entry], position) => {
      if (position < this.limit && now - entry.usedAt < this.keptMs) return true
      this.entries.delete(key)
      return false
    })
    const oldest = kept.at(-1)?.[1]
    if (oldest) this.timer = setTimeout(() => this.prune(), Math.max(1, oldest.usedAt + this.keptMs - now))
  }
}
