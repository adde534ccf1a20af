import type { ConflictPart } from '@/material/conflictParts'
import { hasCode, isServerAway, type ErrorCode } from '@/shared/errors'
import { countOf } from '@/shared/text'
import { expectedItems, type Inventory } from './inventory'
import { sendable, type SyncStatus } from '@/native/requests'
import type { SyncStage } from './runner'
import { stageFailure, updateText } from './stageTexts'

export interface ConflictingCard {
  id: string
  deckId: string
  title: string
  programParticipationId?: string | null
  parts: ConflictPart[]
}
/** A folder, deck or route of which two devices changed the same. */
export interface DisputedVersion {
  operationId: string
  kind: string
  id: string
  title: string
  serverRevision: number
  localSequence: number
  parts: { field: string; local: unknown; server: unknown }[]
}
/** An edit that the server refused. */
export interface FailedEdit {
  operationId: string
  kind: string
  id?: string | null
  deckId?: string | null
  title?: string | null
  programParticipationId?: string | null
  code?: string | null
  /** What the user can correct, so that it is sent again. */
  editableField?: string | null
  installedDeckId?: string | null
}
export interface SyncDetails {
  cards: ConflictingCard[]
  versions: DisputedVersion[]
  failures: FailedEdit[]
  learningResultsOnDevice: boolean
}

export type IssueAction = 'retry' | 'access' | 'billing' | 'about' | 'report' | 'route' | 'installed' | 'edit-card'
export interface Notice {
  title: string
  description: string
  action?: IssueAction
  tone?: 'error' | 'progress' | 'success'
}

export const withdrawnText =
  'Сервер снял материалы, в которых есть неотправленные правки. Они сохранены на этом устройстве и отправятся, если ' +
  'материалы вернутся.'

/** What a synchronisation has settled by itself, and the user should know. */
export function newsTexts(status: SyncStatus): string[] {
  const { rescued, rescuedUnseen, leftBehind, ratingsDropped, learningLeftOnDevice } = status
  const texts: string[] = []
  if (rescued) {
    const materials = countOf(rescued, ['материал', 'материала', 'материалов'])
    texts.push(`Удалено на другом устройстве, но изменено здесь: ${materials}. Ваши версии сохранены в библиотеке.`)
  }
  if (rescuedUnseen) {
    const cards = countOf(rescuedUnseen, ['карточка', 'карточки', 'карточек'])
    texts.push(`Удалено здесь, но изменено на другом устройстве: ${cards}. Новые версии сохранены в библиотеке.`)
  }
  if (leftBehind) texts.push(withdrawnText)
  if (ratingsDropped) {
    const ratings = countOf(ratingsDropped, ['оценка', 'оценки', 'оценок'])
    texts.push(`Не засчитано: ${ratings} повторения. Вопросы изменились или были удалены.`)
  }
  if (learningLeftOnDevice) {
    const results = countOf(learningLeftOnDevice, ['учебный результат', 'учебных результата', 'учебных результатов'])
    texts.push(`В аккаунт не перешло: ${results}. Их карточек или маршрутов больше нет.`)
  }
  return texts
}

export const actionLabels: Record<IssueAction, string> = {
  retry: 'Повторить синхронизацию',
  access: 'Проверить доступ',
  billing: 'Посмотреть тариф',
  about: 'Открыть «О приложении»',
  report: 'Сообщить о проблеме',
  route: 'Открыть маршрут',
  installed: 'Открыть установленную колоду',
  'edit-card': 'Открыть карточку',
}

const kinds: Record<string, string> = {
  deck: 'Колода',
  selection: 'Подборка',
  folder: 'Папка',
  route: 'Маршрут',
  card: 'Карточка',
  review_event: 'Оценка повторения',
  study_run: 'Прохождение маршрута',
  study_open: 'Открытие карточки в Study',
  test_session: 'Попытка теста',
  program_learning: 'Прохождение программы',
}

const fields: Record<string, [name: string, nothing: string]> = {
  title: ['Название', ''],
  description: ['Описание', 'нет'],
  folderId: ['Папка', 'без папки'],
  parentId: ['Папка', 'без папки'],
  coverCardId: ['Обложка', 'нет'],
  'sections.title': ['Название секции', ''],
  'sections.description': ['Описание секции', 'нет'],
}

