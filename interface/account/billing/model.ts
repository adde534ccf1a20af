import { countOf, formatCount, pluralForm, type Forms } from '@/shared/text'

export type Interval = 'month' | 'year'
export type ResourceType = 'ai' | 'storage'

export interface Plan {
  id: string
  currency: string
  /** In hundredths; null where the plan isn't sold for that time. */
  prices: Partial<Record<Interval, number | null>>
  ai_allowance?: { monthly_units?: number | null } | null
  features: {
    limits: {
      personal_cards: number | null
      user_recall_items: number | null
      media_storage_bytes: number
      catalog_workspace_copies: number | null
    }
    entitlements: Record<string, unknown>
  }
}

export interface ResourceOffer {
  id: string
  type: ResourceType
  /** Units of AI, or bytes. */
  quantity: number
  price_cents: number
  currency: string
  interval: Interval | null
}

export interface StorageGrant {
  id: string
  addon_id: string
  bytes: number
  interval: Interval
  ends_at: string
  grace_until: string | null
  stop_renewing_at: string | null
  auto_renew: boolean
  renewal_fixed_at: string | null
  next_offer_effective_at: string | null
}

export interface Payment {
  id: string
  created_at: string
  amount_cents: number
  currency: string
  status: string | null
  order: { title?: string | null; public_order_no?: string | null } | null
}

export interface BillingSnapshot {
  updated_at: string
  timezone: string
  current: { plan_id: string; interval: Interval; paid_until: string | null; auto_renew_enabled: boolean } | null
  plans: Plan[]
  scheduled_change: {
    to: { plan_id: string; interval: Interval }
    to_period_starts_on: string | null
    effective_at: string | null
  } | null
  resources: {
    can_purchase: boolean
    purchase_block_reason: string | null
    offers: ResourceOffer[]
    ai_balance: { purchased_available: number; prices: Record<string, number> }
    storage_grants: StorageGrant[]
  }
  payments: Payment[]
  payments_total: number
}

/** A thing on sale, or in use: what its card says. */
export interface Feature {
  strong?: string
  text?: string
}

export const intervalLabels: Record<Interval, string> = { month: 'месяц', year: 'год' }
export const periodLabels: Record<Interval, string> = { month: '/ месяц', year: '/ год' }

export const planKicker = (plan: string) =>
  plan === 'max' ? 'Максимальная ёмкость' : plan === 'pro' ? 'Регулярные занятия' : 'Базовый учебный цикл'

export const money = (cents: number, currency = 'RUB') =>
  new Intl.NumberFormat('ru-RU', { style: 'currency', currency, maximumFractionDigits: 0 }).format(cents / 100)

export const monthlyEquivalent = (yearly: number, currency?: string) =>
  `≈ ${money(Math.round(yearly / 12), currency)} в месяц`

const MIB = 1024 ** 2
const GIB = 1024 ** 3
const upTo = (digits: number, value: number) => Number(value.toFixed(digits)).toLocaleString('ru-RU')

/** The size of an add-on. */
export const packageSize = (bytes: number) =>
  bytes >= GIB ? `${upTo(2, bytes / GIB)} GB` : bytes >= MIB ? `${upTo(1, bytes / MIB)} MB` : `${bytes} Б`

const planSize = (bytes: number) => (bytes % GIB === 0 ? `${bytes / GIB} ГБ` : `${Math.round(bytes / MIB)} МБ`)

export function formatDate(iso: string | null | undefined, options: { time?: boolean; timeZone?: string } = {}) {
  const date = new Date(iso ?? '')
  if (Number.isNaN(date.getTime())) return '—'
  return new Intl.DateTimeFormat('ru-RU', {
    dateStyle: 'short',
    ...(options.time && { timeStyle: 'short' }),
    timeZone: options.timeZone,
  } as Intl.DateTimeFormatOptions).format(date)
}

export const unitForms: Forms = ['AI-единица', 'AI-единицы', 'AI-единиц']
const questionForms: Forms = ['вопрос для повторения', 'вопроса для повторения', 'вопросов для повторения']
const includedUnits: Record<string, number> = { free: 50, pro: 250, max: 500 }
const requestsFor: Record<number, number> = { 50: 15, 250: 85, 500: 170 }

