import { expect, test } from 'vitest'
import { deckActions, type DeckActionContext } from './materials'
import { deckView } from './sampleViews'

const here: DeckActionContext = { canOpen: true, exportAvailable: true, reviewObstacle: '' }
/** Names of the entries; those that can't be used in brackets. */
const menu = (deck = deckView(), context: Partial<DeckActionContext> = {}) =>
  deckActions(deck, { ...here, ...context })
    .flat()
    .map(({ name, disabled }) => (disabled ? `(${name})` : name))
    .join(' ')

test.each([
  ['an own deck', menu(), 'study test review print exportFull edit delete'],
  ['one without quizzes', menu(deckView({ quizzesCount: 0 })), 'study (test) review print exportFull edit delete'],
  [
    'one without questions',
    menu(deckView({ recallItemsCount: 0 })),
    'study test (review) print exportFull edit delete',
  ],
  ['an empty one', menu(deckView({ cardsCount: 0 })), '(study) test review (print) (exportFull) edit delete'],
  ['a selection', menu(deckView({ kind: 'selection' })), 'study test review print edit delete'],
  [
    'a deck still on its way here',
    menu(deckView({}, { editMetadata: false, delete: false }), {
      canOpen: false,
      device: { openOnline: true, removal: 'available', cancelDownload: true },
    }),
    '(study) (test) review (print) exportFull openOnline remove',
  ],
  [
    'an unsent draft',
    menu(deckView(), { device: { removal: 'protected' } }),
    'study test review print exportFull edit delete (remove)',
  ],
])('the menu of %s', (_, found, expected) => expect(found).toBe(expected))

test('what can’t be done with a deck says why', () => {
  const silent = (context: Partial<DeckActionContext>, deck = deckView()) =>
    deckActions(deck, { ...here, ...context })
      .flat()
      .filter(({ disabled, title }) => disabled && !title)
  expect(silent({ canOpen: false })).toEqual([])
  expect(silent({ reviewObstacle: undefined })).toEqual([])
  expect(silent({}, deckView({ cardsCount: 0, quizzesCount: 0, recallItemsCount: 0 }))).toEqual([])
})
