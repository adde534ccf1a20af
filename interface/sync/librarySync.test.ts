import { expect, test, vi } from 'vitest'
import type { Account } from '@/profile/account'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import type { LocalThumbnails } from '@/material/thumbnails'
import { LibrarySync } from './librarySync'

const refused = vi.hoisted(() => ({ conflicts: 0 }))
vi.mock('@/native/bridge', () => ({
  localLibrary: async (_: unknown, { request }: { request: { type: string } }) => {
    if (request.type === 'prepare') return null
    return request.type === 'list' ? { items: [], expected: [] } : { pending: 1, ...refused }
  },
}))

const away = async () => {
  throw { code: 'http_503' }
}
/** Another device changed the deck that was learned: what was done here has to be sent in another way. */
const refusing = async () => {
  refused.conflicts = 1
  return { protocolVersion: 1, projections: {} }
}
test.for([away, refusing])('what was learned and the server did not take is not left lying: %o', async (answer) => {
  vi.useFakeTimers()
  refused.conflicts = 0
  const send = vi.fn(away)
  const account = { isActive: () => true, online: true, canWrite: true, sync: send } as unknown as Account
  const library = { reads: { invalidate() {} }, learningChanged() {}, outdate() {} } as unknown as LocalLibraryAdapter
  const sync = new LibrarySync({ account, library, thumbnails: { refresh() {} } as unknown as LocalThumbnails })
  sync.connected()
  await vi.advanceTimersByTimeAsync(100)
  sync.state.phase = 'settled'

  send.mockImplementation(answer as typeof away)
  sync.learned()
  await vi.advanceTimersByTimeAsync(31_000)
  // A whole synchronisation was tried, and every check of the connection tries again what failed.
  expect(sync.state.phase).toBe('error')
  vi.useRealTimers()
})

test('a window that is merely open asks for missing images, and only a return to it for a whole pass', async () => {
  vi.useFakeTimers()
  const account = { isActive: () => true, online: true, canWrite: true, sync: away } as unknown as Account
  const library = { reads: { invalidate() {} } } as unknown as LocalLibraryAdapter
  const sync = new LibrarySync({ account, library, thumbnails: { refresh() {} } as unknown as LocalThumbnails })
  const passes = vi.spyOn(sync, 'run').mockImplementation(() => {})
  const searches = vi.spyOn(sync.downloads, 'findLostImages').mockResolvedValue(false)
  for (let minute = 0; minute <= 30; minute++) {
    sync.connected()
    await vi.advanceTimersByTimeAsync(60_000)
  }
  expect([passes.mock.calls.length, searches.mock.calls.length]).toEqual([1, 6])
  sync.returned()
  expect(passes).toHaveBeenCalledTimes(2)
  vi.useRealTimers()
})
