import type { Router } from 'vue-router'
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
  profile: Pick<Profile, 'account' | 'work' | 'learning'>,
  router: Pick<Router, 'currentRoute'>,
  route: { id: string; deckId: string },
  short = false,
): Promise<string | undefined> {
  const ui = useUiStore()
  const { tests } = profile.learning
  const { path } = router.currentRoute.value
  const begin = async (restart: boolean) => {
    if (router.currentRoute.value.path !== path) return undefined
    return short ? tests.startDiagnostic(route.id, restart) : tests.start(route.id, restart)
  }
  let said = ''
  const say = (text: string) => ui.showToast((said = text), 'info', stays)
  const start = async (restart: boolean) => {
    const test = await startWhenReady(profile, { deck: route.deckId, start: () => begin(restart), say })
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
