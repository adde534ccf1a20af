import { computed, ref, shallowRef, watch, type Ref } from 'vue'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import type { DeckCardQuery, DeckCardView, SortOrder, StudyRoute, Thumbnail } from '@/material/types'
import { canGroupBy, groupCards } from './cardSections'
import { usePagedCards } from './usePagedCards'

export interface DeckCardFilters {
  q?: string
  tag?: string
  routeId?: string
  sectionId?: string
}

const THUMBNAIL_BATCH = 50

/** The cards of one deck: a flat list read page by page, or all of them in the sections of a route. */
export function useDeckCards(
  library: LocalLibraryAdapter,
  deckRef: Ref<string>,
  filters: Ref<DeckCardFilters>,
  sortRoute: Ref<StudyRoute | undefined>,
  order: Ref<SortOrder>,
  structure: Ref<'sections' | 'flat'>,
) {
  const grouped = computed(() => structure.value === 'sections' && canGroupBy(sortRoute.value))
  const query = computed<Omit<DeckCardQuery, 'limit' | 'cursor'>>(() => {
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
  const flat = usePagedCards<DeckCardView>((page) => library.readDeckCards(deckRef.value, { ...query.value, ...page }))

  const index = shallowRef<DeckCardView[]>([])
  const matching = shallowRef<ReadonlySet<string>>(new Set())
  const indexLoading = ref(false)
  const indexError = shallowRef<unknown>()
  let latest = 0

  async function loadIndex() {
    const current = ++latest
    indexLoading.value = true
    indexError.value = undefined
    const { q, tag } = filters.value
    try {
      const [all, found] = await Promise.all([
        library.readDeckCardIndex(deckRef.value),
        q || tag ? library.readDeckCardIndex(deckRef.value, { q, tag }) : undefined,
      ])
      if (current !== latest) return
      index.value = all.cards
      matching.value = new Set((found ?? all).cards.map((card) => card.id))
    } catch (error) {
      if (current === latest) indexError.value = error
    } finally {
      if (current === latest) indexLoading.value = false
    }
  }

  /* Pictures of the grouped cards, and those the flat list came without, are read as they come into view. */
  const pictures = shallowRef<ReadonlyMap<string, Thumbnail>>(new Map())
  const asked = new Set<string>()
  async function readPictures(ids: string[], again = false) {
    const wanted = ids.filter((id) => again || !asked.has(id))
    for (const id of wanted) asked.add(id)
    for (let start = 0; start < wanted.length; start += THUMBNAIL_BATCH) {
      try {
        const found = await library.readDeckThumbnails(deckRef.value, wanted.slice(start, start + THUMBNAIL_BATCH))
        if (found.length)
          pictures.value = new Map([...pictures.value, ...found.map((each) => [each.cardId, each] as const)])
      } catch {
        for (const id of wanted) asked.delete(id)
        return
      }
    }
  }
  const withPictures = (cards: DeckCardView[]) =>
    cards.map((card) => {
      const thumbnail = pictures.value.get(card.id)
      return thumbnail ? { ...card, thumbnail } : card
    })

  const groups = computed(() =>
    grouped.value && sortRoute.value
      ? groupCards(sortRoute.value, withPictures(index.value), matching.value, {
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

  const load = () => (grouped.value ? loadIndex() : flat.load())
  const refresh = () => (grouped.value ? loadIndex() : flat.refresh())
  function reset() {
    latest += 1
    flat.reset()
    index.value = []
    matching.value = new Set()
    pictures.value = new Map()
    asked.clear()
  }
  watch(deckRef, reset)

  const cards = computed(() =>
    grouped.value ? groups.value.flatMap((group) => group.cards) : withPictures(flat.cards.value),
  )

  return {
    query,
    grouped,
    groups,
    openGroups,
    toggleGroup,
    cards,
    flat,
    loading: computed(() => (grouped.value ? indexLoading.value : flat.loading.value)),
    error: computed(() => (grouped.value ? indexError.value : flat.error.value)),
    load,
    refresh,
    reset,
    readPictures,
  }
}
