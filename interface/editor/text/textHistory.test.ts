import { expect, it } from 'vitest'
import { TextHistory } from './textHistory'

it('takes words typed in one go back together, and never past a later change of the card', () => {
  const root = document.createElement('p')
  document.body.append(root)
  let now = 0
  const history = new TextHistory<null>(
    () => ({ root, html: root.innerHTML, selection: null, look: null, cardStep: 0 }),
    () => now,
  )
  const type = (text: string) => {
    for (const letter of text) {
      history.beforeChange('typing', letter === ' ')
      root.append(letter)
      now += 100
    }
  }
  const go = (direction: 'undo' | 'redo', cardStep = 0) => {
    for (const state of history[direction](cardStep)) root.innerHTML = state.html
    return root.textContent
  }
  type('раз два')
  now += 2000
  type(' три')
  history.beforeChange('other') // a command that changes nothing
  expect(go('undo', 1)).toBe('раз два три')
  expect([go('undo'), go('undo'), go('undo')]).toEqual(['раз два', '', ''])
  expect([go('redo'), go('redo'), go('redo')]).toEqual(['раз два', 'раз два три', 'раз два три'])
})
