import { clonePlain } from '@/document/clone'
import { attemptView } from '@/learning/quizAttempt'
import type { TestState } from '@/learning/testEngine'
import { makeCheckpoint, makeTransition, withTransition } from './checkpoints'
import { finalDue } from './programRoute'
import type { Boundary } from './programStudy'
import type { ProgramProjection, ProgramRoute, ReviewContext, TestGrade } from './types'

const grades = [
  [0.9, 5],
  [0.75, 4],
  [0.6, 3],
  [0.4, 2],
] as const
const weakBelow = 0.6

function gradeTest({ attempts, sections }: TestState): TestGrade {
  const answers = attempts.map((attempt) => {
    const view = attemptView(attempt)
    return {
      section: attempt.sectionId,
      title: attempt.sectionTitle,
      right: view.confirmedAt !== null && view.isCorrect,
    }
  })
  const share = (some: typeof answers) => (some.length > 0 ? some.filter(({ right }) => right).length / some.length : 0)
  const total = share(answers)
  const titles = new Map([...sections.map(({ id, title }) => [id, title] as const)])
  const keys = [...new Set(answers.map(({ section }) => section))]
  const weak = keys
    .map((key) => ({ key, own: answers.filter(({ section }) => section === key) }))
    .filter(({ own }) => share(own) < weakBelow)
    .sort((a, b) => share(a.own) - share(b.own))
  return {
    grade: grades.find(([least]) => total >= least)?.[1] ?? 1,
    score_percent: Math.round(total * 100),
    correct: answers.filter(({ right }) => right).length,
    questions_total: answers.length,
    weak_topics: weak.map(({ key, own }) => {
      const correct = own.filter(({ right }) => right).length
      return {
        key,
        title: titles.get(key ?? '') ?? own[0]!.title,
        correct,
        questions_total: own.length,
        errors: own.length - correct,
        score_percent: Math.round(share(own) * 100),
      }
    }),
  }
}

/**
 * The final test is completed. Its grade ends the cycle unless an AI still looks at the notes and the learner doesn't
 * want to finish without it.
 */
export function finalResult(projection: ProgramProjection, test: TestState, finishNow = false): ProgramRoute {
  const route = clonePlain(projection.route)
  const assessment = route.final_assessment
  if (!assessment) return route
  const result = gradeTest(test)
  const { ai } = assessment
  Object.assign(assessment, {
    test_result: result,
    test_status: 'completed',
    can_finish_now: true,
    state: 'awaiting_decision',
  })
  const expectsAi = ai.included || ai.items.length > 0 || projection.pendingFinalAi === true
  if ((expectsAi && !finishNow) || assessment.ai_complete) return route

  const final = { ...result, test_grade: result.grade, notes_grade: null, certificate_id: null }
  const ended = { status: 'completed', completed_at: test.completedAt }
  Object.assign(assessment, { state: 'completed', can_finish_now: false })
  Object.assign(route.cycle, ended)
  if (route.cycles[0]) Object.assign(route.cycles[0], ended, { final_result: final })
  for (const step of route.steps) if (step.kind === 'final_assessment') step.status = 'completed'
  return {
    ...route,
    final_result: final,
    transition: null,
    resume_destination: null,
    primary_action: {
      kind: 'repeat_program',
      label: 'Пройти заново',
      available: true,
      target: { cycle_id: route.cycle.id },
    },
  }
}

/** The work with the notes is done: the final assessment comes next, after a review of what is due. */
export async function completeNotes(
  projection: ProgramProjection,
  at: string,
  context: ReviewContext,
): Promise<Boundary> {
  const { route, next } = finalDue(projection.route)
  for (const step of route.steps) if (step.kind === 'final_notes') step.status = 'completed'
  const checkpoint = await makeCheckpoint(context, route.cycle.id, 'final_notes', at)
  const completed = {
    kind: 'final_notes',
    title: 'Работа с конспектом завершена',
    summary: 'Итоговая проверка объединяет тест и оценку конспекта. Они выполняются параллельно.',
  }
  const transition = await makeTransition(route, 'final_notes', completed, next, checkpoint)
  return { route: withTransition(route, transition), transition, checkpoint }
}
