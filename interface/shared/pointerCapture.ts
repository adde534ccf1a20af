/** Keeps a pointer's events on this element. A finger's stay where it touched by themselves. */
export function capturePointer(element: Element, { pointerId, pointerType }: PointerEvent) {
  if (pointerType !== 'touch') element.setPointerCapture(pointerId)
}
