const buttonAt = ({ target }: Event) =>
  target instanceof Element ? target.closest('button, a, [role="button"]') : null

const sendsForm = (button: Element | null) =>
  button instanceof HTMLButtonElement && button.type === 'submit' && button.form !== null

/**
 * Many open everything with a double click. The first half of it does, and the second must not press what has come to
 * lie under the pointer instead: a card of the deck just opened, a rating under "show the answer". Buttons of the same
 * kind still follow each other as fast as anybody clicks, such as those that remove one tag after the other. A form is
 * sent once: the second half would find it refused already and emptied.
 */
export function installDoubleClick() {
  let first: Element | null = null
  let astray = false
  const swallow = (event: MouseEvent) => {
    if (event.detail < 2 || !astray) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const press = (event: MouseEvent) => {
    const button = buttonAt(event)
    if (event.detail < 2) first = button
    const isGone = first !== null && !first.isConnected && button?.className !== first.className
    astray = isGone || (button === first && sendsForm(button))
    // Nor does it mark a word there.
    if (event.detail > 1 && first && first !== button) event.preventDefault()
  }
  window.addEventListener('mousedown', press, { capture: true })
  window.addEventListener('click', swallow, { capture: true })
  window.addEventListener('dblclick', swallow, { capture: true })
}
