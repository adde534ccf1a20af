import { useRoute, useRouter } from 'vue-router'
import { queryText } from '@/shared/queryText'

/** The filters of a list, kept in the address of its screen so that going back restores them. */
export function useQueryFilters() {
  const route = useRoute()
  const router = useRouter()

  const get = (name: string) => queryText(route, name) ?? ''

  /** Empty values leave the address. Typing a search replaces the last step instead of adding one for each letter. */
  function set(changes: Record<string, string | undefined>, { replace = false } = {}) {
    const query = { ...route.query }
    for (const [name, value] of Object.entries(changes)) {
      if (value) query[name] = value
      else delete query[name]
    }
    return router[replace ? 'replace' : 'push']({ path: route.path, query })
  }

  return { get, set }
}
