import { watch } from 'vue'
import type { LocalLibraryAdapter } from '@/material/localLibrary'

/** Calls the session when the material may have changed. What the session itself stores is on its screen already. */
export function useMaterialChanges(library: LocalLibraryAdapter, refresh: () => unknown) {
  watch(
    () => library.reads.revision,
    (revision, previous) => {
      const change = revision === previous + 1 ? library.readChange : undefined
      if (change?.type !== 'learning' && change?.type !== 'thumbnails') void refresh()
    },
  )
}
