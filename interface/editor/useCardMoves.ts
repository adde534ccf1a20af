import { computed, ref, shallowRef, type Ref } from 'vue'
import type { CardSnapshot, EditorGateway } from '@/material/types'
import { errorText } from '@/shared/errors'
import { useUiStore } from '@/shared/ui'

/** The screen's list of cards, for the arrows to the neighbours. */
export interface CardList {
  navigationCardIds: readonly string[]
  /** The screen opens cards itself; answers whether it did. */
  openNavigationCard?: (cardId: string) => Promise<boolean> | boolean
}

interface Mover {
  gateway: () => EditorGateway
  shownId: Ref<string | undefined>
  /** Something runs that a move would disturb. */
  busy: () => boolean
  /** Settles unsaved work with the learner; false keeps the card. */
  mayLeave: () => Promise<boolean>
  /** Answers whether the card opened. */
  open: (cardId: string) => Promise<boolean>
}

const longestWayBack = 20

/** From the open card to its neighbours in the list, through its links and back. */
export function useCardMoves(list: CardList, { gateway, shownId, busy: otherwiseBusy, mayLeave, open }: Mover) {
  const ui = useUiStore()
  const moving = ref(false)
  const busy = computed(() => moving.value || otherwiseBusy())
  /** The cards whose links led here. */
  const wayBack = shallowRef<readonly string[]>([])
  /** A move the user already agreed to: it must not ask a second time. */
  let agreed: string | null = null

  const position = computed(() => list.navigationCardIds.indexOf(shownId.value ?? ''))
  const previousId = computed(() => (position.value > 0 ? list.navigationCardIds[position.value - 1] : undefined))
  const nextId = computed(() => (position.value >= 0 ? list.navigationCardIds[position.value + 1] : undefined))

  const openPrevious = () => previousId.value && moveTo(previousId.value)

  const openNext = () => nextId.value && moveTo(nextId.value)

  async function moveTo(cardId: string): Promise<boolean> {
    if (busy.value || !(await mayLeave())) return false
    moving.value = true
    try {
      const moved = (await openInScreen(cardId)) || (await open(cardId))
      if (moved) wayBack.value = []
      return moved
    } catch (failure) {
      ui.showToast(errorText(failure, 'Не удалось открыть карточку'), 'error')
      return false
    } finally {
      moving.value = false
    }
  }

  /** The screen knows the cards of its list only; a linked card may lie in another deck. */
  async function openInScreen(cardId: string): Promise<boolean> {
    if (!list.openNavigationCard || !list.navigationCardIds.includes(cardId)) return false
    agreed = cardId
    let opened = false
    try {
      return (opened = await list.openNavigationCard(cardId))
    } finally {
      if (!opened) agreed = null
    }
  }

  async function openLinked(cardId: string) {
    const from = shownId.value
    const way = wayBack.value
    if (from && (await moveTo(cardId))) wayBack.value = [...way, from].slice(-longestWayBack)
  }

  async function goBack() {
    const way = wayBack.value
    if (way.length && (await moveTo(way.at(-1)!))) wayBack.value = way.slice(0, -1)
  }

  /** A link of a card that is only read. */
  async function followLink(card: CardSnapshot, target: string) {
    const link = card.bundle.links.find((each) => each.anchorKey === target || each.target === target)
    const reference = link?.reference ?? { kind: 'direct' as const, cardId: target }
    const [found] = await gateway()
      .resolveLinkTargets([reference])
      .catch(() => [])
    if (found?.openTarget) await openLinked(found.openTarget.cardId)
    else ui.showToast('Карточка недоступна', 'error')
  }

  return {
    busy,
    previousId,
    nextId,
    canGoBack: computed(() => wayBack.value.length > 0),
    openPrevious,
    openNext,
    moveTo,
    openLinked,
    goBack,
    followLink,
    /** Whether the screen may show this card now; asks unless that was agreed to already. */
    async mayMoveTo(cardId: string | null | undefined): Promise<boolean> {
      if (cardId && agreed === cardId) return true
      if (!(await mayLeave())) return false
      agreed = cardId ?? null
      return true
    },
    forgetAgreement: () => (agreed = null),
  }
}
