// What people did, as the library took it, to be looked for in the end. Nothing of it may be gone unless somebody who
// saw it removed or replaced it, or chose another version.
import type { LocalDevice, Witness } from './device'

export interface Entity {
  kind: string
  id: string
  deckId: string
  data: any
}

/** One thing that can be changed by itself: a field of an entity, or an item of a list. */
interface Part {
  value: string
  /** Another entity that it names: with that it goes, too. */
  names?: string | null
  /** Whether a copy of the card may hold it instead. */
  copied?: boolean
}
type Parts = Map<string, Part>

interface Written extends Part {
  at: number
  /** Somebody who saw it replaced or removed it. */
  gone: boolean
}

/** Of a device's links between cards only the text counts: it depends on what the server can show. */
const plain = (html: string) => html.replace(/<[^>]*>/g, ' ').replace(/\s+/g, ' ')
const copyMark = / \(локальная копия\)$/

function nodeText({ type, content, assetId }: any): string {
  return type === 'text' ? plain(content.html) : `${type} ${assetId ?? ''}`
}

const describe: Record<string, (entity: Entity, add: (slot: string, part: Part) => void) => void> = {
  folder({ data }, add) {
    add('title', { value: data.title })
    add('folder', { value: String(data.parentId), names: data.parentId })
  },
  deck({ data }, add) {
    add('title', { value: data.title, copied: Boolean(data.cardIds?.length) })
    add('description', { value: String(data.description) })
    add('folder', { value: String(data.folderId), names: data.folderId })
    add('cover', { value: String(data.coverCardId), names: data.coverCardId })
    for (const card of data.cardIds ?? []) add(`card ${card}`, { value: 'listed', names: card })
  },
  card({ data: { bundle } }, add) {
    const copied = true
    add('title', { value: bundle.title.replace(copyMark, ''), copied })
    for (const field of ['description', 'assignment']) add(field, { value: bundle[field] ?? '', copied })
    add('tags', { value: [...bundle.meta.tags].sort().join() })
    for (const node of bundle.document.nodes) add(`block ${node.id}`, { value: nodeText(node), copied })
    for (const { prompt, isActive } of [...bundle.recallItems, ...bundle.quizzes]) {
      if (isActive !== false) add(`question ${prompt}`, { value: prompt, copied })
    }
  },
  route({ deckId, data }, add) {
    const text = (value: string) => ({ value, names: deckId, copied: !data.isDefault })
    add('title', text(data.title))
    add('quizzes', { value: data.quizPolicy })
    const sections = data.sections ?? []
    for (const { id, title } of sections) add(`section ${id}`, text(title))
    for (const { cardId } of [...sections.flatMap(({ items }: any) => items), ...(data.unsectionedItems ?? [])]) {
      add(`card ${cardId}`, { value: 'listed', names: cardId })
    }
  },
}

function partsOf(entities: Entity[]): Parts {
  const parts: Parts = new Map()
  for (const entity of entities) {
    describe[entity.kind]!(entity, (slot, part) => parts.set(`${entity.kind} ${entity.id} ${slot}`, part))
  }
  return parts
}

/** The library's own rows in the form that the server keeps. */
async function held(device: LocalDevice): Promise<Entity[]> {
  const rows = await device.rows(`
    SELECT json_array('folder',id,id,json_object('title',title,'parentId',parent_id)) FROM local_folders
    UNION ALL SELECT json_array('deck',id,id,json_object('title',title,'description',description,
      'folderId',folder_id,'coverCardId',cover_card_id,'cardIds',json((SELECT json_group_array(card_id)
        FROM local_card_refs r WHERE r.scope=d.scope AND r.deck_id=d.id)))) FROM local_decks d
    UNION ALL SELECT json_array('card',id,deck_id,json_object('bundle',json(bundle))) FROM local_cards
    UNION ALL SELECT json_array('route',id,deck_id,json(structure)) FROM local_routes`)
  return rows.map(([kind, id, deckId, data]) => ({ kind, id, deckId, data }))
}

