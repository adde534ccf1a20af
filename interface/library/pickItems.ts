export interface PickItem {
  id: string
  title: string
  subtitle?: string
}

/** Offers a list that is already here, found by title and subtitle. */
export function pickFrom(items: () => PickItem[]) {
  return async (search: string): Promise<PickItem[]> => {
    const query = search.trim().toLowerCase()
    return items().filter(
      ({ title, subtitle }) => !query || `${title}\n${subtitle ?? ''}`.toLowerCase().includes(query),
    )
  }
}

export function moved<Item>(items: Item[], from: number, to: number): Item[] {
  const next = [...items]
  next.splice(to, 0, ...next.splice(from, 1))
  return next
}
