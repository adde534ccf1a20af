import { newEntityId } from './identifiers'

const REMEMBERED = 32

export interface Page<Item> {
  items: Item[]
  nextCursor: string | null
}

/**
 * Pages through lists that were worked out once: a later page continues the very list the first one showed. The key
 * names the query and the state of the library, so that a cursor of an older state is refused, not misread.
 */
export class StablePages {
  private readonly lists = new Map<string, { namespace: string; items: unknown[] }>()

  open<Item>(key: string, items: Item[], size: number): Page<Item> {
    const namespace = this.lists.get(key)?.namespace ?? newEntityId()
    this.lists.delete(key)
    this.lists.set(key, { namespace, items })
    if (this.lists.size > REMEMBERED) this.lists.delete(this.lists.keys().next().value!)
    return page(namespace, items, 0, size)
  }

  next<Item>(key: string, cursor: string, size: number): Page<Item> {
    const [namespace, position] = cursor.split(':')
    const offset = Number(position)
    const list = this.lists.get(key)
    if (list?.namespace !== namespace || !position || !Number.isSafeInteger(offset) || offset < 0) {
      throw new Error(LIST_CHANGED)
    }
    return page(namespace!, list.items as Item[], offset, size)
  }
}

export const LIST_CHANGED = 'Список изменился. Обновите результаты поиска.'

function page<Item>(namespace: string, items: Item[], offset: number, size: number): Page<Item> {
  const end = offset + size
  return { items: items.slice(offset, end), nextCursor: end < items.length ? `${namespace}:${end}` : null }
}
