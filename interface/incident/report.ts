// The account server knows reports by these words; the native half checks them against the same file.
import { codes, operations, phases, results, screens } from '../../config/incident/catalog.json'

const kinds = ['manual', 'application_error', 'bootstrap_error', 'profile_open', 'webview_terminated', 'native_panic']

export type IncidentOperation =
  'app_start' | 'profile_open' | 'library_load' | 'card_save' | 'archive_import' | 'sync' | 'app_update'
export type IncidentPhase = 'navigate' | 'prepare' | 'read_local' | 'request' | 'apply' | 'finalize'
export type IncidentResult = 'started' | 'ok' | 'failed' | 'cancelled'
export type IncidentKind =
  'manual' | 'application_error' | 'bootstrap_error' | 'profile_open' | 'webview_terminated' | 'native_panic'

export interface IncidentContext {
  screen?: string
  operation?: IncidentOperation
  phase?: IncidentPhase
  code?: string
  httpStatus?: number
  requestId?: string
}
export interface IncidentEvent extends IncidentContext {
  ageMs: number
  durationMs?: number
  result: IncidentResult
}
export interface IncidentFrame {
  module: string
  line: number
  column: number
}
export interface IncidentReport {
  platform: 'web' | 'pwa' | 'linux'
  version: 1 | 2
  incidentId: string
  occurredAt: string
  kind: IncidentKind
  network: 'online' | 'offline' | 'unknown'
  frames?: IncidentFrame[]
  context?: IncidentContext
  events?: IncidentEvent[]
  state?: Record<string, unknown>
  comment?: string
  [origin: string]: unknown
}

type Rule = (value: unknown) => boolean
type Rules = Record<string, Rule>

const oneOf =
  (...values: unknown[]): Rule =>
  (value) =>
    values.includes(value)
const matching =
  (pattern: RegExp): Rule =>
  (value) =>
    typeof value === 'string' && pattern.test(value)
const integer =
  (from: number, to: number): Rule =>
  (value) =>
    Number.isInteger(value) && (value as number) >= from && (value as number) <= to
const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
/** Objects hold something, and nothing that their rules don't name. */
const object =
  (rules: Rules, ...required: string[]): Rule =>
  (value) =>
    isRecord(value) &&
    Object.keys(value).length > 0 &&
    Object.entries(value).every(([key, member]) => Object.hasOwn(rules, key) && rules[key]!(member)) &&
    required.every((key) => key in value)
const list =
  (rule: Rule, most: number): Rule =>
  (value) =>
    Array.isArray(value) && value.length > 0 && value.length <= most && value.every(rule)

const count = integer(0, 2147483647)
const versionText = matching(/^[0-9][0-9A-Za-z.+-]{0,63}$/)
const uuid = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i
const requestId: Rule = (value) => matching(/^([0-9a-f]{24}|[0-9a-f]{32})$/i)(value) || matching(uuid)(value)
const time: Rule = (value) => {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(value)) return false
  const parsed = new Date(value)
  return !Number.isNaN(parsed.getTime()) && parsed.toISOString() === value
}

const contextRules: Rules = {
  screen: oneOf(...screens),
  operation: oneOf(...operations),
  phase: oneOf(...phases),
  code: oneOf(...codes),
  httpStatus: integer(400, 599),
  requestId,
}
const firstContextRules: Rules = {
  screen: matching(/^[A-Za-z][A-Za-z0-9_.-]{0,79}$/),
  httpStatus: contextRules.httpStatus!,
  requestId,
}
const event: Rule = (value) =>
  object(
    { ...contextRules, ageMs: integer(0, 300_000), durationMs: count, result: oneOf(...results) },
    'ageMs',
    'phase',
    'result',
  )(value) &&
  ('screen' in (value as object) || 'operation' in (value as object))
const events: Rule = (value) =>
  list(event, 12)(value) &&
  (value as IncidentEvent[]).every((item, index, all) => index === 0 || item.ageMs <= all[index - 1]!.ageMs)