/** What the device knows of the server's. */
const received = (device: LocalDevice): Promise<Entity[]> =>
  device.rows("SELECT canonical_json FROM local_server_shadows WHERE canonical_json->>'$.action'='upsert'")

/** What the server has of the learning. */
interface ServerLearning {
  /** [device, number] of each. */
  ratings: string[][]
  /** Answers and opened cards. */
  steps: string[]
}

interface Learned {
  /** What the server names it by. */
  id: string
  /** The rating, run or test that it is a part of. */
  of: string
  card: string
  /** What stays the same when it is sent as a part of another run. */
  mark?: string
}

const opened = ({ cardId, openedAt }: any) => `${cardId} ${openedAt}`

export class Memory implements Witness {
  private time = 0
  private readonly written = new Map<string, Map<string, Written>>()
  /** Texts that somebody removed, from whatever copy. */
  private readonly removed = new Set<string>()
  private readonly learned = new Map<string, Learned>()
  /** Study runs that were begun anew before their end. */
  private readonly restarted = new Set<string>()
  private readonly sentAsWhole = new Set<string>()
  private readonly refused = new Map<string, string>()

  stored({ type, basis, change }: any) {
    const learn = (id: string, of: string, card: string, mark?: string) => this.learned.set(id, { id, of, card, mark })
    if (type === 'commit') {
      const id = `${basis.deviceId} ${basis.deviceSequence}`
      learn(id, id, basis.item.cardId)
    }
    if (type === 'commit_study' || type === 'commit_test') {
      const { items = [], attempts = [] } = change.state
      for (const item of items) if (item.openedAt) learn(item.id, change.id, item.cardId, opened(item))
      for (const { id, confirmation, definition } of [...attempts, ...items.flatMap((item: any) => item.attempts)]) {
        if (confirmation) learn(id, change.id, definition.card.id, confirmation.id)
      }
    }
    if (type === 'commit_study' && change.action === 'create') this.restarted.add(change.payload.expectedActiveId)
  }

  answered({ id, kind, action, payload }: any, { status, code }: any) {
    // The server makes the cover of an imported deck its cover, whatever was chosen elsewhere before that card came.
    if (payload.archiveCover && status === 'applied') {
      for (const cover of this.written.get(`deck ${payload.bundle.deckId} cover`)?.values() ?? []) cover.gone = true
    }
    if (action === 'import' && status === 'applied') {
      const { items = [], attempts = [] } = payload
      for (const item of items) this.sentAsWhole.add(opened(item))
      for (const { confirmation } of [...attempts, ...items.flatMap((item: any) => item.attempts)]) {
        if (confirmation) this.sentAsWhole.add(confirmation.id)
      }
    }
    if (status !== 'rejected' && status !== 'conflict') return
    this.refused.set(kind === 'review_event' ? `${payload.deviceId} ${payload.deviceSequence}` : id, code)
  }

  private missingLearning(there: Set<string>, { ratings, steps }: ServerLearning) {
    const kept = [...ratings.map(([device, number]) => `${device} ${Number(number)}`), ...steps]
    const twice = kept.filter((id, at) => kept.indexOf(id) !== at).map((id) => `${id} counts twice`)
    const known = new Set(kept)
    const lostOnPurpose = ({ of, card }: Learned) =>
      // The question is gone, and nothing is left to count it for.
      !there.has(card) ||
      // A rating tells how well one wording is remembered: the server takes none for another, or for a removed one.
      this.refused.get(of) === 'review_question_changed' ||
      // The learner gave that run up, and it isn't sent as a whole.
      this.restarted.has(of)
    const lost = [...this.learned.values()].filter(
      (each) => !known.has(each.id) && !this.sentAsWhole.has(each.mark ?? '') && !lostOnPurpose(each),
    )
    return [...twice, ...lost.map(({ id, of }) => `learned, but gone: ${id} of ${of} ${this.refused.get(of) ?? ''}`)]
  }

