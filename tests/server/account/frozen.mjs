// Lists that are read page by page: frozen at the first request, so that later changes don't move the pages.
import { Refusal } from './routing.mjs'

const LIFETIME = 3600
const MAX_TEXT = 16 * 1024 * 1024

/**
 * Freezes `records` for `owner` (a text: who may read what) and answers the token. `head` is what every page repeats.
 * `actions.expireSnapshots` forgets all of them.
 */
export function freeze(service, owner, records, head) {
  const token = `s${++service.lastToken}`
  // Pages start only where one ended before.
  service.frozen.set(token, { owner, records, head, starts: new Set([0]), expires: service.now() + LIFETIME })
  return token
}

/** The page at `offset` (absent: 0). `offset` in the answer counts what was delivered so far. */
export function frozenPage(service, owner, token, offset, size) {
  const list = service.frozen.get(token)
  const start = offset ?? 0
  if (list?.owner !== owner || list.expires <= service.now() || !list.starts.has(start)) throw new Refusal(410)
  const page = []
  let room = MAX_TEXT
  for (const record of list.records.slice(start, start + size)) {
    room -= Buffer.byteLength(typeof record === 'string' ? record : JSON.stringify(record))
    if (room < 0 && page.length > 0) break
    page.push(record)
  }
  const end = start + page.length
  list.starts.add(end)
  return { head: list.head, page, offset: end, hasMore: end < list.records.length }
}
