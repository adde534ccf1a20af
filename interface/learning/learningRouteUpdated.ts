export type AssessmentKind = 'route_test' | 'diagnostic' | 'program_final'

// The route or its questions changed under a running study or test: the pages offer to start again.
export class LearningRouteUpdated extends Error {
  constructor(
    readonly mode: 'study' | AssessmentKind,
    readonly routeId: string,
  ) {
    super(
      mode === 'study'
        ? 'Маршрут изменился. Начните изучение заново.'
        : 'Условия теста изменились. Начните тест заново.',
    )
    this.name = 'LearningRouteUpdated'
  }
}

export const routeUpdatedProblems = ['learning_route_updated', 'stale_learning_definition']
