import { expectedItems, isComplete, type DownloadItem, type Inventory } from './inventory'
import { accessCodes, limitCodes, undeliverableImages } from './issues'
import { sendable, type SyncStatus } from '@/native/requests'
import type { SyncPhase } from './runner'

export interface Progress {
  ready: number
  expected?: number
}

export interface PanelInput {
  phase: SyncPhase
  progress?: Progress
  status: SyncStatus
  hasSendFailures: boolean
  hasConflicts: boolean
  inventory?: Inventory
  online: boolean
  connectionChecked: boolean
  working: boolean
  writable: boolean
  /** What the last synchronisation didn't manage. */
  problem: string
  accessProblem: boolean
}

export type PanelIcon = 'refresh' | 'waiting' | 'warning' | 'error' | 'complete'

export interface PanelStatus {
  label: string
  icon: PanelIcon
  detail?: string
  /** How many of the materials for this device are here, or of its edits on the server. */
  count?: { ready: number; expected: number }
  /** The count is growing. */
  underWay?: boolean
}

/** What the library tells of its synchronisation: the first thing that matters. */
export function panelStatus(input: PanelInput): PanelStatus {
  const { phase, status, online, writable } = input
  const items = input.inventory ? expectedItems(input.inventory) : []
  const ready = items.filter(isComplete).length
  const incomplete = ready < items.length
  const has = (state: DownloadItem['state']) => items.some((item) => item.state === state)
  const programs = items.some(({ kind }) => kind === 'program')
  const word = (materials: string, decks: string) => (programs ? materials : decks)
  const count = { ready, expected: items.length }

  if (!input.connectionChecked) return { label: 'Подключаем библиотеку', icon: 'refresh' }
  if (input.hasSendFailures || status.localFailures) {
    return { label: 'Не удалось отправить часть правок', icon: 'error' }
  }
  if (input.hasConflicts) return { label: 'Есть конфликты синхронизации', icon: 'warning' }
  if (!online) return { label: 'Нет связи с сервером', icon: 'waiting' }
  if (incomplete && phase === 'downloads') {
    const label = word('Скачивание материалов', 'Скачивание колод')
    return { label, icon: 'refresh', count, underWay: true }
  }
  if (input.working && input.progress) {
    const { ready, expected } = input.progress
    if (expected) return { label: 'Отправляем правки', icon: 'refresh', count: { ready, expected }, underWay: true }
    return { label: 'Получаем библиотеку', icon: 'refresh', detail: `Получено материалов: ${ready}` }
  }
  if (input.working) {
    const label = phase === 'learning' ? 'Обновляем учебные данные' : 'Синхронизируем библиотеку'
    return { label, icon: 'refresh' }
  }
  if (input.problem) return { label: input.problem, icon: 'error' }

  const elsewhere = word('Оставшиеся материалы доступны на сайте.', 'Оставшиеся колоды доступны на сайте.')
  if (has('no_space')) return { label: 'Не хватает места на устройстве', icon: 'warning', detail: elsewhere }
  if (has('quota')) return { label: 'Достигнут лимит загрузок', icon: 'warning', detail: elsewhere }
  if (has('failed')) {
    return { label: word('Не удалось скачать часть материалов', 'Не удалось скачать часть колод'), icon: 'error' }
  }

  const { pending, blocked } = status
  const refused = !writable || accessCodes.includes(blocked ?? '')
  if (input.accessProblem || (pending && refused) || limitCodes.includes(blocked ?? '')) {
    return { label: 'Правки сохранены на устройстве', icon: 'warning' }
  }
  if (incomplete) {
    const label = word('Материалы ожидают синхронизации', 'Колоды ожидают синхронизации')
    return { label, icon: 'waiting', count }
  }
  if (sendable(status) > 0) return { label: 'Правки ждут отправки', icon: 'waiting' }
  if (undeliverableImages(input)) {
    return { label: 'Сервер не отдал часть изображений', icon: 'warning', detail: 'Карточки открываются без них.' }
  }
  return { label: writable ? 'Библиотека синхронизирована' : 'Библиотека обновлена', icon: 'complete' }
}

export interface MaterialInput {
  ready: boolean
  excluded: boolean
  blocked: boolean
  expected: boolean
  download?: DownloadItem
  online: boolean
  /** Materials are being downloaded right now. */
  downloading: boolean
}

/** Why a material can't be used on this device, or nothing when it can. */
export function materialStatus(input: MaterialInput): string {
  const { download } = input
  if (input.ready) return ''
  if (input.blocked || download?.state === 'blocked') return 'Доступ приостановлен'
  if (input.excluded || (!input.expected && !download)) return 'Только онлайн'
  if (download?.state === 'no_space') return 'Нет места на устройстве'
  if (download?.state === 'quota') return 'Достигнут лимит загрузок'
  if (download?.state === 'failed') return 'Ошибка скачивания'
  if (!input.online) return 'Ожидает подключения'
  return input.downloading ? 'Скачивается' : 'Ожидает синхронизации'
}
