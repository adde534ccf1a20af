import type { Thumbnail } from './types'

const BATCH = 60
const KEPT = 1000

type Send = <Answer>(command: Record<string, unknown>) => Promise<Answer>

/** The small images of cards and decks. */
export class LibraryPictures {
  private readonly known = new Map<string, Thumbnail>()
  private readonly failed = new Set<string>()
  /** Of the cards last asked for, those without a picture of their present state. */
  awaited: string[] = []

  constructor(
    private readonly send: Send,
    private readonly program?: string,
  ) {}

  async read(kind: 'card' | 'deck', ids: string[], program = this.program) {
    const found = new Map<string, Thumbnail>()
    const wanted = [...new Set(ids)]
    for (let start = 0; start < wanted.length; start += BATCH) {
      const answer = await this.send<Record<string, Thumbnail>>({
        type: 'thumbnails',
        request: { type: 'read_batch', kind, program, ids: wanted.slice(start, start + BATCH) },
      })
      for (const [id, thumbnail] of Object.entries(answer)) found.set(id, thumbnail)
    }
    return found
  }

  /** A long list is read again after many an edit: the picture of an unchanged card is not fetched twice. */
  async ofCards(cards: { id: string; localRevision: number }[]) {
    const pictures = new Map<string, Thumbnail>()
    for (const { id, localRevision } of cards) {
      const known = this.known.get(id)
      if (known?.version === localRevision) pictures.set(id, known)
    }
    const missing = cards.filter(({ id }) => !pictures.has(id))
    for (const [id, thumbnail] of await this.read(
      'card',
      missing.map(({ id }) => id),
    )) {
      pictures.set(id, thumbnail)
      if (thumbnail.status === 'ready') this.known.set(id, thumbnail)
    }
    this.awaited = missing.flatMap(({ id }) =>
      pictures.get(id)?.status === 'ready' || this.failed.has(id) ? [] : [id],
    )
    for (const id of this.awaited) if (!pictures.has(id)) pictures.set(id, { status: 'pending' } as Thumbnail)
    for (const id of this.known.keys()) {
      if (this.known.size <= KEPT) break
      this.known.delete(id)
    }
    return pictures
  }

  async ofProgram(programId: string, coverCardId?: string | null) {
    if (!coverCardId) return null
    return (await this.read('card', [coverCardId], programId)).get(coverCardId) ?? null
  }

  forget(cardIds: string[]) {
    for (const id of cardIds) {
      this.known.delete(id)
      this.failed.delete(id)
    }
  }

  /** Nothing is on its way for this card any more. */
  giveUp(cardId: string) {
    this.failed.add(cardId)
  }
}
