import { expect, test } from 'vitest'
import { UNSECTIONED } from '@/material/types'
import { canGroupBy, groupCards } from './cardSections'
import { sectionCount } from './routeCounts'
import { deckCards, studyRoute } from './sampleViews'

const cards = deckCards('a', 'b', 'c', 'd', 'new')
const all = new Set(cards.map((card) => card.id))
const shape = (...args: Parameters<typeof groupCards>) =>
  groupCards(...args).map((group) => `${group.title}: ${group.cards.map((card) => card.id).join('')}`)

test('groups cards by section, in the order of the route', () => {
  const route = studyRoute({ Основы: ['b', 'a'], Пусто: [], '-': ['c'] })
  expect(shape(route, cards, all)).toEqual(['Основы: ba', 'Без секции: c', 'Вне маршрута: dnew'])
  expect(shape(route, cards, all, { routeId: 'route', descending: true })).toEqual(['Основы: ab', 'Без секции: c'])
  expect(shape(route, cards, new Set(['a', 'd']), { sectionId: 'Основы' })).toEqual(['Основы: a'])
  expect(canGroupBy(studyRoute({ '-': ['a'], Пусто: [] }))).toBe(false)
})

test('the default route covers the whole deck, also cards newer than it', () => {
  const route = studyRoute({ Основы: ['a', 'b'], Обмен: ['b', 'c'] }, { isDefault: true })
  expect(shape(route, cards, all)).toEqual(['Основы: a', 'Обмен: bc', 'Без секции: dnew'])
  expect(sectionCount(route, UNSECTIONED, 5)).toBe(2)
})
