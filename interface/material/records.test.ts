import { expect, it } from 'vitest'
import { readSnapshot } from './records'

it('reads a whole library from its table', () => {
  const { cards, routes } = readSnapshot({
    cards: {
      columns: ['id', 'deckId', 'title', 'downloadOnly', 'tags', 'recallItemsCount', 'orientation'],
      decks: { d: ['Колода', 'line'] },
      rows: [
        ['a', 'd', 'Первая', 0, ['тег'], 2, 'portrait'],
        ['b', 'd', 'Вторая', 1, null, null, null],
      ],
    },
    routes: [
      { id: 'd', deckId: 'd', isDefault: true, structure: { title: 'Все карточки', unsectionedItems: ['b', 'a'] } },
    ],
  })
  expect(cards).toMatchObject([
    { id: 'a', deckTitle: 'Колода', lineId: 'line', downloadOnly: false, tags: ['тег'], recallItemsCount: 2 },
    { id: 'b', deckTitle: 'Колода', downloadOnly: true, tags: [], recallItemsCount: 0, orientation: 'landscape' },
  ])
  expect(routes[0]!.structure.unsectionedItems).toEqual([
    { id: 'b', cardId: 'b' },
    { id: 'a', cardId: 'a' },
  ])
})
