import { ref, shallowRef } from 'vue'
import { KeyedReadCache } from '@/shared/keyedReadCache'
import { stableKey } from '@/shared/stableKey'
import { statusOf, type Core } from './core'
import type { HeldOperations } from './heldOperations'
import { sameTarget } from './operations'
import type { Availability, Integration } from './types'

const noRight = 'Нет права на использование AI для этой цели.'

export type AvailabilityState = ReturnType<typeof useAvailability>

/** What may be started for the target that is open, and what it costs. */
export function useAvailability(core: Core, held: HeldOperations, changed: () => void) {
  const availability = shallowRef<Availability>()
  const error = ref('')
  const reads = new KeyedReadCache<Availability>()
  const linkReads = new KeyedReadCache<Availability>()

  function keyOf({ section, target, linkContext, revision }: Integration) {
    const { node_id: _, ...rest } = target
    return stableKey([section, rest, linkContext, revision])
  }

  /** The current integration still is the one that a question was asked for. */
  const isCurrent = (integration: Integration, key: string) =>
    core.alive() && core.integration.value === integration && keyOf(integration) === key

  async function check(force = false): Promise<Availability | undefined> {
    const integration = core.integration.value
    if (!integration || !core.session.online) return undefined
    const key = keyOf(integration)
    const record = held.admissionReader()
    try {
      const answer = await reads.read(
        key,
        () => core.client.availability(integration.section, integration.target, integration.linkContext),
        force,
      )
      if (!isCurrent(integration, key)) return undefined
      record(answer.admission)
      if (answer.target) held.recallTarget(answer.target)
      availability.value = withLinkPrice(answer, availability.value)
      error.value = ''
      changed()
      return availability.value
    } catch (failure) {
      if (isCurrent(integration, key)) await refused(failure, integration, key)
      return undefined
    }
  }

  async function refused(failure: unknown, integration: Integration, key: string) {
    const status = statusOf(failure)
    error.value = status === 403 ? noRight : 'Не удалось проверить доступность AI.'
    if (status !== 403 && status !== 404) return changed()
    const known = availability.value?.target ?? integration.target
    availability.value = undefined
    if (status === 404) {
      held.forgetTarget(known)
      error.value =
        (integration.target.kind ?? 'card') === 'card'
          ? 'Карточка удалена. Применение недоступно'
          : 'Цель проверки недоступна.'
    } else {
      held.list.value = held.list.value.filter((operation) => !sameTarget(operation.target, known))
    }
    // What the account may do at all is still worth showing.
    const general = await core.client.availability(integration.section, {}).catch(() => undefined)
    if (!isCurrent(integration, key)) return
    availability.value = general && {
      ...general,
      target: null,
      allowed_actions: [],
      permissions: { ...general.permissions, target: false },
    }
    changed()
  }

  /** Links are priced by what the card holds, so the card goes along. */
  async function checkLinkPrice(): Promise<void> {
    const integration = core.integration.value
    const { linkContext } = integration ?? {}
    const allowed = availability.value?.allowed_actions.includes('suggest_card_links')
    if (!integration?.cardLinkSnapshot || !linkContext || !allowed || !core.session.online) return
    const key = keyOf(integration)
    const snapshot = integration.cardLinkSnapshot()
    const snapshotKey = stableKey(snapshot)
    try {
      const answer = await linkReads.read(stableKey([key, snapshotKey]), () =>
        core.client.availability(integration.section, integration.target, linkContext, snapshot),
      )
      if (!isCurrent(integration, key) || stableKey(integration.cardLinkSnapshot()) !== snapshotKey) return
      if (availability.value) availability.value = withLinkPrice(availability.value, answer)
    } catch (failure) {
      if (isCurrent(integration, key) && [403, 404].includes(Number(statusOf(failure)))) await check(true)
    }
  }

  return {
    availability,
    error,
    check,
    checkLinkPrice,
    forget() {
      availability.value = undefined
      error.value = ''
    },
    invalidate: () => reads.invalidate(),
    end() {
      reads.reset()
      linkReads.reset()
    },
  }
}

function withLinkPrice(next: Availability, priced: Availability | undefined): Availability {
  const units = priced?.card_links?.quote?.units
  if (units === undefined || !next.target || !sameTarget(next.target, priced?.target)) return next
  const allowance = next.workspace_allowance
  return {
    ...next,
    card_links: priced!.card_links,
    estimated_prices: { ...next.estimated_prices, suggest_card_links: units },
    workspace_allowance: allowance && { ...allowance, prices: { ...allowance.prices, suggest_card_links: units } },
  }
}
