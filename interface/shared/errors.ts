/** What the native library answers (`src/base/library_error.cpp`). */
export const libraryErrorCodes = [
  'local_validation',
  'local_conflict',
  'learning_changes_pending',
  'study_download_required',
  'program_refreshing',
  'review_download_required',
  'review_algorithm_incompatible',
  'local_forbidden',
  'local_missing',
  'local_no_space',
  'local_file_access',
  'local_download_quota',
  'local_storage',
] as const

/** Every code that something here depends on, so that a misspelt one doesn't compile. Others are only shown or noted. */
export type ErrorCode =
  | (typeof libraryErrorCodes)[number]
  // The connection failed, or the server did; a refusal without a code of its own goes by its status.
  | 'network'
  | 'timeout'
  | 'unavailable'
  | `http_4${number}`
  // The server's own.
  | 'asset_invalid'
  | 'asset_url_expired'
  | 'device_revoked'
  | 'download_access_denied'
  | 'entitlement_denied'
  | 'limit_reached'
  | 'program_access_changed'
  // Found by the interface.
  | 'download_asset_changed'
  | 'program_module_updated'

/** The error value of a data command. Members the native half leaves out are the same as null. */
export interface UiError {
  code: string
  message: string
  status?: number | null
  request_id?: string | null
  errors?: Record<string, string[]> | null
  request_decision?: unknown
}

const member = (error: unknown, key: string) =>
  typeof error === 'object' && error !== null ? (error as Record<string, unknown>)[key] : undefined

/**
 * What an error says to the user: the native half and the server speak Russian, the web view's own errors don't.
 * The shell's commands (closing, printing, the browser) reject with a bare text.
 */
export function errorText(error: unknown, otherwise = 'Не удалось выполнить действие.'): string {
  const text = typeof error === 'string' ? error : member(error, 'message')
  return typeof text === 'string' && /[а-яё]/i.test(text) ? text : otherwise
}

/** The code, also of an error that another one was made from. */
export function errorCode(error: unknown): ErrorCode | undefined {
  const code = member(error, 'code')
  const cause = member(error, 'cause')
  return typeof code === 'string' ? (code as ErrorCode) : cause ? errorCode(cause) : undefined
}

export function hasCode(error: unknown, ...codes: ErrorCode[]): boolean {
  const code = errorCode(error)
  return code !== undefined && codes.includes(code)
}

/** The server can't be reached or has a fault, which says nothing about what it was asked, and may pass. */
export const isServerAway = (error: unknown) => hasCode(error, 'network', 'timeout', 'unavailable', 'http_408')

/** What was asked for is gone, which happens to everyone and is nobody's fault. */
export function isNotFound(error: unknown): boolean {
  const missing = hasCode(error, 'local_missing', 'http_404') || member(error, 'status') === 404
  return missing || (member(error, 'cause') !== undefined && isNotFound(member(error, 'cause')))
}

/** Tells of something that is gone, so that `isNotFound` knows it. */
export const notFound = (message: string) => Object.assign(new Error(message), { code: 'local_missing' })

const httpErrorText = (status: number, data: unknown) =>
  errorText(data, errorText(member(data, 'error'), status === 404 ? 'Ресурс не найден' : 'Не удалось выполнить запрос'))

/** A server failure as the account screens read it. */
export class HttpError extends Error {
  override readonly name = 'HttpError'

  constructor(
    readonly method: string,
    readonly path: string,
    readonly status: number,
    readonly data: unknown,
    readonly requestId: string | null = null,
    readonly retryAfterMs: number | null = null,
  ) {
    super(httpErrorText(status, data))
    const featureRefused = status === 403 && typeof member(data, 'feature') === 'string'
    const limitReached =
      status === 409 && member(data, 'code') === 'limit_reached' && typeof member(data, 'resource') === 'string'
    if (featureRefused || limitReached) window.dispatchEvent(new CustomEvent('sorvela:access-state-stale'))
  }
}
