import { nextTick } from 'vue'

const candidates = [
  'button:not(:disabled)',
  'a[href]',
  'input:not(:disabled)',
  'select:not(:disabled)',
  'textarea:not(:disabled)',
  '[contenteditable]:not([contenteditable="false"])',
  '[tabindex]',
].join(',')

const isVisible = (element: HTMLElement) =>
  typeof element.checkVisibility === 'function' ? element.checkVisibility({ visibilityProperty: true }) : true

/** What the Tab key reaches inside an element, in document order. */
export function focusableElements(root: HTMLElement): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>(candidates)].filter(
    (element) =>
      Number(element.getAttribute('tabindex') ?? 0) >= 0 &&
      !element.closest('[inert], [hidden], [aria-hidden="true"]') &&
      isVisible(element),
  )
}

/** Lets the Tab key go round inside an element, by way of the button of a message that has one. */
export function keepTabInside(event: KeyboardEvent, root: HTMLElement) {
  const toastAction = document.querySelector<HTMLElement>('.global-toast__action')
  const stops = [...focusableElements(root), ...(toastAction ? [toastAction] : [])]
  if (!stops.length) return event.preventDefault()
  const position = stops.indexOf(document.activeElement as HTMLElement)
  const leaves = event.shiftKey ? position <= 0 : position === stops.length - 1
  const entersToast = !event.shiftKey && toastAction !== null && position === stops.length - 2
  if (!leaves && !entersToast) return
  event.preventDefault()
  stops.at(event.shiftKey ? position - 1 : (position + 1) % stops.length)?.focus()
}

/**
 * Does what a button of a list is for. The row that it moves or removes takes the focus with it: the keyboard goes on with
 * the same button, that of the next row, or what else is near.
 */
export async function keepFocus({ currentTarget, detail }: MouseEvent, work: () => void) {
  const pressed = currentTarget as HTMLButtonElement
  const list = pressed.closest<HTMLElement>('fieldset, form')!
  const alike = () =>
    [...list.querySelectorAll<HTMLButtonElement>('button')].filter(({ title }) => title === pressed.title)
  const position = alike().indexOf(pressed)
  work()
  await nextTick()
  const next = pressed.isConnected ? pressed : (alike()[position] ?? alike().at(-1))
  const inRow = (what: string) => next?.parentElement?.querySelector<HTMLElement>(what)
  const target = next?.disabled ? (inRow('button:not(:disabled)') ?? inRow('input')) : next
  // Under a pointer nothing may move.
  ;(target ?? focusableElements(list).at(-1))?.focus({ preventScroll: detail > 0 })
}
