// The card editor alone in a window of the application. `openEditor` is for the tests: a card's id opens that card, none
// makes a new one in the page's own deck.
import { createPinia } from 'pinia'
import { createApp, defineComponent, h, shallowRef } from 'vue'
import { createInstallationProfile } from '@/desktop/installationProfile'
import { events, session } from '@/native/bridge'
import { PendingWrites } from '@/native/pendingWrites'
import { answerCloseRequest } from '@/desktop/windowClose'
import CardEditDialog from '@/editor/CardEditDialog.vue'
import { installFieldKeys } from '@/shared/fieldKeys'
import GlobalConfirm from '@/shared/GlobalConfirm.vue'
import GlobalToast from '@/shared/GlobalToast.vue'
import '../../interface/styles'

const writes = new PendingWrites()

async function openLibrary() {
  for (;;) {
    const status = await session.status()
    if (status.state === 'local') {
      const { installation_id, context_id } = status
      return createInstallationProfile({ installation_id, context_id }, writes, shallowRef([]), () => true).library
    }
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
}

const library = await openLibrary()
const [known] = (await library.reads.sources()).filter((deck) => deck.title === 'Проба')
const deck = known ?? (await library.edits.createDeck({ title: 'Проба' }))
const opened = shallowRef<{ cardId: string | null } | null>(null)

const page = defineComponent(() => () => [
  opened.value
    ? h(CardEditDialog, {
        ...opened.value,
        deckId: deck.id,
        gateway: library.editor,
        allowDelete: true,
        onClose: () => (opened.value = null),
        onDeleted: () => (opened.value = null),
      })
    : h('p', { id: 'closed' }, 'Редактор закрыт'),
  h(GlobalToast),
  h(GlobalConfirm),
])

installFieldKeys()
createApp(page).use(createPinia()).mount('#app')
void events.close((requestId) =>
  answerCloseRequest(requestId, { settleWrites: () => writes.settle(), prepare() {}, recover() {} }),
)

Object.assign(window, {
  library,
  deck,
  openEditor: (cardId: string | null = null) => (opened.value = { cardId }),
})
