export interface ProgressStep {
  id: string
  kind: 'card' | 'quiz'
  title: string
  active: boolean
  opened: boolean
  skipped?: boolean
  disabled?: boolean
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
