// @vitest-environment node
import { afterEach, beforeEach, expect, test } from 'vitest'
import { newId } from './account/ids.mjs'
import { Device } from './device'
import { startServer, type Server } from './server.mjs'

let server: Server
beforeEach(async () => void (server = await startServer()))
afterEach(() => server.close())

/** A learner who does whatever the program offers next. */
class Learner {
  document: any = { route: null }
  readonly seen: string[] = []
  clock = Date.now()

  private constructor(
    readonly device: Device,
    readonly id: string,
    readonly knows: boolean,
  ) {}

  static async start(server: Server, name: string, knows: boolean) {
    const id = server.do.program!(name)
    const learner = new Learner(await Device.login(server), id, knows)
    const { preparedCycle } = await learner.read()
    await learner.act('start_cycle', { preparedCycleId: preparedCycle.route.cycle.id })
    return learner
  }

  async read() {
    const { entries } = await this.device.ask('POST', `/sync/programs/${this.id}/snapshot`, {})
    return (this.document = JSON.parse(entries[0]).data)
  }

  async act(action: string, payload: object = {}) {
    const at = new Date((this.clock += 1000)).toISOString()
    const about = { programParticipationId: this.id, cycleId: this.document.route?.cycle.id ?? null, at }
    const receipt = await this.device.edit('program_learning', this.id, action, { ...about, ...payload })
    expect(receipt, `${action}: ${JSON.stringify(receipt)}`).toMatchObject({ status: 'applied' })
    this.document = receipt.program
    this.seen.push(action)
    return receipt.program
  }

  moduleOf(id: string) {
    const step = this.document.route.steps.find((each: any) => each.id === id)
    return { moduleId: id, moduleVersion: step.module_version }
  }

  async test(sessionId: string) {
    for (;;) {
      const { data, revision } = this.document.tests.find((each: any) => each.id === sessionId)
      if (data.status !== 'active') return
      const { attempts, currentPosition } = data.snapshot
      const attempt = attempts[currentPosition - 1]
      const [right] = attempt.definition.items.filter((item: any) => item.is_correct === this.knows)
      const answer = { client_confirmation_id: newId(), response_kind: 'selected', selected_item_ids: [right.id] }
      const place = { sessionId, testRevision: revision, attemptId: attempt.id }
      if (!attempt.confirmation) await this.act('test_action', { ...place, testAction: 'confirm', ...answer })
      else {
        const testAction = currentPosition < attempts.length ? 'next' : 'complete'
        await this.act('test_action', { sessionId, testRevision: revision, testAction })
      }
    }
  }

  async study() {
    const { study } = this.document
    const item = study.sections
      .flatMap((each: any) => each.items)
      .find((each: any) => each.id === study.progress_item_id)
    const place = { ...this.moduleOf(study.module_id), runId: study.id, itemId: item.id }
    if (item.quiz && !item.quiz_confirmed_at) {
      await this.act('confirm_study', { ...place, responseKind: 'unknown', selectedItemIds: [] })
    }
    const step = study.current_ai
    if (step?.required && !step.completed) await this.advise(item)
    await this.act('complete_study', place)
  }

  /** Lets the AI read a note. */
  async advise(item: any) {
    const { study } = this.document
    const note = { runId: study.id, itemId: item.id, cardId: item.card_id, contentVersion: 1 }
    const { aiOperation } = await this.act('recommendation', { ...this.moduleOf(study.module_id), ...note })
    const ask = () => this.device.ask('GET', `/sync/programs/${this.id}/ai/${aiOperation.id}`)
    await ask()
    return ask()
  }

  async rate() {
    const { id, current_item: item } = this.document.review
    const { profile, lease } = this.device.issued
    await this.act('rate_checkpoint', {
      ...{ checkpointId: id, itemId: item.id, recallId: item.recall_id, stateVersion: item.state_version },
      ...{ deckId: item.deck_id, recallRevision: item.recall_revision, rating: 'good', lease },
      ...{ deviceId: profile.device_id, deviceSequence: this.seen.length, actionUtc: Math.floor(Date.now() / 1000) },
      ...{ algorithmVersion: 1, parametersVersion: 1 },
    })
  }

  async notes() {
    const { routeId, deckId, definition, state, serverRevision } = this.document.notesStudy
    const items = definition.route.items.map((item: any) => [item.id, { id: newId(), attemptIds: [] }])
    const begin = { checksum: definition.checksum, items: Object.fromEntries(items) }
    await this.act('notes_study', {
      ...{ routeId, deckId, runId: state?.id ?? newId(), studyRevision: serverRevision },
      ...(state ? { studyAction: 'next' } : { studyAction: 'create', ...begin }),
    })
  }

  async next() {
    const { route } = this.document
    const { transition, primary_action: action } = route
    this.seen.push(transition?.event_kind ?? action.kind)
    if (transition) {
      const offer = transition.review_offer
      return this.act('resolve_transition', {
        ...{ transitionId: transition.id, revision: transition.revision },
        ...(offer ? { decision: 'start_review', checkpointId: offer.checkpoint_id } : { decision: 'continue' }),
      })
    }
    const module = action.target.module_id && this.moduleOf(action.target.module_id)
    if (action.kind === 'start_module_diagnostic') return this.act('start_diagnostic', module)
    if (action.kind === 'start_final_assessment') return this.act('start_final')
    if (action.kind === 'start_module_program_study') return this.act('start_study', module)
    if (action.kind === 'resume_module_program_study') return this.study()
    if (action.kind === 'resume_required_review') return this.rate()
    if (action.kind === 'open_notes_result_route') return this.notes()
    if (route.final_assessment.state === 'awaiting_decision') {
      const path = `/sync/programs/${this.id}/final-state/${route.cycle.id}`
      this.document = { ...this.document, ...(await this.device.ask('GET', path)) }
      return
    }
    if (action.target.test_session_id) return this.test(action.target.test_session_id)
    throw new Error(`nothing to do: ${JSON.stringify(action)}`)
  }

