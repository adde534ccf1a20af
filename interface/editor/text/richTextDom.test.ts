import { expect, it } from 'vitest'
import { trimTrailingBlanks, wordRange } from './richTextDom'

it.each([
  ['<p>a </p><p><br></p><p>\u00a0</p>', '<p>a</p>'],
  ['<p>a</p><ul><li>b</li><li></li></ul>', '<p>a</p><ul><li>b</li></ul>'],
])('trims the empty end of a text: %s', (html, expected) => {
  expect(trimTrailingBlanks(html)).toBe(expected)
})

it('takes the whole word around a bare caret', () => {
  const text = document.createTextNode('окно при\u00adёма_2-го, да')
  document.body.append(text)
  const range = document.createRange()
  range.setStart(text, 8)
  range.collapse(true)
  expect(wordRange(range).toString()).toBe('при\u00adёма_2-го')
})
