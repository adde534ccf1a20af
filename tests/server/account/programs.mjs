// Learning programs: their material is downloaded like a deck, their learner's actions come as operations.
import { advance } from './ai.mjs'
import { contentsOf, downloadPage, entryOf, manifestOf, thumbnailsOf } from './downloads.mjs'
import { engines } from './engines.mjs'
import { newId } from './ids.mjs'
import { definitionsOf } from './learning/definitions.mjs'
import { learningRecords } from './learning/records.mjs'
import { acceptCard } from './material.mjs'
import { answer, concludeFinal, reviewCandidatesOf, reviewQueueOf } from './programs/answers.mjs'
import { makeProgram } from './programs/build.mjs'
import { contents } from './programs/contents.mjs'
import { followFinalCheck, noteVersions } from './programs/noteChecks.mjs'
import { noteCompletion, openModule, renewPrepared, updateModule } from './programs/prepared.mjs'
import { applied, conflict, rejected } from './push.mjs'
import { Refusal } from './routing.mjs'
import { readCursor } from './snapshots.mjs'
import { recordOf, Workspace } from './workspace.mjs'

const PAGE = 50
const KINDS = ['folder', 'deck', 'card', 'route', 'program']
/** Members of the document that a receipt replaces as a whole. */
const STATE = ['route', 'study', 'tests', 'review', 'reviewQueue', 'notesStudy', 'learnedCards']

/**
 * @typedef {object} Program
 * @property {string} id  of the participation
 * @property {Workspace} home  its decks, cards and routes, numbered along with the learner's workspace
 * @property {any} data  what never changes of its document
 * @property {any} document  where the learner is
 * @property {any} prepared  the material of the present cycle, or of the first one
 * @property {any} following  that of the next cycle, once the present one is completed
 * @property {{checksNotes: boolean, onlineFinal: boolean, mustReview: boolean}} rules  see programs/build.mjs
 * @property {number} deferrals  reviews put off in a row
 * @property {Map<string, any>} resolved  the pauses that are over
 * @property {Map<string, any>} definitions  all that the work with the notes ever was, by checksum
 * @property {Function} respond  see `actions.program`
 * @property {number} material  grows with every change that devices have to download
 * @property {{at: number, device: string}[]} acts  who acted when
 * @property {Map<string, {material: number, at: number}>} issued  what each device has read
 * @property {boolean} denied
 * @property {(session: any) => void} acted
 * @property {(session: any) => void} rated
 */

const programsOf = (workspace) => (workspace.programs.all ??= new Map())
const state = (document) => Object.fromEntries(STATE.map((name) => [name, document[name] ?? null]))

function install(service, user, { id, entities, data, prepared, rules }, respond) {
  const { workspace } = user
  const home = new Workspace(id, data.summary.title, service)
  // Devices keep the numbers of both in one place.
  home.next = () => (home.sequence = workspace.next())
  for (const { kind, id: entity, deckId, data } of entities) {
    const at = { createdAt: service.now() }
    const own = kind === 'card' ? { ...at, editorRevision: workspace.sequence + 1 } : kind === 'deck' ? at : {}
    home.record({ kind, id: entity, deckId, action: 'upsert', data: { ...data, ...own } })
  }
  const installedAt = new Date(service.now() * 1000).toISOString()
  Object.assign(data.summary, { installed_at: installedAt, last_activity_at: installedAt })
  const program = {
    ...{ id, home, data, prepared, rules, respond, material: 1, acts: [], issued: new Map(), denied: false },
    ...{ following: null, deferrals: 0, resolved: new Map() },
    definitions: new Map(prepared.notes && [[prepared.notes.definition.checksum, prepared.notes.definition]]),
    document: { ...state(data), learnedCards: data.learnedCards ?? {} },
    acted(session) {
      const time = new Date(service.now() * 1000).toISOString()
      this.acts.push({ at: workspace.sequence, device: session?.deviceKey, time })
    },
    /** A question was rated outside the program. */
    rated(session) {
      if (respond === answer) this.document.reviewQueue = reviewQueueOf(this, this.document.learnedCards)
      this.acted(session)
    },
  }
  programsOf(workspace).set(id, program)
  return id
}

function programOf({ workspace, params }) {
  const program = programsOf(workspace).get(params.program)
  if (!program) throw new Refusal(404)
  return program
}

