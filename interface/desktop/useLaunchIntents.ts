import { onBeforeUnmount, onMounted, ref } from 'vue'
import { useRouter } from 'vue-router'
import { requestEditorClose } from '@/shared/closeGuard'
import { useUiStore } from '@/shared/ui'
import { closeDialogsSafely } from '@/shared/useSafeClose'
import { desktopWindow, errorText, events, subscriptions, type LaunchIntent } from '@/native/bridge'

const keptArchives = 16

/** What the system asked the application to open: links, archives and returns from the web site. */
export function useLaunchIntents(options: { canOpen(): boolean; accountReturned(): Promise<unknown> }) {
  const router = useRouter()
  /** Archives that wait for their import, by the id under which the native half keeps their path. */
  const archives = ref<string[]>([])

  /** Nobody pressed anything on the screen that this leaves, so its unsaved work is asked for first. */
  async function openLibrary() {
    if (router.currentRoute.value.name === 'library') return
    const free = (await closeDialogsSafely()) && (await requestEditorClose('route')) === 'closed'
    if (free) await router.push({ name: 'library' })
  }

  async function handle(intent: LaunchIntent) {
    if (intent.kind === 'accountReturn') await options.accountReturned()
    if (intent.kind === 'navigate') await openLibrary()
    if (intent.kind === 'file') {
      archives.value = [...archives.value, intent.value.id].slice(-keptArchives)
      if (options.canOpen()) await openLibrary()
    }
  }

  async function drain() {
    try {
      for (const intent of await desktopWindow.takeIntents()) await handle(intent)
    } catch (error) {
      useUiStore().showToast(errorText(error), 'error')
    }
  }

  const subscribed = subscriptions()
  onMounted(() => {
    subscribed.add(events.intent(() => void drain()))
    void drain()
  })
  onBeforeUnmount(subscribed.dispose)

  return archives
}
