import { errorCode } from '@/shared/errors'
import { SyncFailure } from '@/native/requests'

const idsInQuestion = 30

/** What the device knows of the server's decks, and how it asks for them. */
export interface Catalog {
  library(cursor: string | undefined, offset: number): Promise<CatalogPage>
  access(ids: string[]): Promise<Denied>
  known(): Promise<string[]>
  deny(ids: string[], position: number): Promise<void>
  replace(decks: CatalogDeck[], downloadable: string[]): Promise<void>
}

export interface CatalogDeck extends Record<string, unknown> {
  id: string
}
/** Decks that may no longer be used, as of a position in the server's changes. */
export interface Denied {
  denied: string[]
  position: number
}
export interface CatalogPage extends Denied {
  data: CatalogDeck[]
  downloadable: string[]
  nextCursor: string | null
  offset: number
}

/** Reads the list of the server's decks and gives it to the device. */
export async function refreshCatalog(catalog: Catalog, check: () => void) {
  try {
    await walk(catalog, check)
  } catch (error) {
    // The list changed while it was read.
    if (errorCode(error) !== 'http_410') throw error
    await walk(catalog, check)
  }
}

async function walk(catalog: Catalog, check: () => void) {
  const decks = new Map<string, CatalogDeck>()
  const downloadable = new Set<string>()
  const denied = new Set<string>()
  const deny = async (answer: Denied) => {
    await catalog.deny(answer.denied, answer.position)
    answer.denied.forEach((id) => denied.add(id))
  }

  let cursor: string | undefined
  let offset = 0
  do {
    const page = await catalog.library(cursor, offset)
    await deny(page)
    for (const deck of page.data) decks.set(deck.id, deck)
    page.downloadable.forEach((id) => downloadable.add(id))
    cursor = page.nextCursor ?? undefined
    if (cursor !== undefined && page.offset <= offset) throw new SyncFailure('Список колод вернул неверный курсор.')
    offset = page.offset
  } while (cursor !== undefined)

  const missing = (await catalog.known()).filter((id) => !decks.has(id) && !denied.has(id))
  for (let start = 0; start < missing.length; start += idsInQuestion) {
    await deny(await catalog.access(missing.slice(start, start + idsInQuestion)))
  }
  check()
  await catalog.replace(
    [...decks.values()].filter(({ id }) => !denied.has(id)),
    [...downloadable].filter((id) => !denied.has(id)),
  )
}
