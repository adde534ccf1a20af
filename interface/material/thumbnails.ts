import type { Identity } from '@/desktop/bridge'
import { localLibrary, renderThumbnail } from '@/desktop/bridge'

interface Target {
  kind: 'card' | 'deck'
  id: string
  cardId: string
  localRevision: number
}
interface Source {
  localRevision: number
  bundle: { assets?: { url?: string | null }[] }
}

/** Draws the missing pictures of cards and decks on this device, one at a time. */
export class LocalThumbnails {
  private running = false
  private requested = false

  constructor(
    private readonly identity: Identity,
    private readonly isActive: () => boolean,
    private readonly changed: (cardIds: string[]) => void,
  ) {}

  /** A call during a run asks for another one. */
  async refresh() {
    this.requested = true
    if (this.running) return
    this.running = true
    while (this.requested && this.isActive()) {
      this.requested = false
      const drawn = new Set<string>()
      // A missing picture is no failure the user should hear of: the next run tries again.
      await this.drawAll(drawn).catch(() => undefined)
      if (drawn.size && this.isActive()) this.changed([...drawn])
    }
    this.running = false
  }

  private request<T>(request: Record<string, unknown>) {
    return localLibrary<T>(this.identity, { type: 'thumbnails', request })
  }

  private async drawAll(drawn: Set<string>) {
    const skip: string[] = []
    for (;;) {
      const targets = await this.request<Target[]>({ type: 'pending', skip })
      if (!targets.length) return
      for (const target of targets) {
        if (!this.isActive()) return
        try {
          await this.draw(target)
          drawn.add(target.cardId)
        } catch {
          skip.push(`${target.kind}:${target.id}`)
        }
      }
    }
  }

  private async draw(target: Target) {
    const source = await this.request<Source>({ type: 'source', card: target.cardId })
    // Changed meanwhile, or an image has not arrived yet: the picture would be of something else.
    const incomplete = source.bundle.assets?.some(({ url }) => !url)
    if (source.localRevision !== target.localRevision || incomplete) throw new Error('card changed')
    const image = await renderThumbnail(source.bundle, target.kind === 'deck')
    if (this.isActive()) await this.request({ type: 'save', target, image })
  }
}
