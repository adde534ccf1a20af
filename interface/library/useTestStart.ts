import { ref } from 'vue'
import { useRouter } from 'vue-router'
import { useProfile } from '@/profile/profile'
import type { DeckStudy, DeckView, StudyRoute } from '@/material/types'
import { useUiStore } from '@/shared/ui'
import { errorText } from '@/shared/errors'
import { startRouteTest } from '@/learning/startRouteTest'
import { useDeckPlaces } from './deckPlaces'

/** The route a test of the whole deck goes along: the one the learner is on, else the deck's own. */
function testRoute({ routes, defaultRoute, lastStartedRouteId, cta }: DeckStudy): StudyRoute | undefined {
  const withQuizzes = routes.filter((route) => route.quizzesCount > 0).sort((a, b) => a.sortOrder - b.sortOrder)
  for (const id of [cta.routeId, lastStartedRouteId, defaultRoute?.id]) {
    const route = withQuizzes.find((candidate) => candidate.id === id)
    if (route) return route
  }
  return withQuizzes[0]
}

/** Starts the test of a deck from its menu; one at a time. */
export function useTestStart() {
  const profile = useProfile()
  const router = useRouter()
  const places = useDeckPlaces()
  const ui = useUiStore()
  const startingDeckId = ref<string | null>(null)

  async function start(deck: DeckView) {
    if (startingDeckId.value) return
    startingDeckId.value = deck.id
    try {
      const route = testRoute(await profile.library.getDeckStudy(deck.id, { structureOnly: true }))
      if (!route) return ui.showToast('В карточках нет тестов', 'error')
      const testSessionId = await startRouteTest(profile, router, route)
      if (testSessionId) await router.push({ name: 'test.session', params: { testSessionId }, query: places.learning })
    } catch (error) {
      ui.showToast(errorText(error, 'Не удалось запустить тест'), 'error')
    } finally {
      startingDeckId.value = null
    }
  }
  return { startingDeckId, start }
}
