import type { Send } from '@/native/requests'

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
  /** There is another picture of the card, even if the card is the same. */
  saved?: (cardId: string) => void
  /** The cards on the screen that wait for their picture: they come first. */
  awaited?: () => string[]
  /** No picture can be made of this card for now. */
  failed?: (cardId: string) => void
}

/** A download whose cards are drawn: they may not be in the library yet. */
export interface DrawnDownload {
  root: string
  stillCurrent: () => boolean
}

const reportEvery = 400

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
      this.host.saved?.(target.cardId)
    }
  }

  private async draw(target: ThumbnailTarget, root?: string) {
    const source = await this.host.local<Source>({ type: 'source', card: target.cardId, root })
    // Changed meanwhile, or an image has not arrived yet: the picture would be of something else. A download is drawn
    // when all of it is here but what the server lost, and its cards are studied without that.
    const incomplete = !root && source.bundle.assets?.some(({ url }) => !url)
    if (source.localRevision !== target.localRevision || incomplete) {
      throw Object.assign(new Error('card changed'), { code: 'local_conflict' })
    }
    return this.host.render(source.bundle, target.kind === 'deck')
  }

  private async drain() {
    const { isActive, changed } = this.host
    const drawn = new Set<string>()
    let reported = 0
    // A list takes each picture as it comes, but isn't read anew for every single one.
    const report = (atOnce = false) => {
      if (!drawn.size || !isActive() || (!atOnce && Date.now() - reported < reportEvery)) return
      reported = Date.now()
      changed([...drawn])
      drawn.clear()
    }
    while (this.requested && isActive()) {
      this.requested = false
      // A missing picture is no failure the user should hear of: the next run tries again.
      await this.drawAll((card) => {
        drawn.add(card)
        report()
      }).catch(() => undefined)
      report(true)
    }
    this.running = undefined
  }

  private async drawAll(drawn: (cardId: string) => void) {
    const { isActive, awaited = () => [], failed } = this.host
    const skip: string[] = []
    for (;;) {
      const first = awaited()
      const targets = await this.host.local<ThumbnailTarget[]>({ type: 'pending', skip, first })
      if (!targets.length) return
      for (const target of targets) {
        if (!isActive()) return
        // The learner has scrolled on: other cards are in sight now.
        if (!first.includes(target.cardId) && awaited().some((id) => !first.includes(id))) break
        try {
          await this.save(target)
          drawn(target.cardId)
        } catch {
          skip.push(`${target.kind}:${target.id}`)
          failed?.(target.cardId)
        }
      }
    }
  }
}
