/**
 * Watches elements that come within 400 px of what the user sees. The page scrolls inside its frame, not in the window,
 * and the margin counts only around the part that scrolls.
 */
export function observeNear(
  inside: Element | undefined | null,
  report: (entries: IntersectionObserverEntry[]) => void,
) {
  if (typeof IntersectionObserver !== 'function') return undefined
  const root = inside?.closest('.picker-panel__list, .app-shell__content') ?? null
  return new IntersectionObserver(report, { root, rootMargin: '400px' })
}
