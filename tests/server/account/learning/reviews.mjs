// Ratings of recall items. Devices rate offline and send late: an item's state is always all of its ratings in the
// order in which people made them.
import { engines } from '../engines.mjs'
import { newId, sha256 } from '../ids.mjs'
import { leaseClaims } from '../keys.mjs'
import { applied, rejected } from '../push.mjs'
import { learningOf } from './material.mjs'

export const unseen = {
  version: 0,
  state: 'new',
  dueAt: null,
  stability: 0,
  difficulty: 0,
  elapsedDays: 0,
  scheduledDays: 0,
  reps: 0,
  lapses: 0,
  lastReviewedAt: null,
}

/** Names a question by its content. Devices compute it themselves for cards that weren't sent yet. */
export function recallRevision({ prompt, answer, context }) {
  const kind = context?.kind ?? 'card'
  const target = { group: context?.groupId, node: context?.nodeId }[kind] ?? null
  const text = JSON.stringify([prompt, answer, kind, target])
  return sha256(
    text.replace(/[^\0-\x7f]|\//g, (unit) =>
      unit === '/' ? '\\/' : `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`,
    ),
  )
}

export const reviewOf = (workspace, item) =>
  learningOf(workspace).reviews.get(item) ?? { state: unseen, timeline: [], ratings: [], revision: 0 }

/** The questions of a card with their ratings. `learnedAt`: when a program taught it, and so when it is first due. */
export function reviewRecords(workspace, card, { eligible, all, learnedAt = null }) {
  return (card.data.bundle.recallItems ?? []).flatMap((item) => {
    if (item.isActive === false || !(eligible || all)) return []
    const { state, timeline, revision } = reviewOf(workspace, item.id)
    const data = {
      cardId: card.id,
      sourceDeckId: card.deckId,
      recallRevision: recallRevision(item),
      editorRevision: card.data.editorRevision ?? card.revision,
      eligible,
      state: { ...state, dueAt: state.dueAt ?? learnedAt },
    }
    return [
      { kind: 'review_state', id: item.id, revision: Math.max(revision, card.revision), data },
      ...timeline.map((entry) => ({ kind: 'review_event', id: entry.id, revision, data: entry })),
    ]
  })
}

const byTime = (a, b) => a.utc - b.utc || (a.order < b.order ? -1 : a.order > b.order ? 1 : 0)

/** Adds a rating and works out the item anew. Answers what devices hear of it. */
export async function addRating(workspace, item, operationId, payload) {
  const { nextReviewState, secondsIso } = await engines()
  const known = reviewOf(workspace, item)
  const sequence = String(payload.deviceSequence).padStart(16, '0')
  const rating = {
    id: newId(),
    actionId: operationId,
    utc: payload.actionUtc,
    order: `1:${payload.deviceId}:${sequence}:${operationId}`,
    rating: payload.rating,
  }
  const ratings = [...known.ratings, rating].sort(byTime)
  let state = unseen
  const timeline = ratings.map(({ id, actionId, utc, order, rating }) => {
    const before = state
    const reviewedAt = secondsIso(utc)
    state = nextReviewState(before, rating, reviewedAt)
    return {
      id,
      actionId,
      recallItemId: item,
      reviewedAt,
      rating,
      scheduledDaysBefore: before.scheduledDays,
      scheduledDaysAfter: state.scheduledDays,
      stateBefore: before.state,
      stateAfter: state.state,
      before,
      order,
    }
  })
  const revision = workspace.touchReview()
  learningOf(workspace).reviews.set(item, { state, timeline, ratings, revision })
  // Everything before the new rating stands as it was.
  const changed = timeline.slice(ratings.indexOf(rating))
  return { revision, review: { state, fromUtc: payload.timelineFromUtc ?? payload.actionUtc, timeline: changed } }
}

function recallItemOf(workspace, deckId, id) {
  for (const card of workspace.all('card', deckId)) {
    const item = card.data.bundle.recallItems?.find((each) => each.id === id && each.isActive !== false)
    if (item) return { card, item }
  }
  return null
}

export function checkedRating({ service, workspace }, payload) {
  if (payload.algorithmVersion !== 1 || payload.parametersVersion !== 1) return 'review_algorithm_incompatible'
  const lease = leaseClaims(payload.lease)
  const ours = lease?.workspace_id === workspace.id && lease.device_id === payload.deviceId
  const { actionUtc } = payload
  if (!ours || !(actionUtc >= lease.issued_at && actionUtc <= service.now() + 120)) return 'review_unverified_time'
  return null
}

export async function reviewEvent(push) {
  const { workspace, envelope, session } = push
  const { id, action, operationId, payload } = envelope
  const { algorithmVersion, parametersVersion, rating } = payload
  if (algorithmVersion !== 1 || parametersVersion !== 1) return rejected('review_algorithm_incompatible')
  if (!['again', 'hard', 'good', 'easy'].includes(rating)) return rejected('validation')
  // Decks of a program aren't the workspace's own.
  const program = workspace.programs.all?.get(payload.programParticipationId)
  const material = program?.home ?? workspace
  const found = recallItemOf(material, payload.sourceDeckId, id)
  if (action === 'rate') {
    const refusal = checkedRating(push, payload)
    if (refusal) return rejected(refusal)
    if (!material.living('deck', payload.deckId) || program?.denied) return rejected('review_access_changed')
    if (!found || recallRevision(found.item) !== payload.recallRevision) return rejected('review_question_changed')
  } else if (!found) return rejected('validation')
  const { revision, review } = await addRating(material, id, operationId, payload)
  program?.rated(session)
  return applied(revision, { review })
}
