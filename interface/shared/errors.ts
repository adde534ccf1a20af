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
export function errorCode(error: unknown): string | undefined {
  const code = member(error, 'code')
  const cause = member(error, 'cause')
  return typeof code === 'string' ? code : cause ? errorCode(cause) : undefined
}

/** What was asked for is gone, which happens to everyone and is nobody's fault. */
export function isNotFound(error: unknown): boolean {
  const missing = ['local_missing', 'http_404'].includes(errorCode(error) ?? '') || member(error, 'status') === 404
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
