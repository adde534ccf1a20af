import type { Send } from '@/sync/requests'

export interface ThumbnailTarget {
  kind: 'card' | 'deck'
  id: string
  cardId: string
  localRevision: number
}
interface Source {
  localRevision: number
  bundle: { assets?: { url?: string | null }[] }
}

export interface ThumbnailsHost {
  /** Requests about small pictures to the local library. */
  local: Send
  /** Draws a card off screen. */
  render: (bundle: unknown, cover: boolean) => Promise<object>
  isActive: () => boolean
  /** The pictures of these cards are new. */
  changed: (cardIds: string[]) => void
}

/** A download whose cards are drawn: they may not be in the library yet. */
export interface DrawnDownload {
  root: string
  stillCurrent: () => boolean
}

/** Draws the missing pictures of cards and decks on this device, one at a time. */
export class LocalThumbnails {
  private running?: Promise<void>
  private requested = false
  private queue: Promise<unknown> = Promise.resolve()

  constructor(private readonly host: ThumbnailsHost) {}

  /** A call during a run asks for another one. */
  refresh(): Promise<void> {
    this.requested = true
    this.running ??= this.enqueue(() => this.drain())
    return this.running
  }

  /** Pictures are drawn one after another, whoever needs them. */
  enqueue<T>(task: () => Promise<T>): Promise<T> {
    const done = this.queue.then(task)
    this.queue = done.catch(() => undefined)
    return done
  }

  /** Stores the picture of a card or deck; without an `image` it is drawn here. */
  async save(target: ThumbnailTarget, image?: object, download?: DrawnDownload) {
    const root = download?.root
    image ??= await this.draw(target, root)
    if (this.host.isActive() && (download?.stillCurrent() ?? true)) {
      await this.host.local({ type: 'save', target, image, root })
    }
  }

  private async draw(target: ThumbnailTarget, root?: string) {
    const source = await this.host.local<Source>({ type: 'source', card: target.cardId, root })
    // Changed meanwhile, or an image has not arrived yet: the picture would be of something else.
    const incomplete = source.bundle.assets?.some(({ url }) => !url)
    if (source.localRevision !== target.localRevision || incomplete) {
      throw Object.assign(new Error('card changed'), { code: 'local_conflict' })
    }
    return this.host.render(source.bundle, target.kind === 'deck')
  }

  private async drain() {
    const { isActive, changed } = this.host
    while (this.requested && isActive()) {
      this.requested = false
      const drawn = new Set<string>()
      // A missing picture is no failure the user should hear of: the next run tries again.
      await this.drawAll(drawn).catch(() => undefined)
      if (drawn.size && isActive()) changed([...drawn])
    }
    this.running = undefined
  }

  private async drawAll(drawn: Set<string>) {
    const skip: string[] = []
    for (;;) {
      const targets = await this.host.local<ThumbnailTarget[]>({ type: 'pending', skip })
      if (!targets.length) return
      for (const target of targets) {
        if (!this.host.isActive()) return
        try {
          await this.save(target)
          drawn.add(target.cardId)
        } catch {
          skip.push(`${target.kind}:${target.id}`)
        }
      }
    }
  }
}