/** What differs between the versions of a folder, deck or route, and how it is on each side if that can be told. */
export function disputes({ kind, title, parts }: DisputedVersion) {
  const structure = parts.filter(({ field }) => !Object.hasOwn(fields, field))
  const told = parts.flatMap(({ field, local, server }) => {
    const [name, nothing] = fields[field] ?? []
    const text = (value: unknown) => (typeof value === 'string' && value ? `«${value}»` : nothing)
    return name ? [{ name, local: text(local), server: text(server) }] : []
  })
  return {
    title: `${kinds[kind]} «${title}»`,
    parts: structure.length ? [...told, { name: 'Порядок изучения', local: undefined, server: undefined }] : told,
  }
}

const editableFields: Record<string, string> = {
  title: 'Укажите название от 2 до 160 символов.',
  description: 'Сократите описание до 2000 символов.',
}

type Explanation = [description: string, action: IssueAction]
const outdatedAttempt: Explanation = [
  'На другом устройстве началось новое прохождение. Обновите данные и продолжите актуальную попытку.',
  'retry',
]
const uncertainAccess: Explanation = [
  'Сервер не подтвердил доступ или время действия. Проверьте сеанс и доступ к материалу.',
  'access',
]
const explanations: Record<string, Explanation> = {
  validation: [
    'Клиент отправил данные, которые сервер не смог принять. Сообщите о проблеме, чтобы поддержка проверила причину.',
    'report',
  ],
  linked_card_unavailable: ['Замените или удалите недоступную ссылку и сохраните карточку.', 'edit-card'],
  assets_required: [
    'Файл изображения на этом устройстве потерян или повреждён. Добавьте в карточку то же изображение ещё раз, и правка отправится.',
    'edit-card',
  ],
  deck_archive_already_installed: [
    'Такая версия колоды уже установлена. Сообщите о проблеме, если нужно перенести локальные правки.',
    'report',
  ],
  review_question_changed: [
    'Вопрос изменился, поэтому эта оценка не засчитана. Обновите очередь и ответьте на актуальный вопрос.',
    'retry',
  ],
  review_algorithm_incompatible: ['Для отправки оценки нужна новая версия приложения. Проверьте обновления.', 'about'],
  review_access_changed: uncertainAccess,
  review_unverified_time: uncertainAccess,
  program_access_changed: uncertainAccess,
  operation_window_expired: [
    'Срок отправки этой правки истёк. Сообщите о проблеме, чтобы проверить, можно ли отправить её с актуальными данными.',
    'report',
  ],
  active_attempt_changed: outdatedAttempt,
}
const unknownReason: Explanation = [
  'Эту правку не удалось синхронизировать. Сообщите о проблеме, чтобы поддержка проверила причину.',
  'report',
]

function explain(failure: FailedEdit, writable: boolean): Explanation {
  const { editableField, deckId, code } = failure
  if (editableField && deckId && writable) {
    const correction = editableFields[editableField] ?? 'Проверьте разделы и карточки маршрута.'
    return [`${correction} Сохраните маршрут, чтобы повторить отправку.`, 'route']
  }
  if (code === 'deck_archive_already_installed' && failure.installedDeckId) {
    return ['Такая версия колоды уже установлена. Откройте её, чтобы продолжить работу.', 'installed']
  }
  if (code && Object.hasOwn(explanations, code)) return explanations[code]!
  return code?.startsWith('program_') ? outdatedAttempt : unknownReason
}

/** What a refused edit was, why it was refused and what helps. */
export function presentFailure(failure: FailedEdit, writable: boolean): Notice & { action: IssueAction } {
  const kind = kinds[failure.kind] ?? 'Правка в библиотеке'
  const [description, action] = explain(failure, writable)
  return { title: failure.title ? `${kind} «${failure.title}»` : kind, description, action }
}

export interface Problem {
  code?: ErrorCode
  stage?: SyncStage
}

export const isAccessProblem = (problem?: Problem) => hasCode(problem, 'http_401', 'http_403', 'device_revoked')

