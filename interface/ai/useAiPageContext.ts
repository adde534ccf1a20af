import { onBeforeUnmount, watch } from 'vue'
import { useAiPanel } from './useAiPanel'
import type { AiTarget, DisplayContext, Integration } from './types'

/** What a page without a card editor says of itself. */
export interface PageContext {
  title?: string
  deckId?: string
  /** Asks for checks of the deck or of one section of its route. */
  coverage?: { kind: 'deck' | 'section'; routeId?: string; sectionId?: string }
  /** A new one says that the deck may be judged differently now. */
  revision?: string
  names?: DisplayContext
}

/** Tells the assistant's panel which page is open, for as long as it is. */
export function useAiPageContext(context: () => PageContext) {
  const panel = useAiPanel()
  if (!panel) return
  let current: Integration | undefined

  watch(
    () => JSON.stringify(context()),
    () => {
      const { title = 'Библиотека', deckId, coverage, revision, names = {} } = context()
      const target: AiTarget = {
        workspace_id: panel.session.workspaceId,
        ...(deckId && { deck_id: deckId }),
        ...(coverage && {
          kind: coverage.kind,
          scope: 'source',
          ...(coverage.routeId && { route_id: coverage.routeId }),
          ...(coverage.sectionId && { section_id: coverage.sectionId }),
        }),
      }
      current = {
        key: `page:library:${deckId ?? ''}`,
        section: 'library',
        title,
        target,
        revision,
        describeTarget: () => names,
      }
      panel.setPageContext(current)
    },
    { immediate: true },
  )
  onBeforeUnmount(() => current && panel.clearPageContext(current))
}
