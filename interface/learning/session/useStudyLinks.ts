import { computed } from 'vue'
import { useProfile } from '@/profile/profile'
import { useLinkedCards } from '@/links/linkedCards'
import type { CardSnapshot } from '@/material/types'
import { useUiStore } from '@/shared/ui'
import type { SessionCards } from './useSessionCards'

/** The cards that the one on the stage links to: beside it, and opened over the session. */
export function useStudyLinks(card: () => CardSnapshot | null, cards: SessionCards) {
  const { library } = useProfile()
  const ui = useUiStore()
  const linksOut = computed(() => (card()?.bundle.links ?? []).filter((link) => link.target !== card()?.id))
  const links = useLinkedCards(
    () => linksOut.value,
    () => library.editor.resolveLinkTargets,
    () => library.reads.revision,
  )
  async function openLinked(target: string) {
    const link = linksOut.value.find((each) => each.anchorKey === target)
    // Not from the tiles, which may still be looking for it.
    const [found] = link ? await library.editor.resolveLinkTargets([link.reference]).catch(() => []) : []
    if (found?.openTarget) cards.view({ id: found.openTarget.cardId, title: found.title || link!.label })
    else ui.showToast('Связанная карточка недоступна', 'error')
  }
  return { links, openLinked }
}
