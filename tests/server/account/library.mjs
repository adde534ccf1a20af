// The list of decks an account may study: its own ones and those of the catalog.
import { newId } from './ids.mjs'
import { Refusal } from './routing.mjs'

const PAGE = 50
const count = (cards, name) => cards.reduce((sum, { data }) => sum + data.bundle[name].length, 0)

/** The cards of a deck, or those a selection names. */
export function cardsIn(workspace, deck) {
  if (deck.data.kind !== 'selection') return workspace.all('card', deck.id)
  return deck.data.cardIds.map((id) => workspace.living('card', id)).filter(Boolean)
}

function entry(workspace, deck) {
  const { data } = deck
  const own = data.editable
  const isSelection = data.kind === 'selection'
  const cards = cardsIn(workspace, deck)
  return {
    id: deck.id,
    line_id: data.lineId,
    kind: data.kind,
    // Whoever may study a deck of the catalog has acquired it.
    type: 'workspace',
    purchase_id: own ? null : `purchase of ${deck.id}`,
    title: data.title,
    description: data.description,
    folder_id: data.folderId,
    cards_count: cards.length,
    recall_items_count: count(cards, 'recallItems'),
    quizzes_count: count(cards, 'quizzes'),
    created_at: new Date(data.createdAt * 1000).toISOString(),
    source_version_label: data.archive?.versionLabel ?? null,
    capabilities: {
      ...{ view: true, study: true, test: true, review: true, print: true },
      archive_export: own,
      edit_metadata: own,
      create_card: own && !isSelection,
      manage_custom_routes: own,
      move_to_folder: own,
      delete: own,
      submit_to_marketplace: false,
      marketplace: !own,
      manage_card_refs: own && isSelection,
    },
  }
}

const visible = (workspace) =>
  [...workspace.all('deck'), ...workspace.service.catalog.all('deck')].filter(({ id }) => !workspace.withdrawn.has(id))

function library({ service, workspace, query }) {
  // The walk through the pages holds as long as the material does.
  const cursor = `l${workspace.log.at(-1)?.revision ?? 0}.${service.catalog.sequence}`
  if ((query.get('cursor') ?? cursor) !== cursor) throw new Refusal(410)
  const offset = Number(query.get('offset')) || 0
  const all = visible(workspace)
  const page = all.slice(offset, offset + PAGE)
  const end = offset + page.length
  return {
    data: page.map((deck) => entry(workspace, deck)),
    downloadable: page.map(({ id }) => id),
    denied: [],
    position: workspace.sequence,
    nextCursor: end < all.length ? cursor : null,
    offset: end,
  }
}

function access({ workspace, body }) {
  const known = new Set(visible(workspace).map(({ id }) => id))
  return { denied: (body.ids ?? []).filter((id) => !known.has(id.toUpperCase())), position: workspace.sequence }
}

export const routes = [
  ['GET /sync/library', library],
  ['POST /sync/library/access', access],
  [
    'GET /sync/downloads',
    ({ workspace }) => ({
      data: visible(workspace).map(({ id, data }) => ({ id, title: data.title })),
      nextCursor: null,
    }),
  ],
]

/** An edit of the catalog, as `change` makes it for a user. */
async function catalogChange(service, kind, id, action, payload) {
  await service.actions.change(service, service.catalogOwner, kind, id, action, payload)
  if (kind === 'deck' && action === 'create') service.catalog.living('deck', id).data.editable = false
  // Devices compare numbers of the catalog with those of the workspace.
  for (const { workspace } of service.users.values()) {
    workspace.sequence = Math.max(workspace.sequence, service.catalog.sequence)
  }
}

export const actions = {
  catalogChange,
  /**
   * Puts a deck into everybody's catalog: {id?, title, description?, cards: [{id?, title, …members of a bundle}]}.
   * Images: `assetRefs` of a card with their `base64`.
   */
  async catalogDeck(service, { id = newId(), title, description = null, cards = [] }) {
    await catalogChange(service, 'deck', id, 'create', { deckKind: 'deck', lineId: newId(), title, description })
    for (const { id: cardId = newId(), assetRefs = [], ...bundle } of cards) {
      const empty = { assets: [], recallItems: [], quizzes: [], links: [], meta: { tags: [] } }
      const payload = { bundle: { ...empty, ...bundle, id: cardId, deckId: id }, assetRefs }
      await catalogChange(service, 'card', cardId, 'create', payload)
    }
    return id
  },
}
