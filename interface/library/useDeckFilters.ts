import { computed, onBeforeUnmount, ref, watch, type Ref } from 'vue'
import { routeNow } from '@/material/routes'
import { UNSECTIONED, type DeckStudy, type DeckView, type StudyRoute } from '@/material/types'
import { collapseSpaces, isSearchable, normalizeText } from '@/shared/text'
import type { DeckCardFilters } from './useDeckCards'
import { useQueryFilters } from './useQueryFilters'

/** What the cards of a deck are narrowed by: a search, a tag, a route or one of its sections. */
export function useDeckFilters(deck: Ref<DeckView | null>, study: Ref<DeckStudy | null>) {
  const query = useQueryFilters()

  const searchText = ref(query.get('q'))
  const searchHint = computed(() =>
    searchText.value.trim() && !isSearchable(searchText.value) ? 'Введите не менее 3 букв или цифр' : '',
  )
  let typing: ReturnType<typeof setTimeout> | undefined
  function search(text: string) {
    searchText.value = text
    clearTimeout(typing)
    typing = setTimeout(() => {
      const wanted = isSearchable(text) ? collapseSpaces(text) : ''
      if (wanted !== query.get('q')) void query.set({ q: wanted }, { replace: true })
    }, 250)
  }
  onBeforeUnmount(() => clearTimeout(typing))
  // Going back in the history brings an earlier search, but a text too short to search for stays in its field.
  watch(
    () => query.get('q'),
    (q) => {
      if (q !== collapseSpaces(searchText.value) && (q || isSearchable(searchText.value))) searchText.value = q
    },
  )

  const routes = computed(() => [...(study.value?.routes ?? [])].sort((a, b) => a.sortOrder - b.sortOrder))
  const route = computed(() => routes.value.find(({ id }) => id === query.get('routeId')))
  /** The chosen route as it was last seen: the server may give it another id. */
  let seen: StudyRoute | undefined
  watch(route, (now) => (seen = now ?? seen), { immediate: true, flush: 'sync' })
  const section = computed(() => {
    const id = query.get('sectionId')
    if (!id || !route.value) return undefined
    return id === UNSECTIONED ? { id, title: 'Без секции' } : route.value.sections.find((each) => each.id === id)
  })
  const tag = computed(() => {
    const wanted = normalizeText(query.get('tag'))
    return deck.value?.tags.find(({ id }) => id === wanted)
  })
  const active = computed<DeckCardFilters>(() => ({
    q: isSearchable(query.get('q')) ? query.get('q') : undefined,
    tag: tag.value?.id,
    routeId: route.value?.id,
    sectionId: section.value?.id,
  }))

  return {
    query,
    searchText,
    searchHint,
    search,
    routes,
    route,
    section,
    tag,
    active,
    any: computed(() => Object.values(active.value).some(Boolean)),
    text: computed(() =>
      [
        active.value.q && `Поиск "${active.value.q}"`,
        tag.value && `Тег "${tag.value.label}"`,
        section.value ? `Секция "${section.value.title}"` : route.value && `Маршрут "${route.value.title}"`,
      ]
        .filter(Boolean)
        .join(' · '),
    ),
    reset() {
      searchText.value = ''
      void query.set({ q: undefined, tag: undefined, routeId: undefined, sectionId: undefined })
    },
    /** Filters that name something this deck no longer has would hide every card without a word. */
    dropInvalid() {
      const renamed = !route.value && seen?.id === query.get('routeId') && routeNow(seen, routes.value)
      if (renamed) return void query.set({ routeId: renamed.id }, { replace: true })
      const gone = {
        ...(query.get('tag') && !tag.value && { tag: undefined }),
        ...(query.get('routeId') && !route.value && { routeId: undefined, sectionId: undefined }),
        ...(query.get('sectionId') && !section.value && { sectionId: undefined }),
      }
      if (Object.keys(gone).length) void query.set(gone, { replace: true })
    },
    // What is chosen already is let go by a second press.
    selectRoute: ({ id }: StudyRoute) =>
      query.set({ routeId: route.value?.id === id && !section.value ? undefined : id, sectionId: undefined }),
    selectSection({ route: { id }, sectionId }: { route: StudyRoute; sectionId: string }) {
      const again = section.value?.id === sectionId && route.value?.id === id
      return query.set(again ? { routeId: undefined, sectionId: undefined } : { routeId: id, sectionId })
    },
    selectTag: (label: string) => query.set({ tag: tag.value?.label === label ? undefined : label }),
  }
}

export type DeckFilters = ReturnType<typeof useDeckFilters>
