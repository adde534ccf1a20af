// A workspace: its entities, the log that devices pull, and the one counter all numbers in it come from.
import { hooks } from './service.mjs'

/**
 * @typedef {object} Entity
 * @property {'folder' | 'deck' | 'card' | 'route'} kind
 * @property {string} id
 * @property {string} deckId  of a deck or folder: its own id
 * @property {'upsert' | 'deleted'} action
 * @property {number} revision  number of its newest record
 * @property {number} edited  number of the newest change of the entity itself: only this one can conflict
 * @property {number} recordedAt  seconds
 * @property {any} data  as devices get it; kept after a deletion
 */

export class Workspace {
  constructor(id, name, service) {
    Object.assign(this, { id, name, service })
    /** Devices compare revisions, positions and cursors with each other: they all are numbers of this counter. */
    this.sequence = 0
    /** Newest number that touched learning records or the material of a route; the same for reviews. */
    this.learningPosition = 0
    this.reviewPosition = 0
    /** @type {Map<string, Entity>} */
    this.entities = new Map()
    /** Change records by number, each as it was then. */
    this.log = []
    /** Kept answers to pushes, by operation. */
    this.receipts = new Map()
    /** Withdrawn decks: id → 'blocked' or 'deleted'. */
    this.withdrawn = new Map()
    /** For learning.mjs and programs.mjs, each under a member of its own. */
    this.learning = {}
    this.programs = {}
  }

  /** Takes the next number, for a change that no record tells of. */
  next() {
    return ++this.sequence
  }

  /** Takes a number for a change of learning records (runs, tests, progress). */
  touchLearning() {
    this.learningPosition = this.reviewPosition = this.next()
    return this.sequence
  }

  /** Takes a number for a change of review records. */
  touchReview() {
    this.reviewPosition = this.next()
    return this.sequence
  }

  /** @returns {Entity | undefined} also when deleted */
  get(kind, id) {
    return this.entities.get(`${kind} ${id}`)
  }

  /** @returns {Entity | undefined} */
  living(kind, id) {
    const entity = this.get(kind, id)
    return entity?.action === 'upsert' ? entity : undefined
  }

  /** Living entities of a kind, in the order of their creation. @returns {Entity[]} */
  all(kind, deckId) {
    return [...this.entities.values()].filter(
      (entity) => entity.kind === kind && entity.action === 'upsert' && (!deckId || entity.deckId === deckId),
    )
  }

  /**
   * Writes a new version of an entity: `change` = {kind, id, deckId, action, data}. A side effect of another entity's
   * change (`aside`) leaves `edited`, so that edits made offline meanwhile don't conflict with it.
   */
  record(change, { aside = false } = {}) {
    const before = this.get(change.kind, change.id)
    const revision = this.next()
    const data = change.data ?? before?.data
    const edited = aside && before ? before.edited : revision
    const entity = { ...change, data, revision, edited, recordedAt: this.service.now() }
    this.entities.set(`${change.kind} ${change.id}`, entity)
    this.log.push(recordOf(entity))
    // The subject of learning decides which runs a change interrupts.
    hooks.recorded(this, entity, before)
    return entity
  }
}

/** What devices get of an entity. */
export function recordOf({ kind, id, deckId, action, revision, data }) {
  const record = { kind, id, deckId, action, revision, projectionVersion: 1 }
  return action === 'upsert' ? { ...record, data: structuredClone(data) } : record
}
