// Device sessions: who is signed in where, with access tokens of ten minutes and refresh tokens that work once.
import { randomBytes } from 'node:crypto'
import { isId, newId } from './ids.mjs'
import { signed } from './keys.mjs'
import { remainingQuota } from './limits.mjs'
import { Answer, Refusal } from './routing.mjs'
import { Workspace } from './workspace.mjs'

const ACCESS_SECONDS = 600
const token = (kind) => `sv_${kind}.${randomBytes(32).toString('base64url')}`

/** The client must be able to speak with us, and name its installation. */
function checkClient({ protocol_version, device_key }) {
  if (protocol_version !== 1) throw new Refusal(426)
  if (!/^[0-9a-f]{64}$/.test(device_key ?? '')) throw new Refusal(422, 'validation', { message: 'Неверный ключ.' })
}

/** New tokens and a new lease for a session. */
function issue(service, session) {
  const { user } = session
  const now = service.now()
  const pair = { refresh: token('r'), access: token('a'), used: false }
  service.refreshTokens.set(pair.refresh, session)
  service.accessTokens.set(pair.access, { session, pair, expires: now + ACCESS_SECONDS })
  session.current = pair
  session.lastUsedAt = now
  const ids = { user_id: user.id, workspace_id: user.workspace.id, device_id: session.id }
  const lease = signed({
    audience: 'sorvela-native',
    version: 1,
    ...ids,
    scopes: [...(user.canRead ? ['materials:own:read'] : []), ...(user.canCreate ? ['materials:own:create'] : [])],
    plan_id: user.plan,
    is_platform_admin: user.admin,
    issued_at: now,
    expires_at: now + service.settings.leaseSeconds,
    ...remainingQuota(user),
    ...(service.settings.downloadQuota !== null && { download_quota_bytes: service.settings.downloadQuota }),
  })
  return {
    access_token: pair.access,
    access_expires_at: now + ACCESS_SECONDS,
    refresh_token: pair.refresh,
    profile: { ...ids, name: user.name, email: user.email, workspace_name: user.workspace.name },
    lease,
  }
}

function login({ service, body }) {
  checkClient(body)
  const email = String(body.email ?? '')
    .trim()
    .toLowerCase()
  const user = [...service.users.values()].find((candidate) => candidate.email === email)
  // The same answer for both: who has an account is nobody's business.
  if (!user || user.password !== body.password) {
    throw new Refusal(422, 'validation', { message: 'Неверный email или пароль.' })
  }
  const session = {
    id: newId(),
    user,
    deviceKey: body.device_key,
    name: body.name,
    platform: body.platform,
    osVersion: body.os_version,
    appVersion: body.app_version,
    /** null while it lives, else 'revoked' or 'ended'. */
    end: null,
    /** The newest pair of tokens, and what the refresh that made it was asked and answered. */
    current: null,
    last: null,
  }
  service.sessions.set(session.id, session)
  return issue(service, session)
}

function refresh({ service, body }) {
  checkClient(body)
  const session = service.refreshTokens.get(body.refresh_token)
  if (session?.end === 'revoked') throw new Refusal(401, 'device_revoked')
  if (!session || session.end || session.deviceKey !== body.device_key) throw new Refusal(401, 'refresh_invalid')
  if (body.refresh_token === session.current.refresh) {
    session.appVersion = body.app_version ?? session.appVersion
    const text = JSON.stringify(issue(service, session))
    session.last = { token: body.refresh_token, request: body.request_id, text }
    return new Answer(200, text)
  }
  // The answer got lost on its way: whoever asks again gets the very same, as long as nobody has it.
  const { last, current } = session
  if (last?.token === body.refresh_token && last.request === body.request_id && !current.used) {
    return new Answer(200, last.text)
  }
  session.end = 'ended'
  throw new Refusal(401, 'refresh_reused')
}

const bearer = (headers) => /^Bearer (\S+)$/i.exec(headers.authorization ?? '')?.[1]

/** Whose request this is. */
export function authenticate(service, headers) {
  const known = service.accessTokens.get(bearer(headers))
  if (known?.session.end === 'revoked') throw new Refusal(401, 'device_revoked')
  const valid = known && !known.session.end && known.expires > service.now()
  if (!valid || headers['x-device-key'] !== known.session.deviceKey) throw new Refusal(401)
  known.pair.used = true
  known.session.lastUsedAt = service.now()
  return known.session
}

function logout({ service, headers }) {
  // Ended or unknown is as good as signed out: a refusal would hold the client's queue of sign-outs for ever.
  const session = service.refreshTokens.get(bearer(headers))
  if (session && session.deviceKey === headers['x-device-key']) session.end ??= 'ended'
}

const live = (service, user) => [...service.sessions.values()].filter((each) => each.user === user && !each.end)

const devices = ({ service, user, session }) => ({
  devices: live(service, user)
    .sort((a, b) => b.lastUsedAt - a.lastUsedAt || (a.id < b.id ? 1 : -1))
    .map((each) => ({
      id: each.id,
      name: each.name,
      platform: each.platform,
      os_version: each.osVersion,
      app_version: each.appVersion,
      last_used_at: new Date(each.lastUsedAt * 1000).toISOString(),
      current: each === session,
    })),
})

function revoke({ service, user, params }) {
  const victim = live(service, user).find(({ id }) => id === params.device)
  if (!victim) throw new Refusal(404)
  victim.end = 'revoked'
}

/** Ends all sessions of a user; their devices are asked to sign in again. */
export function endSessions(service, user) {
  for (const session of live(service, user)) session.end = 'ended'
}

export const routes = [
  ['POST /device-sessions/login', login],
  ['POST /device-sessions/refresh', refresh],
  ['DELETE /device-sessions/current', logout],
  ['GET /device-sessions', devices],
  ['DELETE /device-sessions/:device', revoke],
]

export const actions = {
  user(service, email, password, options = {}) {
    const name = options.name ?? email.split('@')[0]
    const user = {
      id: newId(),
      email: email.toLowerCase(),
      password,
      name,
      plan: 'pro',
      limits: null,
      canCreate: true,
      canRead: true,
      admin: false,
      extendedHistory: true,
      timezone: 'UTC',
      ...options,
    }
    user.workspace = new Workspace(isId(options.workspace) ? options.workspace : newId(), name, service)
    user.workspace.sequence = service.catalog.sequence
    service.users.set(user.id, user)
    return { user_id: user.id, workspace_id: user.workspace.id }
  },
  /** Changes what a user may do, as another plan would. */
  plan(service, name, changes) {
    Object.assign(service.user(name), changes)
  },
  revokeDevice(service, id) {
    service.sessions.get(id).end = 'revoked'
  },
  endAccessTokens: (service) => service.accessTokens.clear(),
  endSessions: (service, user) => endSessions(service, service.user(user)),
}
