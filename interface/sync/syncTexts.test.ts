import { expect, it } from 'vitest'
import { isOnDevice, spaceText, type DownloadItem, type Inventory } from './inventory'
import { partText } from '@/material/conflictParts'
import { presentFailure, syncNotices, type FailedEdit, type NoticeInput } from './issues'
import { materialStatus, panelStatus, type MaterialInput, type PanelInput } from './panelStatus'

const item = (id: string, state: DownloadItem['state'], more: Partial<DownloadItem> = {}): DownloadItem => ({
  ...{ id, state, kind: 'deck', title: id, thumbnailsComplete: 1, cached: 0 },
  ...more,
})
const inventory = (...items: DownloadItem[]): Inventory => ({
  ...{ items, expected: items.map(({ id }) => id), excluded: [], editable: [], onlineIds: [], protected: [] },
  ...{ reservedBytes: 0, quotaBytes: 0, availableBytes: null },
})
const partly = inventory(item('a', 'ready'), item('b', 'ready', { thumbnailsComplete: 0 }), item('c', 'queued'))

const settled: PanelInput = {
  ...{ phase: 'settled', status: { phase: 'ready', pending: 0 }, hasSendFailures: false, hasConflicts: false },
  ...{ online: true, connectionChecked: true, working: false, writable: true, problem: '', accessProblem: false },
}

it.each<[string, string, Partial<PanelInput>]>([
  ['Подключаем библиотеку', 'refresh', { connectionChecked: false, online: false, hasConflicts: true }],
  ['Не удалось отправить часть правок', 'error', { hasSendFailures: true, online: false }],
  ['Есть конфликты синхронизации', 'warning', { hasConflicts: true, online: false }],
  ['Нет связи с сервером', 'waiting', { online: false, inventory: partly, phase: 'downloads' }],
  ['Скачивание колод 1/3', 'refresh', { inventory: partly, phase: 'downloads', working: true }],
  ['Обновляем учебные данные', 'refresh', { working: true, phase: 'learning', inventory: partly }],
  ['Отправляем правки 40/90', 'refresh', { working: true, phase: 'catalog', progress: { ready: 40, expected: 90 } }],
  ['Получаем библиотеку', 'refresh', { working: true, phase: 'catalog', progress: { ready: 4000 } }],
  [
    'Обмен с сервером прерван',
    'error',
    { problem: 'Обмен с сервером прерван', status: { phase: 'error', pending: 1 } },
  ],
  ['Не хватает места на устройстве', 'warning', { inventory: inventory(item('a', 'no_space'), item('b', 'quota')) }],
  ['Не удалось скачать часть материалов', 'error', { inventory: inventory(item('a', 'failed', { kind: 'program' })) }],
  ['Правки сохранены на устройстве', 'warning', { status: { phase: 'pending', pending: 1 }, writable: false }],
  ['Правки сохранены на устройстве', 'warning', { status: { phase: 'pending', blocked: 'limit_reached' } }],
  ['Колоды ожидают синхронизации 1/3', 'waiting', { inventory: partly, status: { phase: 'pending', pending: 1 } }],
  ['Правки ждут отправки', 'waiting', { status: { phase: 'pending', pending: 1 } }],
  [
    'Правки сохранены на устройстве',
    'warning',
    { status: { phase: 'pending', pending: 1, blocked: 'program_access_changed' } },
  ],
  ['Библиотека синхронизирована', 'complete', {}],
  ['Библиотека обновлена', 'complete', { writable: false }],
])('the panel says %s', (text, icon, input) => {
  const { label, count, ...status } = panelStatus({ ...settled, ...input })
  expect([label, count && `${count.ready}/${count.expected}`].filter(Boolean).join(' ')).toBe(text)
  expect(status.icon).toBe(icon)
})

