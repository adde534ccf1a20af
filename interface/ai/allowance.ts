import { onFirstUse } from '@/shared/text'
import { aiActions, fitsContext, sortActions, type AiAction, type OfferedAction } from './actions'
import type { AiPanelStore } from './aiPanel'
import { actionContextOf, alreadyStarting } from './launch'
import { aiMessage } from './messages'
import type { Allowance } from './types'

const number = onFirstUse(() => new Intl.NumberFormat('ru-RU'))
const moment = onFirstUse(
  () => new Intl.DateTimeFormat('ru-RU', { day: 'numeric', month: 'long', hour: '2-digit', minute: '2-digit' }),
)

export const formatUnits = (units: number) => `${number().format(units)} AI-ед.`
const formatMoment = (iso: string | null | undefined) => {
  const time = Date.parse(iso ?? '')
  return Number.isNaN(time) ? '' : moment().format(time)
}

/** Where the units come from, and until when. */
export function allowanceLines(balance: Allowance): string[] {
  const until = formatMoment(balance.period_end)
  const monthly = balance.monthly_available
  return [
    `Доступно: ${formatUnits(balance.available)}`,
    ...(monthly === undefined ? [] : [`Из тарифа: ${formatUnits(monthly)}${until && ` (до ${until})`}`]),
    ...(balance.purchased_available
      ? [`Докуплено отдельно: ${formatUnits(balance.purchased_available)} (бессрочно, на любом тарифе)`]
      : []),
    ...(balance.reserved ? [`В работе: ${formatUnits(balance.reserved)}`] : []),
    ...(monthly === undefined && until ? [`Единицы из тарифа — до ${until}`] : []),
    ...(formatMoment(balance.next_grant_at) ? [`Пополнение по тарифу: ${formatMoment(balance.next_grant_at)}`] : []),
  ]
}

/** How dear an action is beside the others. */
export function costLevel(units: number | undefined, average: number | undefined) {
  if (!units || !average) return { label: 'Уровень стоимости не определён' }
  const ratio = units / average
  if (ratio <= 0.5) return { label: 'Очень низкая стоимость', color: 'mint' }
  if (ratio <= 0.8) return { label: 'Низкая стоимость', color: 'cyan' }
  if (ratio <= 1.2) return { label: 'Средняя стоимость', color: 'middle' }
  if (ratio <= 2) return { label: 'Высокая стоимость', color: 'apricot' }
  return { label: 'Очень высокая стоимость', color: 'coral' }
}

const known = (price: number | null | undefined) =>
  typeof price === 'number' && Number.isFinite(price) && price > 0 ? price : undefined

export function priceOf(panel: AiPanelStore, action: AiAction): number | undefined {
  const { availability } = panel
  if (panel.isIncluded(availability, action)) return 0
  return known(availability?.workspace_allowance?.prices?.[action]) ?? known(availability?.estimated_prices?.[action])
}

function coverageReason(panel: AiPanelStore, action: AiAction): string {
  const entry = panel.availability?.coverage_actions?.[action]
  const names: Record<string, string> = { description: 'описание', requirements: 'требования' }
  const missing = (entry?.missing_fields ?? []).flatMap((field) => names[field] ?? [])
  if (!missing.length) return aiMessage(entry?.reason ?? '')
  const where = action === 'evaluate_deck' ? 'колоды' : 'секции маршрута «Все карточки»'
  return `Для проверки заполните ${missing.join(' и ')} в настройках ${where}.`
}

/** The buttons for what is open and selected now, those that work first. */
export function offeredActions(panel: AiPanelStore): OfferedAction[] {
  const { integration, availability, offline } = panel
  if (!integration) return []
  const context = actionContextOf(integration)
  const allowed: readonly AiAction[] = offline
    ? aiActions.filter((action) => action !== 'suggest_card_layout')
    : (availability?.allowed_actions ?? [])
  const fitting = aiActions.filter(
    (action) =>
      allowed.includes(action) &&
      fitsContext(action, context) &&
      (action !== 'suggest_card_links' || !!integration.snapshot) &&
      (offline || isUsable(panel, action)),
  )
  const offered = fitting.map((action): OfferedAction => {
    const refusal = integration.actionUnavailable?.(action)
    const unready = (action === 'evaluate_card' || action === 'generate_card_content') && !integration.assessmentReady
    const unmarked = action === 'explain_term' && context.kind !== 'selection'
    const coverage = availability?.coverage_actions?.[action]
    const uncovered = !offline && coverage !== undefined && !coverage.enabled
    const blocked = offline ? '' : panel.launchUnavailable(action)
    const unlinked = action === 'suggest_card_links' && availability?.card_links?.enabled === false
    return {
      action,
      price: priceOf(panel, action),
      unavailable: !!refusal || unready || unmarked || uncovered || unlinked,
      starting: blocked === alreadyStarting,
      disabled: !offline && (!!blocked || !!panel.availabilityError),
      reason:
        blocked ||
        refusal ||
        (unlinked ? aiMessage(availability?.card_links?.reason ?? 'ai_link_context_unavailable') : '') ||
        (uncovered ? coverageReason(panel, action) : '') ||
        (unready ? aiMessage('ai_assignment_required') : '') ||
        undefined,
    }
  })
  return sortActions(offered, !offline)
}

const isUsable = ({ availability }: AiPanelStore, action: AiAction) =>
  availability?.action_readiness?.[action] !== false && availability?.action_availability?.[action]?.available !== false

/** Why there is no button at all. */
export function noActionsText({ availability, offline, integration }: AiPanelStore): string {
  const context = integration && actionContextOf(integration)
  const allowed = (availability?.allowed_actions ?? []).filter((action) => context && fitsContext(action, context))
  if (offline || !allowed.length) return 'Для этого контекста нет доступных AI-действий.'
  const retries = allowed
    .map((action) => availability?.action_availability?.[action])
    .flatMap((state) => (state?.available === false && state.retry_at ? [state.retry_at] : []))
    .sort()
  const next = formatMoment(retries[0])
  return next
    ? `AI-действия временно приостановлены защитой. Следующая проверка доступности: ${next}.`
    : 'AI-действия временно недоступны.'
}
