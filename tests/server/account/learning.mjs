// Learning of a workspace: definitions, study runs, tests and reviews.
import { freeze, frozenPage } from './frozen.mjs'
import { importedRun, importedTest, studyOpen } from './learning/imports.mjs'
import { cardReceived, learningOf, recorded } from './learning/material.mjs'
import { learningRecords } from './learning/records.mjs'
import { reviewEvent } from './learning/reviews.mjs'
import { studyRun } from './learning/study.mjs'
import { testSession } from './learning/tests.mjs'
import { Refusal } from './routing.mjs'

const PAGE = 10

function snapshot({ service, workspace, user, params, body }) {
  const deck = workspace.living('deck', params.deck)
  if (!deck || workspace.withdrawn.has(deck.id)) throw new Refusal(403)
  const review = body.review === true
  const eligibility = body.reviewEligibility === true
  const owner = `learning ${workspace.id} ${deck.id} ${review} ${eligibility}`
  let token = body.snapshotToken
  if (!token) {
    const records = learningRecords(workspace, user, deck, { review, eligibility })
    const head = {
      cursor: service.cursor(workspace),
      position: workspace.sequence,
      timezone: user.timezone,
      extendedTestHistory: user.extendedHistory,
      ...(review && { reviewVersions: { algorithm: 1, parameters: 1, eligibility } }),
    }
    token = freeze(service, owner, structuredClone(records), head)
  }
  const { head, page, offset, hasMore } = frozenPage(service, owner, token, body.offset, PAGE)
  return { version: 1, deckId: deck.id, snapshotToken: token, ...head, offset, hasMore, changes: page }
}

const imports = (imported, handle) => (push) => (push.envelope.action === 'import' ? imported(push) : handle(push))

/** Decks of a program are studied and tested like the workspace's own, but lie elsewhere. */
const wherever = (handle) => async (push) => {
  const program = push.workspace.programs.all?.get(push.envelope.payload.programParticipationId)
  if (!program) return handle(push)
  const answer = await handle({ ...push, workspace: program.home })
  program.acted(push.session)
  return answer
}

export const routes = [['POST /sync/learning/:deck/snapshot', snapshot]]
export const kinds = {
  study_run: imports(importedRun, wherever(studyRun)),
  test_session: imports(importedTest, wherever(testSession)),
  study_open: studyOpen,
  review_event: reviewEvent,
}
export const actions = {
  /** What was learned, by the names that devices gave it: ratings, answers and opened cards. */
  learned(service, name) {
    const { workspace } = service.user(name)
    const { reviews, runs, tests } = learningOf(workspace)
    const answers = (attempts) => attempts.flatMap(({ id, confirmation }) => (confirmation ? [id] : []))
    return {
      ratings: [...reviews.values()].flatMap(({ ratings }) => ratings.map(({ order }) => order.split(':').slice(1, 3))),
      steps: [
        ...[...runs.values()].flatMap(({ state: { items } }) => [
          ...items.flatMap(({ id, openedAt }) => (openedAt ? [id] : [])),
          ...items.flatMap(({ attempts }) => answers(attempts)),
        ]),
        ...[...tests.values()].flatMap(({ state }) => answers(state.attempts)),
      ],
    }
  },
}
export const hooks = { recorded, cardReceived, snapshotsExpired: (service) => service.frozen?.clear() }
