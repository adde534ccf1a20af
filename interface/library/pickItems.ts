export interface PickItem {
  id: string
  title: string
  subtitle?: string
}

export interface PickPage {
  items: PickItem[]
  nextCursor: string | null
  /** How many there are in all, when known. */
  total?: number
}

const PAGE = 50

/** Offers a list that is already here, found by title and subtitle. */
export function pickFrom(items: () => PickItem[]) {
  return async (search: string, cursor: string | null): Promise<PickPage> => {
    const query = search.trim().toLowerCase()
    const matching = items().filter(
      ({ title, subtitle }) => !query || `${title}\n${subtitle ?? ''}`.toLowerCase().includes(query),
    )
    const end = Number(cursor ?? 0) + PAGE
    return {
      items: matching.slice(end - PAGE, end),
      nextCursor: end < matching.length ? String(end) : null,
      total: matching.length,
    }
  }
}

export function moved<Item>(items: Item[], from: number, to: number): Item[] {
  const next = [...items]
  next.splice(to, 0, ...next.splice(from, 1))
  return next
}
