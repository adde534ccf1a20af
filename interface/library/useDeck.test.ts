import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { profileKey } from '@/profile/profile'
import { deckView } from './sampleViews'
import { useDeck } from './useDeck'

test('questions that come due while the page is open are counted', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  const summary = vi.fn(async () => ({ available: 3, due: Date.now() < 600_000 ? 0 : 3, resumeMode: null }))
  vi.setSystemTime(0)
  const library = { getDeck: async () => deckView({}, { review: true }), getDeckStudy: async () => null }
  let state!: ReturnType<typeof useDeck>
  const page = mount(
    { setup: () => void (state = useDeck()), render: () => null },
    { global: { provide: { [profileKey as symbol]: { library, learning: { review: { summary } } } } } },
  )
  await state.load('deck')
  await state.readReview()
  expect(state.review.value?.due).toBe(0)
  window.dispatchEvent(new Event('focus'))
  expect(summary).toHaveBeenCalledTimes(1)

  // The computer slept: its timers did, too.
  vi.setSystemTime(8 * 3_600_000)
  vi.advanceTimersByTime(60_000)
  await flushPromises()
  expect(state.review.value?.due).toBe(3)
  page.unmount()
  vi.useRealTimers()
})
