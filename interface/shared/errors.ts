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

export function errorMessage(error: unknown, otherwise = 'Не удалось выполнить действие.'): string {
  const message = member(error, 'message')
  return typeof message === 'string' && message ? message : otherwise
}

/** The code, also of an error that another one was made from. */
export function errorCode(error: unknown): string | undefined {
  const code = member(error, 'code')
  const cause = member(error, 'cause')
  return typeof code === 'string' ? code : cause ? errorCode(cause) : undefined
}

/** The shell's own commands (closing, printing, the browser) reject with a ready text. */
export const errorText = (error: unknown, otherwise?: string) =>
  typeof error === 'string' && error ? error : errorMessage(error, otherwise)

export function httpErrorMessage(status: number, data: unknown): string {
  const text = [member(data, 'message'), member(member(data, 'error'), 'message')].find(
    (candidate) => typeof candidate === 'string',
  ) as string | undefined
  if (text && /[а-яё]/i.test(text)) return text
  return status === 404 ? 'Ресурс не найден' : 'Не удалось выполнить запрос'
}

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
    super(httpErrorMessage(status, data))
    const featureRefused = status === 403 && typeof member(data, 'feature') === 'string'
    const limitReached =
      status === 409 && member(data, 'code') === 'limit_reached' && typeof member(data, 'resource') === 'string'
    if (featureRefused || limitReached) window.dispatchEvent(new CustomEvent('sorvela:access-state-stale'))
  }
}
