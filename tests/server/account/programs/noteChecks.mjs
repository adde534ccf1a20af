// The AI's checks of a learner's notes: one at a time while studying, and all of them beside the final test.
import { advance, enqueue } from '../ai.mjs'

/** The notes with their versions, as the final check will read them. */
export const noteVersions = ({ home, data }) =>
  Object.fromEntries(
    home.all('card', data.bindings.notesDeckId).map(({ id, data }) => [id, data.bundle.contentVersion]),
  )

/** A device asks about the text it shows. An edit that it names was sent just before, and made a version of its own. */
export const isCurrentNote = ({ home }, card, version, payload) =>
  payload.aiCardWrites?.[card] !== undefined || home.living('card', card)?.data.bundle.contentVersion === version

export function checkNote({ home }, push, card, mode) {
  const { bundle } = home.living('card', card).data
  const snapshot = { metadata: { card_title: bundle.title }, note: bundle }
  const target = { kind: 'card', card_id: card }
  return enqueue(push.service, push, { type: 'evaluate_card', target, parameters: { mode }, snapshot })
}

const itemOf = (operation) => ({
  card_id: operation.target.card_id,
  operation_id: operation.id,
  quote: { version: '1', units: operation.unit_price },
  ...{ status: 'queued', result: null, error: null },
})

/** Starts the check of all notes, or of those that failed. */
export function startFinalCheck(program, push, { ai }) {
  const isOpen = ({ status }) => status === 'failed'
  const cards =
    ai.items.length > 0 ? ai.items.filter(isOpen).map((item) => item.card_id) : Object.keys(ai.card_versions)
  const begun = new Map(cards.map((card) => [card, itemOf(checkNote(program, push, card, 'final'))]))
  ai.items = ai.items.length > 0 ? ai.items.map((item) => begun.get(item.card_id) ?? item) : [...begun.values()]
}

/** Takes the checks one step further. */
export function followFinalCheck(service, { ai }) {
  for (const item of ai.items) {
    const operation = service.ai.operations.get(item.operation_id)
    const { status, result, error } = advance(operation)
    Object.assign(item, { status, result, error: error ?? null })
  }
  ai.completed = ai.items.filter(({ status }) => status === 'completed').length
}

const average = (values) => Math.round((values.reduce((sum, each) => sum + each, 0) / values.length) * 10) / 10

/** The learner waits for the grade of the notes, and every note has one. @returns what the final result then says */
export function notesResult({ state, test_result: test, ai }) {
  const isGraded = ai.items.length > 0 && ai.items.every(({ status }) => status === 'completed')
  if (state !== 'awaiting_decision' || !isGraded) return null
  const notes = average(ai.items.map(({ result }) => result.assessment.grade))
  return { notes_grade: notes, grade: average([test.grade, notes]) }
}
