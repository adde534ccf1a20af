import { expect, it } from 'vitest'
import { installDoubleClick } from './doubleClick'

it('presses nothing with the second half of a double click but what is like the first', () => {
  installDoubleClick()
  const pressed: string[] = []
  const button = (name: string, className: string) => {
    const element = document.body.appendChild(document.createElement('button'))
    element.className = className
    element.addEventListener('click', () => pressed.push(name))
    return element
  }
  const click = (element: Element, detail: number) =>
    ['mousedown', 'click'].forEach((type) => element.dispatchEvent(new MouseEvent(type, { detail, bubbles: true })))

  const deck = button('deck', 'tile')
  const card = button('card', 'card')
  click(deck, 1)
  deck.remove()
  click(card, 2)
  expect(pressed).toEqual(['deck'])
  click(card, 1)
  card.remove()
  click(button('next card', 'card'), 2)
  expect(pressed).toEqual(['deck', 'card', 'next card'])
})
