/** What the library calls its materials, and what may be done with them. */

import type { Orientation } from '@/document/types'
import type { DeckView } from '@/material/types'
import type { IconName } from '@/shared/icons'
import type { ConfirmOptions } from '@/shared/ui'

export const materialTypes = [
  { value: 'all', label: 'Все' },
  { value: 'program', label: 'Программы' },
  { value: 'deck', label: 'Колоды' },
  { value: 'selection', label: 'Подборки' },
  { value: 'system', label: 'Системные колоды' },
] as const

export type DeckStyle = 'deck' | 'selection' | 'system' | 'program-notes'

export const deckStyle = (deck: DeckView): DeckStyle =>
  deck.isProgramNotes ? 'program-notes' : deck.access === 'system' ? 'system' : deck.kind

export const deckIcons: Record<DeckStyle, IconName> = {
  deck: 'sidebar-decks',
  selection: 'sidebar-selection',
  system: 'sidebar-system-deck',
  'program-notes': 'sidebar-program-notes',
}

const tileKinds: Record<DeckStyle, string> = {
  deck: 'Колода',
  selection: 'Подборка',
  system: 'Системная',
  'program-notes': 'Конспект',
}
export const tileKind = (deck: DeckView) => tileKinds[deckStyle(deck)]

/** A system deck is the same for everybody and addressed by its line. */
export const deckReference = (deck: DeckView) => (deck.access === 'system' && deck.lineId ? deck.lineId : deck.id)

export const accusative = (deck: Pick<DeckView, 'kind'>) => (deck.kind === 'selection' ? 'подборку' : 'колоду')
export const genitive = (deck: Pick<DeckView, 'kind'>) => (deck.kind === 'selection' ? 'подборки' : 'колоды')

/* ---- Actions ---- */

export type DeckActionName =
  'study' | 'test' | 'review' | 'print' | 'exportFull' | 'edit' | 'delete' | 'openOnline' | 'download' | 'remove'

export interface DeckAction {
  name: DeckActionName
  label: string
  icon: IconName
  disabled?: boolean
  title?: string
  danger?: boolean
}

/** What the account allows with the copy on this device. */
export interface DeviceActions {
  removal?: 'available' | 'busy' | 'protected'
  download?: 'available' | 'busy'
  openOnline?: boolean
  cancelDownload?: boolean
}

export interface DeckActionContext {
  /** The deck's cards are on this device. */
  canOpen: boolean
  exportAvailable: boolean
  exporting?: boolean
  /** A test of some deck is being prepared. */
  startingTest?: boolean
  device?: DeviceActions
  /** Why reviewing is impossible here; an empty text when it is possible. */
  reviewObstacle?: string
}

/** Whether the deck gets a menu at all. */
export function isManageable({ access, capabilities: may, programParticipationId }: DeckView) {
  if (may.delete || access === 'owner' || access === 'purchased') return true
  const learnable = may.print || may.review || may.study || may.test
  return learnable && (access === 'system' || (access === 'imported' && programParticipationId !== null))
}

const entry = (
  shown: boolean,
  name: DeckActionName,
  label: string,
  icon: IconName,
  more: Partial<DeckAction> = {},
): DeckAction[] => (shown ? [{ name, label, icon, ...more }] : [])

/** The menu of a deck, in groups. */
export function deckActions(deck: DeckView, context: DeckActionContext): DeckAction[][] {
  const { capabilities: may } = deck
  const { device = {}, reviewObstacle = 'Доступно в веб-версии' } = context
  const missing = context.canOpen ? '' : 'Скачайте колоду'
  const noCards = deck.cardsCount === 0 ? 'В колоде нет карточек' : ''
  const noQuizzes = deck.quizzesCount === 0 ? 'В карточках нет тестов' : ''
  const noQuestions = deck.recallItemsCount === 0 ? 'В карточках нет вопросов для повторения' : ''
  const unless = (obstacle: string) => ({ disabled: obstacle !== '', title: obstacle || undefined })
  return [
    [
      ...entry(may.study, 'study', 'Учить', 'library', unless(missing || noCards)),
      ...(context.startingTest
        ? entry(may.test, 'test', 'Запуск…', 'deck-action-test', { disabled: true })
        : entry(may.test, 'test', 'Пройти тестирование', 'deck-action-test', unless(missing || noQuizzes))),
      ...entry(may.review, 'review', 'Повторить', 'deck-action-review', unless(reviewObstacle || noQuestions)),
    ],
    [
      ...entry(may.print, 'print', 'Печать / PDF', 'receipt', unless(missing || noCards)),
      ...entry(
        deck.kind === 'deck' && deck.access !== 'system' && may.archiveExport,
        'exportFull',
        'Экспорт колоды',
        'download',
        {
          disabled: context.exporting || !context.exportAvailable || noCards !== '',
          title: noCards || undefined,
        },
      ),
    ],
    [
      ...entry(may.editMetadata, 'edit', 'Редактировать', 'edit'),
      ...entry(may.delete, 'delete', 'Удалить', 'delete', { danger: true }),
    ],
    [
      ...entry(Boolean(device.openOnline), 'openOnline', 'Открыть на сайте', 'browse'),
      ...entry(device.download !== undefined, 'download', 'Скачать на устройство', 'download', {
        disabled: device.download !== 'available',
      }),
      ...entry(
        device.removal !== undefined,
        'remove',
        device.cancelDownload ? 'Отменить скачивание' : 'Удалить с устройства',
        'cross',
        {
          disabled: device.removal !== 'available',
          title: device.removal === 'protected' ? 'Сохранены черновик или неотправленные правки' : undefined,
        },
      ),
    ],
  ].filter((group) => group.length > 0)
}

export function deletionQuestion(deck: DeckView): ConfirmOptions {
  const selection = deck.kind === 'selection'
  const warnings = selection
    ? [
        'Подборка и её учебные маршруты будут удалены.',
        'Исходные карточки останутся в своих колодах и других подборках.',
        'Прогресс изучения и результаты тестов по этой подборке будут удалены.',
      ]
    : [
        'Карточки и учебные маршруты этой колоды будут удалены.',
        'Её карточки исчезнут из всех подборок.',
        'Прогресс изучения, история повторений и результаты тестов по этой колоде будут удалены.',
      ]
  if (deck.marketplaceSubmission?.publishedDeckId) warnings.push('Опубликованная версия в Каталоге не изменится.')
  if (deck.access === 'purchased') {
    warnings.push('Покупка сохранится: пока право доступа активно, колоду можно заново добавить в библиотеку.')
  }
  return {
    title: `Удалить ${accusative(deck)}?`,
    message: `${selection ? 'Подборка' : 'Колода'} «${deck.title}» будет удалена безвозвратно.`,
    warnings,
    okText: 'Удалить навсегда',
    cancelText: 'Отмена',
    variant: 'danger',
  }
}

/** Cards of borrowed and built-in decks are only read. */
export function canEditCards({ access, capabilities: may }: DeckView): boolean {
  const manages = may.createCard || may.editMetadata || may.manageCardRefs
  return manages && (access === 'owner' || access === 'purchased')
}

/** The print page with one card, on a sheet that lies as the card does. */
export const cardPrintPage = (deckId: string, card: string, orientation: Orientation) => ({
  name: 'deck.print',
  params: { deckId },
  query: { cards: card, perPage: '1', paperOrientation: orientation },
})
