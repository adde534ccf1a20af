import { computed, onBeforeUnmount, ref, shallowRef, watch, type Ref } from 'vue'
import type { LibraryReads, MaterialItem, MaterialPage, MaterialQuery } from '@/material/types'
import { runWithIncidentEvent } from '@/incident/trail'
import { stableKey } from '@/shared/stableKey'
import { LIST_CHANGED } from '@/desktop/stablePages'

/** The list of decks and programs that fits the query, page by page. */
export function useMaterials(reads: LibraryReads, query: Ref<MaterialQuery>) {
  const items = shallowRef<MaterialItem[]>([])
  const nextCursor = ref<string | null>(null)
  const total = ref(0)
  const unfilteredTotal = ref(0)
  const folderCounts = shallowRef<Record<string, number>>({})
  const loaded = ref(false)
  const loading = ref(false)
  const loadingMore = ref(false)
  const error = shallowRef<unknown>()
  const moreFailed = ref(false)
  let latest = 0
  let release = () => {}

  function show(page: MaterialPage, shown: MaterialItem[] = page.items) {
    items.value = shown
    nextCursor.value = page.nextCursor
    total.value = page.total
    unfilteredTotal.value = page.unfilteredTotal
    folderCounts.value = page.folderCounts
    loaded.value = true
  }

  /** Answers false when the list could not be read; what was shown then stays. */
  async function read(wanted: number, force = false): Promise<boolean> {
    const current = ++latest
    const asked = query.value
    loading.value = true
    loadingMore.value = false
    moreFailed.value = false
    try {
      let page = await runWithIncidentEvent({ operation: 'library_load', phase: 'read_local' }, () =>
        reads.readMaterials(asked, force),
      )
      const shown = [...page.items]
      // A list that had grown keeps its length, so that the screen does not jump.
      while (current === latest && page.nextCursor && shown.length < wanted) {
        page = await reads.appendMaterials(asked, page.nextCursor)
        shown.push(...page.items)
      }
      if (current !== latest) return true
      error.value = undefined
      show(page, shown)
      return true
    } catch (failure) {
      if (current !== latest) return true
      error.value = failure
      return false
    } finally {
      if (current === latest) loading.value = false
    }
  }

  const refresh = (force = false) => read(items.value.length, force)

  async function loadMore() {
    const cursor = nextCursor.value
    if (!cursor || loading.value || loadingMore.value) return
    const current = latest
    loadingMore.value = true
    moreFailed.value = false
    try {
      const page = await reads.appendMaterials(query.value, cursor)
      if (current !== latest) return
      const byKey = new Map([...items.value, ...page.items].map((item) => [item.key, item]))
      show(page, [...byKey.values()])
    } catch (failure) {
      if (current !== latest) return
      if ((failure as Error).message === LIST_CHANGED) void refresh()
      else moreFailed.value = true
    } finally {
      if (current === latest) loadingMore.value = false
    }
  }

  watch(
    () => stableKey(query.value),
    () => {
      release()
      release = reads.acquireMaterials(query.value)
      const known = reads.peekMaterialPage(query.value)
      if (known) show(known)
      void read(0)
    },
    { immediate: true },
  )
  onBeforeUnmount(() => {
    latest += 1
    release()
  })

  return {
    items,
    total,
    unfilteredTotal,
    folderCounts,
    loaded,
    loading,
    loadingMore,
    error,
    moreFailed,
    hasMore: computed(() => nextCursor.value !== null),
    refresh,
    loadMore,
  }
}
