import { expect, test } from 'vitest'
import { installDoubleClick } from './doubleClick'

test('a double click sends a form once, and presses any other button twice', () => {
  installDoubleClick()
  document.body.innerHTML = '<form><button type="submit"></button><button type="button"></button></form>'
  const presses = [0, 0]
  document.querySelectorAll('button').forEach((button, place) => {
    button.addEventListener('click', (event) => {
      event.preventDefault()
      presses[place]! += 1
    })
    for (const detail of [1, 2, 1])
      for (const type of ['mousedown', 'click']) {
        button.dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true }))
      }
  })
  expect(presses).toEqual([2, 3])
})
