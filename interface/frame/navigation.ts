import type { RouteLocationNormalizedLoaded, RouteLocationRaw } from 'vue-router'
import type { ShellAccount } from '@/shared/provided'

export interface NavigationItem {
  id: string
  label: string
  routeName: string
  isActive: boolean
}

const libraryRoutes = new Set([
  'library', 'library.cards', 'library.programs', 'library.program', 'library.program.route', 'library.program.decks',
  'library.program.cards', 'program.study', 'program.review', 'program.review.queue', 'library.submissions', 'deck',
  'deck.card', 'deck.study', 'card.view',
]) // prettier-ignore

/** The main sections of the application that the current user has. */
export function primaryNavigation(
  route: RouteLocationNormalizedLoaded,
  account: ShellAccount | null,
): NavigationItem[] {
  if (!account) return []
  const name = String(route.name ?? '')
  const items: NavigationItem[] = [
    { id: 'library', label: 'Библиотека', routeName: 'library', isActive: libraryRoutes.has(name) },
  ]
  if (!account.installation) {
    items.push(
      { id: 'profile', label: 'Профиль', routeName: 'profile.settings', isActive: name === 'profile.settings' },
      { id: 'finance', label: 'Финансы', routeName: 'billing', isActive: name.startsWith('billing') },
    )
  }
  items.push({
    id: 'statistics',
    label: 'Статистика',
    routeName: 'statistics',
    isActive: name.startsWith('statistics'),
  })
  return items
}

export interface Breadcrumb {
  label: string
  to?: RouteLocationRaw
  /** A section of its own: the trail doesn't begin with the library. */
  root?: boolean
}

const sectionRoots = new Set(['Библиотека', 'Профиль', 'Статистика', 'Финансы', 'Контент'])

export function breadcrumbTrail(items: Breadcrumb[]): Breadcrumb[] {
  const first = items[0]
  const startsASection = first !== undefined && (first.root || sectionRoots.has(first.label))
  if (startsASection) return items
  return [{ label: 'Библиотека', to: { name: 'library' } }, ...items]
}
