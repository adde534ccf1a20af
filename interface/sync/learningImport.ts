import { errorCode } from '@/shared/errors'
import type { Send } from '@/native/requests'

interface Progress {
  token: string
  offset: number
}
interface LearningPage extends Record<string, unknown> {
  snapshotToken: string
  offset: number
  hasMore: boolean
  deckId?: string
}

/** Brings what was learned on other devices. `local` sends learning requests to the library. */
export class LearningImport {
  private running?: Promise<void>
  private again = false
  private awaited?: string

  constructor(
    private readonly local: Send,
    private readonly remote: Send,
    /** The library has learning that it didn't have before. */
    private readonly changed: () => void,
  ) {}

  /** Somebody waits to learn this deck: it comes next. */
  hurry(id: string | undefined) {
    this.awaited = id
  }

  /** Whoever asks in the middle of an import waits for it, and for what has become ready since it began. */
  run(): Promise<void> {
    this.again = true
    this.running ??= this.drain()
    return this.running
  }

  private async drain() {
    // Lets `run` keep this drain before it can end.
    await Promise.resolve()
    try {
      while (this.again) {
        this.again = false
        await this.import()
      }
    } finally {
      this.running = undefined
    }
  }

  private async import() {
    const tried = new Set<string>()
    try {
      // The library names only a few decks at a time.
      for (;;) {
        const { awaited } = this
        const pending = await this.local<string[]>({ type: 'pending_decks', first: awaited })
        const decks = pending.filter((id) => !tried.has(id))
        if (!decks.length) return
        for (const id of decks) {
          tried.add(id)
          await this.load(id)
          if (this.awaited !== awaited) break
        }
      }
    } finally {
      // Also when a deck fails: the learning of those before it is here.
      if (tried.size) this.changed()
    }
  }

  async load(id: string) {
    let progress = await this.local<Progress | null>({ type: 'bootstrap_state', id })
    let restarted = false
    for (;;) {
      let page: LearningPage
      try {
        page = await this.remote<LearningPage>({
          type: 'learning_snapshot',
          review: true,
          review_eligibility: true,
          id,
          token: progress?.token,
          offset: progress?.offset,
        })
      } catch (error) {
        const code = errorCode(error)
        const expired = code === 'http_410' && progress && !restarted
        if (code !== 'http_403' && !expired) throw error
        await this.local({ type: 'reset_bootstrap', id })
        // The deck may no longer be studied; the others go on.
        if (!expired) return
        progress = null
        restarted = true
        continue
      }
      try {
        await this.local({ type: 'stage', id, after: progress?.offset ?? 0, page: { deckId: id, ...page } })
      } catch (error) {
        if (errorCode(error) !== 'local_conflict') throw error
        // The deck was deleted or changed meanwhile: the next pass begins anew, if there is anything to import.
        return
      }
      if (!page.hasMore) return
      progress = { token: page.snapshotToken, offset: page.offset }
    }
  }
}
