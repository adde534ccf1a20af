import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { CardLink } from '@/document/types'
import { useLinkedCards, useLinkHighlight, type LinkedCard } from './linkedCards'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const link = (cardId: string) =>
  ({ label: cardId, anchorKey: cardId, referenceKey: cardId, reference: { kind: 'direct', cardId } }) as CardLink

test('a card that is gone keeps its tile, and its presses do nothing', async () => {
  const links = [link('found'), link('gone')]
  const answer = { referenceKey: 'found', state: 'available', title: 'Рим', resolvedCardId: 'found' }
  const scope = effectScope()
  const cards = scope.run(() =>
    useLinkedCards(
      () => links,
      () => async () => [answer] as never,
    ),
  )!
  expect(cards.value.map((card) => card.state)).toEqual(['loading', 'loading'])
  await vi.runAllTimersAsync()
  expect(cards.value.map((card) => [card.state, card.title])).toEqual([
    ['available', 'Рим'],
    ['unavailable', 'gone'],
  ])

  const opened: string[] = []
  const highlight = scope.run(() => useLinkHighlight(() => cards.value))!
  const press = (card: LinkedCard) => highlight.press(card, (id) => opened.push(id))
  const [found, gone] = cards.value as [LinkedCard, LinkedCard]
  press(gone)
  press(gone)
  press(found)
  expect([highlight.active.value, opened]).toEqual(['found', []])
  vi.advanceTimersByTime(5001) // too late for the second press
  expect(highlight.active.value).toBe('')
  press(found)
  expect(opened).toEqual([])
  press(found)
  expect(opened).toEqual(['found'])
  scope.stop()
})