function summaryOf({ data, document, acts }) {
  const { cycle } = document.route ?? {}
  const last = acts.at(-1)?.time ?? data.summary.last_activity_at
  return { ...data.summary, route_status: cycle?.status ?? 'not_started', last_activity_at: last }
}

async function list(context) {
  const { workspace, query } = context
  const all = [...programsOf(workspace).values()]
  for (const program of all) await followFinal(context, program)
  const offset = Number(query.get('offset')) || 0
  const page = all.slice(offset, offset + PAGE)
  const end = offset + page.length
  return {
    data: page.filter(({ denied }) => !denied).map(summaryOf),
    denied: page.filter(({ denied }) => denied).map(({ id }) => id),
    nextCursor: end < all.length ? 'programs' : null,
    offset: end,
  }
}

function programEntry(user, program) {
  const { id, home, data, document, material } = program
  const decks = home.all('deck').map((deck) => ({
    id: deck.id,
    title: deck.data.title,
    lineage_id: deck.data.lineId,
    workspace_deck_id: deck.id,
    status: 'ready',
  }))
  const summary = { ...summaryOf(program), decks }
  const cycle = program.following ?? program.prepared
  const preparedCycle = program.rules.onlineFinal ? { ...cycle, final: null } : cycle
  const state = { ...document, preparedCycle, reviewCandidates: reviewCandidatesOf(program, document) }
  const all = { ...data, ...state, summary, timezone: user.timezone }
  return recordOf({ kind: 'program', id, deckId: '', action: 'upsert', revision: home.sequence || material, data: all })
}

function entriesOf(user, program) {
  const { home } = program
  const decks = home.all('deck')
  const learning = (deck) => ({
    deckLearning: {
      entries: learningRecords(home, user, deck, { review: true, eligibility: true }),
      reviewVersions: { algorithm: 1, parameters: 1, eligibility: true },
      timezone: user.timezone,
      extendedTestHistory: user.extendedHistory,
    },
  })
  const members = decks.flatMap((deck) => contentsOf(home, deck))
  const entries = ['folder', 'deck', 'card', 'route'].flatMap((kind) =>
    members
      .filter((entity) => entity.kind === kind)
      .map((entity) => entryOf(entity, { downloadRootId: entity.deckId, ...(kind === 'deck' && learning(entity)) })),
  )
  return [JSON.stringify(programEntry(user, program)), ...entries]
}

/** Each device builds on the state it has read itself. */
const knownTo = ({ deviceKey }, { checksum }) => `${deviceKey} ${checksum}`

function snapshot(context) {
  const { service, workspace, user, session } = context
  const program = programOf(context)
  if (program.denied) throw new Refusal(403)
  const page = downloadPage(context, program.id, () => {
    const entries = entriesOf(user, program)
    const manifest = manifestOf(entries, KINDS)
    program.issued.set(knownTo(session, manifest), { material: program.material, at: workspace.sequence })
    return { entries, manifest }
  })
  return { version: 1, participationId: program.id, ...page }
}

/**
 * What the learner does on a device leaves its download current: the receipts build on it. Only when another device acted,
 * or while a download still runs, it has to be read again.
 */
function verify(context) {
  const { service, workspace, session, body } = context
  const program = programOf(context)
  if (program.denied) return { decision: 'blocked', position: workspace.sequence }
  const download = service.frozen.get(body.snapshotToken)
  if (body.snapshotToken && !download) throw new Refusal(410)
  const known = program.issued.get(knownTo(session, body))
  const begun = download ? readCursor(service, workspace, download.head.cursor) : Infinity
  const outdated =
    known?.material !== program.material ||
    program.acts.some(({ at, device }) => at > begun || (at > known.at && device !== session.deviceKey))
  return outdated ? { decision: 'changed' } : { decision: 'current', cursor: service.cursor(workspace) }
}

function readable(context) {
  const program = programOf(context)
  if (program.denied) throw new Refusal(403, 'program_access_changed')
  return program
}

