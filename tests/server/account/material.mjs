// Folders, decks, cards and routes as devices edit them. Side effects on other entities never conflict with edits made
// offline meanwhile: see Workspace.record.
import { acceptImages } from './assets.mjs'
import { newId } from './ids.mjs'
import { applied, conflict, rejected } from './push.mjs'

const text = (value) => (typeof value === 'string' ? value : null)
const unique = (list) => [...new Set(list)]
const sections = (route) => route.sections ?? []
export const routeItems = (route) => [...sections(route).flatMap(({ items }) => items), ...route.unsectionedItems]

/** Refuses what can't be done to the entity as it is now. */
function refuse({ workspace, envelope: { kind, id, action, baseRevision } }) {
  const entity = workspace.own(kind, id)
  if (action === 'create') return entity && conflict('already_exists')
  if (!entity) return rejected('missing')
  if (entity.action === 'deleted') return action === 'delete' ? applied(entity.revision) : conflict('deleted')
  return (baseRevision ?? 0) < entity.edited ? conflict('server_revision_changed') : undefined
}

/** A handler for each action, behind the checks they share. */
const edits = (handlers) => (push) =>
  refuse(push) ?? handlers[push.envelope.action]?.(push, push.envelope) ?? rejected('validation')

const neverSeen = (workspace, kind, ids) => ids.some((id) => !workspace.get(kind, id))

// Folders

function saveFolder({ workspace }, { id, payload }) {
  let parentId = text(payload.parentId)
  if (parentId && !workspace.own('folder', parentId)) return rejected('missing')
  // Two devices may have moved two folders into each other: then the later move goes to the root.
  for (let above = parentId; above; above = workspace.living('folder', above)?.data.parentId) {
    if (above === id) parentId = null
  }
  if (!workspace.living('folder', parentId)) parentId = null
  const data = { title: payload.title, parentId }
  return applied(workspace.record({ kind: 'folder', id, deckId: id, action: 'upsert', data }).revision)
}

function deleteFolder({ workspace }, { id }) {
  const tree = [id]
  for (const above of tree) {
    tree.push(...workspace.all('folder').flatMap((each) => (each.data.parentId === above ? [each.id] : [])))
  }
  for (const deck of workspace.all('deck').filter(({ data }) => tree.includes(data.folderId))) {
    workspace.amend(deck, { folderId: null })
  }
  for (const below of tree.slice(1).reverse()) workspace.remove(workspace.living('folder', below))
  return applied(workspace.remove(workspace.living('folder', id)).revision)
}

// Decks and selections

/** The folder and the cover an edit names, or null when they are gone. */
function placesOf(workspace, deckId, payload) {
  const folderId = text(payload.folderId)
  const cover = text(payload.coverCardId)
  if (neverSeen(workspace, 'folder', folderId ? [folderId] : [])) return null
  if (neverSeen(workspace, 'card', cover ? [cover] : [])) return null
  return {
    folderId: workspace.living('folder', folderId) ? folderId : null,
    ...('coverCardId' in payload && {
      coverCardId: workspace.living('card', cover)?.deckId === deckId ? cover : null,
    }),
  }
}

const livingCards = (workspace, ids) => unique(ids).filter((id) => workspace.living('card', id))
const newItems = (cardIds) => cardIds.map((cardId) => ({ id: newId(), cardId }))

