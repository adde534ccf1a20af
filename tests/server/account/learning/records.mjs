// What devices get of a deck's learning.
import { cardsIn } from '../library.mjs'
import { issueDefinitions, learningOf } from './material.mjs'
import { reviewRecords } from './reviews.mjs'

const attemptRecord = ({ definition, ...attempt }) => ({
  ...attempt,
  definition: definition.snapshot,
  definitionChecksum: definition.checksum,
})

function runRecord({ id, routeId, structure, state, status, interruptedReason, revision }) {
  const items = state.items.map((item) => {
    const current = item.id === state.currentItemId && !state.completedAt
    const attempt = current ? item.attempts.find((each) => each.id === state.currentAttemptId) : undefined
    return {
      id: item.id,
      routeItemId: item.routeItemId,
      cardId: item.cardId,
      sectionId: item.sectionId ?? null,
      openedAt: item.openedAt ?? null,
      currentStep: attempt ? (attempt.confirmation ? 'feedback' : 'quiz') : 'card',
      currentQuizPosition: attempt?.position ?? null,
      attempts: item.attempts.map(attemptRecord),
    }
  })
  const { startedAt, lastOpenedAt, completedAt } = state
  const times = { startedAt, lastOpenedAt, completedAt: completedAt ?? null }
  const data = { routeId, routeTitle: structure.title, status, interruptedReason, structure, ...times, items }
  return { kind: 'study_run', id, revision, data }
}

/** Where the learner stands on a route: in the active run, else at the end of the last one. */
function progressRecord(runs) {
  const latest = (some) => some.sort((a, b) => (a.state.lastOpenedAt < b.state.lastOpenedAt ? 1 : -1))[0]
  const active = runs.find((run) => run.status === 'active')
  const run = active ?? latest(runs.filter((each) => each.status === 'completed')) ?? latest([...runs])
  const { currentItemId, items, startedAt, lastOpenedAt, completedAt } = run.state
  const data = {
    routeId: run.routeId,
    activeRunId: active?.id ?? null,
    currentRunItemId: currentItemId,
    currentRouteItemId: items.find((item) => item.id === currentItemId)?.routeItemId ?? null,
    startedAt,
    lastOpenedAt,
    completedAt: completedAt ?? null,
  }
  return { kind: 'route_progress', id: run.routeId, revision: run.revision, data }
}

/** When each route item was first and last opened, in any run of the workspace. */
function openedItems(workspace) {
  const { runs, opened } = learningOf(workspace)
  const items = new Map([...opened].map(([id, item]) => [id, { ...item }]))
  for (const { routeId, state, revision } of runs.values()) {
    for (const { routeItemId, cardId, openedAt, lastOpenedAt } of state.items) {
      if (!openedAt) continue
      const last = lastOpenedAt ?? openedAt
      const known = items.get(routeItemId)
      items.set(routeItemId, {
        routeId,
        cardId,
        openedAt: known && known.openedAt < openedAt ? known.openedAt : openedAt,
        lastOpenedAt: known && known.lastOpenedAt > last ? known.lastOpenedAt : last,
        revision: Math.max(revision, known?.revision ?? 0),
      })
    }
  }
  return items
}

function testRecord(workspace, user, test, deckTitle) {
  const { id, routeId, state, status, interruptedReason, revision } = test
  const { kind, routeTitle, startedAt, completedAt } = state
  const isLatest = id === workspace.latestTest?.id
  const open = user.extendedHistory || kind === 'diagnostic' || status === 'active' || isLatest
  const snapshot = {
    definitionRevisionId: state.checksum,
    canSkip: state.canSkip,
    selectionSeed: state.selectionSeed,
    currentPosition: state.currentPosition,
    lastOpenedAt: state.lastOpenedAt,
    resultRouteId: state.resultRouteId,
    sections: state.sections.map(({ id, title, cardIds }) => ({ id, title, card_ids: cardIds, cardIds })),
    attempts: state.attempts.map(attemptRecord),
  }
  const data = { routeId, routeTitle, deckTitle, kind, status, startedAt, completedAt, interruptedReason }
  return { kind: 'test_session', id, revision, data: { ...data, snapshot: open ? snapshot : null } }
}

/** All learning records of a deck. `review` and `eligibility` tell what the device can read. */
export function learningRecords(workspace, user, deck, { review, eligibility }) {
  const learning = learningOf(workspace)
  const ofDeck = (entries) => [...entries.values()].filter((entry) => entry.deckId === deck.id)
  const routes = workspace.all('route', deck.id)
  const runs = ofDeck(learning.runs)
  const opened = openedItems(workspace)
  const openedCards = new Set([...opened.values()].map((item) => item.cardId))
  const routeIds = new Set(routes.map((route) => route.id))
  return [
    ...routes.map((route) => ({
      kind: 'assessment_definition',
      id: route.id,
      revision: route.revision,
      data: issueDefinitions(workspace, route),
    })),
    ...runs.map(runRecord),
    ...[...new Set(runs.map((run) => run.routeId))].map((route) =>
      progressRecord(runs.filter((run) => run.routeId === route)),
    ),
    ...[...opened]
      .filter(([, item]) => routeIds.has(item.routeId))
      .map(([id, { routeId, openedAt, lastOpenedAt, revision }]) => ({
        kind: 'route_item_progress',
        id,
        revision,
        data: { routeId, routeItemId: id, openedAt, lastOpenedAt },
      })),
    ...ofDeck(learning.tests).map((test) => testRecord(workspace, user, test, deck.data.title)),
    ...(review
      ? cardsIn(workspace, deck).flatMap((card) =>
          reviewRecords(workspace, card, { eligible: openedCards.has(card.id), all: eligibility }),
        )
      : []),
  ]
}
