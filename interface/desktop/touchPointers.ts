/** How far a finger may stray and still only tap. */
const slop = 8
/** After a tap the web view sends the same press again, as one of the mouse. */
const echoMs = 700

interface Place {
  x: number
  y: number
}

interface Finger extends Place {
  id: number
  start: Place
  target: Element
  dragged: boolean
  /** A listener took the press: no press of the mouse may follow it. */
  taken: boolean
}

const farFrom = (a: Place, b: Place) => Math.hypot(a.x - b.x, a.y - b.y) > slop

/** Whether a drag from here is for the web view, which scrolls, and not for the page. */
function scrolls(from: Element, across: boolean): boolean {
  let scrolling = (window.visualViewport?.scale ?? 1) > 1
  for (let element: Element | null = from; element; element = element.parentElement) {
    const { touchAction, overflowX, overflowY } = getComputedStyle(element)
    if (touchAction === 'none') return false
    const longer = across ? element.scrollWidth > element.clientWidth : element.scrollHeight > element.clientHeight
    scrolling ||= longer && /auto|scroll/.test(across ? overflowX : overflowY)
  }
  return scrolling
}

/**
 * WebKitGTK tells of a touch by touch events and, once the finger has left, by a click of the mouse. No pointer event
 * tells of a drag, so without this nothing could be moved or drawn by hand.
 */
export function installTouchPointers() {
  let finger: Finger | undefined
  let lifted: (Place & { at: number; taken: boolean }) | undefined
  const listening = new AbortController()
  const options = { capture: true, passive: false, signal: listening.signal }

  function send(type: string, { id, target, x, y }: Finger): boolean {
    const pressed = type === 'pointerdown' || type === 'pointermove'
    return target.dispatchEvent(
      new PointerEvent(type, {
        bubbles: true,
        cancelable: type !== 'pointercancel',
        composed: true,
        view: window,
        // Far from the numbers that the web view gives to pointers of its own.
        pointerId: 1000 + id,
        pointerType: 'touch',
        isPrimary: true,
        clientX: x,
        clientY: y,
        button: type === 'pointermove' ? -1 : 0,
        buttons: pressed ? 1 : 0,
      }),
    )
  }

  function cancel() {
    const gone = finger
    finger = undefined
    if (gone) send('pointercancel', gone)
  }

  function start({ changedTouches, touches }: TouchEvent) {
    // A hand that comes to rest beside a drag changes nothing. Two fingers at once enlarge the page.
    if (finger?.dragged) return
    cancel()
    const { identifier: id, clientX: x, clientY: y, target } = changedTouches[0]!
    if (touches.length > 1 || !(target instanceof Element)) return
    const down = { id, target, x, y, start: { x, y }, dragged: false, taken: false }
    finger = down
    down.taken = !send('pointerdown', down)
  }

  const follow = ({ changedTouches }: TouchEvent) => {
    const mine = [...changedTouches].find((touch) => touch.identifier === finger?.id)
    return mine && finger ? Object.assign(finger, { x: mine.clientX, y: mine.clientY }) : undefined
  }

  function move(event: TouchEvent) {
    const moved = follow(event)
    if (moved && !moved.dragged) {
      if (!farFrom(moved, moved.start)) return
      const across = Math.abs(moved.x - moved.start.x) > Math.abs(moved.y - moved.start.y)
      if (scrolls(moved.target, across)) return cancel()
      moved.dragged = true
    }
    if (finger?.dragged) event.preventDefault()
    if (moved) send('pointermove', moved)
  }

  function end(event: TouchEvent) {
    const up = follow(event)
    if (!up) return
    finger = undefined
    lifted = { x: up.x, y: up.y, at: event.timeStamp, taken: up.taken }
    send('pointerup', up)
  }

  function dropEcho(event: MouseEvent) {
    if (!event.isTrusted || event.button > 0 || !lifted || event.timeStamp - lifted.at > echoMs) return
    if (farFrom({ x: event.clientX, y: event.clientY }, lifted)) return
    if (event instanceof PointerEvent) event.stopImmediatePropagation()
    else if (lifted.taken) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }

  window.addEventListener('touchstart', start, options)
  window.addEventListener('touchmove', move, options)
  window.addEventListener('touchend', end, options)
  window.addEventListener('touchcancel', cancel, options)
  // A finger that rests on a thing opens its menu.
  window.addEventListener('contextmenu', cancel, options)
  for (const type of ['pointerdown', 'pointermove', 'pointerup', 'mousedown', 'mousemove', 'mouseup'] as const) {
    window.addEventListener(type, dropEcho, options)
  }
  // A web view that speaks of fingers itself needs no help.
  const stop = (event: PointerEvent) => event.isTrusted && event.pointerType === 'touch' && listening.abort()
  window.addEventListener('pointerdown', stop, options)
}
