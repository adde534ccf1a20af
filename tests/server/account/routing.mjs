// What a request becomes before a subject's handler sees it, and what a handler may answer.
//
// A subject (sessions.mjs, learning.mjs, …) exports up to four things, gathered in service.mjs:
//
//   routes   [['GET /sync/pull', handler], …]  ":name" in a path is a parameter. See `Context`.
//   kinds    {deck: (push) => members of the receipt}  what an envelope of that kind does. See push.mjs.
//   actions  {withdraw: (service, …arguments) => result}  `server.do.withdraw(…)` of the tests.
//   hooks    {recorded, cardReceived, …}  what other subjects tell it. See workspace.mjs.
//
// Handlers get a Context and return what is to be sent as JSON (200), nothing (204) or an Answer.

/**
 * @typedef {object} Context
 * @property {import('./service.mjs').Service} service  everything there is: users, settings, clock
 * @property {Record<string, string>} params  of the path: ids are upper case
 * @property {URLSearchParams} query
 * @property {any} body  {} when there was none
 * @property {Record<string, string>} headers
 * @property {any} session  who asks (signed-in requests only): see sessions.mjs
 * @property {any} user
 * @property {import('./workspace.mjs').Workspace} workspace
 */

/** Anything but JSON with status 200: `new Answer(200, bytes, {'content-type': …})`. */
export class Answer {
  constructor(status, body, headers = {}) {
    Object.assign(this, { status, body, headers })
  }
}

/** Thrown by handlers: `throw new Refusal(422, 'validation', {message, errors})`. Without a code: `new Refusal(410)`. */
export class Refusal extends Error {
  constructor(status, code, more = {}) {
    super(code ?? `http_${status}`)
    this.status = status
    this.body = code ? { code, ...more } : more
  }
}

const OPEN = new Set([
  'POST /device-sessions/login',
  'POST /device-sessions/refresh',
  'DELETE /device-sessions/current',
])
/** Signed in are all requests to the two scopes, but those that make or end a session. */
export const needsSession = (route) => /^\w+ \/(device-sessions|sync)(\/|$)/.test(route) && !OPEN.has(route)

/** Finds the handler of a request: a fixed path goes before one with parameters. */
export function findRoute(routes, method, path) {
  const parts = path.split('/')
  let best = null
  for (const [route, handler] of routes) {
    const [verb, pattern] = route.split(' ')
    const wanted = pattern.split('/')
    if (verb !== method || wanted.length !== parts.length) continue
    const params = {}
    const fits = wanted.every((name, at) => {
      if (!name.startsWith(':')) return name === parts[at]
      params[name.slice(1)] = canonicalId(decodeURIComponent(parts[at]))
      return parts[at] !== ''
    })
    if (fits && (!best || Object.keys(params).length < Object.keys(best.params).length))
      best = { route, handler, params }
  }
  return best
}

/** Ids are compared in upper case; UUIDs stay as they are. */
export const canonicalId = (id) => (/^[0-7][0-9a-hjkmnp-tv-z]{25}$/i.test(id) ? id.toUpperCase() : id)
