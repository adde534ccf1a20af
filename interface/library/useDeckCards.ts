import { computed, ref, watch, type Ref } from 'vue'
import { useProfile } from '@/profile/profile'
import type { DeckCardQuery, DeckCardView, StudyRoute } from '@/material/types'
import type { SortOrder } from '@/shared/sort'
import { canGroupBy, groupCards } from './cardSections'
import { useList } from './useList'
import { useSavedChoice } from './useSavedChoice'

export interface DeckCardFilters {
  q?: string
  tag?: string
  routeId?: string
  sectionId?: string
}

/** The cards of one deck: a flat list of those that fit the filters, or all of them in the sections of a route. */
export function useDeckCards(
  deckRef: Ref<string>,
  filters: Ref<DeckCardFilters>,
  sortRoute: Ref<StudyRoute | undefined>,
) {
  const { library } = useProfile()
  const order = ref<SortOrder>('asc')
  const structure = useSavedChoice(
    () => `sorvela.deckCardStructure.${deckRef.value}`,
    ['sections', 'flat'] as const,
    'flat',
  )
  const canGroup = computed(() => canGroupBy(sortRoute.value))
  const grouped = computed(() => structure.value === 'sections' && canGroup.value)
  const query = computed<DeckCardQuery>(() => {
    const { q, tag, routeId, sectionId } = filters.value
    const stored = !sortRoute.value?.implicit
    return {
      q,
      tag,
      studyRouteId: stored ? routeId : undefined,
      studyRouteSectionId: stored ? sectionId : undefined,
      studyRouteSortId: stored ? sortRoute.value?.id : undefined,
      order: order.value,
    }
  })
  const flat = useList<DeckCardView[]>([], () => library.readDeckCards(deckRef.value, query.value))
  const index = useList({ cards: [] as DeckCardView[], matching: new Set<string>() }, async () => {
    const { q, tag } = filters.value
    const [all, found] = await Promise.all([
      library.readDeckCardIndex(deckRef.value),
      q || tag ? library.readDeckCardIndex(deckRef.value, { q, tag }) : undefined,
    ])
    return { cards: all.cards, matching: new Set((found ?? all).cards.map((card) => card.id)) }
  })
  const shown = computed(() => (grouped.value ? index : flat))

  const groups = computed(() =>
    grouped.value && sortRoute.value
      ? groupCards(sortRoute.value, index.list.value.cards, index.list.value.matching, {
          descending: order.value === 'desc',
          routeId: filters.value.routeId,
          sectionId: filters.value.sectionId,
        })
      : [],
  )
  const closedGroups = ref<ReadonlySet<string>>(new Set())
  const openGroups = computed(
    () => new Set(groups.value.map((group) => group.key).filter((key) => !closedGroups.value.has(key))),
  )
  function toggleGroup(key: string, open: boolean) {
    const next = new Set(closedGroups.value)
    if (open) next.delete(key)
    else next.add(key)
    closedGroups.value = next
  }

  function reset() {
    flat.reset()
    index.reset()
  }
  watch(deckRef, reset)

  return {
    query,
    order,
    canGroup,
    grouped,
    group: (wanted: boolean) => (structure.value = wanted ? 'sections' : 'flat'),
    groups,
    openGroups,
    toggleGroup,
    cards: computed(() => (grouped.value ? groups.value.flatMap((group) => group.cards) : flat.list.value)),
    // The deck itself is on the screen earlier: until its cards were read, nobody can say that it has none.
    loading: computed(() => shown.value.loading.value || !(shown.value.loaded.value || shown.value.error.value)),
    error: computed(() => shown.value.error.value),
    load: () => shown.value.load(),
    reset,
  }
}

export type DeckCards = ReturnType<typeof useDeckCards>
