// @vitest-environment node
import { describe, expect, it } from 'vitest'
import { nextReviewState, secondsIso } from '@/learning/reviewScheduler'
import { createStudyAdapter, restoreStudyRun } from '@/learning/studyAdapter'
import { createTestsAdapter, testFromEntry } from '@/learning/testsAdapter'
import { newId, sha256 } from './account/ids.mjs'
import { signed } from './account/keys.mjs'
import { learningRecords } from './account/learning/records.mjs'
import { recallRevision } from './account/learning/reviews.mjs'
import { hooks, kinds, Service } from './account/service.mjs'
import { Workspace } from './account/workspace.mjs'

/** A deck of three cards with a question each, the first two in a section. */
function makeAccount() {
  const service = new Service()
  const workspace = new Workspace(newId(), 'Анна', service)
  const deck = newId()
  const record = (kind, id, data) => workspace.record({ kind, id, deckId: deck, action: 'upsert', data })
  record('deck', deck, { title: 'Биология', kind: 'deck' })
  const cards = ['Клетка', 'Ядро', 'Мембрана'].map((title) => {
    const answers = [true, false].map((isCorrect) => ({ id: newId(), text: String(isCorrect), isCorrect }))
    const quiz = { id: newId(), prompt: `${title}?`, items: answers }
    const recall = { id: newId(), prompt: `${title}: 1/2 «что»?`, answer: 'Ответ 🙂' }
    return record('card', newId(), { bundle: { title, quizzes: [quiz], recallItems: [recall] } })
  })
  const items = cards.map((card) => ({ id: newId(), cardId: card.id }))
  const section = { id: newId(), title: 'Основы', items: items.slice(0, 2) }
  const structure = { title: 'Маршрут', quizPolicy: 'optional', sections: [section], unsectionedItems: items.slice(2) }
  const route = record('route', newId(), structure)
  const user = { extendedHistory: true }

  const push = (kind, id, action, payload, baseRevision = 0) => {
    const envelope = { kind, id, action, payload, baseRevision, operationId: crypto.randomUUID() }
    return kinds[kind]({ service, workspace, user, envelope })
  }
  const records = (kind) =>
    learningRecords(workspace, user, workspace.get('deck', deck), { review: true, eligibility: true }).filter(
      (each) => each.kind === kind,
    )
  return { service, workspace, deck, cards, route, push, records }
}

/** What the native half does with the learning commands: it keeps the work and sends every step. */
function makeDevice({ deck, route, push, records }, utc = 1_800_000_000) {
  const { study, test, diagnostic } = records('assessment_definition')[0].data
  const work = { study: null, tests: new Map() }
  const revisions = new Map()
  const send = async (request) => {
    const common = { utc: ++utc, deckId: deck, workRevision: 0, serverRevision: null }
    if (request.type === 'study_state') return { ...common, state: work.study, definition: study }
    if (request.type === 'test_state') return { ...common, state: work.tests.get(request.id) }
    if (request.type === 'test_start') {
      return { ...common, definition: request.kind === 'diagnostic' ? diagnostic : test, activeId: null }
    }
    const { id, action, state, payload } = request.change
    const kind = request.type === 'commit_study' ? 'study_run' : 'test_session'
    const receipt = await push(kind, id, action, payload, revisions.get(id) ?? 0)
    expect(receipt, JSON.stringify(receipt)).toMatchObject({ status: 'applied' })
    revisions.set(id, receipt.revision)
    if (kind === 'study_run') work.study = state
    else work.tests.set(id, state)
  }
  const library = {
    getViewCard: async () => null,
    getDeck: async () => ({ capabilities: { manageCustomRoutes: true } }),
    deckCardIds: async () => study.route.items.map((item) => item.cardId),
  }
  const options = {
    send,
    library,
    learningChanged() {},
    materialChanged() {},
    newId: () => newId(),
    newOperation: () => crypto.randomUUID(),
  }
  return {
    work,
    revisions,
    routeId: route.id,
    study: createStudyAdapter(options),
    tests: createTestsAdapter(options).tests,
  }
}

