// Trouble on demand, and what tests may turn on the running service. Other processes reach it under "/test".
import { Refusal } from './routing.mjs'

/**
 * @typedef {object} Fault
 * @property {string} match  "POST /sync/push"; "*" stands for any text
 * @property {number} [skip]  so many requests go unharmed first
 * @property {number} [times]  1 unless given; 0: always
 * @property {number} [delay]  milliseconds before the request takes effect
 * @property {number} [late]  milliseconds from then to the answer
 * @property {'before' | 'after'} [drop]  the connection ends before or after the request took effect
 * @property {{status: number, body?: unknown, headers?: Record<string, string>}} [answer]  instead of doing anything
 * @property {{status: string, code?: string}} [receipt]  for a push: instead of its own
 * @property {number} [cut]  the connection ends after so many bytes of the answer
 */

const fits = (pattern, text) => {
  const escaped = pattern.split('*').map((part) => part.replace(/[.+?^${}()|[\]\\]/g, '\\$&'))
  return new RegExp(`^${escaped.join('.*')}$`).test(text)
}

/** Takes the fault that is due for a request. @returns {Fault | undefined} */
export function takeFault(faults, route) {
  for (const fault of faults) {
    if (!fits(fault.match, route)) continue
    if (fault.skip > 0) {
      fault.skip--
      continue
    }
    if (fault.times !== 0) {
      fault.times = (fault.times ?? 1) - 1
      if (fault.times === 0) faults.splice(faults.indexOf(fault), 1)
    }
    return fault
  }
}

export const routes = [
  [
    'POST /test/faults',
    ({ server, body }) => {
      server.faults.push(body)
    },
  ],
  [
    'DELETE /test/faults',
    ({ server }) => {
      server.faults.length = 0
    },
  ],
  [
    'POST /test/do',
    async ({ server, body }) => {
      if (!Object.hasOwn(server.do, body.call ?? '')) throw new Refusal(404)
      return { result: (await server.do[body.call](...(body.args ?? []))) ?? null }
    },
  ],
  ['GET /test/requests', ({ server }) => server.requests],
]

export const actions = {
  set: (service, settings) => {
    Object.assign(service.settings, settings, {
      projections: { ...service.settings.projections, ...settings.projections },
      capabilities: { ...service.settings.capabilities, ...settings.capabilities },
    })
  },
  /** As after the service was restored from a backup: what devices know of its past no longer holds. */
  newGeneration(service) {
    service.generation++
    service.frozen.clear()
    for (const { workspace } of service.users.values()) workspace.receipts.clear()
  },
  /** Everything kept for a user, to compare a device with. */
  state(service, name) {
    const user = service.user(name)
    const { workspace } = user
    return {
      sequence: workspace.sequence,
      entities: [...workspace.entities.values()],
      withdrawn: Object.fromEntries(workspace.withdrawn),
      receipts: [...workspace.receipts.values()].map(({ text }) => JSON.parse(text)),
      sessions: [...service.sessions.values()]
        .filter((session) => session.user === user)
        .map(({ id, name, deviceKey, end, lastUsedAt }) => ({ id, name, deviceKey, end, lastUsedAt })),
    }
  },
}
