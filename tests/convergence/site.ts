import type { Server } from '../server/server.mjs'
import type { Chance } from './random'

/**
 * What happens on the server itself: the user edits on the web site, decks are withdrawn and given back, and images are
 * lost and found.
 */
export class Site {
  private count = 0
  private readonly withdrawn = new Set<string>()

  constructor(
    private readonly chance: Chance,
    private readonly server: Server,
    private readonly email: string,
  ) {}

  async any(): Promise<string> {
    const { chance } = this
    const { entities } = this.server.do.state!(this.email) as { entities: any[] }
    const living = entities.filter(({ action, deckId }) => action === 'upsert' && !this.withdrawn.has(deckId))
    const [cards, decks] = ['card', 'deck'].map((kind) => living.filter((entity) => entity.kind === kind)) as [
      any[],
      any[],
    ]
    if (this.withdrawn.size && chance.happens(0.3)) return this.returnDecks()
    if (chance.happens(0.1)) return this.images(chance.happens(0.5))
    if (chance.happens(0.15))
      return this.plan(chance.pick([{}, { limits: { personal_cards: 0 } }, { canCreate: false }]))
    if (decks.length && chance.happens(0.1)) return this.withdraw(chance.pick(decks).id)
    if (cards.length && chance.happens(0.7)) {
      const { id, data } = chance.pick(cards)
      const bundle = structuredClone(data.bundle)
      if (chance.happens(0.5)) bundle.title = this.title('Карточка')
      else
        bundle.document.nodes.push({ id: chance.id(), type: 'text', content: { format: 'html', html: this.title('') } })
      return this.change('card', id, 'update', { bundle, assetRefs: data.assetRefs })
    }
    if (!decks.length) return 'nothing there'
    const { id, data } = chance.pick(decks)
    if (data.cardIds) return this.change('deck', id, 'membership', { cardIds: data.cardIds.slice(1) })
    return this.change('deck', id, 'update', { ...data, title: this.title('Колода') })
  }

  returnDecks() {
    for (const deck of this.withdrawn) this.server.do.restore!(this.email, deck)
    this.withdrawn.clear()
    return 'decks are given back'
  }

  /** Loses the images of all cards, or brings them back. */
  images(lost: boolean) {
    this.server.do.loseUsedImages!(this.email, lost)
    return lost ? 'images are lost' : 'images are found'
  }

  /** The user's plan changes; without changes it allows everything. */
  plan(changes = {}) {
    this.server.do.plan!(this.email, { limits: null, canCreate: true, ...changes })
    return `the plan is now ${JSON.stringify(changes)}`
  }

  private withdraw(deck: string) {
    this.server.do.withdraw!(this.email, deck, this.chance.pick(['blocked', 'deleted']))
    this.withdrawn.add(deck)
    return `withdraws ${deck}`
  }

  private title = (what: string) => `${what} сайта ${++this.count}`

  private async change(kind: string, id: string, action: string, payload: object) {
    await this.server.do.change!(this.email, kind, id, action, payload)
    return `${action} ${kind} ${id}`
  }
}
