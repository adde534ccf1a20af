import { isoSeconds, replayReviewState } from '@/learning/reviewScheduler'
import { derivedId, sha256Hex } from './derivedId'
import { nextDestination, reviewAction } from './programRoute'
import { resumeRun } from './programRun'
import type {
  Checkpoint,
  CheckpointItem,
  Completed,
  ProgramAction,
  ProgramProjection,
  ProgramRoute,
  ReviewContext,
  Transition,
} from './types'

const sampleSize = 10

/** What a checkpoint follows: a topic or diagnostic of a module, or the work with the notes. */
export type CheckpointPlace = { moduleId: string; kind: 'section' | 'diagnostic'; sectionKey: string } | 'final_notes'

async function checkpointId(cycleId: string, place: CheckpointPlace): Promise<string> {
  if (place === 'final_notes') return derivedId(cycleId, 'checkpoint', 'final-notes')
  const topic = await sha256Hex(`${place.kind}|${place.sectionKey}`)
  return derivedId(cycleId, 'checkpoint', `module:${place.moduleId}:${topic}`)
}

/** The questions that are due, the most urgent and then the hardest first; null when there are none. */
export async function makeCheckpoint(
  context: ReviewContext,
  cycleId: string,
  place: CheckpointPlace,
  at: string,
  learnedCard?: string | null,
): Promise<Checkpoint | null> {
  const learned: Record<string, string> = { ...context.learned, ...(learnedCard && { [learnedCard]: at }) }
  const due = context.items
    .filter((item) => context.members.includes(item.id) || item.cardId in learned)
    .flatMap((item) => {
      const { state } = replayReviewState(item)
      const dueAt = state.dueAt ?? learned[item.cardId]
      return dueAt ? [{ item, state, dueAt: isoSeconds(dueAt) }] : []
    })
    .filter(({ dueAt }) => dueAt <= isoSeconds(at))
    .sort((a, b) => a.dueAt - b.dueAt || b.state.difficulty - a.state.difficulty || (a.item.id < b.item.id ? -1 : 1))
    .slice(0, sampleSize)
  if (due.length === 0) return null

  const id = await checkpointId(cycleId, place)
  const items = await Promise.all(
    due.map(async ({ item, state }, index): Promise<CheckpointItem> => ({
      id: await derivedId(id, 'item', item.id),
      card_id: item.cardId,
      question: item.prompt,
      answer: item.answer,
      context: item.context ?? null,
      position: index + 1,
      recall_id: item.id,
      deck_id: item.deckId,
      state_version: state.version,
      recall_revision: item.recallRevision,
    })),
  )
  return {
    id,
    kind: 'gate',
    status: 'in_progress',
    sample_size: items.length,
    remaining_count: items.length,
    completed_count: 0,
    unavailable_count: 0,
    can_defer: true,
    current_item: items[0]!,
    items,
    return_action: { kind: 'return_to_program_route' },
  }
}

export async function makeTransition(
  route: ProgramRoute,
  boundary: string,
  completed: Completed,
  next: ProgramAction,
  checkpoint: Checkpoint | null = null,
  event: Transition['event_kind'] = 'activity_completed',
): Promise<Transition> {
  return {
    id: await derivedId(route.cycle.id, 'transition', boundary, event),
    boundary_key: boundary,
    event_kind: event,
    revision: 1,
    state: 'pending',
    decision: null,
    completed,
    next,
    destination: null,
    review_offer: checkpoint && {
      checkpoint_id: checkpoint.id,
      remaining_count: checkpoint.remaining_count,
      can_defer: true,
      consecutive_deferrals: route.transition?.review_offer?.consecutive_deferrals ?? 0,
    },
  }
}

/** Puts a pause on the route. With a review to be done first, that is what the route offers. */
export function withTransition(route: ProgramRoute, transition: Transition): ProgramRoute {
  const { review_offer: offer, next } = transition
  return { ...route, transition, primary_action: offer ? reviewAction(route, offer.checkpoint_id) : next }
}

/** The last question was rated, here or in the ordinary review. */
export async function finishReview(projection: ProgramProjection, before: ProgramRoute, checkpoint: Checkpoint) {
  const { route, next } = nextDestination(projection, before)
  const rated = checkpoint.completed_count
  const completed = {
    kind: 'review',
    title: rated > 0 ? 'Повторение завершено' : 'Повторение больше не требуется',
    summary: `Обработано вопросов: ${rated}.`,
    questions_completed: rated,
  }
  const boundary = `review:${checkpoint.id}`
  const transition = await makeTransition(route, boundary, completed, next, null, 'review_completed')
  const { study } = projection
  return {
    route: { ...route, transition },
    transition,
    study: study?.status === 'review_due' ? { ...resumeRun(study), transition } : study,
  }
}