export interface NoticeInput {
  status: SyncStatus
  inventory?: Inventory
  /** The last synchronisation failed. */
  problem?: Problem
  online: boolean
  connectionChecked: boolean
  writable: boolean
  open: boolean
}

/** Why the server doesn't take edits at present: a right is missing, or room. */
export const accessCodes = ['access_blocked', 'entitlement_denied', 'program_access_changed']
export const limitCodes = ['limit_reached', 'capability_or_quota']

function connectionNotice(input: NoticeInput): Notice | undefined {
  const { status, problem } = input
  const { pending, blocked } = status
  if (isAccessProblem(problem) || (pending && (!input.writable || accessCodes.includes(blocked ?? '')))) {
    return {
      title: 'Требуется доступ',
      description: 'Проверьте сеанс и права на изменение материалов. Сорвела сохранит ожидающие правки.',
      action: 'access',
    }
  }
  if (input.connectionChecked && !input.online) {
    const description =
      sendable(status) > 0
        ? 'Правки сохранены на устройстве. Отправка возобновится, когда сервер ответит.'
        : 'Сорвела проверит связь автоматически. Можно повторить проверку сейчас.'
    return { title: 'Нет связи с сервером', description, action: 'retry' }
  }
  if (problem) return { title: stageFailure(problem), ...failureAdvice(problem) }
  if (input.open && sendable(status) > 0) {
    return {
      title: 'Правки ждут отправки',
      description: 'Ожидающие правки отправятся при синхронизации.',
      action: 'retry',
      tone: 'progress',
    }
  }
  return undefined
}

function failureAdvice(problem: Problem): Pick<Notice, 'description' | 'action'> {
  if (hasCode(problem, 'http_426')) return { description: updateText, action: 'about' }
  if (hasCode(problem, 'http_429')) {
    return { description: 'Сервер просит подождать. Повторите синхронизацию через минуту.', action: 'retry' }
  }
  if (hasCode(problem, 'local_no_space')) {
    return { description: 'Освободите место на диске и повторите синхронизацию. Правки не потеряны.', action: 'retry' }
  }
  if (isServerAway(problem)) {
    return {
      description: 'Сервер временно не ответил на запрос. Повторите синхронизацию позже.',
      action: 'retry',
    }
  }
  return {
    description: 'Сообщите о проблеме. В отчёте можно указать, на каком шаге появилась ошибка.',
    action: 'report',
  }
}

/** Why the library isn't in step with the server, the most important first. */
export function syncNotices(input: NoticeInput): Notice[] {
  const notices: Notice[] = []
  const first = connectionNotice(input)
  if (first) notices.push(first)

  const states = new Set(input.inventory && expectedItems(input.inventory).map(({ state }) => state))
  if (limitCodes.includes(input.status.blocked ?? '') || states.has('quota')) {
    notices.push({
      title: 'Достигнут лимит тарифа',
      description: 'Посмотрите лимиты аккаунта и доступные варианты, чтобы продолжить синхронизацию.',
      action: 'billing',
    })
  }
  if (states.has('no_space')) {
    notices.push({
      title: 'Не хватает места на устройстве',
      description: 'Освободите место и повторите синхронизацию, чтобы закончить скачивание.',
      action: 'retry',
    })
  } else if (states.has('failed')) {
    notices.push({
      title: 'Не удалось скачать часть материалов',
      description: 'Повторите синхронизацию, чтобы продолжить скачивание.',
      action: 'retry',
    })
  }
  if (undeliverableImages(input)) {
    notices.push({
      title: 'Сервер не отдал часть изображений',
      description:
        'Карточки открываются без них. Если изображения видны на другом вашем устройстве, сначала синхронизируйте его. ' +
        'Если их нигде нет, добавьте их в карточки заново.',
      action: 'retry',
    })
  }
  return notices
}

export const undeliverableImages = ({ status, inventory }: Pick<NoticeInput, 'status' | 'inventory'>): boolean =>
  Boolean(status.undeliverable) || Boolean(inventory && expectedItems(inventory).some((item) => item.undeliverable))
