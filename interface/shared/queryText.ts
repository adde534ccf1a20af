import type { RouteLocationNormalizedLoaded } from 'vue-router'

/** What the address says under a name; undefined when that is nothing. */
export function queryText({ query }: Pick<RouteLocationNormalizedLoaded, 'query'>, name: string): string | undefined {
  const value = query[name]
  return typeof value === 'string' && value ? value : undefined
}