function createDeck({ workspace, service }, { id, payload }) {
  const places = placesOf(workspace, id, payload)
  const cardIds = payload.cardIds ?? []
  const isSelection = payload.deckKind === 'selection'
  if (!places || (isSelection && neverSeen(workspace, 'card', cardIds))) return rejected('missing')
  const { archiveImport: archive, archivePublication, archiveSource } = payload
  const installed = workspace
    .all('deck')
    .find(
      ({ data }) =>
        archive &&
        data.lineId.toUpperCase() === payload.lineId.toUpperCase() &&
        data.archive?.versionLabel === archive.versionLabel,
    )
  if (installed) return rejected('deck_archive_already_installed', { installedDeck: { id: installed.id } })
  const data = {
    lineId: payload.lineId,
    title: payload.title,
    description: text(payload.description),
    kind: isSelection ? 'selection' : 'deck',
    folderId: places.folderId,
    createdAt: service.now(),
    coverCardId: places.coverCardId ?? null,
    editable: true,
    ...(isSelection && { cardIds: livingCards(workspace, cardIds) }),
    // What a deck file said is asked for again when the deck is saved as one.
    ...(archive && { archive }),
    ...(archivePublication && { archivePublication }),
    ...(archiveSource && { archiveSource }),
  }
  const deck = workspace.record({ kind: 'deck', id, deckId: id, action: 'upsert', data })
  const structure = {
    title: 'Все карточки',
    description: null,
    archiveKey: 'default',
    isDefault: true,
    quizPolicy: 'optional',
    sections: [],
    unsectionedItems: newItems(data.cardIds ?? []),
  }
  const route = { kind: 'route', id: newId(), deckId: id, action: 'upsert', data: structure }
  workspace.automaticRoutes.add(workspace.record(route).id)
  return applied(deck.revision)
}

function updateDeck({ workspace }, { id, payload }) {
  const places = placesOf(workspace, id, payload)
  if (!places) return rejected('missing')
  const deck = workspace.living('deck', id)
  const data = { ...deck.data, title: payload.title, description: text(payload.description), ...places }
  return applied(workspace.record({ ...deck, data }).revision)
}

function changeMembers({ workspace }, { id, payload }) {
  const deck = workspace.living('deck', id)
  if (deck.data.kind !== 'selection' || !Array.isArray(payload.cardIds)) return rejected('validation')
  if (neverSeen(workspace, 'card', payload.cardIds)) return rejected('missing')
  const cardIds = livingCards(workspace, payload.cardIds)
  const { revision } = workspace.record({ ...deck, data: { ...deck.data, cardIds } })
  const route = defaultRoute(workspace, id)
  if (route) {
    const kept = withoutCards(route.data, (cardId) => !cardIds.includes(cardId))
    const present = routeItems(kept).map(({ cardId }) => cardId)
    const added = newItems(cardIds.filter((cardId) => !present.includes(cardId)))
    workspace.amend(route, { ...kept, unsectionedItems: [...kept.unsectionedItems, ...added] })
  }
  return applied(revision)
}

function deleteDeck({ workspace }, { id }) {
  const { revision } = workspace.remove(workspace.living('deck', id))
  const cards = workspace.all('card', id)
  for (const entity of [...cards, ...workspace.all('route', id)]) workspace.remove(entity)
  forgetCards(workspace, new Set(cards.map((card) => card.id)))
  workspace.withdrawn.delete(id)
  return applied(revision)
}

// Cards

const defaultRoute = (workspace, deckId) => workspace.all('route', deckId).find(({ data }) => data.isDefault)

function withoutCards(route, isGone) {
  const keep = (items) => items.filter(({ cardId }) => !isGone(cardId))
  return {
    ...route,
    sections: sections(route).map((section) => ({ ...section, items: keep(section.items) })),
    unsectionedItems: keep(route.unsectionedItems),
  }
}

/** Takes deleted cards out of selections, covers and routes. */
function forgetCards(workspace, gone) {
  for (const deck of workspace.all('deck')) {
    const { cardIds, coverCardId } = deck.data
    if (gone.has(coverCardId)) workspace.amend(deck, { coverCardId: null })
    if (cardIds?.some((id) => gone.has(id))) {
      workspace.amend(workspace.living('deck', deck.id), { cardIds: cardIds.filter((id) => !gone.has(id)) })
    }
  }
  for (const route of workspace.all('route')) {
    if (routeItems(route.data).some(({ cardId }) => gone.has(cardId))) {
      workspace.amend(
        route,
        withoutCards(route.data, (id) => gone.has(id)),
      )
    }
  }
}

/**
 * A card as devices sent it, in the form it is kept: questions and answers have ids of the server, which the receipt
 * tells, and the switched-off ones are gone. Also serves the notes of programs.
 */
