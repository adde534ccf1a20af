// The person's own settings, and what the account costs.
import { Refusal } from './routing.mjs'
import { endSessions } from './sessions.mjs'

const invalid = (field, text) => new Refusal(422, 'validation', { message: text, errors: { [field]: [text] } })

function checkPassword(user, { current_password }) {
  if (current_password !== user.password) throw invalid('current_password', 'Неверный текущий пароль.')
}

function rename({ user, body }) {
  const name = String(body.name ?? '').trim()
  if (!name || [...name].length > 255) throw invalid('name', 'Введите имя длиной до 255 символов.')
  user.name = name
  return { name, email: user.email, status: 'ok' }
}

const channels = [
  { key: 'email', label: 'Письмо' },
  { key: 'push', label: 'Уведомление' },
]
const categories = [
  { key: 'security', label: 'Безопасность', description: 'Входы и смена пароля.', critical: true },
  { key: 'learning', label: 'Обучение', description: 'Напоминания о повторении.', critical: false },
  { key: 'billing', label: 'Оплата', description: 'Счета и продление тарифа.', critical: false },
]

function notifications({ user, workspace }) {
  user.muted ??= new Set(['learning email'])
  const preferences = categories.flatMap(({ key: category }) =>
    channels.map(({ key: channel }) => ({ category, channel, enabled: !user.muted.has(`${category} ${channel}`) })),
  )
  return { data: { workspace_id: workspace.id, channels, categories, preferences } }
}

function changeNotifications(context) {
  const { data } = notifications(context)
  const changes = context.body.changes ?? []
  const known = ({ category, channel, enabled }) =>
    typeof enabled === 'boolean' && data.preferences.some((one) => one.category === category && one.channel === channel)
  if (!changes.every(known)) throw invalid('changes', 'Неизвестное уведомление.')
  for (const { category, channel, enabled } of changes) {
    context.user.muted[enabled ? 'delete' : 'add'](`${category} ${channel}`)
  }
  return notifications(context)
}

function changeEmail({ service, user, body }) {
  checkPassword(user, body)
  const email = String(body.new_email ?? '').toLowerCase()
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) throw invalid('new_email', 'Введите адрес электронной почты.')
  if ([...service.users.values()].some((other) => other.email === email)) {
    throw invalid('new_email', 'Этот адрес уже занят.')
  }
  // The address changes once its owner has followed the link in the letter.
  return { delivery_status: 'queued' }
}

function changePassword({ service, user, body }) {
  checkPassword(user, body)
  const { password, password_confirmation } = body
  if ([...(password ?? '')].length < 6) throw invalid('password', 'Пароль должен быть не короче 6 символов.')
  if (password !== password_confirmation) throw invalid('password', 'Пароли не совпадают.')
  user.password = password
  endSessions(service, user)
}

function deleteAccount({ service, user, body }) {
  checkPassword(user, body)
  endSessions(service, user)
  service.users.delete(user.id)
  return { status: 'ok' }
}

const MEGABYTE = 1024 * 1024
const plan = (id, month, units, [cards, questions, media, copies]) => ({
  id,
  currency: 'RUB',
  prices: { month, year: month * 10 },
  ai_allowance: { monthly_units: units },
  features: {
    limits: {
      personal_cards: cards,
      user_recall_items: questions,
      media_storage_bytes: media * MEGABYTE,
      catalog_workspace_copies: copies,
    },
    entitlements: {},
  },
})
const plans = [
  plan('free', 0, 10, [300, 1000, 100, 3]),
  plan('pro', 39_900, 250, [null, null, 5 * 1024, null]),
  plan('max', 79_900, 1000, [null, null, 50 * 1024, null]),
]

function billing({ service, user, workspace }) {
  const now = service.now()
  return {
    user_id: user.id,
    workspace_id: workspace.id,
    updated_at: new Date(now * 1000).toISOString(),
    timezone: user.timezone,
    current:
      user.plan === 'free'
        ? null
        : {
            plan_id: user.plan,
            interval: 'month',
            paid_until: new Date((now + 30 * 86_400) * 1000).toISOString(),
            auto_renew_enabled: true,
          },
    plans,
    scheduled_change: null,
    resources: {
      can_purchase: false,
      purchase_block_reason: null,
      offers: [],
      ai_balance: { purchased_available: 0, prices: {} },
      storage_grants: [],
    },
    payments: [],
    payments_total: 0,
    ...user.billing,
  }
}

export const actions = {
  /** Replaces members of what the finances of a user are. */
  billing(service, name, changes) {
    service.user(name).billing = changes
  },
}

export const routes = [
  ['PATCH /device-sessions/profile', rename],
  ['GET /device-sessions/profile/notification-settings', notifications],
  ['PATCH /device-sessions/profile/notification-settings', changeNotifications],
  ['POST /device-sessions/profile/email-change', changeEmail],
  ['PUT /device-sessions/profile/password', changePassword],
  ['DELETE /device-sessions/account', deleteAccount],
  ['GET /device-sessions/billing', billing],
]
