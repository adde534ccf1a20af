import type { CardLinkEvents } from '../rendererTypes'

export interface CardLinkState {
  enabled: boolean
  activeTarget?: string
  unavailable?: ReadonlySet<string>
}

const anchors = 'a[data-card-id], a[data-card-ref]'

function cardLinkTarget(anchor: HTMLElement): string {
  return anchor.dataset.cardId ?? anchor.dataset.cardRef ?? ''
}

/** Marks the links of freshly drawn text: the active one and those that lead nowhere. */
export function markCardLinks(root: Element, state: CardLinkState): void {
  for (const anchor of root.querySelectorAll<HTMLElement>(anchors)) {
    const target = cardLinkTarget(anchor)
    const unavailable = state.enabled && state.unavailable?.has(target) === true
    anchor.classList.toggle('card-link-related-active', target === state.activeTarget)
    anchor.classList.toggle('card-link-target-unavailable', unavailable)
    anchor.classList.toggle('card-link-interactive', state.enabled)
    if (!anchor.classList.length) anchor.removeAttribute('class')
    if (unavailable) anchor.title = 'Учебная карточка недоступна. Замените или удалите ссылку.'
    else anchor.removeAttribute('title')
    if (state.enabled) anchor.removeAttribute('tabindex')
    else anchor.tabIndex = -1
  }
}

export type CardLinkEmit = <Event extends keyof CardLinkEvents>(event: Event, target: string) => void

function linkAt(event: Event): HTMLElement | null {
  return event.target instanceof Element ? event.target.closest<HTMLElement>(anchors) : null
}

/** Handlers for the element around the text. A card link never follows its address. */
export function cardLinkHandlers(interactive: () => boolean, emit: CardLinkEmit) {
  const crossing = (event: PointerEvent | FocusEvent, name: keyof CardLinkEvents) => {
    const link = linkAt(event)
    if (!link || !interactive()) return
    const other = event.relatedTarget
    // A move between the parts of one link is no leaving of it.
    if (!(other instanceof Node && link.contains(other))) emit(name, cardLinkTarget(link))
  }
  return {
    click(event: MouseEvent) {
      if (event.target instanceof Element && event.target.closest('a')) event.preventDefault()
      const link = linkAt(event)
      if (!link || !interactive()) return
      event.stopPropagation()
      emit('cardLinkClick', cardLinkTarget(link))
    },
    dblclick(event: MouseEvent) {
      if (!linkAt(event) || !interactive()) return
      event.preventDefault()
      event.stopPropagation()
    },
    pointerover: (event: PointerEvent) => crossing(event, 'cardLinkPointerEnter'),
    pointerout: (event: PointerEvent) => crossing(event, 'cardLinkPointerLeave'),
    focusin: (event: FocusEvent) => crossing(event, 'cardLinkFocus'),
    focusout: (event: FocusEvent) => crossing(event, 'cardLinkBlur'),
  }
}
