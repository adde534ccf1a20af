import { answersSearch } from '@/shared/text'

export interface PickItem {
  id: string
  title: string
  subtitle?: string
}

/** Offers a list that is already here, found by title and subtitle. */
export function pickFrom(items: () => PickItem[]) {
  return async (search: string): Promise<PickItem[]> =>
    items().filter(({ title, subtitle }) => answersSearch(title, search) || answersSearch(subtitle ?? '', search))
}

export function moved<Item>(items: Item[], from: number, to: number): Item[] {
  const next = [...items]
  next.splice(to, 0, ...next.splice(from, 1))
  return next
}
