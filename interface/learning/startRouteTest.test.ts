import { createPinia, setActivePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import type { Router } from 'vue-router'
import type { StudyRoute } from '@/material/types'
import type { Profile } from '@/profile/profile'
import { startRouteTest } from './startRouteTest'

test.each([
  ['/decks/D', 'T', 1],
  ['/library', undefined, 0],
])('who waits for a test at /decks/D and is then at %s', async (then, id, started) => {
  setActivePinia(createPinia())
  const place = { value: { path: '/decks/D' } }
  const start = vi.fn(async () => ({ id: 'T' }))
  const profile = {
    account: { online: true, connectionChecked: true },
    work: { awaitedLearning: async () => 'edits', bringLearning: async () => void (place.value = { path: then }) },
    library: { getDeckStudy: async () => ({ routes: [] }) },
    learning: { tests: { start } },
  } as unknown as Profile
  const router = { currentRoute: place } as unknown as Router
  const route = { id: 'R', deckId: 'D', isDefault: true } as StudyRoute
  expect(await startRouteTest(profile, router, route)).toBe(id)
  expect(start).toHaveBeenCalledTimes(started)
})
