import { expect, test, vi } from 'vitest'
import type { Account } from '@/profile/account'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import type { LocalThumbnails } from '@/material/thumbnails'
import { LibrarySync } from './librarySync'

vi.mock('@/native/bridge', () => ({
  localLibrary: async (_: unknown, { request }: { request: { type: string } }) =>
    request.type === 'list' ? { items: [], expected: [] } : { pending: 1, conflicts: 0 },
}))

test('ratings that the server could not take are not left lying', async () => {
  vi.useFakeTimers()
  const send = vi.fn().mockRejectedValue({ code: 'http_503' })
  const account = { isActive: () => true, online: true, canWrite: true, sync: send } as unknown as Account
  const library = { reads: { invalidate() {} }, learningChanged() {}, outdate() {} } as unknown as LocalLibraryAdapter
  const sync = new LibrarySync({ account, library, thumbnails: { refresh() {} } as unknown as LocalThumbnails })
  sync.connected()
  await vi.advanceTimersByTimeAsync(100)
  sync.state.phase = 'settled'

  sync.learned()
  await vi.advanceTimersByTimeAsync(31_000)
  // Every check of the connection tries again what failed.
  expect(sync.state.phase).toBe('error')
  vi.useRealTimers()
})
