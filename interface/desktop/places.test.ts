import { expect, test } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { beginPlaces, createTrail, installPlaces } from './places'

test('a place is remembered until it is left behind, and the way home leads to the list one came from', () => {
  const trail = createTrail()
  const go = (from: string, top: number, to: string) => trail.go({ address: from, top }, to).top
  expect(go('/library', 300, '/library?folderId=a')).toBe(0)
  expect(go('/library?folderId=a', 900, '/library/decks/1')).toBe(0)
  expect(go('/library/decks/1', 50, '/library/decks/1/study')).toBe(0)
  expect(trail.list()).toBe('/library?folderId=a')
  expect(go('/library/decks/1/study', 0, '/library/decks/1')).toBe(50)
  expect(go('/library/decks/1', 70, '/library?folderId=a')).toBe(900)
  // Opened again it is a new visit.
  expect(go('/library?folderId=a', 0, '/library/decks/1')).toBe(0)
  expect(go('/library/decks/1', 0, '/library/cards')).toBe(0)
  go('/library/cards', 0, '/library/decks/2')
  expect(trail.list()).toBe('/library/cards')
  expect(go('/library/decks/2', 0, '/library')).toBe(300)
})

test('another page of the same screen begins at its top', async () => {
  const component = { render: () => null }
  const paths = ['/profile/billing', '/profile/billing/payments']
  const router = createRouter({ history: createMemoryHistory(), routes: paths.map((path) => ({ path, component })) })
  await router.push(paths[0]!)
  installPlaces(router)
  const content = document.body.appendChild(document.createElement('div'))
  content.className = 'app-shell__content'
  content.scrollTop = 500
  await router.push(paths[1]!)
  expect(content.scrollTop).toBe(0)
  await router.back()
  await expect.poll(() => content.scrollTop).toBe(500)
})

test('no key leads on into the profile that was left, also from its library itself', async () => {
  const component = { render: () => null }
  const paths = ['/library', '/library/decks/1']
  const router = createRouter({ history: createMemoryHistory(), routes: paths.map((path) => ({ path, component })) })
  for (const path of [...paths, '/library']) await router.push(path)
  await beginPlaces(router)
  const moved = new Promise((done) => router.afterEach(done))
  router.forward()
  await Promise.race([moved, new Promise((done) => setTimeout(done, 50))])
  expect(router.currentRoute.value.path).toBe('/library')
})
