// The whole stand-in service in memory: put together from its subjects, one file each.
import * as ai from './ai.mjs'
import * as exported from './exports.mjs'
import * as learning from './learning.mjs'
import * as programs from './programs.mjs'
import * as updates from './updates.mjs'

const subjects = [learning, programs, ai, exported, updates]
const gather = (name) => Object.assign({}, ...subjects.map((subject) => subject[name] ?? {}))

export const routes = subjects.flatMap((subject) => subject.routes ?? [])
/** Kind of an envelope → what it does: see push.mjs. */
export const kinds = gather('kinds')
export const actions = gather('actions')

/** Tells every subject that exports a hook of that name. */
const tell = (name) => (...args) => {
  for (const subject of subjects) subject.hooks?.[name]?.(...args)
}
export const hooks = {
  /** (workspace, entity, before): an entity got a new version; `before` is undefined for a new one. */
  recorded: tell('recorded'),
  /** (workspace, cardId, bundle): a device sent a card; the bundle has its final ids and still the inactive quizzes. */
  cardReceived: tell('cardReceived'),
}

export class Service {
  constructor() {
    /** What `server.do.set({…})` changes. */
    this.settings = {
      pageSize: 100,
      projections: { card: 1, deck: 1, folder: 1, route: 1 },
      capabilities: { localReviewImport: 1, localStudyImport: 1, localTestImport: 1, workspaceCardLinks: 1 },
      canonicalImages: false,
      renderThumbnails: false,
      renameResultRoutes: false,
      leaseSeconds: 604_800,
      clock: 0,
    }
    this.generation = 1
    this.users = new Map()
    this.sessions = new Map()
    /** Address of this server, once it listens. */
    this.origin = ''
  }

  /** Whole seconds. Everything that depends on the time asks here. */
  now() {
    return Math.floor(Date.now() / 1000) + this.settings.clock
  }
}