export function acceptCard({ service, workspace }, id, payload, before) {
  const known = workspace.questionIds.get(id) ?? new Map()
  workspace.questionIds.set(id, known)
  const assessmentMapping = {}
  const identify = ({ clientKey, serverId, ...item }) => {
    const key = text(clientKey)
    const itemId = serverId ?? (key === null ? item.id : known.get(key)) ?? newId()
    if (key !== null) {
      known.set(key, itemId)
      assessmentMapping[key] = itemId
    }
    return { ...item, id: itemId }
  }
  const sent = {
    ...payload.bundle,
    id,
    contentVersion: (before?.bundle.contentVersion ?? 0) + 1,
    meta: { ...payload.bundle.meta, source: 'api' },
    recallItems: (payload.bundle.recallItems ?? []).map(identify),
    quizzes: (payload.bundle.quizzes ?? []).map((quiz) => {
      const named = identify(quiz)
      return { ...named, items: (quiz.items ?? []).map(identify) }
    }),
  }
  service.hooks.cardReceived(workspace, id, sent)
  const isActive = (item) => item.isActive !== false
  const bundle = { ...sent, recallItems: sent.recallItems.filter(isActive), quizzes: sent.quizzes.filter(isActive) }
  const { assetRefs, assetMapping } = acceptImages(service, workspace, payload.assetRefs)
  return { bundle, assetRefs, extras: { contentVersion: bundle.contentVersion, assessmentMapping, assetMapping } }
}

const sameLinks = (a, b) => JSON.stringify(a.links ?? []) === JSON.stringify(b.links ?? [])

function createCard(push, { id, payload }) {
  const { workspace, service } = push
  const deckId = payload.bundle?.deckId
  const deck = workspace.own('deck', deckId)
  if (!deck) return rejected('missing')
  if (deck.action === 'deleted') return bury(workspace, { kind: 'card', id, deckId })
  if (deck.data.kind === 'selection') return rejected('validation')
  const siblings = [...workspace.entities.values()].filter((each) => each.kind === 'card' && each.deckId === deckId)
  const key = text(payload.archiveKey)
  const { bundle, assetRefs, extras } = acceptCard(push, id, payload)
  const card = workspace.record({
    ...{ kind: 'card', id, deckId, action: 'upsert' },
    data: {
      // A copied card brings the key of its original; a key may be there once in a deck.
      cardKey: key && !siblings.some(({ data }) => data?.cardKey === key) ? key : id,
      createdAt: service.now(),
      editorRevision: workspace.sequence + 1,
      linksVersion: 1,
      sortOrder: siblings.length,
      bundle,
      ...(payload.archiveQualityStatus && { archiveQualityStatus: payload.archiveQualityStatus }),
      assetRefs: assetRefs.map((image, at) => {
        const archiveKey = payload.archiveAssetKeys?.[payload.assetRefs[at].assetId]
        return archiveKey ? { ...image, archiveKey } : image
      }),
    },
  })
  if (payload.archiveCover === true) workspace.amend(deck, { coverCardId: id })
  const route = defaultRoute(workspace, deckId)
  const item = { id: newId(), cardId: id }
  workspace.amend(route, { unsectionedItems: [...route.data.unsectionedItems, item] })
  return applied(card.revision, { ...extras, defaultRoute: { routeId: route.id, routeItemId: item.id } })
}

function updateCard(push, { id, payload }) {
  const { workspace } = push
  const card = workspace.living('card', id)
  if (!payload.bundle) return rejected('validation')
  const { bundle, assetRefs, extras } = acceptCard(push, id, payload, card.data)
  bundle.deckId = card.deckId
  const data = {
    ...card.data,
    editorRevision: workspace.sequence + 1,
    linksVersion: card.data.linksVersion + (sameLinks(bundle, card.data.bundle) ? 0 : 1),
    bundle,
    assetRefs: assetRefs.map((image) => {
      const before = card.data.assetRefs.find(({ handle }) => handle === image.handle)
      return { ...before, ...image }
    }),
  }
  const learning = payload.learningChanged === true
  return applied(workspace.record({ ...card, data }, { learning }).revision, extras)
}