const frame = object(
  {
    module: matching(/^[A-Za-z0-9_-]{1,96}-[A-Za-z0-9_-]{8,16}\.js$/),
    line: integer(1, 10_000_000),
    column: integer(1, 10_000_000),
  },
  'module',
  'line',
  'column',
)
const storageRules: Rules = {
  storage: oneOf('available', 'unavailable'),
  lowDiskSpace: (value) => typeof value === 'boolean',
}
const stateRules: Rules = {
  ...storageRules,
  lease: oneOf('valid', 'expired', 'unavailable'),
  syncStatus: oneOf('idle', 'running', 'paused', 'failed'),
  syncPhase: contextRules.phase!,
  syncElapsedMs: count,
  pendingOperations: count,
  frozenOperations: count,
  conflicts: count,
}
const schemaNumber = integer(1, 10_000)
const originRules: Rules = {
  platform: oneOf('web', 'pwa', 'linux'),
  architecture: oneOf('x86_64', 'aarch64'),
  osVersion: versionText,
  engineVersion: versionText,
  appVersion: versionText,
  buildId: matching(/^[A-Za-z0-9_-]{1,64}$/),
  channel: oneOf('beta', 'stable', 'development'),
  schemaVersion: schemaNumber,
  protocolVersion: schemaNumber,
}

const onlyValid = (rules: Rules, value: unknown): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).filter(
      ([key, member]) => Object.hasOwn(rules, key) && rules[key]!(member),
    ),
  )

export const isScreen = (name: unknown): name is string => contextRules.screen!(name)
export const validFrames = (frames: unknown[]) => frames.filter(frame).slice(0, 5) as IncidentFrame[]
export const validContext = (context: object): IncidentContext => onlyValid(contextRules, context)
export const validOrigin = (origin: unknown) => onlyValid(originRules, origin)
export function validState(state: unknown): Record<string, unknown> {
  const valid = onlyValid(stateRules, state)
  if (valid.syncStatus !== 'running') {
    delete valid.syncPhase
    delete valid.syncElapsedMs
  }
  return valid
}

export function isIncidentReport(value: unknown): value is IncidentReport {
  if (!isRecord(value)) return false
  const second = value.version === 2
  const state: Rule = (member) =>
    object(value.platform === 'linux' ? stateRules : storageRules)(member) &&
    ((member as Record<string, unknown>).syncStatus === 'running' ||
      !('syncPhase' in (member as object) || 'syncElapsedMs' in (member as object)))
  return object(
    {
      ...originRules,
      version: oneOf(1, 2),
      incidentId: matching(uuid),
      occurredAt: time,
      kind: oneOf(...kinds),
      network: oneOf('online', 'offline', 'unknown'),
      frames: list(frame, 5),
      context: object(second ? contextRules : firstContextRules),
      ...(second ? { events } : {}),
      state,
      comment: (text) => typeof text === 'string' && [...text].length <= 1000,
    },
    'platform',
    'version',
    'incidentId',
    'occurredAt',
    'kind',
    'network',
  )(value)
}

const sizeLimit = 8192
export const fitsIncidentLimit = (report: IncidentReport) =>
  new TextEncoder().encode(JSON.stringify(report)).length <= sizeLimit

/** The report with the user's comment, cut down to what may be sent: old events go first, the comment never. */
export function fitIncidentReport(original: IncidentReport, comment?: string): IncidentReport | null {
  const report = structuredClone(original)
  if (comment !== undefined) {
    if (comment) report.comment = comment
    else delete report.comment
  }
  if (!isIncidentReport(report)) return null
  const fits = () => fitsIncidentLimit(report)
  while (!fits() && report.events && report.events.length > 1) report.events.shift()
  for (const item of report.events ?? []) {
    if (fits()) break
    delete item.durationMs
    delete item.code
    delete item.httpStatus
    delete item.requestId
    if (item.operation) delete item.screen
  }
  if (!fits()) delete report.frames
  if (!fits()) delete report.events
  return fits() ? report : null
}
