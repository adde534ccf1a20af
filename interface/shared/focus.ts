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
