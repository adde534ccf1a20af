import type { Router } from 'vue-router'
import { routeNow } from '@/material/routes'
import type { StudyRoute } from '@/material/types'
import type { Profile } from '@/profile/profile'
import { useUiStore } from '@/shared/ui'
import { LearningRouteUpdated } from './learningRouteUpdated'
import { startWhenReady } from './startWhenReady'

/** Longer than any wait: whoever says it takes it back. */
const stays = 10 * 60_000

/**
 * Starts a test of a route; one whose route changed meanwhile starts anew when the user agrees. None starts for somebody
 * who has gone elsewhere instead of waiting.
 */
export async function startRouteTest(
  profile: Pick<Profile, 'account' | 'work' | 'learning' | 'library'>,
  router: Pick<Router, 'currentRoute'>,
  route: StudyRoute,
  short = false,
): Promise<string | undefined> {
  const ui = useUiStore()
  const { library, learning } = profile
  const { tests } = learning
  const { path } = router.currentRoute.value
  const begin = async (restart: boolean) => {
    if (router.currentRoute.value.path !== path) return undefined
    const { routes } = await library.getDeckStudy(route.deckId, { structureOnly: true, newest: true })
    const { id } = routeNow(route, routes) ?? route
    return short ? tests.startDiagnostic(id, restart) : tests.start(id, restart)
  }
  let said = ''
  const say = (text: string) => ui.showToast((said = text), 'info', stays)
  const start = async (restart: boolean) => {
    const test = await startWhenReady(profile, { plan: { deck: route.deckId }, start: () => begin(restart), say })
    return test?.id
  }
  try {
    return await start(false)
  } catch (error) {
    if (!(error instanceof LearningRouteUpdated)) throw error
    const agreed = await ui.askConfirm({
      title: 'Условия теста изменились',
      message: error.message,
      okText: 'Начать заново',
      cancelText: 'Отмена',
    })
    return agreed ? await start(true) : undefined
  } finally {
    if (said && ui.toastText === said) ui.hideToast()
  }
}
