import { HttpError } from '@/shared/errors'
import type { ImageDrop } from '@/shared/provided'
import { base64ToBytes } from './fileData'
import { windowShell } from './shell'

export { errorCode, errorText, HttpError, type UiError } from '@/shared/errors'

export type AccountIdentity = [user: string, workspace: string, device: string]
export interface InstallationIdentity {
  installation_id: string
  context_id: string
}
export type Identity = AccountIdentity | InstallationIdentity

export interface AccountProfile {
  user_id: string
  workspace_id: string
  device_id: string
  name: string
  email: string
  workspace_name: string
}

export interface ReadyStatus {
  state: 'ready'
  profile: AccountProfile
  can_read_own: boolean
  can_create: boolean
  plan_id?: string | null
  is_platform_admin: boolean
  download_quota_bytes: number
}

export type SessionStatus =
  | ReadyStatus
  | { state: 'local'; installation_id: string; context_id: string; account_notice?: string | null }
  | { state: 'locked'; can_login: boolean; reason: string }
  | { state: 'revalidation'; reason: string }
  | { state: 'revoked' }

export interface DeviceSession {
  id: string
  name: string
  platform: string
  os_version?: string | null
  app_version?: string | null
  last_used_at?: string | null
  current: boolean
}

export type LaunchIntent =
  | { kind: 'focus' }
  | { kind: 'accountReturn' }
  | { kind: 'navigate'; value: string }
  | { kind: 'file'; value: { id: string; name: string } }

export type BillingSelection =
  | { kind: 'plan'; plan: 'pro' | 'max'; interval: 'month' | 'year' }
  | { kind: 'resource'; resource: 'ai' | 'storage'; offer: string }

export interface RenderedThumbnail {
  mimeType: string
  width: number
  height: number
  base64: string
}

/** What `import_deck_archive` answers; null stands for a cancelled file chooser. */
export interface ArchiveImportSummary {
  filename: string
  size: number
  cards: number
  assets: number
  warnings: string[]
  duplicate?: { deck_id: string } | null
  deckId?: string | null
}

export type UpdateChannel = 'stable' | 'beta'

/** Whose library is read with a session; undefined when none may be. */
function identityOf(status: SessionStatus): Identity | undefined {
  if (status.state === 'local') return { installation_id: status.installation_id, context_id: status.context_id }
  if (status.state !== 'ready' || !status.can_read_own) return undefined
  const { user_id, workspace_id, device_id } = status.profile
  return [user_id, workspace_id, device_id]
}

/** Answers to what the first screen is about to ask, by question. */
let askedAhead = new Map<string, Promise<unknown>>()
const question = (command: string, args?: Record<string, unknown>) => JSON.stringify([command, args])

function invoke<T = void>(command: string, args?: Record<string, unknown>) {
  if (askedAhead.size) {
    const asked = question(command, args)
    const answer = askedAhead.get(asked)
    askedAhead.delete(asked)
    if (answer) return answer as Promise<T>
  }
  return windowShell().invoke(command, args) as Promise<T>
}

const longestWaitMs = 60

/**
 * Waits for what the first screen shows, which the window asked for before it loaded the interface: then it is drawn once,
 * complete. If that takes long, its frame comes first.
 */
export async function readFirstScreen(prepare: (status: SessionStatus) => Promise<unknown>) {
  askedAhead = window.sorvelaAskedAhead ?? askedAhead
  const answerTo = (...asked: Parameters<typeof question>) => askedAhead.get(question(...asked))?.catch(() => undefined)
  const status = (await answerTo('session_status')) as SessionStatus | undefined
  if (!status) return
  const identity = identityOf(status)
  const library = identity && answerTo('local_library', { identity, command: { type: 'overview' } })
  await Promise.all([prepare(status), Promise.race([library, new Promise((done) => setTimeout(done, longestWaitMs))])])
}

/** From now on everything may have changed since. */
export const forgetFirstScreen = () => askedAhead.clear()

/** Server failures become the error class the account screens read; everything else passes unchanged. */
async function asHttp<T>(method: string, path: string, work: Promise<T>): Promise<T> {
  try {
    return await work
  } catch (error) {
    const value = (typeof error === 'object' && error !== null ? error : {}) as Record<string, unknown>
    if (typeof value.status !== 'number') throw error
    throw new HttpError(
      method,
      path,
      value.status,
      error,
      typeof value.request_id === 'string' ? value.request_id : null,
    )
  }
}

export const session = {
  status: () => invoke<SessionStatus>('session_status'),
  login: (email: string, password: string) => invoke<SessionStatus>('session_login', { email, password }),
  revalidate: () => invoke<SessionStatus>('session_revalidate'),
  logout: () => invoke<SessionStatus>('session_logout'),
  devices: () => invoke<DeviceSession[]>('session_devices'),
  revoke: (id: string) => invoke<SessionStatus>('session_revoke_device', { id }),
  billing: <T = unknown>(refresh: boolean) => invoke<T | null>('session_billing', { refresh }),
}

export const desktopWindow = {
  started: () => invoke('desktop_started'),
  requestClose: () => invoke('request_window_close'),
  acknowledgeClose: (requestId: number) => invoke<boolean>('finish_close', { requestId }),
  finishClose: (requestId: number, confirmed: boolean) => invoke<boolean>('finish_close', { requestId, confirmed }),
  takeIntents: () => invoke<LaunchIntent[]>('take_intents'),
  print: (identity: Identity, paper: 'a4' | 'letter', landscape: boolean) =>
    invoke('print_document', { identity, paper, landscape }),
  openCard: (identity: Identity, card: string, program: string | null) =>
    invoke('open_sync_card_window', { identity, card, program }),
}

