import { flushPromises, shallowMount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { profileKey } from '@/profile/profile'
import StatisticsPage from './StatisticsPage.vue'

async function openPage(overview: () => Promise<object>) {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ name: 'statistics', path: '/statistics', component: {} }],
  })
  await router.push('/statistics')
  const replace = vi.spyOn(router, 'replace')
  const statistics = {
    revision: 0,
    filterOptions: async () => ({ decks: [] }),
    overview,
    reviewActivity: async () => undefined,
  }
  const provide = { [profileKey as symbol]: { learning: { statistics } } }
  const global = { plugins: [createPinia(), router], provide, renderStubDefaultSlot: true }
  return { page: shallowMount(StatisticsPage, { global }), replace }
}

test.each([
  [3, 0, ''],
  [2, 0, 'Данные на этом устройстве по 2 из 3 колод.'],
  [3, 5, 'Данные на этом устройстве по 3 из 3 колод. Ожидают синхронизации: 5.'],
])('the page tells what its figures lack: %i of 3 decks, %i results unsent', async (coveredDecks, pending, notice) => {
  const { page } = await openPage(async () => ({ timezone: 'UTC', libraryDecks: 3, coveredDecks, pending }))
  await flushPromises()
  expect(
    page
      .findAll('.stat-notice')
      .map((each) => each.text())
      .join(),
  ).toBe(notice)
})

test('figures that arrive after their page was left change no other page', async () => {
  let arrive = (_: object) => {}
  const { page, replace } = await openPage(() => new Promise((done) => (arrive = done)))
  page.unmount()

  // Of these two, one has another date than this device.
  const zones = ['Pacific/Kiritimati', 'Pacific/Pago_Pago']
  const dateIn = (timeZone?: string) => new Date().toLocaleDateString('sv', { timeZone })
  arrive({ timezone: zones.find((zone) => dateIn(zone) !== dateIn()) })
  await flushPromises()
  expect(replace).not.toHaveBeenCalled()
})
