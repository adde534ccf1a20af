import { expect, it } from 'vitest'
import { readSnapshot } from './records'

it('reads a whole library from its table', () => {
  const { cards } = readSnapshot({
    decks: [
      { id: 's', cardIds: ['b'] },
      { id: 't', cardIds: ['b'] },
    ],
    cards: {
      columns: ['id', 'deckId', 'title', 'downloadOnly', 'tags', 'recallItemsCount', 'orientation'],
      decks: { d: ['Колода', 'line'] },
      rows: [
        ['a', 'd', 'Первая', 0, ['тег'], 2, 'portrait'],
        ['b', 'd', 'Вторая', 1, null, null, null],
      ],
    },
  })
  expect(cards).toMatchObject([
    { id: 'a', deckTitle: 'Колода', lineId: 'line', downloadOnly: false, tags: ['тег'], selectionsCount: 0 },
    { id: 'b', deckTitle: 'Колода', downloadOnly: true, tags: [], orientation: 'landscape', selectionsCount: 2 },
  ])
})
