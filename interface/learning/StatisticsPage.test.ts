import { flushPromises, shallowMount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { profileKey } from '@/profile/profile'
import StatisticsPage from './StatisticsPage.vue'

test('figures that arrive after their page was left change no other page', async () => {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ name: 'statistics', path: '/statistics', component: {} }],
  })
  await router.push('/statistics')
  const replace = vi.spyOn(router, 'replace')
  let arrive = (_: object) => {}
  const statistics = {
    revision: 0,
    filterOptions: async () => ({ decks: [] }),
    overview: () => new Promise<object>((done) => (arrive = done)),
    reviewActivity: async () => undefined,
  }
  const provide = { [profileKey as symbol]: { learning: { statistics } } }
  const page = shallowMount(StatisticsPage, { global: { plugins: [createPinia(), router], provide } })
  page.unmount()

  // Of these two, one has another date than this device.
  const zones = ['Pacific/Kiritimati', 'Pacific/Pago_Pago']
  const dateIn = (timeZone?: string) => new Date().toLocaleDateString('sv', { timeZone })
  arrive({ timezone: zones.find((zone) => dateIn(zone) !== dateIn()) })
  await flushPromises()
  expect(replace).not.toHaveBeenCalled()
})
