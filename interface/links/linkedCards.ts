import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import type { ResolvedLinkTarget, Thumbnail } from '@/material/types'
import type { CardLink, CardReference, Orientation } from '@/document/types'

type LinkState = 'available' | 'loading' | 'failed' | 'unavailable'

/** A card that another one links to, as its tile shows it. */
export interface LinkedCard {
  /** As the text names it. */
  id: string
  referenceKey: string
  title: string
  deckTitle: string
  orientation: Orientation
  thumbnail: Thumbnail | null
  state: LinkState
  cardId: string | null
}

type Resolve = (references: CardReference[]) => Promise<ResolvedLinkTarget[]>

const resolveDelay = 120
const chunk = 50

const isComplete = (known: ResolvedLinkTarget | LinkState | undefined) =>
  typeof known === 'object' && known.thumbnail?.status === 'ready'

/**
 * The cards behind the links of a card. Each has its place at once and fills it when it is found. A new `revision` says
 * that cards or their pictures may have appeared.
 */
export function useLinkedCards(
  links: () => readonly CardLink[],
  resolver: () => Resolve | undefined,
  revision: () => unknown = () => 0,
) {
  const resolved = shallowRef<ReadonlyMap<string, ResolvedLinkTarget | LinkState>>(new Map())
  let timer: ReturnType<typeof setTimeout> | undefined
  let generation = 0

  watch(
    [links, resolver, revision],
    () => {
      const run = ++generation
      clearTimeout(timer)
      const open = links().filter((link) => !isComplete(resolved.value.get(link.referenceKey)))
      if (open.length > 0) timer = setTimeout(() => void resolve(open, run), resolveDelay)
    },
    { immediate: true },
  )
  onScopeDispose(() => {
    generation++
    clearTimeout(timer)
  })

  async function resolve(open: readonly CardLink[], run: number) {
    const find = resolver()
    if (!find) return
    const note = (entries: Iterable<readonly [string, ResolvedLinkTarget | LinkState]>) =>
      (resolved.value = new Map([...resolved.value, ...entries]))
    for (let start = 0; start < open.length; start += chunk) {
      const part = open.slice(start, start + chunk)
      try {
        const answers = await find(part.map((link) => link.reference))
        if (run !== generation) return
        const found = new Map(answers.map((answer) => [answer.referenceKey, answer]))
        note(part.map((link) => [link.referenceKey, found.get(link.referenceKey) ?? 'unavailable'] as const))
      } catch {
        if (run !== generation) return
        note(part.map((link) => [link.referenceKey, resolved.value.get(link.referenceKey) ?? 'failed'] as const))
      }
    }
  }

  return computed<LinkedCard[]>(() =>
    links().map((link) => {
      const known = resolved.value.get(link.referenceKey) ?? 'loading'
      const target = typeof known === 'string' ? null : known
      return {
        id: link.anchorKey,
        referenceKey: link.referenceKey,
        title: target?.title || link.label || 'Связанная карточка',
        deckTitle: target?.deckTitle ?? '',
        orientation: target?.orientation ?? 'landscape',
        thumbnail: target?.thumbnail ?? null,
        state: typeof known === 'string' ? known : known.state,
        cardId: target?.resolvedCardId ?? null,
      }
    }),
  )
}

const armedMs = 5000

/** Which tile is lit up, together with its links in the text. */
export function useLinkHighlight(cards: () => readonly LinkedCard[]) {
  const chosen = shallowRef('')
  /** Under the pointer or with the keyboard's focus, on the page or in the gallery. */
  const pointed = shallowRef('')
  const active = computed(() => pointed.value || chosen.value)
  /** The tile that opens its card with the next press. */
  const armed = shallowRef('')
  let timer: ReturnType<typeof setTimeout> | undefined

  function deactivate() {
    clearTimeout(timer)
    armed.value = ''
    chosen.value = ''
  }

  const ownPlaces = '[data-link-tiles], a[data-card-id], a[data-card-ref]'
  const pressed = (event: PointerEvent) => (event.target as Element).closest?.(ownPlaces) ?? deactivate()
  window.addEventListener('pointerdown', pressed, true)
  onScopeDispose(() => {
    window.removeEventListener('pointerdown', pressed, true)
    clearTimeout(timer)
  })
  watch(cards, (list) => {
    const gone = (target: string) => !list.some((card) => card.id === target)
    if (gone(chosen.value)) deactivate()
    if (gone(pointed.value)) pointed.value = ''
  })

  function arm(card: LinkedCard) {
    if (card.state !== 'available') return
    clearTimeout(timer)
    chosen.value = armed.value = card.id
    timer = setTimeout(deactivate, armedMs)
  }

  return {
    active,
    armed,
    point: (target: string) => (pointed.value = target),
    arm,
    /** The first press shows where the card is linked from; a second one within five seconds opens it. */
    press(card: LinkedCard, open: (cardId: string) => void) {
      if (armed.value !== card.id) return arm(card)
      deactivate()
      if (card.cardId) open(card.cardId)
    },
  }
}
