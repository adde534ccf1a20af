import { createMemoryHistory, createRouter, type RouteLocation, type RouteRecordRaw } from 'vue-router'
import { useUiStore } from '@/shared/ui'
import { website } from './bridge'
import DesktopPage from './DesktopPage.vue'

/** The main window's screens. `DesktopPage` renders them all and picks the screen by the route's name. */
const screenRoutes = {
  library: '/library',
  'library.program': '/library/programs/:participationId',
  'library.program.route': '/library/programs/:participationId/route',
  'library.program.results': '/library/programs/:participationId/results',
  'library.program.decks': '/library/programs/:participationId/decks',
  'program.review': '/library/programs/:participationId/review/:checkpoint',
  'program.review.queue': '/library/programs/:participationId/review',
  'program.study': '/library/programs/:participationId/program-study/:run',
  'library.program.cards': '/library/programs/:participationId/cards',
  deck: '/library/decks/:deckId',
  'deck.print': '/library/decks/:deckId/print',
  'deck.study': '/library/decks/:deckId/study',
  'review.session': '/review/session',
  'test.session': '/test/sessions/:testSessionId',
  'deck.card': '/library/decks/:deckId/:cardCode',
  'card.view': '/library/decks/:deckId/cards/:cardId',
  statistics: '/statistics',
  'statistics.cards': '/statistics/cards',
  'profile.settings': '/profile/settings/profile',
  billing: '/profile/billing',
  'billing.payments': '/profile/billing/payments',
  help: '/help',
} as const

/** Pages of the web site: the browser opens them and the window stays where it is. */
const browserRoutes: Record<string, { path: string; open: (to: RouteLocation) => Promise<unknown> }> = {
  registration: { path: '/registration', open: () => website.open('registration') },
  restore: { path: '/restore', open: () => website.open('restore') },
  'marketplace.catalog': { path: '/marketplace', open: () => website.open('catalog') },
  'marketplace.program': {
    path: '/marketplace/programs/:slug',
    open: (to) => website.program(String(to.params.slug)),
  },
}

const routes: RouteRecordRaw[] = [
  ...Object.entries(screenRoutes).map(([name, path]) => ({ name, path, component: DesktopPage })),
  {
    name: 'library.programs',
    path: '/library/programs',
    redirect: (to) => ({ name: 'library', query: { ...to.query, materialType: 'program' } }),
  },
  {
    name: 'library.cards',
    path: '/library/cards',
    component: DesktopPage,
    beforeEnter: (to) => {
      const { deckId, ...query } = to.query
      return typeof deckId === 'string' && deckId ? { name: 'deck', params: { deckId }, query } : true
    },
  },
  ...Object.entries(browserRoutes).map(([name, { path, open }]) => ({
    name,
    path,
    component: DesktopPage,
    beforeEnter: (to: RouteLocation) => {
      open(to).catch(() => useUiStore().showToast('Не удалось открыть страницу в браузере.', 'error'))
      return false
    },
  })),
  {
    name: 'desktop.sync-card',
    path: '/sync-card',
    component: () => import('./DesktopSyncCardWindow.vue'),
    props: () => ({ selection: window.sorvelaSyncCardWindow }),
  },
  { path: '/:path(.*)*', redirect: '/library' },
]

export const createDesktopRouter = () => createRouter({ history: createMemoryHistory(), routes })
