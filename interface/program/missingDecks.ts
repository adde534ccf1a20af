import { clonePlain } from '@/document/clone'
import type { ProgramAction, ProgramProjection, ProgramRoute } from './types'

export const missingMaterials = 'Материалы модуля отсутствуют на устройстве'

/** Marks what can't be opened because its decks aren't on this device. */
export function markMissingDecks(before: ProgramProjection): ProgramProjection {
  const missing = new Set(before.unavailableDeckIds)
  if (missing.size === 0) return before
  const projection = clonePlain(before)
  const bound = (projection.moduleBindings ?? []).filter(({ deckId }) => missing.has(deckId)).map(({ id }) => id)
  const isMissing = (id: string | null | undefined) => id != null && missing.has(id)
  const notesMissing = isMissing(projection.notesDeckId)
  const modules = new Set(bound)

  const block = (action: ProgramAction | null | undefined) => {
    if (!action) return
    const { module_id: module, deck_id: deck } = action.target
    const opensNotes = action.kind === 'open_notes' || action.kind === 'open_notes_result_route'
    if ((module && modules.has(module)) || isMissing(deck) || (notesMissing && opensNotes)) {
      Object.assign(action, { available: false, label: missingMaterials })
    }
  }
  const mark = (route: ProgramRoute | null | undefined) => {
    if (!route) return
    for (const step of route.steps) {
      if (step.kind !== 'module' || !(bound.includes(step.id) || isMissing(step.updated_deck_id))) continue
      modules.add(step.id)
      Object.assign(step, {
        availability: 'missing',
        learning_route_availability: 'missing',
        unavailable_reason: missingMaterials,
        update_pending: false,
      })
    }
    if (notesMissing) route.program.template_deck_id = null
    block(route.primary_action)
    block(route.resume_destination)
    block(route.transition?.next)
  }
  mark(projection.route)
  mark(projection.preparedCycle?.route)

  const diagnostics = new Set(
    projection.route?.steps.filter(({ id }) => modules.has(id)).map((step) => step.diagnostic_session_id),
  )
  const present = ({ moduleId }: { moduleId: string }) => !modules.has(moduleId)
  return {
    ...projection,
    tests: projection.tests?.filter(({ id }) => !diagnostics.has(id)) ?? null,
    study: projection.study && modules.has(projection.study.module_id) ? null : projection.study,
    preparedStudies: projection.preparedStudies?.filter(present),
    preparedDiagnostics: projection.preparedDiagnostics?.filter(present),
    ...(notesMissing && { notesStudy: null, preparedNotes: null }),
  }
}