function deleteCard({ workspace }, { id }) {
  const { revision } = workspace.remove(workspace.living('card', id))
  forgetCards(workspace, new Set([id]))
  return applied(revision)
}

/** What was created in a deck deleted meanwhile is gone with it; without a version nobody could settle the conflict. */
function bury(workspace, { kind, id, deckId }) {
  workspace.record({ kind, id, deckId, action: 'deleted' })
  return conflict('deleted')
}

// Routes

function routeFaults({ title, description, sections }) {
  const isTitle = (value) => text(value) !== null && [...value.trim()].length >= 2 && [...value.trim()].length <= 160
  const wrong = 'Введите название от 2 до 160 символов.'
  const fields = {}
  if (!isTitle(title)) fields.title = [wrong]
  if ([...(description ?? '')].length > 2000) fields.description = ['Описание длиннее 2000 символов.']
  sections?.forEach((section, at) => {
    if (!isTitle(section.title)) fields[`sections.${at}.title`] = [wrong]
    if (section.requirements === null) fields.requirements = ['Требования должны быть списком.']
  })
  return Object.keys(fields).length > 0 ? fields : null
}

function saveRoute({ workspace }, { id, payload }) {
  const before = workspace.living('route', id)
  const deckId = before?.deckId ?? text(payload.deckId)
  const deck = workspace.own('deck', deckId)
  if (!deck) return rejected('missing')
  if (deck.action === 'deleted') return bury(workspace, { kind: 'route', id, deckId })
  const sent = { ...payload.structure, unsectionedItems: payload.structure?.unsectionedItems ?? [] }
  const fields = routeFaults(sent)
  if (fields) return rejected('validation', { fields })
  const named = routeItems(sent).map(({ cardId }) => cardId)
  if (neverSeen(workspace, 'card', named)) return rejected('missing')

  const data = {
    description: null,
    quizPolicy: 'optional',
    ...withoutCards(sent, (card) => !workspace.living('card', card)),
    isDefault: before ? before.data.isDefault : sent.isDefault === true,
  }
  const replaced = data.isDefault && !before ? defaultRoute(workspace, deckId) : null
  if (data.isDefault) {
    const former = routeItems((before ?? replaced)?.data ?? { unsectionedItems: [] })
    const cards = deck.data.cardIds ?? workspace.all('card', deckId).map((card) => card.id)
    const missing = cards.filter((card) => !named.includes(card))
    data.unsectionedItems.push(
      ...missing.map((cardId) => former.find((item) => item.cardId === cardId) ?? { id: newId(), cardId }),
    )
  }
  const learning = payload.learningChanged === true
  const route = workspace.record({ kind: 'route', id, deckId, action: 'upsert', data }, { learning })
  if (replaced) {
    if (workspace.automaticRoutes.has(replaced.id)) workspace.remove(replaced)
    else workspace.amend(replaced, { isDefault: false })
  }
  return applied(route.revision)
}

function deleteRoute({ workspace }, { id }) {
  const route = workspace.living('route', id)
  return route.data.isDefault ? rejected('default_route') : applied(workspace.remove(route).revision)
}

export const kinds = {
  folder: edits({ create: saveFolder, update: saveFolder, delete: deleteFolder }),
  deck: edits({ create: createDeck, update: updateDeck, membership: changeMembers, delete: deleteDeck }),
  card: edits({ create: createCard, update: updateCard, delete: deleteCard }),
  route: edits({ create: saveRoute, update: saveRoute, delete: deleteRoute }),
}

/** Tells every device that a deck is withdrawn or back. */
function decide(service, name, deckId, action) {
  const { workspace } = service.user(name)
  const revision = workspace.next()
  workspace.log.push({ kind: 'access', id: deckId, deckId, action, revision })
  if (action === 'restore') workspace.withdrawn.delete(deckId)
  else workspace.withdrawn.set(deckId, action)
}

export const actions = {
  withdraw: (service, name, deckId, decision = 'blocked') => decide(service, name, deckId, decision),
  restore: (service, name, deckId) => decide(service, name, deckId, 'restore'),
}
