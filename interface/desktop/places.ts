import type { RouteLocationNormalized, Router } from 'vue-router'
import { dialogStack } from '@/shared/dialogStack'

interface Place {
  address: string
  /** How far its list was scrolled. */
  top: number
  /** The name of what was pressed in the list. */
  pressed?: string
}

const LONGEST = 50
/** A list has its length once it was read; a library that has shrunk never gets as far. */
const PATIENCE = 3000

/** Filters make another place of a list. A card over its deck doesn't, nor does a step of a study session. */
export function addressOf({ name, params, path, query }: RouteLocationNormalized) {
  const ofDeck = name === 'deck' || name === 'card.view' || name === 'deck.card'
  if (!ofDeck && name !== 'library' && name !== 'library.cards') return path
  const { editCardId: _card, createCard: _create, edit: _edit, action: _action, ...filters } = query
  const list = ofDeck ? `/library/decks/${String(params.deckId)}` : path
  const search = new URLSearchParams(Object.entries(filters).map(([key, value]) => [key, String(value)]))
  search.sort()
  return search.size ? `${list}?${search}` : list
}

/** The places that led to the one on the screen. Coming back to one of them forgets those after it. */
export function createTrail() {
  let places: Place[] = []
  return {
    /** Answers the new place as it was left, or at its top when it is entered anew. */
    go(from: Place, to: string): Place {
      const known = places.findIndex(({ address }) => address === to)
      const place = places[known] ?? { address: to, top: 0 }
      places = known < 0 ? [...places, from].slice(-LONGEST) : places.slice(0, known)
      return place
    },
    forget: () => void (places = []),
    /** The list that everything since was opened from. */
    list: () => places.findLast(({ address }) => /^\/library(\/cards)?(\?|$)/.test(address))?.address,
  }
}

const trail = createTrail()

/** Another profile has other places: it begins with its whole library, and no way leads back from there. */
export function beginPlaces(router: Router) {
  trail.forget()
  router.options.history.go(-Infinity, false)
  // Also from the library itself: the ways forward end only with a step that is taken.
  return router.replace({ path: '/library', force: true })
}

const scroller = () => document.querySelector('.app-shell__content')

/** One screen may serve both addresses: then it is still scrolled as the former was. */
function showTop() {
  const element = scroller()
  if (element) element.scrollTop = 0
}

function pressedIn(element: Element | null) {
  const focused = document.activeElement
  return (element?.contains(focused) && focused?.getAttribute('aria-label')) || undefined
}

function show({ top, pressed }: Place, signal: AbortSignal) {
  const end = performance.now() + PATIENCE
  const step = () => {
    if (signal.aborted) return
    const element = scroller()
    if (element) element.scrollTop = top
    const there = element && element.scrollTop >= top - 1
    const focus = there && pressed && element.querySelector<HTMLElement>(`[aria-label="${CSS.escape(pressed)}"]`)
    if (focus && document.activeElement === document.body) focus.focus({ preventScroll: true })
    const done = there && (focus || !pressed)
    if (!done && performance.now() < end) requestAnimationFrame(step)
  }
  requestAnimationFrame(step)
}

/**
 * Whoever opens a deck from the middle of a filtered library finds it like that again afterwards. The window has no
 * browser around it, so its keys for back and forward are here too.
 */
export function installPlaces(router: Router) {
  let scrolling = new AbortController()
  const stop = () => scrolling.abort()
  for (const type of ['wheel', 'pointerdown', 'keydown']) window.addEventListener(type, stop, { capture: true })

  router.beforeEach((to, from) => {
    const left = to.fullPath === '/library' && from.path !== to.path && trail.list()
    return left && left.startsWith('/library?') ? left : true
  })
  router.afterEach((to, from, failure) => {
    const [address, before] = [addressOf(to), addressOf(from)]
    if (failure || address === before) return
    const place = trail.go(
      { address: before, top: scroller()?.scrollTop ?? 0, pressed: pressedIn(scroller()) },
      address,
    )
    scrolling.abort()
    scrolling = new AbortController()
    // A screen entered anew starts where it wants to; another choice of filters shows its list from the top.
    if (to.path === from.path || place.top || place.pressed) show(place, scrolling.signal)
    else showTop()
  })

  window.addEventListener('keydown', (event) => {
    const back = event.key === 'BrowserBack' || (event.altKey && event.key === 'ArrowLeft')
    const forward = event.key === 'BrowserForward' || (event.altKey && event.key === 'ArrowRight')
    if ((!back && !forward) || event.defaultPrevented || dialogStack.top()) return
    event.preventDefault()
    router.go(back ? -1 : 1)
  })
}