/** Pages of the web site, opened in the system browser. */
export const website = {
  open: (page: 'registration' | 'restore' | 'catalog') => invoke('open_account_page', { page }),
  billing: (selection: BillingSelection) => invoke('open_account_page', { page: 'billing', selection }),
  deck: (deck: string) => invoke('open_account_page', { page: 'deck', deck }),
  program: (slug: string) => invoke('open_account_page', { page: 'program', slug }),
}

export const localLibrary = <T = unknown>(identity: Identity, command: Record<string, unknown>) =>
  invoke<T>('local_library', { identity, command })

let lastPicture: Promise<unknown> = Promise.resolve()

/** The renderer refuses a picture while it draws another, so each waits its turn here. */
export function renderThumbnail(bundle: unknown, cover: boolean) {
  const picture = lastPicture.then(() => invoke<RenderedThumbnail>('render_thumbnail', { bundle, cover }))
  lastPicture = picture.catch(() => undefined)
  return picture
}

export const archives = {
  importDeck: (identity: Identity, intent?: string) =>
    invoke<ArchiveImportSummary | null>('import_deck_archive', { identity, intent }),
  /** Answers false when the user cancelled the file chooser. */
  save: (identity: Identity, source: { export: unknown } | { localDeck: unknown }) =>
    invoke<boolean>('save_archive_export', { identity, ...source }),
  request: async <T = unknown>(identity: Identity, request: Record<string, unknown>) =>
    (await invoke<{ data: T }>('archive_http', { identity, request })).data,
}

export interface AiRequest {
  method: string
  path: string
  params?: Record<string, unknown>
  body?: unknown
}

export const server = {
  sync: <T = unknown>(identity: Identity, request: Record<string, unknown>) =>
    invoke<T>('sync_http', { identity, request }),
  profile: <T = unknown>(identity: Identity, request: Record<string, unknown>) =>
    asHttp('DEVICE', '/device-sessions/profile', invoke<T>('profile_http', { identity, request })),
  aiStatistics: <T = unknown>(identity: Identity, query: Record<string, unknown>) =>
    invoke<T>('ai_statistics', { identity, query }),
  /** A command can't be called back: an abort drops its answer. */
  async ai<T = unknown>(identity: Identity, request: AiRequest, signal?: AbortSignal): Promise<T> {
    signal?.throwIfAborted()
    const answer = await asHttp(request.method, request.path, invoke<T>('ai_request', { identity, request }))
    signal?.throwIfAborted()
    return answer
  },
}

export const incidents = {
  origin: () => invoke<Record<string, unknown>>('incident_origin'),
  /** Answers the number of the report. */
  send: (input: unknown) => invoke<string>('send_incident', { input }),
  save: (input: unknown) => invoke('save_incident', { input }),
}

export interface Notice {
  name: string
  version?: string
  text: string
}

/** The licences of others' work in the application. What isn't of the interface is known to the installed package only. */
export const readNotices = () =>
  invoke<{ interface: Notice[]; libraries: Notice[]; licences: Notice[]; sources: string }>('read_notices')

export const updates = {
  available: () => invoke<boolean>('update_available'),
  /** Answers the newer version, or null. */
  check: (channel: UpdateChannel) => invoke<string | null>('check_update', { channel }),
  install: (channel: UpdateChannel, version: string) => invoke('install_update', { channel, version }),
}

export type Unsubscribe = () => void

const on = <T>(event: string, handler: (payload: T) => void): Promise<Unsubscribe> =>
  windowShell().listen(event, (payload) => handler(payload as T))

export const events = {
  close: (handler: (requestId: number) => void) => on('desktop-close', handler),
  /** True before the system sleeps, false after it resumed. */
  sleep: (handler: (sleeping: boolean) => void) => on('desktop-sleep', handler),
  intent: (handler: () => void) => on('desktop-intent', handler),
  cardWindowChange: (handler: () => void) => on('desktop-card-window-change', handler),
}

/**
 * Subscribes for the life of a component: a subscription that completes after `dispose` is undone at once,
 * and one the shell refuses leaves the component working without the event.
 */
export function subscriptions() {
  const held: Unsubscribe[] = []
  let disposed = false
  return {
    add(pending: Promise<Unsubscribe>) {
      pending.then(
        (unsubscribe) => (disposed ? unsubscribe() : held.push(unsubscribe)),
        () => undefined,
      )
    },
    dispose() {
      disposed = true
      for (const unsubscribe of held.splice(0)) unsubscribe()
    },
  }
}

/** The native half keeps a drop for half a minute; a later `read` fails. */
export const subscribeImageDrop = (handler: (drop: ImageDrop) => void): Promise<Unsubscribe> =>
  on<{ id: string; x: number; y: number }>('editor-image-drop', ({ id, x, y }) =>
    handler({
      point: { x, y },
      async read() {
        const images = await invoke<{ name: string; mime: string; data: string }[]>('read_image_drop', { id })
        return images.map(({ name, mime, data }) => new File([base64ToBytes(data)], name, { type: mime }))
      },
    }),
  )
