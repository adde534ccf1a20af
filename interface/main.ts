import '@/styles'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { backdropClick } from '@/shared/backdropClick'
import { nativeImageDropKey } from '@/shared/provided'
import { useUiStore } from '@/shared/ui'
import ApplicationRoot from './desktop/ApplicationRoot.vue'
import { desktopWindow, subscribeImageDrop } from './desktop/bridge'
import { createDesktopRouter } from './desktop/router'

async function start() {
  const isCardWindow = window.sorvelaSyncCardWindow !== undefined
  const router = createDesktopRouter()
  const application = createApp(ApplicationRoot)
  application.use(createPinia()).directive('backdrop-click', backdropClick).use(router)
  application.provide(nativeImageDropKey, subscribeImageDrop)

  if (isCardWindow) router.beforeEach((to) => to.path === '/sync-card')
  await router.push(isCardWindow ? '/sync-card' : '/library')
  application.mount('#app')

  if (isCardWindow) return
  desktopWindow.started().catch(() => useUiStore().showToast('Не удалось завершить запуск профиля.', 'error'))
}

void start()
