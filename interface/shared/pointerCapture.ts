/**
 * Keeps a pointer's events on this element. A finger's stay where it touched by themselves, and an element that its own
 * press has removed can hold none.
 */
export function capturePointer(element: Element, { pointerId, pointerType }: PointerEvent) {
  if (pointerType !== 'touch' && element.isConnected) element.setPointerCapture(pointerId)
}
