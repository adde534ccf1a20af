import { expect, test } from 'vitest'
import { createTrail } from './places'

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
