import { LearningRouteUpdated } from './learningRouteUpdated'
import type { Learning } from './learning'
import { useUiStore } from '@/shared/ui'

/** Starts a test of a route; one whose route changed meanwhile starts anew when the user agrees. */
export async function startRouteTest(
  tests: Learning['tests'],
  routeId: string,
  short = false,
): Promise<string | undefined> {
  const start = (restart: boolean) => (short ? tests.startDiagnostic(routeId, restart) : tests.start(routeId, restart))
  try {
    return (await start(false)).id
  } catch (error) {
    if (!(error instanceof LearningRouteUpdated)) throw error
    const agreed = await useUiStore().askConfirm({
      title: 'Условия теста изменились',
      message: error.message,
      okText: 'Начать заново',
      cancelText: 'Отмена',
    })
    return agreed ? (await start(true)).id : undefined
  }
}