  private note(before: Parts[], after: Parts, brought: Parts = new Map()) {
    this.time++
    const texts = new Set([...after.values()].map(({ value }) => value))
    for (const { value, copied } of before.flatMap((parts) => [...parts.values()])) {
      if (copied && !texts.has(value)) this.removed.add(value)
    }
    const slots = new Set([...before.flatMap((parts) => [...parts.keys()]), ...after.keys()])
    for (const slot of slots) {
      const now = after.get(slot)
      const seen = before.flatMap((parts) => parts.get(slot) ?? [])
      const values = this.written.get(slot) ?? new Map<string, Written>()
      this.written.set(slot, values)
      for (const { value } of seen) {
        const known = values.get(value)
        if (known && value !== now?.value) known.gone = true
      }
      if (now && ![...seen, brought.get(slot)].some((each) => each?.value === now.value)) {
        values.set(now.value, { gone: false, ...values.get(now.value), ...now, at: this.time })
      }
    }
  }

  /**
   * Remembers what a person's act changes on a device. `seen`: what else they were shown and decided about. An act that
   * broke off may have been stored as well.
   */
  async during<T>(device: LocalDevice, act: () => Promise<T>, seen: Entity[] = []): Promise<T> {
    const before = partsOf(await device.undisturbed(() => held(device)))
    // With the server's version of a deck its contents come back, which nobody wrote here.
    const brought = seen.length ? partsOf(await device.undisturbed(() => received(device))) : undefined
    try {
      return await act()
    } finally {
      this.note([before, partsOf(seen)], partsOf(await device.undisturbed(() => held(device))), brought)
    }
  }

  /** The same for what is changed on the server itself. */
  async onServer<T>(entities: () => Entity[], act: () => Promise<T>): Promise<T> {
    const before = partsOf(entities())
    const done = await act()
    this.note([before], partsOf(entities()))
    return done
  }

  /** What is missing in the end, in the server's entities and, if it matters, in its learning. */
  missing(entities: (Entity & { action: string })[], learning?: ServerLearning): string[] {
    const living = entities.filter(({ action }) => action === 'upsert')
    const there = new Set(living.map(({ id }) => id))
    const now = partsOf(living)
    const copies = new Set([...now.values()].map(({ value }) => value))
    // Two devices may have moved two folders into each other: then the later move goes to the root, and stays there also
    // when the earlier one is taken back.
    const wasInside = (id: string, folder: string, passed = new Set<string>()): boolean => {
      if (id === folder || passed.has(id)) return id === folder
      passed.add(id)
      return [...(this.written.get(`folder ${id} folder`)?.keys() ?? [])].some((each) =>
        wasInside(each, folder, passed),
      )
    }
    // Tags are too few to tell by them whether a copy of the card has them.
    const cards = entities.filter(({ kind, data }) => kind === 'card' && data)
    const hasCopy = (card: string) => {
      const titles = this.written.get(`card ${card} title`)
      return cards.some(({ id, data }) => id !== card && titles?.has(data.bundle.title.replace(copyMark, '')))
    }
    const lost = learning ? this.missingLearning(there, learning) : []
    for (const [slot, values] of this.written) {
      const kept = now.get(slot)
      for (const { value, names, copied, gone, at } of values.values()) {
        // Of something deleted only what somebody wrote is worth a copy.
        if (!copied && !there.has(slot.split(' ')[1]!)) continue
        if (gone || kept?.value === value) continue
        // Nothing named: what was named may have been deleted.
        if (
          names === null ||
          (names && !there.has(names)) ||
          (copied && (copies.has(value) || this.removed.has(value)))
        )
          continue
        if (slot.startsWith('card ') && slot.endsWith(' tags') && hasCopy(slot.split(' ')[1]!)) continue
        if (slot.startsWith('folder ') && names && wasInside(names, slot.split(' ')[1]!)) continue
        // Of a card's field that two devices changed, the version that surely is the later one stays.
        const stayed = kept ? [values.get(kept.value)] : [...values.values()]
        if (slot.startsWith('card ') && stayed.some((other) => other && other.at > at)) continue
        lost.push(`${slot} was ${value}, and is ${kept?.value}`)
      }
    }
    return lost
  }
}
