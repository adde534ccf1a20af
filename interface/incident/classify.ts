import { HttpError } from '@/shared/errors'
import type { IncidentContext } from './report'

export type Classification = Pick<IncidentContext, 'code' | 'httpStatus' | 'requestId'>

const platformExceptions: Record<string, string> = {
  TimeoutError: 'timeout',
  QuotaExceededError: 'storage_unavailable',
  NotAllowedError: 'permission_denied',
  SecurityError: 'storage_unavailable',
}

const incidentCodes: Record<string, string> = {
  offline: 'network_error',
  network: 'network_error',
  network_error: 'network_error',
  timeout: 'timeout',
  request_timeout: 'timeout',
  local_storage: 'storage_unavailable',
  storage_unavailable: 'storage_unavailable',
  disk_full: 'no_space',
  local_no_space: 'no_space',
  no_space: 'no_space',
  permission_denied: 'permission_denied',
  local_file_access: 'permission_denied',
  local_forbidden: 'permission_denied',
  unsupported_format: 'version_incompatible',
  update_required: 'version_incompatible',
  review_algorithm_incompatible: 'version_incompatible',
  version_incompatible: 'version_incompatible',
  profile_open_failed: 'profile_open_failed',
}

const withRequest = (requestId: unknown) => (typeof requestId === 'string' ? { requestId } : {})
const http = (httpStatus: number, requestId: unknown): Classification => ({
  code: httpStatus === 426 ? 'version_incompatible' : 'http_error',
  httpStatus,
  ...withRequest(requestId),
})

function classifyOne(error: unknown): Classification | undefined {
  if (error instanceof HttpError) return http(error.status, error.requestId)
  if (error instanceof DOMException && error.name in platformExceptions) return { code: platformExceptions[error.name] }
  if (error instanceof TypeError && navigator.onLine === false) return { code: 'network_error' }
  if (typeof error !== 'object' || error === null) return undefined
  const value = error as Record<string, unknown>
  if (typeof value.status === 'number') return http(value.status, value.request_id ?? value.requestId)
  if (typeof value.code === 'string' && Object.hasOwn(incidentCodes, value.code)) {
    return { code: incidentCodes[value.code], ...withRequest(value.request_id ?? value.requestId) }
  }
  return undefined
}

/** What kind of failure an error is, found in the error itself or in what caused it. */
export function classifyError(error: unknown): Classification {
  let current = error
  for (let depth = 0; depth < 8; depth += 1) {
    const found = classifyOne(current)
    if (found) return found
    if (!(current instanceof Error)) break
    current = current.cause
  }
  return { code: 'unexpected_error' }
}

const sentences: Record<string, string> = {
  asset_load_failed: 'Не удалось загрузить компонент приложения.',
  network_error: 'Не удалось подключиться к серверу.',
  timeout: 'Истекло время ожидания ответа.',
  storage_unavailable: 'Локальное хранилище недоступно.',
  no_space: 'Недостаточно места в локальном хранилище.',
  permission_denied: 'Для действия не хватает прав доступа.',
  version_incompatible: 'Для действия нужна совместимая версия приложения.',
}

export function incidentFailureText({ code, httpStatus }: Classification, error?: unknown): string {
  if (code === 'http_error') return httpStatus ? `Сервер вернул ошибку HTTP ${httpStatus}.` : 'Сервер вернул ошибку.'
  if (code && sentences[code]) return sentences[code]
  if (error instanceof ReferenceError) {
    return 'Компонент интерфейса обратился к отсутствующему элементу программы (ReferenceError).'
  }
  if (error instanceof TypeError) return 'Компонент интерфейса получил данные неподходящего типа (TypeError).'
  return 'Приложение не смогло выполнить действие из-за внутренней ошибки.'
}
