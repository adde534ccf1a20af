// A workspace: its entities, the log that devices pull, and the one counter all numbers in it come from.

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
    /** Every version there was, by number. Data is never changed in place: versions share what they have in common. */
    this.log = []
    /** Kept answers to pushes, by operation. */
    this.receipts = new Map()
    /** Withdrawn decks: id → 'blocked' or 'deleted'. */
    this.withdrawn = new Map()
    /** Images by their id: {assetId, bytesHash, mimeType, byteCount}. */
    this.images = new Map()
    /** Card → the server's ids of its questions and answers, by the keys the devices gave them. */
    this.questionIds = new Map()
    /** Default routes that came with their deck; a device's own default route takes their place. */
    this.automaticRoutes = new Set()
    /** Cursors below it are no longer known. */
    this.oldest = 0
    /** For learning.mjs: the newest completed test, {id, completedAt}. */
    this.latestTest = null
    this.turn = Promise.resolve()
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

  /** An entity of this workspace, deleted or not. @returns {Entity | undefined} */
  own(kind, id) {
    return this.entities.get(`${kind} ${String(id).toUpperCase()}`)
  }

  /** An entity of this workspace or of the catalog, deleted or not. @returns {Entity | undefined} */
  get(kind, id) {
    return this.own(kind, id) ?? this.service.catalog.own(kind, id)
  }

  /** @returns {Entity | undefined} */
  living(kind, id) {
    const entity = this.get(kind, id)
    return entity?.action === 'upsert' ? entity : undefined
  }

  /** Living entities of the workspace, or of one deck (also of the catalog), oldest first. @returns {Entity[]} */
  all(kind, deckId) {
    const { catalog } = this.service
    const home = deckId && !this.own('deck', deckId) && catalog.own('deck', deckId) ? catalog : this
    return [...home.entities.values()].filter(
      (entity) => entity.kind === kind && entity.action === 'upsert' && (!deckId || entity.deckId === deckId),
    )
  }

  /** Does asynchronous work when all earlier such work is done. */
  inTurn(work) {
    const result = this.turn.then(work)
    this.turn = result.catch(() => {})
    return result
  }

  /**
   * Writes a new version of an entity: `change` = {kind, id, deckId, action, data}. A side effect of another entity's
   * change (`aside`) leaves `edited`, so that edits made offline meanwhile don't conflict with it. `learning`: the
   * device says that it changes what is learned.
   */
  record(change, { aside = false, learning = false } = {}) {
    const before = this.own(change.kind, change.id)
    const revision = this.next()
    const data = change.data ?? before?.data
    const edited = aside && before ? before.edited : revision
    const { kind, id, deckId, action } = change
    const entity = { kind, id, deckId, action, revision, edited, recordedAt: this.service.now(), data }
    this.entities.set(`${kind} ${id.toUpperCase()}`, entity)
    this.log.push(entity)
    if (learning) this.learningPosition = this.reviewPosition = revision
    // The subject of learning knows what the change means to it: positions, runs that end.
    this.service.hooks.recorded(this, entity, before)
    return entity
  }

  /** Changes members of an entity's data as a side effect. */
  amend(entity, data) {
    return this.record({ ...entity, data: { ...entity.data, ...data } }, { aside: true })
  }

  remove(entity) {
    return this.record({ ...entity, action: 'deleted' })
  }
}

/** What devices get of an entity. */
export function recordOf({ kind, id, deckId, action, revision, data }) {
  const record = { kind, id, deckId, action, revision, projectionVersion: 1 }
  return action === 'upsert' ? { ...record, data } : record
}