it.each<[string, Partial<MaterialInput>]>([
  ['', { ready: true, blocked: true }],
  ['Доступ приостановлен', { excluded: true, download: item('a', 'blocked') }],
  ['Только онлайн', { excluded: true, download: item('a', 'failed') }],
  ['Только онлайн', { expected: false }],
  ['Нет места на устройстве', { download: item('a', 'no_space'), online: false }],
  ['Скачивается', { downloading: true }],
  ['Ожидает синхронизации', {}],
  ['Ожидает подключения', { online: false, downloading: true }],
])('a material says "%s"', (text, input) => {
  const waiting = { ready: false, excluded: false, blocked: false, expected: true, online: true, downloading: false }
  expect(materialStatus({ ...waiting, ...input })).toBe(text)
})

const quiet: NoticeInput = {
  ...{ status: { phase: 'ready', pending: 0, conflicts: 0 }, online: true, connectionChecked: true },
  ...{ writable: true, open: true },
}
it.each<[string, string[], Partial<NoticeInput>]>([
  ['nothing', [], {}],
  ['a refused session first', ['access'], { problem: { code: 'http_401', stage: 'catalog' }, online: false }],
  ['edits without a right to them', ['access'], { status: { phase: 'pending', pending: 1 }, writable: false }],
  ['a server out of reach', ['retry'], { online: false, problem: { code: 'unavailable' } }],
  ['a fault that may pass', ['retry'], { problem: { code: 'unavailable', stage: 'learning' } }],
  ['a server that takes too long', ['retry'], { problem: { code: 'timeout' } }],
  ['a version that the server refuses', ['about'], { problem: { code: 'http_426' } }],
  ['a fault to report', ['report'], { problem: { code: 'local_storage' } }],
  ['waiting edits', ['retry'], { status: { phase: 'pending', pending: 2, conflicts: 1 } }],
  ['no edits that wait for a refused one', [], { status: { phase: 'pending', pending: 2, conflicts: 1, held: 1 } }],
  ['no waiting edits behind a closed dialog', [], { status: { phase: 'pending', pending: 2 }, open: false }],
  [
    'the limits of plan and disk',
    ['billing', 'retry'],
    { inventory: inventory(item('a', 'quota'), item('b', 'no_space'), item('c', 'failed')) },
  ],
])('tells of %s', (_, actions, input) => {
  expect(syncNotices({ ...quiet, ...input }).map(({ action }) => action)).toEqual(actions)
})

const edit = (more: Partial<FailedEdit>): FailedEdit => ({ operationId: '1', kind: 'route', deckId: 'd', ...more })
it.each<[string, FailedEdit, boolean]>([
  ['route', edit({ code: 'validation', editableField: 'title' }), true],
  ['report', edit({ code: 'validation', editableField: 'title' }), false],
  ['installed', edit({ code: 'deck_archive_already_installed', installedDeckId: 'x' }), true],
  ['report', edit({ code: 'deck_archive_already_installed' }), true],
  ['report', edit({ code: 'constructor' }), true],
])('offers "%s" for a refused edit', (action, failure, writable) => {
  expect(presentFailure(failure, writable).action).toBe(action)
})

it('names edits, parts of cards and sizes', () => {
  expect(presentFailure(edit({ kind: 'study_open', title: 'Клетка' }), true).title).toBe(
    'Открытие карточки в Study «Клетка»',
  )
  expect([partText({ kind: 'block', type: 'table', position: 3 }), partText({ kind: 'tags' })]).toEqual([
    'Блок №3 (таблица)',
    'Теги',
  ])
  const gib = 1024 ** 3
  expect([5 * gib, 1.5 * gib, 500 * 1024 ** 2].map(spaceText)).toEqual(['5 ГБ', '1,5 ГБ', '500 МБ'])
})

it('never takes the own deck away that was just sent, whatever its download does', () => {
  for (const items of [[], [item('own', 'queued', { thumbnailsComplete: 0 })], [item('own', 'quota')]]) {
    const stored = { ...inventory(...items), expected: ['own', 'foreign'], editable: ['own'] }
    expect([isOnDevice('own', stored), isOnDevice('foreign', stored)]).toEqual([true, false])
    expect(isOnDevice('own', { ...stored, excluded: ['own'] })).toBe(false)
  }
})
