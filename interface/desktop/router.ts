import { createMemoryHistory, createRouter, type RouteLocation, type RouteRecordRaw } from 'vue-router'
import { loadCardEditor } from '@/library/cardEditor'
import LibraryMaterials from '@/library/LibraryMaterials.vue'
import AddressedProgram from '@/program/AddressedProgram.vue'
import { useUiStore } from '@/shared/ui'
import { website } from '@/native/bridge'
import MainWindow from './MainWindow.vue'

// Routes of one component share its screen: a card opens over its deck without reading the deck again.
const DeckPage = () => import('@/library/DeckPage.vue')
const BillingPage = () => import('@/account/billing/BillingPage.vue')
const ProgramDecks = () => import('@/program/ProgramDecksPage.vue')
const ProgramRoute = () => import('@/program/ProgramRoutePage.vue')
const ProgramReview = () => import('@/program/ProgramReviewPage.vue')
const StatisticsPage = () => import('@/learning/StatisticsPage.vue')
const LibraryCards = () => import('@/library/LibraryCards.vue')

/** Without an account the library stands in for such a screen. */
const account = { meta: { account: true } }

/** Screens of material, which can be that of a program. */
const materialScreens: RouteRecordRaw[] = [
  { name: 'deck', path: '/library/decks/:deckId', component: DeckPage },
  { name: 'deck.card', path: '/library/decks/:deckId/:cardCode', component: DeckPage },
  { name: 'card.view', path: '/library/decks/:deckId/cards/:cardId', component: DeckPage },
  { name: 'deck.study', path: '/library/decks/:deckId/study', component: () => import('@/learning/StudyPage.vue') },
  { name: 'review.session', path: '/review/session', component: () => import('@/learning/ReviewSessionPage.vue') },
  {
    name: 'test.session',
    path: '/test/sessions/:testSessionId',
    component: () => import('@/learning/TestSessionPage.vue'),
  },
  {
    name: 'library.program.decks',
    path: '/library/programs/:participationId/decks',
    component: ProgramDecks,
    ...account,
  },
  {
    name: 'library.program.cards',
    path: '/library/programs/:participationId/cards',
    component: ProgramDecks,
    ...account,
  },
  {
    name: 'program.review',
    path: '/library/programs/:participationId/review/:checkpoint',
    component: ProgramReview,
    ...account,
  },
  {
    name: 'program.review.queue',
    path: '/library/programs/:participationId/review',
    component: ProgramReview,
    ...account,
  },
  {
    name: 'program.study',
    path: '/library/programs/:participationId/program-study/:run',
    component: () => import('@/program/ProgramStudyPage.vue'),
    ...account,
  },
]

/** The main window's screens. All but the first load after it. */
const screens: RouteRecordRaw[] = [
  { name: 'library', path: '/library', component: LibraryMaterials },
  {
    name: 'library.cards',
    path: '/library/cards',
    component: LibraryCards,
    beforeEnter: (to) => {
      const { deckId, ...query } = to.query
      return typeof deckId === 'string' && deckId ? { name: 'deck', params: { deckId }, query } : true
    },
  },
  {
    name: 'library.programs',
    path: '/library/programs',
    redirect: (to) => ({ name: 'library', query: { ...to.query, materialType: 'program' } }),
  },
  {
    name: 'deck.print',
    path: '/library/decks/:deckId/print',
    component: () => import('@/library/DeckPrintPage.vue'),
  },
  { path: '', component: AddressedProgram, children: materialScreens },
  { name: 'library.program', path: '/library/programs/:participationId', component: ProgramRoute, ...account },
  {
    name: 'library.program.route',
    path: '/library/programs/:participationId/route',
    component: ProgramRoute,
    ...account,
  },
  {
    name: 'library.program.results',
    path: '/library/programs/:participationId/results',
    component: ProgramRoute,
    ...account,
  },
  { name: 'statistics', path: '/statistics', component: StatisticsPage },
  { name: 'statistics.cards', path: '/statistics/cards', component: StatisticsPage },
  { name: 'help', path: '/help', component: () => import('@/help/HelpPage.vue') },
  {
    name: 'profile.settings',
    path: '/profile/settings/profile',
    component: () => import('@/account/settings/ProfileSettingsPage.vue'),
    ...account,
  },
  { name: 'billing', path: '/profile/billing', component: BillingPage, ...account },
  { name: 'billing.payments', path: '/profile/billing/payments', component: BillingPage, ...account },
]

/** Pages of the web site: the browser opens them and the window stays where it is. */
const browserPages: Record<string, { path: string; open: (to: RouteLocation) => Promise<unknown> }> = {
  registration: { path: '/registration', open: () => website.open('registration') },
  restore: { path: '/restore', open: () => website.open('restore') },
  'marketplace.catalog': { path: '/marketplace', open: () => website.open('catalog') },
  'marketplace.program': {
    path: '/marketplace/programs/:slug',
    open: (to) => website.program(String(to.params.slug)),
  },
}

const routes: RouteRecordRaw[] = [
  {
    path: '/',
    component: MainWindow,
    redirect: '/library',
    children: [
      ...screens,
      ...Object.entries(browserPages).map(([name, { path, open }]) => ({
        name,
        path,
        children: [],
        beforeEnter: (to: RouteLocation) => {
          open(to).catch(() => useUiStore().showToast('Не удалось открыть страницу в браузере.', 'error'))
          return false
        },
      })),
    ],
  },
  {
    name: 'desktop.sync-card',
    path: '/sync-card',
    component: () => import('./DesktopSyncCardWindow.vue'),
    props: () => ({ selection: window.sorvelaSyncCardWindow }),
  },
  { path: '/:path(.*)*', redirect: '/library' },
]

export const createDesktopRouter = () => createRouter({ history: createMemoryHistory(), routes })

/** Loads ahead what most learners open next: otherwise their first click would wait for it. */
export async function loadNextScreens() {
  for (const load of [DeckPage, loadCardEditor, LibraryCards, StatisticsPage]) await load().catch(() => undefined)
}
