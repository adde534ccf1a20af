export interface ProgressStep {
  id: string
  kind: 'card' | 'quiz'
  title: string
  active: boolean
  opened: boolean
  skipped?: boolean
  disabled?: boolean
  /** What is done in this step, where a section has several such parts. */
  phase?: Phase
}

export interface ProgressGroup {
  id: string
  title: string
  active: boolean
  disabled: boolean
  steps: ProgressStep[]
}

/** Builds a group whose state follows from its steps. */
export const progressGroup = (id: string, title: string, steps: ProgressStep[]): ProgressGroup => ({
  id,
  title,
  steps,
  active: steps.some((step) => step.active),
  disabled: steps.every((step) => step.disabled),
})

/** Where a click on the name of a section leads. */
export function groupEntry({ steps }: ProgressGroup): ProgressStep | undefined {
  const enabled = steps.filter((step) => !step.disabled)
  return enabled.find((step) => step.active) ?? enabled.find((step) => !step.opened) ?? enabled[0]
}

/** The questions of a review, of which some are answered. */
export function reviewProgress(completed: number, total: number, isOpen = true): ProgressGroup[] {
  const steps = Array.from({ length: total }, (_, index): ProgressStep => ({
    id: String(index),
    kind: 'quiz',
    title: `Вопрос ${index + 1} из ${total}`,
    active: isOpen && index === completed,
    opened: index < completed,
    disabled: index !== completed,
  }))
  return total ? [progressGroup('review', 'Повторение пройденного', steps)] : []
}

export type Phase = 'learning' | 'test' | 'notes'
const phaseTitles: Record<Phase, string> = {
  learning: 'Изучение материала',
  test: 'Проверка знаний',
  notes: 'Конспект и самопроверка',
}

/** The same steps by what is done in them, for a panel too narrow for names. */
export function phasesOf(groups: ProgressGroup[]): ProgressGroup[] {
  const runs: ProgressStep[][] = []
  for (const step of groups.flatMap(({ steps }) => steps)) {
    if (runs.length > 0 && runs.at(-1)![0]!.phase === step.phase) runs.at(-1)!.push(step)
    else runs.push([step])
  }
  return runs.map((steps) => progressGroup(steps[0]!.id, phaseTitles[steps[0]!.phase!], steps))
}
