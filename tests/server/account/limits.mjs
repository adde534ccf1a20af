// What an account may keep: limits of its plan, and how much of them is used.
import { Refusal } from './routing.mjs'

const used = (cards) => {
  const images = new Map()
  let questions = 0
  for (const { bundle, assetRefs } of cards) {
    questions += (bundle.recallItems ?? []).filter(({ isActive }) => isActive !== false).length
    for (const { bytesHash, byteCount } of assetRefs ?? []) images.set(bytesHash, byteCount)
  }
  return {
    personal_cards: cards.length,
    user_recall_items: questions,
    media_storage_bytes: [...images.values()].reduce((sum, bytes) => sum + bytes, 0),
  }
}

const cardsOf = (workspace) => workspace.all('card').map(({ data }) => data)

/** What is left of the user's limits, counted at the workspace's present sequence; nothing for an account without. */
export function remainingQuota({ limits, workspace }) {
  if (!limits) return {}
  const left = Object.entries(used(cardsOf(workspace))).filter(([name]) => limits[name] != null)
  return {
    remaining_quota: Object.fromEntries(left.map(([name, use]) => [name, Math.max(0, limits[name] - use)])),
    quota_revision: workspace.sequence,
  }
}

/** Refuses a card that goes beyond a limit. What was kept before the limit shrank may still be edited. */
export function checkLimits({ user, workspace, envelope }) {
  if (!user.limits || envelope.kind !== 'card' || !envelope.payload.bundle) return
  const others = workspace.all('card').filter(({ id }) => id !== envelope.id)
  const after = used([...others.map(({ data }) => data), envelope.payload])
  const before = used(cardsOf(workspace))
  const exceeded = Object.keys(after).some(
    (name) => user.limits[name] != null && after[name] > user.limits[name] && after[name] > before[name],
  )
  if (exceeded) throw new Refusal(403, 'limit_reached')
}