  async finish() {
    for (let steps = 0; this.document.route.cycle.status !== 'completed'; steps++) {
      if (steps > 300) throw new Error(`no end: ${this.seen.slice(-20).join(', ')}`)
      await this.next()
    }
  }
}

test.each([
  ['biology', true, 5],
  ['biology', false, 1],
  ['memory', true, 5],
  ['planets', false, 2], // and 3 for the notes
  ['moon', false, 1],
])('the program "%s" leads from its start to a grade (the answers are known: %s)', async (name, knows, grade) => {
  const learner = await Learner.start(server, name, knows)
  await learner.finish()
  expect(learner.document.route.final_result).toMatchObject({ grade })
  expect(learner.seen.includes('review_completed')).toBe(!knows)

  const first = learner.document.route.cycle.id
  await learner.act('repeat_cycle')
  await learner.finish()
  expect(learner.document.route.cycles.map(({ id }: any) => id === first)).toEqual([false, true])
})

test('a learner may take back a known topic, ask the AI about a note and put a review off', async () => {
  const learner = await Learner.start(server, 'biology', true)
  const untilStudy = async () => {
    while (learner.document.route.transition || !learner.document.study) await learner.next()
  }
  await untilStudy()
  const [step] = learner.document.route.steps
  await learner.act('restore_section', { ...learner.moduleOf(step.id), sectionKey: 'cell' })
  const kinds = learner.document.study.sections.map((section: any) => section.kind)
  expect(kinds).toEqual(['learning', 'notes', 'notes_ai', 'test'])
  const current = () => {
    const { sections, progress_section_id: id } = learner.document.study
    return sections.find((section: any) => section.id === id)
  }
  while (current().kind !== 'notes_ai') await learner.next()

  const [item] = current().items
  expect(await learner.advise(item)).toMatchObject({
    programRecommendation: { cardId: item.card_id, assessment: { completed: true } },
  })

  while (!learner.document.route.transition?.review_offer) await learner.next()
  await learner.next()
  const { transition } = await learner.act('defer_review', { checkpointId: learner.document.review.id })
  expect(transition).toMatchObject({ event_kind: 'review_deferred', destination: { kind: 'open_notes_result_route' } })
  await learner.finish()
})

test('a module that was updated begins anew and leads on', async () => {
  const learner = await Learner.start(server, 'biology', true)
  while (!learner.document.study) await learner.next()
  await server.do.updateModule!(learner.id)
  await learner.read()
  const { primary_action: action } = learner.document.route
  expect(action).toMatchObject({ kind: 'start_updated_module', available: true })
  await learner.act('start_updated_module', learner.moduleOf(action.target.module_id))
  await learner.finish()
})

test('a closed module ends the way until it opens, and the next cycle is prepared', async () => {
  const learner = await Learner.start(server, 'calendar', true)
  while (learner.document.route.summary.completed_modules === 0) await learner.next()
  expect(learner.document.route.transition).toMatchObject({
    completed: { kind: 'diagnostic' },
    next: { available: false },
  })
  await server.do.openModule!(learner.id)
  await learner.read()
  await learner.finish()
  const { preparedCycle, route } = await learner.read()
  expect(preparedCycle.previous).toBe(route.cycle.id)
  await learner.act('repeat_cycle', { preparedCycleId: preparedCycle.route.cycle.id })
  await learner.finish()
})

test('devices hear what no longer fits, and that a pause is already over', async () => {
  const learner = await Learner.start(server, 'memory', true)
  while (!learner.document.route.transition) await learner.next()
  const { route } = learner.document
  const edit = (action: string, payload: object) =>
    learner.device.edit('program_learning', learner.id, action, {
      ...{ programParticipationId: learner.id, cycleId: route.cycle.id, ...payload },
    })
  const { id: transitionId, revision, next } = route.transition
  const onward = { transitionId, revision, decision: 'continue' }
  const preparedStudy = { runId: newId(), sections: [] }
  expect(await edit('resolve_transition', { ...onward, preparedStudy })).toMatchObject({
    code: 'program_study_definition_changed',
  })
  await learner.next()
  expect(await edit('resolve_transition', onward)).toMatchObject({
    ...{ status: 'applied', program: { transition: { stale: true, id: transitionId } } },
  })
  await server.do.updateModule!(learner.id)
  const { study } = learner.document
  const item = { runId: study.id, itemId: study.progress_item_id, ...learner.moduleOf(next.target.module_id) }
  expect(await edit('complete_study', item)).toMatchObject({ status: 'conflict', code: 'program_module_updated' })
})

test('a download stays current while its own device learns, and is read again after another one did', async () => {
  const learner = await Learner.start(server, 'biology', false)
  const path = `/sync/programs/${learner.id}`
  const read = async (device: Device) => (await device.ask('POST', `${path}/snapshot`, {})).manifest.checksum
  const decision = async (device: Device, checksum: string) =>
    (await device.ask('POST', `${path}/verify`, { checksum })).decision
  const other = await Device.login(server)
  const [own, foreign] = [await read(learner.device), await read(other)]
  await learner.next()
  expect(await decision(learner.device, own)).toBe('current')
  expect(await decision(other, foreign)).toBe('changed')
  server.do.denyProgram!('anna@example.org', learner.id)
  expect(await decision(other, foreign)).toBe('blocked')
  expect(await learner.device.edit('program_learning', learner.id, 'start_final', {})).toMatchObject({
    ...{ status: 'conflict', code: 'program_access_changed' },
  })
})
