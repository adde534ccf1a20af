// Learning that was done on a device before it had an account. It is stored as it stands.
import { engines } from '../engines.mjs'
import { applied, conflict, rejected } from '../push.mjs'
import { checksum } from '../canonical.mjs'
import { activeOf, cardsOf, learningOf, watchRoute } from './material.mjs'
import { definitionsOf } from './definitions.mjs'
import { keepQuestion, refusable } from './study.mjs'
import { makeResultRoute, noteLatest, sectionsOf } from './tests.mjs'

/** An attempt comes with the revision of its question instead of the question. */
function attemptsOf(workspace, rules, attempts, sectionOf) {
  const { questions } = learningOf(workspace)
  return attempts.map(({ id, quizRevision, contextUsed, startedAt, skippedAt, confirmation }, index) => {
    const question = questions.get(quizRevision)
    if (!question) throw new Error('Неизвестный вопрос.')
    const section = sectionOf?.(question.card_id)
    const snapshot = section ? { ...question, route_section: section } : question
    return {
      id,
      position: index + 1,
      definition: keepQuestion(rules, snapshot, checksum(snapshot)),
      startedAt,
      skippedAt,
      contextUsed: contextUsed === true,
      confirmation,
      ...(section && { sectionId: section.id, sectionTitle: section.title }),
    }
  })
}

async function importRun({ workspace, envelope }) {
  const { id, payload } = envelope
  const learning = learningOf(workspace)
  const rules = await engines()
  if (learning.runs.has(id)) return conflict('already_exists')
  const route = workspace.get('route', payload.routeId)
  if (!route) return rejected('missing')
  const { deckId, routeId, startedAt, lastOpenedAt, completedAt, currentItemId, currentAttemptId } = payload
  const items = payload.items.map((item) => ({ ...item, attempts: attemptsOf(workspace, rules, item.attempts) }))
  const structure = { ...definitionsOf(route, cardsOf(workspace)).study.route, quizPolicy: payload.quizPolicy }
  const state = { id, route: structure, items, currentItemId, currentAttemptId, startedAt, lastOpenedAt, completedAt }
  const status = completedAt ? 'completed' : activeOf(learning.runs, routeId) ? 'interrupted' : 'active'
  watchRoute(workspace, route)
  const revision = workspace.touchLearning()
  learning.runs.set(id, { id, routeId, deckId, structure, state, status, interruptedReason: null, revision })
  return applied(revision)
}

/** The device's own copy of the route has no title that travels. */
function resultRouteOf({ user }, kind, { id, at, sections }) {
  const when = new Date(at).toLocaleString('ru', {
    timeZone: user.timezone,
    dateStyle: 'short',
    timeStyle: 'medium',
  })
  const title = kind === 'diagnostic' ? 'По результатам диагностики' : 'По результатам тестирования'
  return { id, structure: { title: `${title} · ${when}`, sections } }
}

async function importTest(push) {
  const { workspace, envelope } = push
  const { id, payload } = envelope
  const learning = learningOf(workspace)
  const rules = await engines()
  if (learning.tests.has(id)) return conflict('already_exists')
  const route = workspace.get('route', payload.routeId)
  if (!route) return rejected('missing')
  const { deckId, routeId, assessmentKind: kind, selectionSeed, currentPosition } = payload
  const definitions = definitionsOf(route, cardsOf(workspace))
  const definition = kind === 'diagnostic' ? definitions.diagnostic : definitions.test
  const sectionOf = (card) => {
    const section = definition.sections.find(({ card_ids }) => card_ids.includes(card))
    return section && section.id !== 'without-section'
      ? { id: section.id, title: section.title }
      : { id: null, title: 'Без секции' }
  }
  const occupied = payload.status === 'active' && activeOf(learning.tests, routeId, kind)
  const status = occupied ? 'abandoned' : payload.status
  const attempts = attemptsOf(workspace, rules, payload.attempts, sectionOf)
  const result = payload.resultRoute && makeResultRoute(push, deckId, resultRouteOf(push, kind, payload.resultRoute))
  const state = {
    id,
    kind,
    routeId,
    routeTitle: route.data.title,
    canSkip: definition.canSkip,
    checksum: definition.checksum,
    sections: sectionsOf(definition),
    selectionSeed,
    currentPosition,
    startedAt: payload.startedAt,
    lastOpenedAt: payload.lastOpenedAt,
    completedAt: payload.completedAt,
    status,
    resultRouteId: result?.id ?? null,
    attempts,
  }
  watchRoute(workspace, route)
  const revision = workspace.touchLearning()
  const test = { id, routeId, deckId, state, status, interruptedReason: null, revision }
  learning.tests.set(id, test)
  if (status === 'completed') noteLatest(workspace, test)
  return applied(revision, result && { resultRoute: { route_id: result.id }, resultRouteRevision: result.revision })
}

/** A card was opened in study: its questions may be reviewed from now on. */
export function studyOpen({ workspace, envelope }) {
  const { at, cardId, routeId } = envelope.payload
  const { opened } = learningOf(workspace)
  const known = opened.get(envelope.id)
  const openedAt = known && known.openedAt < at ? known.openedAt : at
  const lastOpenedAt = known && known.lastOpenedAt > at ? known.lastOpenedAt : at
  const revision = workspace.touchLearning()
  opened.set(envelope.id, { routeId, cardId, openedAt, lastOpenedAt, revision })
  return applied(revision)
}

export const importedRun = (push) => refusable(() => importRun(push))
export const importedTest = (push) => refusable(() => importTest(push))
