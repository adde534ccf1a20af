import { expect, test } from 'vitest'
import { helpTarget } from './outline'

test.each([
  [{}, 'statistics'],
  [{ view: 'cards', segment: 'due_recall_items' }, 'statistics-review'],
  [{ view: 'cards', segment: 'opened_route_items' }, 'statistics-material'],
  [{ view: 'history' }, 'statistics-history'],
])('the statistics with %j are explained under "%s"', (query, section) =>
  expect(helpTarget({ name: 'statistics', query })).toMatchObject({ query: { section: `discovery.${section}` } }),
)
