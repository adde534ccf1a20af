// How devices read a workspace: what changed since they last asked, or everything at once.
import { freeze, frozenPage } from './frozen.mjs'
import { Refusal } from './routing.mjs'
import { recordOf } from './workspace.mjs'

const KINDS = ['folder', 'deck', 'card', 'route']

/** Refuses a cursor that can't be continued from. @returns {number} */
export function readCursor(service, workspace, cursor) {
  const [, generation, number] = /^g(\d+):(\d+)$/.exec(cursor ?? '') ?? []
  const known = Number(generation) === service.generation && number >= workspace.oldest && number <= workspace.sequence
  if (!known) throw new Refusal(410)
  return Number(number)
}

function pull({ service, workspace, user, query }) {
  const cursor = query.get('cursor')
  const after = readCursor(service, workspace, cursor)
  const limit = Math.min(Number(query.get('limit')) || 10, 100)
  const news = workspace.log.filter(({ revision }) => revision > after)
  const changes = news.slice(0, limit).map(recordOf)
  return {
    cursor: changes.length > 0 ? `g${service.generation}:${changes.at(-1).revision}` : cursor,
    hasMore: news.length > changes.length,
    changes,
    learningPosition: workspace.learningPosition,
    reviewPosition: workspace.reviewPosition,
    reviewVersions: { algorithm: 1, parameters: 1, eligibility: true },
    learningHistoryAccess: {
      extendedHistory: user.extendedHistory,
      latestId: workspace.latestTest?.id ?? null,
      latestCompletedAt: workspace.latestTest?.completedAt ?? null,
    },
  }
}

/** Parents before their children. */
function foldersInOrder(folders) {
  const level = (folder) => {
    let depth = 0
    for (let at = folder; at?.data.parentId; depth++) at = folders.find(({ id }) => id === at.data.parentId)
    return depth
  }
  return folders
    .map((folder) => [level(folder), folder])
    .sort(([a], [b]) => a - b)
    .map(([, folder]) => folder)
}

/** The newest version of everything, so ordered that nothing names what comes later. */
function everything(workspace, kinds) {
  const withdrawn = ({ deckId }) => workspace.withdrawn.get(deckId)
  const living = KINDS.flatMap((kind) => {
    const all = workspace.all(kind)
    if (kind === 'folder') return foldersInOrder(all)
    // The access record has a higher number: with it the deck would stay hidden after its return.
    return kind === 'deck'
      ? all.map((deck) => (withdrawn(deck) ? { ...deck, action: withdrawn(deck) } : deck))
      : all.filter((entity) => !withdrawn(entity))
  })
  // Devices don't miss what a snapshot lacks: they have to be told what is gone.
  const gone = [...workspace.entities.values()].filter(({ action }) => action === 'deleted')
  return [...living, ...gone].filter(({ kind }) => kinds.includes(kind)).map(recordOf)
}

const reader = (session) => `workspace as ${session.id} reads it`

function begin({ service, workspace, session }, projectionScope) {
  const scope = projectionScope ? KINDS.filter((kind) => projectionScope.includes(kind)) : KINDS
  const head = { cursor: service.cursor(workspace), scope }
  return freeze(service, reader(session), everything(workspace, scope), head)
}

function bootstrap(context) {
  const { service, session, body } = context
  if (body.protocolVersion !== 1) throw new Refusal(426)
  const { capabilities, projections, pageSize } = service.settings
  if (body.generationOnly) {
    return { protocolVersion: 1, generation: `g${service.generation}`, capabilities, projections }
  }
  const snapshotToken = body.snapshotToken ?? begin(context, body.projectionScope)
  const { head, page, offset, hasMore } = frozenPage(service, reader(session), snapshotToken, body.offset, pageSize)
  return { protocolVersion: 1, snapshotToken, ...head, offset, hasMore, projections, changes: page }
}

/** Ends the full snapshots a device is reading. */
export function endSnapshots(service, session) {
  for (const [token, { owner, head }] of service.frozen) {
    if (owner === reader(session) && head.scope === KINDS) service.frozen.delete(token)
  }
}

export const routes = [
  ['GET /sync/pull', pull],
  ['POST /sync/bootstrap', bootstrap],
]

export const actions = {
  expireSnapshots: (service) => service.frozen.clear(),
  expireCursors(service) {
    // With a number of their own: else the next snapshot's cursor would be expired as well.
    for (const { workspace } of service.users.values()) workspace.oldest = workspace.next()
  },
}
