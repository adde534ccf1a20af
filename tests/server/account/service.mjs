// The whole stand-in service in memory: put together from its subjects, one file each.
import * as ai from './ai.mjs'
import * as exported from './exports.mjs'
import * as learning from './learning.mjs'
import * as programs from './programs.mjs'
import * as account from './account.mjs'
import * as assets from './assets.mjs'
import * as faults from './faults.mjs'
import * as downloads from './downloads.mjs'
import * as library from './library.mjs'
import * as push from './push.mjs'
import * as material from './material.mjs'
import * as sessions from './sessions.mjs'
import * as snapshots from './snapshots.mjs'
import * as updates from './updates.mjs'
import { newId } from './ids.mjs'
import { Workspace } from './workspace.mjs'

const subjects = [
  ...[sessions, account, push, material, snapshots, assets, library, downloads, faults],
  ...[learning, programs, ai, exported, updates],
]
const gather = (name) => Object.assign({}, ...subjects.map((subject) => subject[name] ?? {}))

export const routes = subjects.flatMap((subject) => subject.routes ?? [])
/** Kind of an envelope → what it does: see push.mjs. */
export const kinds = gather('kinds')
/** What `server.do` offers. */
export const actions = gather('actions')

/** Tells every subject that exports a hook of that name. */
const tell =
  (name) =>
  (...args) => {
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
      /** Bytes that devices may download; null: by the plan. */
      downloadQuota: null,
      clock: 0,
    }
    this.generation = 1
    /** By id. */
    this.users = new Map()
    /** Device sessions by device id, ended ones too: a revoked device has to learn why. */
    this.sessions = new Map()
    /** Every token ever issued. */
    this.refreshTokens = new Map()
    this.accessTokens = new Map()
    /** Bytes of images by their SHA-256. */
    this.images = new Map()
    /** What devices are reading page by page, by token: see frozen.mjs. */
    this.frozen = new Map()
    this.lastToken = 0
    /** Address of this server, once it listens. */
    this.origin = ''
    Object.assign(this, { hooks, kinds, actions })
    /** Decks everybody may read are kept as the workspace of somebody who never signs in. */
    this.catalog = new Workspace(newId(), 'Каталог', this)
    this.catalogOwner = { workspace: this.catalog }
    actions.user(this, 'anna@example.org', 'secret', { id: '01JG0000000000000000000A01', name: 'Анна' })
  }

  /** A user by e-mail address or id. */
  user(name) {
    if (name === this.catalogOwner) return name
    const user = this.users.get(name) ?? [...this.users.values()].find(({ email }) => email === name.toLowerCase())
    if (!user) throw new Error(`nobody is called ${name}`)
    return user
  }

  /** Where a workspace is now. */
  cursor(workspace) {
    return `g${this.generation}:${workspace.sequence}`
  }

  /** Whole seconds. Everything that depends on the time asks here. */
  now() {
    return Math.floor(Date.now() / 1000) + this.settings.clock
  }
}