export function planFeatures({ id, ai_allowance, features }: Plan): Feature[] {
  const { limits, entitlements } = features
  const units = ai_allowance?.monthly_units ?? includedUnits[id] ?? 0
  const requests = requestsFor[units]
  const size = planSize(limits.media_storage_bytes)
  const cards: Feature = {
    strong: limits.personal_cards === null ? 'Без лимита' : formatCount(limits.personal_cards),
    text: ' карточек, созданных вами',
  }
  const questions =
    limits.user_recall_items === null
      ? { strong: 'Без лимита', text: ' вопросов для повторения' }
      : { strong: countOf(limits.user_recall_items, questionForms), text: '' }
  const list: Feature[] = [
    { strong: countOf(units, unitForms), text: `${requests ? ` (≈ ${requests} запросов)` : ''} в месяц` },
  ]

  if (id === 'free') {
    const copies = limits.catalog_workspace_copies
    return [
      ...list,
      cards,
      questions,
      { strong: size, text: ' для изображений и файлов' },
      copies === null
        ? { strong: 'Без лимита', text: ' готовых колод из каталога' }
        : { strong: `До ${formatCount(copies)}`, text: ' бесплатных готовых колод можно добавить' },
      { text: 'Изучение, повторение и тестирование по любому существующему маршруту' },
    ]
  }

  if (entitlements['catalog.subscription_library']) {
    list.push({ strong: 'Все готовые колоды и учебные программы', text: ', включённые в подписку' })
  }
  if (limits.personal_cards === null && limits.user_recall_items === null) {
    list.push(
      { strong: 'Без лимита', text: ' карточек и вопросов для повторения' },
      { strong: size, text: ' для изображений и файлов' },
    )
  } else list.push(cards, { ...questions, text: `${questions.text} и ${size} для файлов` })
  if (id === 'max') return [...list, { text: 'Всё из «Основного» с максимальными лимитами' }]
  if (entitlements['study_routes.custom'] && entitlements['tests.advanced_analytics']) {
    list.push({ text: 'Свои маршруты, полная история и аналитика тестов' })
  }
  if (entitlements['marketplace.submit']) list.push({ text: 'Публикация личных колод в Каталоге' })
  return list
}

const estimated = [
  'suggest_recall_questions',
  'suggest_card_quizzes',
  'suggest_diagram',
  'suggest_card_table',
  'evaluate_card',
]
const commandForms: Forms = ['команду', 'команды', 'команд']

/** For how many commands a package of AI units lasts; nothing when that can't be told. */
export function commandEstimate(units: number, prices: Record<string, number>): string {
  const known = estimated.map((name) => prices[name] ?? 0).filter((price) => price > 0)
  const low = Math.floor(units / Math.max(...known))
  const high = Math.floor(units / Math.min(...known))
  if (!known.length || high === 0) return ''
  const range = low === high || low === 0 ? `${high}` : `${low}–${high}`
  return (
    `${low === 0 ? 'Пакета хватит максимум' : 'Хватит примерно'} на ${range} ${pluralForm(high, commandForms)} ` +
    `AI-помощника.${low === high ? '' : ' Количество зависит от выбранных команд.'}`
  )
}

export function grantFeatures(grant: StorageGrant, all: StorageGrant[], timeZone: string, now = Date.now()): Feature[] {
  const date = (iso: string) => formatDate(iso, { timeZone })
  const isLatest = all.every((other) => other.addon_id !== grant.addon_id || other.ends_at <= grant.ends_at)
  const lines = [`Оплачен до ${date(grant.ends_at)}`]
  if (grant.grace_until && Date.parse(grant.ends_at) <= now) {
    lines.push(`Временно сохранено до ${date(grant.grace_until)}`)
  }
  if (grant.stop_renewing_at) lines.push(`Без продления с ${date(grant.stop_renewing_at)}`)
  else lines.push(grant.auto_renew ? 'Автопродление включено' : 'Без автопродления')
  if (grant.auto_renew && isLatest && grant.renewal_fixed_at) {
    lines.push(`Изменить следующее продление можно до ${date(grant.renewal_fixed_at)}`)
  }
  if (grant.next_offer_effective_at) lines.push(`Меньший пакет действует с ${date(grant.next_offer_effective_at)}`)
  return lines.map((text) => ({ text }))
}

export const paymentStatuses: Record<string, string> = {
  new: 'Новый',
  pending: 'Ожидает',
  authorized: 'Авторизован',
  confirmed: 'Оплачен',
  failed: 'Ошибка',
  canceled: 'Отменен',
  refunded: 'Возвращен',
}

export interface PaymentFilter {
  from: string
  to: string
  status: string
  sort: 'created_at' | 'amount_cents'
  order: 'asc' | 'desc'
}

export function filterPayments(payments: Payment[], { from, to, status, sort, order }: PaymentFilter): Payment[] {
  const direction = order === 'asc' ? 1 : -1
  return payments
    .filter((payment) => {
      const day = payment.created_at.slice(0, 10)
      return (!from || day >= from) && (!to || day <= to) && (!status || payment.status === status)
    })
    .sort((a, b) => direction * (a[sort] < b[sort] ? -1 : a[sort] > b[sort] ? 1 : 0))
}
