import type { LocationQuery, RouteLocationRaw } from 'vue-router'

export interface HelpSection {
  id: string
  number: string
  title: string
  /** The screens that this section explains. */
  routeNames: string[]
}
export interface HelpGroup {
  id: string
  number: string
  title: string
  sections: HelpSection[]
}

const section = (number: string, id: string, title: string, ...routeNames: string[]) => ({
  number,
  id,
  title,
  routeNames,
})

export const helpOutline: HelpGroup[] = [
  {
    id: 'start',
    number: '1.',
    title: 'Как пользоваться справкой',
    sections: [
      section('1.1.', 'start.navigation', 'Общие элементы интерфейса'),
      section('1.2.', 'start.ai-panel', 'AI Сорвела'),
    ],
  },
  {
    id: 'library',
    number: '2.',
    title: 'Библиотека',
    sections: [
      section('2.1.', 'library.decks', 'Колоды и подборки', 'library'),
      section('2.2.', 'library.cards', 'Все карточки', 'library.cards'),
      section('2.3.', 'library.programs', 'Учебные программы', 'library.programs', 'library.program'),
      section('2.4.', 'library.program-route', 'Маршрут учебной программы', 'library.program.route'),
      section('2.4.1.', 'library.program-results', 'Результаты учебной программы', 'library.program.results'),
      section('2.5.', 'library.program-decks', 'Колоды программы', 'library.program.decks'),
      section('2.6.', 'library.program-cards', 'Карточки программы', 'library.program.cards'),
      section('2.7.', 'library.program-access', 'Доступ к программе приостановлен', 'library.program.access-suspended'),
      section('2.8.', 'library.deck', 'Страница колоды или подборки', 'deck', 'deck.card', 'card.view'),
      section('2.9.', 'library.deck-print', 'Печать колоды и экспорт в PDF', 'deck.print'),
      section('2.10.', 'library.submissions', 'Заявки на публикацию', 'library.submissions'),
    ],
  },
  {
    id: 'learning',
    number: '3.',
    title: 'Обучение и проверка',
    sections: [
      section('3.1.', 'learning.deck-study', 'Изучение колоды', 'deck.study'),
      section('3.2.', 'learning.program-study', 'Изучение секции программы', 'program.study'),
      section('3.3.', 'learning.review', 'Интервальное повторение', 'review.session'),
      section('3.4.', 'learning.program-review', 'Повторение в программе', 'program.review', 'program.review.queue'),
      section('3.5.', 'learning.test', 'Тест, диагностика или проверка', 'test.session'),
    ],
  },
  {
    id: 'discovery',
    number: '4.',
    title: 'Статистика',
    sections: [
      section('4.1.', 'discovery.statistics', 'Статистика: Сводка', 'statistics'),
      section('4.2.', 'discovery.statistics-review', 'Статистика: Повторение', 'statistics.cards'),
      section('4.3.', 'discovery.statistics-material', 'Статистика: Материал'),
      section('4.4.', 'discovery.statistics-tests', 'История: Тесты'),
      section('4.5.', 'discovery.statistics-history', 'История: Повторение'),
      section('4.6.', 'discovery.statistics-ai', 'Запросы к AI'),
    ],
  },
  {
    id: 'account',
    number: '5.',
    title: 'Аккаунт и оплата',
    sections: [
      section('5.1.', 'account.profile', 'Настройки профиля', 'profile.settings'),
      section('5.2.', 'account.billing', 'Оплата и подписка', 'billing'),
      section('5.3.', 'account.payments', 'История платежей', 'billing.payments'),
      section('5.4.', 'account.payment-result', 'Результат оплаты', 'billing.success', 'billing.fail'),
    ],
  },
]

const entryIds = new Set(helpOutline.flatMap((group) => [group.id, ...group.sections.map(({ id }) => id)]))
const sectionOfRoute = new Map(
  helpOutline.flatMap((group) => group.sections.flatMap(({ id, routeNames }) => routeNames.map((name) => [name, id]))),
)

const single = (value: LocationQuery[string] | undefined) => (Array.isArray(value) ? value[0] : value) ?? undefined

/** The entry a help address asks for; an unknown one opens the beginning. */
export function helpEntry(query: LocationQuery): string {
  const wanted = single(query.section)
  return wanted !== undefined && entryIds.has(wanted) ? wanted : 'start'
}

const materialSegments = new Set([
  'opened_route_items',
  'unopened_route_items',
  'with_recall_items',
  'without_recall_items',
])

function statisticsSection(query: LocationQuery, view = single(query.view)) {
  if (view === 'cards') {
    return materialSegments.has(single(query.segment) ?? '')
      ? 'discovery.statistics-material'
      : 'discovery.statistics-review'
  }
  if (view === 'history') {
    const tab = single(query.tab)
    if (tab === 'tests') return 'discovery.statistics-tests'
    return tab === 'ai' ? 'discovery.statistics-ai' : 'discovery.statistics-history'
  }
  if (view === 'tests') return 'discovery.statistics-tests'
  return view === 'ai' || view === 'ai-project' || view === 'ai-costs'
    ? 'discovery.statistics-ai'
    : 'discovery.statistics'
}

function sectionOf({ name, query }: { name?: unknown; query: LocationQuery }): string {
  if (name === 'help') return helpEntry(query)
  if (name === 'statistics') return statisticsSection(query)
  if (name === 'statistics.cards') return statisticsSection(query, 'cards')
  return sectionOfRoute.get(String(name)) ?? 'start'
}

/** Where the help explains the given screen. */
export const helpTarget = (route: { name?: unknown; query: LocationQuery }): RouteLocationRaw => ({
  name: 'help',
  query: { section: sectionOf(route) },
})
