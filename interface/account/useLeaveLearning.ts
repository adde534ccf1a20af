import { onBeforeUnmount, type Ref } from 'vue'
import { useRoute, useRouter, type RouteLocationNormalized } from 'vue-router'
import { errorText, localLibrary } from '@/native/bridge'
import type { Profile } from '@/profile/profile'
import { useUiStore } from '@/shared/ui'

const leaving: Record<string, string> = { 'deck.study': 'study_leave', 'test.session': 'test_leave' }

const sameRun = (to: RouteLocationNormalized, from: RouteLocationNormalized) =>
  to.name === from.name &&
  to.params.deckId === from.params.deckId &&
  to.params.testSessionId === from.params.testSessionId &&
  to.query.routeId === from.query.routeId

/** What was answered is sent to the account server once the learner has left the run, test or review. */
export function useLeaveLearning(profile: Ref<Profile | undefined>) {
  const route = useRoute()

  async function leaveFrom(from: RouteLocationNormalized) {
    const type = leaving[String(from.name)]
    const left = profile.value
    if (!left?.account?.isActive()) return
    left.work?.rested()
    if (!type) return
    try {
      const ready = await localLibrary<boolean>(left.identity, { type: 'learning', request: { type } })
      if (ready) left.work?.run()
    } catch (error) {
      useUiStore().showToast(errorText(error), 'error')
    }
  }

  onBeforeUnmount(
    useRouter().beforeResolve(async (to, from) => {
      if (!sameRun(to, from)) await leaveFrom(from)
    }),
  )

  return { leave: () => leaveFrom(route) }
}
