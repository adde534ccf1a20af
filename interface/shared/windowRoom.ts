/**
 * The window as places of elements and pointers see it. Enlarged by two fingers it is smaller, and stands inside the
 * window that fixed elements are laid out in: `left` and `top` tell where.
 */
export function windowRoom() {
  const { offsetLeft: left = 0, offsetTop: top = 0 } = window.visualViewport ?? {}
  return { width: window.innerWidth, height: window.innerHeight, left, top }
}