const right = (state, attemptId) => {
  const attempt = state.attempts.find(({ id }) => id === attemptId)
  return {
    responseKind: 'selected',
    selectedItemIds: attempt.definition.items.filter((i) => i.correct).map((i) => i.id),
  }
}
const plain = (value) =>
  JSON.parse(
    JSON.stringify(value, (key, each) => (['snapshot', 'definitionChecksum'].includes(key) ? undefined : each)),
  )

describe('learning', () => {
  it('knows a study run as the device that made it does, at every step', async () => {
    const account = makeAccount()
    const device = makeDevice(account)
    const onServer = () => {
      const [entry] = account.records('study_run')
      const [progress] = account.records('route_progress')
      const { route, ...run } = restoreStudyRun({ entry, progress: progress.data })
      return plain({ ...run, items: run.items.map(({ lastOpenedAt: _, ...item }) => item), title: route.title })
    }
    const onDevice = () => {
      const { route, ...run } = device.work.study
      return plain({ ...run, items: run.items.map(({ lastOpenedAt: _, ...item }) => item), title: route.title })
    }
    const { sessions, quizzes } = device.study
    let view = await sessions.startRoute(device.routeId)
    expect(onServer()).toEqual(onDevice())
    await sessions.next(device.routeId)
    view = await sessions.next(device.routeId)
    const { activeAttempt } = view
    await quizzes.start(activeAttempt.id)
    await device.study.openQuizContext(activeAttempt.id)
    await quizzes.confirm(activeAttempt.id, { responseKind: 'unknown', selectedItemIds: [] })
    expect(onServer()).toEqual(onDevice())
    await sessions.skipQuizzes(device.routeId).catch(() => sessions.next(device.routeId))
    while (!device.work.study.completedAt) await sessions.next(device.routeId)
    // A finished run has no place any more.
    const ended = ({ currentItemId: _, currentAttemptId: __, ...run }) => run
    expect(ended(onServer())).toEqual(ended(onDevice()))
    expect(account.records('route_progress')[0].data).toMatchObject({ activeRunId: null })
  })

  it.each(['start', 'startDiagnostic'])(
    'knows a test as the device does (%s), with the route made of it',
    async (start) => {
      const account = makeAccount()
      const device = makeDevice(account)
      const { id, activeAttempt, total } = await device.tests[start](device.routeId)
      const state = () => device.work.tests.get(id)
      const onServer = () => plain(testFromEntry(account.records('test_session')[0]))
      await device.tests.confirm(id, activeAttempt.id, right(state(), activeAttempt.id))
      for (let position = 1; position < total; position++) {
        const view = await device.tests.next(id)
        await device.tests.confirm(id, view.activeAttempt.id, { responseKind: 'unknown', selectedItemIds: [] })
      }
      expect(onServer()).toMatchObject(plain(state()))
      await device.tests.complete(id)
      const { data } = await device.tests.createResultRoute(id)
      expect(onServer()).toMatchObject(plain(state()))
      expect(account.workspace.living('route', data.route_id).data.sections.length).toBeGreaterThan(0)
    },
  )

  it('ends a run when its questions change, and lets it start again only by the new ones', async () => {
    const account = makeAccount()
    const device = makeDevice(account)
    await device.study.sessions.startRoute(device.routeId)
    const run = device.work.study.id
    const { checksum } = account.records('assessment_definition')[0].data.study
    const change = (edit) => {
      const card = structuredClone(account.workspace.get('card', account.cards[0].id))
      edit(card.data.bundle)
      account.workspace.record({ ...card, action: 'upsert' })
    }
    const step = () =>
      account.push('study_run', run, 'next', { at: '2027-01-01T00:00:00.000Z', deckId: account.deck }, 1e9)
    change((bundle) => (bundle.title = 'Другое имя'))
    expect(await step()).toMatchObject({ status: 'applied' })
    change((bundle) => (bundle.quizzes[0].prompt = 'Другой вопрос'))
    expect(await step()).toMatchObject({ status: 'rejected', code: 'learning_route_updated' })
    expect(account.records('assessment_definition')[0].data.study).toMatchObject({ interruptedRunId: run })

    const again = { deckId: account.deck, routeId: device.routeId, checksum }
    expect(await account.push('study_run', newId(), 'create', again)).toMatchObject({
      code: 'stale_learning_definition',
    })
    await makeDevice(account).study.sessions.startRoute(device.routeId)
    expect(account.records('assessment_definition')[0].data.study.interrupted).toBeUndefined()
  })

  it('takes over a run from before the account, and a test with the route made of it', async () => {
    const { workspace, cards, deck, route, push, records } = makeAccount()
    for (const { id, data } of cards) hooks.cardReceived(workspace, id, data.bundle)
    const at = '2026-01-01T00:00:00.000Z'
    const attempt = ({ data }) => {
      const [{ id, prompt, items }] = data.bundle.quizzes
      const answers = items.map((item) => [item.id, item.text, '', item.isCorrect])
      const quizRevision = sha256(JSON.stringify([id, prompt, ['card', null], answers]))
      return { id: newId(), quizRevision, contextUsed: false, startedAt: at, skippedAt: at, confirmation: null }
    }
    const [card] = cards
    const [routeItem] = route.data.sections[0].items
    const item = { id: newId(), routeItemId: routeItem.id, cardId: card.id, sectionId: null, openedAt: at }
    const times = { startedAt: at, lastOpenedAt: at, completedAt: at }
    const place = { deckId: deck, routeId: route.id, ...times }
    const run = {
      ...place,
      quizPolicy: 'optional',
      currentItemId: item.id,
      items: [{ ...item, attempts: [attempt(card)] }],
    }
    expect(await push('study_run', newId(), 'import', run)).toMatchObject({ status: 'applied' })
    const [entry] = records('study_run')
    expect(restoreStudyRun({ entry }).items[0].attempts[0].definition).toMatchObject({ prompt: 'Клетка?' })
    expect(records('review_state')[0].data.eligible).toBe(true)

    const resultRoute = {
      id: newId(),
      at,
      sections: [{ id: newId(), title: 'Основы', items: [{ id: newId(), cardId: card.id }] }],
    }
    const test = { ...place, assessmentKind: 'route_test', status: 'completed', currentPosition: 1, resultRoute }
    const receipt = await push('test_session', newId(), 'import', { ...test, attempts: [attempt(card)] })
    expect(receipt).toMatchObject({ status: 'applied', resultRoute: { route_id: resultRoute.id } })
    expect(workspace.living('route', resultRoute.id).data.title).toContain('01.01.2026')
  })

  it('orders ratings by the time people made them, whatever the order they arrive in', async () => {
    const { service, workspace, deck, cards, push, records } = makeAccount()
    const item = cards[0].data.bundle.recallItems[0]
    const now = service.now()
    const device = newId()
    const rate = (rating, actionUtc, more = {}) =>
      push('review_event', item.id, 'rate', {
        ...{ rating, actionUtc, timelineFromUtc: actionUtc, deckId: deck, sourceDeckId: deck, deviceId: device },
        ...{ deviceSequence: 1, algorithmVersion: 1, parametersVersion: 1, recallRevision: recallRevision(item) },
        lease: signed({ workspace_id: workspace.id, device_id: device, issued_at: now - 90_000 }),
        ...more,
      })
    await rate('good', now)
    const late = await rate('again', now - 86_400)
    const first = nextReviewState(records('review_state')[1].data.state, 'again', secondsIso(now - 86_400))
    const expected = nextReviewState(first, 'good', secondsIso(now))
    expect(late.review).toMatchObject({ state: expected, timeline: [{ stateAfter: 'learning' }, { before: first }] })
    expect(records('review_state')[0].data.state).toEqual(expected)
    expect(await rate('good', now - 100_000)).toMatchObject({ code: 'review_unverified_time' })
    expect(await rate('good', now, { recallRevision: 'old' })).toMatchObject({ code: 'review_question_changed' })
  })
})
