import '@/styles'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { installIncidentErrorHandler } from '@/incident/dialog'
import { instrumentRouter, startIncidentEvent } from '@/incident/trail'
import { incidentState, incidentTransportKey, type IncidentTransport } from '@/incident/transport'
import { backdropClick } from '@/shared/backdropClick'
import { installEditorCloseGuard } from '@/shared/closeGuard'
import { installDoubleClick } from '@/shared/doubleClick'
import { installFieldKeys } from '@/shared/fieldKeys'
import { nativeImageDropKey } from '@/shared/provided'
import { useUiStore } from '@/shared/ui'
import ApplicationRoot from './desktop/ApplicationRoot.vue'
import { desktopWindow, forgetFirstScreen, incidents, readFirstScreen, subscribeImageDrop } from '@/native/bridge'
import { installPlaces } from './desktop/places'
import { prepareAccount } from './desktop/prepareAccount'
import { createDesktopRouter, loadNextScreens } from './desktop/router'
import { installTouchPointers } from './desktop/touchPointers'

const incidentTransport: IncidentTransport = {
  platform: 'linux',
  origin: () => window.sorvelaIncidentOrigin ?? { platform: 'linux' },
  diagnostics: incidentState,
  send: incidents.send,
  save: incidents.save,
}

/** The font comes with the sheet but is decoded on first use: without this the first texts would jump. */
const interfaceFont = () => document.fonts.load('14px "Inter Variable"', 'Сорвела Sorvela').catch(() => undefined)

async function start() {
  const isCardWindow = window.sorvelaSyncCardWindow !== undefined
  const ready = Promise.all([interfaceFont(), isCardWindow ? undefined : readFirstScreen(prepareAccount)])
  const router = createDesktopRouter()
  const application = createApp(ApplicationRoot)
  application.use(createPinia()).directive('backdrop-click', backdropClick).use(router)
  application.provide(nativeImageDropKey, subscribeImageDrop)
  application.provide(incidentTransportKey, incidentTransport)
  installIncidentErrorHandler(application, incidentTransport)
  instrumentRouter(router)
  const started = startIncidentEvent({ operation: 'app_start', phase: 'prepare' })
  // Before the editor's guard, which has to know where the way leads in the end.
  if (!isCardWindow) installPlaces(router)
  installEditorCloseGuard(router)
  installFieldKeys()
  installDoubleClick()
  installTouchPointers()

  if (isCardWindow) router.beforeEach((to) => to.path === '/sync-card')
  await Promise.all([router.push(isCardWindow ? '/sync-card' : '/library'), ready])
  application.mount('#app')
  started('ok')

  if (isCardWindow) return
  desktopWindow
    .started()
    .catch(() => useUiStore().showToast('Не удалось завершить запуск профиля.', 'error'))
    .finally(forgetFirstScreen)
  // What is seen now goes first.
  setTimeout(loadNextScreens, 500)
}

void start()
