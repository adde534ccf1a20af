import type { IncidentContext, IncidentFrame, IncidentKind, IncidentReport } from './report'
import { validContext, validFrames, validOrigin, validState } from './report'
import { currentScreen, trailSnapshot } from './trail'
import type { IncidentTransport } from './transport'

const patienceMs = 150

async function within<T>(work: () => Promise<T> | T, fallback: T): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<T>((resolve) => (timer = setTimeout(() => resolve(fallback), patienceMs)))
  try {
    return await Promise.race([Promise.resolve().then(work), late])
  } catch {
    return fallback
  } finally {
    clearTimeout(timer)
  }
}

/** Where in the application's own modules the error came from; anything else in the stack is left out. */
export function ownFrames(stack: string | undefined, page: string, loaded: ReadonlySet<string>): IncidentFrame[] {
  if (!stack) return []
  const origin = new URL(page)
  const frames: unknown[] = []
  for (const [, url, line, column] of stack
    .slice(0, 12_000)
    .matchAll(/([a-z][a-z0-9+.-]*:\/\/[^\s()@]+?):(\d+):(\d+)/gi)) {
    if (frames.length === 5) break
    if (!url || !loaded.has(url) || !URL.canParse(url)) continue
    const { protocol, host, pathname, search, hash } = new URL(url)
    const module = /^\/assets\/([\w-]+\.js)$/.exec(pathname)?.[1]
    if (!module || search || hash || protocol !== origin.protocol || host !== origin.host) continue
    frames.push({ module, line: Number(line), column: Number(column) })
  }
  return validFrames(frames)
}

const loadedModules = () =>
  new Set([
    ...[...document.querySelectorAll<HTMLScriptElement>('script[src]')].map(({ src }) => src),
    ...[...document.querySelectorAll<HTMLLinkElement>('link[rel="modulepreload"]')].map(({ href }) => href),
    ...performance.getEntriesByType('resource').map(({ name }) => name),
  ])

const network = () =>
  typeof navigator.onLine === 'boolean' ? (navigator.onLine ? ('online' as const) : ('offline' as const)) : 'unknown'

const filled = <T extends object>(key: string, value: T) => (Object.keys(value).length ? { [key]: value } : {})

/** Never fails: null stands for a report that couldn't be put together. */
export async function buildIncidentReport(
  transport: IncidentTransport,
  kind: IncidentKind,
  error?: unknown,
  given: IncidentContext = {},
): Promise<IncidentReport | null> {
  try {
    const occurredAt = new Date().toISOString()
    const { events, sync } = trailSnapshot()
    const frames = error instanceof Error ? ownFrames(error.stack, location.href, loadedModules()) : []
    const failed = events.findLast(({ result }) => result === 'failed')
    const context = validContext({
      screen: currentScreen(),
      ...(sync && { operation: 'sync', phase: sync.syncPhase }),
      ...(failed && {
        ...(failed.operation && { operation: failed.operation }),
        phase: failed.phase,
        code: failed.code,
        httpStatus: failed.httpStatus,
        requestId: events.findLast(({ result, requestId }) => result === 'failed' && requestId)?.requestId,
      }),
      ...given,
    })
    const [origin, state] = await Promise.all([
      within<unknown>(() => transport.origin(), undefined),
      within<unknown>(() => transport.diagnostics(), undefined),
    ])
    return {
      ...validOrigin(origin),
      platform: transport.platform,
      version: 2,
      incidentId: crypto.randomUUID(),
      occurredAt,
      kind,
      network: network(),
      ...filled('frames', frames),
      ...filled('context', context),
      ...filled('events', events),
      ...filled('state', validState({ ...(state as object | undefined), ...sync })),
    }
  } catch {
    return null
  }
}
