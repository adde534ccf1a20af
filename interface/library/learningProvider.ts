import { LearningRouteUpdated } from '@/learning/learningRouteUpdated'
import { useLocalLearning } from '@/learning/localLearning'
import { useUiStore } from '@/shared/ui'

/** What the library uses of the learning services that the desktop page provides. */
export interface LibraryLearning {
  study?: unknown
  tests?: {
    start(routeId: string, restart?: boolean): Promise<{ id: string }>
    startDiagnostic(routeId: string, restart?: boolean): Promise<{ id: string }>
  }
  review?: { summary(deckId: string): Promise<ReviewSummary> }
  canEditDeck?(deckId: string): boolean
}

export interface ReviewSummary {
  due: number
  available: number
  resumeMode?: 'scheduled' | 'extra' | null
}

/** The function answers undefined while there is no learning on this device. */
export function useLibraryLearning(): () => LibraryLearning | undefined {
  const provided = useLocalLearning()
  return () => provided.value
}

/** Starts a test of a route; one whose route changed meanwhile starts anew when the user agrees. */
export async function startRouteTest(
  tests: NonNullable<LibraryLearning['tests']>,
  routeId: string,
  short = false,
): Promise<string | undefined> {
  const start = (restart?: boolean) => (short ? tests.startDiagnostic(routeId, restart) : tests.start(routeId, restart))
  try {
    return (await start()).id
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
