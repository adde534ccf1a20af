import { expect, it } from 'vitest'
import { mergeTags, splitPastedTags, suggestTags } from './tags'

it('keeps each tag once, tidied, as it was typed first', () => {
  expect(mergeTags(['Alpha'], ['alpha', '  новая   тема ', ''])).toEqual(['Alpha', 'новая тема'])
  expect(splitPastedTags('a;b;c')).toEqual({ complete: ['a', 'b'], rest: 'c' })
})

it('offers the deck tags that match, and a new one unless it exists', () => {
  const tags = (query: string) => suggestTags(query, ['Сети', 'Сетка', 'Код'], ['Сетка']).map((each) => each.tag)
  expect([tags('сет'), tags('СЕТИ'), tags(' ')]).toEqual([['Сети', 'сет'], ['Сети'], []])
})

it('takes what was typed, not a longer tag that begins like it', () => {
  const typed = (query: string) => suggestTags(query, ['Генетика', 'Ген'], []).find((each) => each.isTyped)?.tag
  expect([typed('ген'), typed('гене')]).toEqual(['Ген', 'гене'])
})