/** The AI's word on a note; once finished it stands in the study as well. */
function recommendation(context) {
  const program = readable(context)
  const operation = context.service.ai?.operations.get(context.params.operation)
  if (operation?.workspace_id !== context.workspace.id) throw new Refusal(404)
  const seen = advance(operation)
  const { study, route } = program.document
  const [item, step] = Object.entries(study?.aiSteps ?? {}).find(([, each]) => each.operation_id === operation.id) ?? []
  if (['queued', 'running'].includes(seen.status) || !item) return seen
  const isDone = seen.status === 'completed'
  const found = isDone && { completed: true, result_operation_id: operation.id }
  const assessment = { ...step, status: seen.status, ...found }
  study.aiSteps[item] = assessment
  if (study.current_item_id === item) study.current_ai = assessment
  return {
    ...seen,
    programRecommendation: { cycleId: route.cycle.id, cardId: operation.target.card_id, assessment },
  }
}

/** The AI goes on with its check of the notes; the last one may complete the program. */
async function followFinal({ service, workspace, session }, program) {
  const { document } = program
  const assessment = document.route?.final_assessment
  if (!assessment?.ai.items.length || assessment.state === 'completed') return
  followFinalCheck(service, assessment)
  if (!concludeFinal(await engines(), program, document)) return
  noteCompletion(program, document)
  workspace.next()
  program.acted(session)
}

async function finalState(context) {
  const program = readable(context)
  const { document } = program
  const final = document.tests?.findLast(({ data }) => data.kind === 'program_final')
  if (!final || document.route?.cycle.id !== context.params.cycle) throw new Refusal(404)
  await followFinal(context, program)
  return { route: document.route, sessionId: final.id }
}

function thumbnails(context) {
  const program = programOf(context)
  if (program.denied) throw new Refusal(403)
  return thumbnailsOf(program.home, context.body.targets)
}

export const routes = [
  ['GET /sync/programs', list],
  ['POST /sync/programs/:program/snapshot', snapshot],
  ['POST /sync/programs/:program/verify', verify],
  ['POST /sync/programs/:program/decks/:deck/thumbnails', thumbnails],
  ['GET /sync/programs/:program/ai/:operation', recommendation],
  ['GET /sync/programs/:program/final-state/:cycle', finalState],
]

/** A refusal is always a conflict: a device gives up a conflicting action by itself, but holds on to a rejected one. */
async function act(push) {
  const { workspace, session, envelope } = push
  const program = programsOf(workspace).get(envelope.id.toUpperCase())
  const isOpen = program && !program.denied && program.data.summary.access.allowed
  if (!isOpen) return conflict('program_access_changed')
  const document = structuredClone(program.document)
  const result = await program.respond(envelope.action, envelope.payload, document, { program, push })
  if (typeof result === 'string') return conflict(result)
  program.document = state(result)
  const revision = workspace.next()
  program.acted(session)
  return applied(revision, { program: result })
}

/** The work with the notes, and the final check, take them as they are when they begin. */
function notesChanged(program) {
  const { home, data, prepared, following, document, rules } = program
  const [route] = home.all('route', data.bindings.notesDeckId)
  const { study } = definitionsOf(route, (card) => home.living('card', card))
  program.definitions.set(study.checksum, study)
  for (const notes of [prepared.notes, following?.notes, document.notesStudy]) {
    if (notes && !notes.state) notes.definition = study
  }
  for (const holder of [prepared, following, document]) {
    const ai = holder?.route?.final_assessment.ai
    if (rules.checksNotes && ai?.items.length === 0) ai.card_versions = noteVersions(program)
  }
}

/** Notes of a program are cards of its own deck: devices read them with the program, never in the log. */
function writeNote({ service, workspace, envelope }) {
  const { id, action, payload, baseRevision } = envelope
  const program = programsOf(workspace).get(payload.programParticipationId.toUpperCase())
  if (!program || program.denied) return conflict('program_access_changed')
  const { home, data } = program
  const known = home.own('card', id)
  const deckId = data.bindings.notesDeckId
  if (action === 'create' ? known : known?.action === 'deleted')
    return conflict(known.action === 'deleted' ? 'deleted' : 'already_exists')
  if (action !== 'create' && !known) return rejected('missing')
  if (known && (baseRevision ?? 0) < known.edited) return conflict('server_revision_changed')
  program.material++
  if (action === 'delete') {
    const { revision } = home.remove(known)
    notesChanged(program)
    return applied(revision)
  }

  // Devices don't send back what a note is about.
  const { assignment = null } = known?.data.bundle ?? {}
  const sent = { ...payload, bundle: { assignment, ...payload.bundle } }
  const { bundle, assetRefs, extras } = acceptCard({ service, workspace }, id, sent, known?.data)
  const place = { cardKey: id, createdAt: service.now(), linksVersion: 1, sortOrder: home.all('card', deckId).length }
  const free = { protectedCard: false, protectedRecallIds: [], protectedQuizIds: [] }
  const card = home.record({
    ...{ kind: 'card', id, deckId, action: 'upsert' },
    data: { ...place, programNote: free, ...known?.data, editorRevision: workspace.sequence + 1, bundle, assetRefs },
  })
  if (known) {
    notesChanged(program)
    return applied(card.revision, extras)
  }
  const [route] = home.all('route', deckId)
  const item = { id: newId(), cardId: id }
  home.amend(route, { unsectionedItems: [...route.data.unsectionedItems, item] })
  notesChanged(program)
  return applied(card.revision, { ...extras, defaultRoute: { routeId: route.id, routeItemId: item.id } })
}

