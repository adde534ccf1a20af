interface Write {
  save: () => Promise<void>
  running: Promise<void>
}

/**
 * Saves that must reach the disk before the window closes or the profile changes. Saves of one key run in order and
 * never overlap; a failed one is kept and tried again by `settle`.
 */
export class PendingWrites {
  private readonly latest = new Map<string, Write>()

  track(key: string, save: () => Promise<void>): Promise<void> {
    const previous = this.latest.get(key)?.running
    const running = previous ? previous.then(save, save) : save()
    const write = { save, running }
    this.latest.set(key, write)
    return running.then(() => {
      if (this.latest.get(key) === write) this.latest.delete(key)
    })
  }

  /** Waits for every save, or for those of one key, and gives failed ones another try. */
  async settle(only?: string): Promise<void> {
    const writes = [...this.latest].filter(([key]) => only === undefined || key === only)
    await Promise.all(
      writes.map(([key, write]) =>
        write.running.then(
          () => undefined,
          () => (this.latest.get(key) === write ? this.track(key, write.save) : undefined),
        ),
      ),
    )
  }

  /** Drops a save that failed: what it held is obsolete. */
  forget(key: string) {
    this.latest.delete(key)
  }
}