export const kinds = { program_learning: act, program_note: writeNote }

async function changeMaterial(service, id, name = 'anna@example.org', change) {
  const { workspace } = service.user(name)
  const program = programsOf(workspace).get(id)
  await change(program)
  program.material++
  workspace.next()
  program.acted(null)
}

export const actions = {
  /**
   * Gives a user a program; its id. `program`: the name of one in programs/contents.mjs, or one as `makeProgram` makes it.
   * `respond(action, payload, document)` answers the document with what the receipt says beside it, or the code of a
   * refusal; without it the program answers by its own rules.
   */
  program(service, program = 'biology', respond = answer, name = 'anna@example.org') {
    const made = typeof program === 'string' ? makeProgram(contents[program]) : program
    return install(service, service.user(name), made, respond)
  },
  /** Replaces the module that the learner is in by a newer one; devices hear of it when they synchronise. */
  updateModule: (service, id, name) => changeMaterial(service, id, name, updateModule),
  /** Opens the modules that were closed. */
  openModule: (service, id, name) => changeMaterial(service, id, name, openModule),
  /** Replaces all questions and lessons that the learner hasn't begun: what a device has begun offline is refused. */
  renewProgram: (service, id, name) => changeMaterial(service, id, name, renewPrepared),
  /** Gives the program's first deck one more route, of its first card. */
  addProgramRoute: (service, id, title, name) =>
    changeMaterial(service, id, name, ({ home, data }) => {
      const { deckId } = data.bindings.modules[0]
      const unsectionedItems = [{ id: newId(), cardId: home.all('card', deckId)[0].id }]
      const structure = { description: null, isDefault: false, quizPolicy: 'optional', sections: [], unsectionedItems }
      home.record({ kind: 'route', id: newId(), deckId, action: 'upsert', data: { title, ...structure } })
    }),
  /** Makes the program's first deck one of the learner's own, as when it was in their library before. */
  ownProgramDeck: (service, id, name = 'anna@example.org') =>
    changeMaterial(service, id, name, ({ home, data }) => {
      const { deckId } = data.bindings.modules[0]
      const { workspace } = service.user(name)
      for (const kind of ['deck', 'card', 'route']) {
        for (const entity of home.all(kind).filter((each) => each.deckId === deckId)) {
          const own = { ...entity, data: { ...entity.data, ...(kind === 'deck' && { editable: true }) } }
          workspace.record(own)
          home.record(own)
        }
      }
    }),
  denyProgram(service, name, id, denied = true) {
    programsOf(service.user(name).workspace).get(id).denied = denied
  },
  /** The program stays in the library, but may not be used; with `allowed` it may again. */
  suspendProgram: (service, id, allowed = false, name = undefined) =>
    changeMaterial(service, id, name, (program) => {
      const access = { allowed, basis: 'owner', reason: allowed ? null : 'expired' }
      program.data.summary.access = access
      if (program.document.route) program.document.route.program.access = access
    }),
  /** The user's programs, the one that was last worked in first. */
  programs(service, name = 'anna@example.org') {
    const last = ({ acts }) => acts.at(-1)?.at ?? 0
    const all = [...programsOf(service.user(name).workspace).values()].sort((a, b) => last(b) - last(a))
    return all.map(({ id, data }) => ({ id, title: data.summary.title }))
  },
}
