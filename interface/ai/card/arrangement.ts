import { gridCell } from '@/document/page'
import type { CardBundle, CardDocument, CardNode } from '@/document/types'
import { fitsByteLimit, maxNodes } from '@/document/validation'
import { clone } from '@/editor/model/bundleEdit'
import { clampIntoPage } from '@/editor/model/blockGeometry'
import { turnPage } from '@/editor/model/blockOperations'
import { pageChoices, type PageChoice } from '../layout/layoutInput'
import { takeTextSplits } from '../layout/textSplits'
import { structureText } from '../layout/textStructure'
import { layoutHash, type CompactRequest } from '../layout/compactAnswer'
import type { AiOperation } from '../types'
import { readCard } from './renderCheck'

/**
 * A proposed arrangement of the blocks that a card has. Only places, sizes, wrapping and where paragraphs begin are
 * taken over: whatever else the answer says of a block stays out of the card.
 */
const proposedArrangement = (operation: AiOperation): CardDocument | undefined => {
  const layout = (operation.result?.layout ?? operation.result) as Record<string, unknown> | null | undefined
  const document = (layout?.document ?? layout?.partial_document) as CardDocument | null | undefined
  return document && Array.isArray(document.nodes) ? document : undefined
}

const changedAfterwards = 'Карточка изменилась после запуска команды. Запустите оформление заново.'
const noVerifiedFit =
  'Предложенные изменения не дали проверенного оформления. Карточка сохранена без изменений; AI-единицы не списаны.'
const unreadable = 'Вариант не прошёл проверку читаемости и вместимости. Изменения не применены.'

const isSize = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 && value * gridCell <= 4000

export function arrange(draft: CardBundle, proposed: CardDocument) {
  const { document } = draft
  takeTextSplits(document, proposed)
  const places = new Map(proposed.nodes.map((node) => [node.id, node]))
  const moved = document.nodes.filter((node) => node.type !== 'drawing')
  if (moved.some(({ id }) => !places.has(id))) throw new Error(changedAfterwards)

  const orientation = proposed.card?.orientation === 'portrait' ? 'portrait' : 'landscape'
  if (orientation !== document.card.orientation) turnPage(document)
  for (const node of moved) {
    const place = places.get(node.id)!
    const { x, y, w, h, z } = place
    if (node.locked) {
      if (x !== node.x || y !== node.y || w !== node.w || h !== node.h) throw new Error(unreadable)
      continue
    }
    if (![x, y, w, h, z].every(isSize) || !w || !h) throw new Error(unreadable)
    Object.assign(node, { x, y, w, h, z })
    keepWeights(node, place)
    clampIntoPage(document, node)
  }
}

function keepWeights(node: CardNode, place: CardNode) {
  // The same words with more paragraphs, as they are made here: no other text may come with an arrangement.
  if (node.type === 'text' && place.type === 'text' && place.content?.html !== node.content.html) {
    const { html } = node.content
    const known = [structureText(html), structureText(html, 'lists')].find((form) => form === place.content?.html)
    if (known) node.content.html = known
  }
  if (node.type === 'text' && place.type === 'text' && ['words', 'syllables'].includes(place.style?.wrapMode)) {
    node.style.wrapMode = place.style.wrapMode
  }
  if (node.type === 'diagram' && place.type === 'diagram' && place.style?.layoutProfile === 'compact-flowchart') {
    node.style.layoutProfile = place.style.layoutProfile
  }
  if (node.type !== 'table' || place.type !== 'table') return
  const weights = (own: { id: string }[], given: { id: string; width?: number; height?: number }[] = []) =>
    own.map(({ id }) => given.find((part) => part.id === id))
  weights(node.content.columns, place.content?.columns).forEach((part, index) => {
    if (isSize(part?.width) && part.width) node.content.columns[index]!.width = part.width
  })
  weights(node.content.rows, place.content?.rows).forEach((part, index) => {
    if (isSize(part?.height) && part.height) node.content.rows[index]!.height = part.height
  })
}

/** Which page the author wants. */
export const pageChoice = (parameters?: Record<string, unknown> | null): PageChoice =>
  pageChoices.find((choice) => choice === parameters?.orientation) ?? 'auto'

/** The card with the texts an answer shortened: null when none passed the checks, nothing when none were asked for. */
async function shortened(bundle: CardBundle, { result, suggestions, parameters }: AiOperation) {
  const layout = result?.layout as { request?: CompactRequest; remaining_problems?: number } | undefined
  const request = layout?.request
  const variants = (suggestions ?? []).map(({ payload }) => payload?.layout_changes)
  if (!request || !variants.some((changes) => Array.isArray(changes) && changes.length)) return undefined
  if (request.target.documentHash !== layoutHash(bundle.document)) throw new Error(changedAfterwards)
  const { compactedCard } = await import('../layout/compactPreview')
  const found = await compactedCard(bundle, request, variants, pageChoice(parameters))
  // Words are given up only for more than new places alone achieve.
  return 'document' in found && found.remainingProblems < (layout.remaining_problems ?? Infinity) ? found : null
}

/** Where faults are left, the card has to be better than it was in every respect. */
async function confirmImprovement(bundle: CardBundle, trial: CardBundle) {
  const { evidenceOf } = await import('../layout/runCardLayout')
  const { compareEvidence } = await import('../layout/evidence')
  const comparison = compareEvidence(await evidenceOf(bundle), await evidenceOf(trial))
  if (comparison.safe) return
  const isWorse = ['new_problem', 'severity_changed', 'problem_worsened'].includes(comparison.reason)
  throw new Error(
    isWorse
      ? 'Частичное оформление не прошло повторную проверку. Изменения не применены.'
      : 'Нет подтверждения частичного улучшения.',
  )
}

export interface ArrangedCard {
  bundle: CardBundle
  apply: (draft: CardBundle) => void
  /** Known when the answer changed texts too: what the device found before says nothing of them. */
  remainingProblems?: number
}

/** The card in its proposed arrangement, once all of its blocks were seen to fit. */
export async function arrangedCard(bundle: CardBundle, operation: AiOperation): Promise<ArrangedCard> {
  const found = await shortened(bundle, operation)
  const proposed = proposedArrangement(operation)
  if (!found && !proposed) throw new Error(found === null ? noVerifiedFit : 'Не удалось подготовить предпросмотр.')
  const apply = (draft: CardBundle) => {
    if (found) Object.assign(draft.document, clone(found.document))
    else arrange(draft, proposed!)
  }
  const trial = { ...clone({ ...bundle, assets: [] }), assets: bundle.assets }
  apply(trial)
  const { document } = trial
  if (document.nodes.length > maxNodes || !fitsByteLimit(document)) {
    const drawn = document.nodes.some(({ type }) => type === 'drawing')
    throw new Error(`Оформление ${drawn ? 'с рисунками ' : ''}превышает лимиты карточки.`)
  }
  const layout = (operation.result?.layout ?? operation.result) as { document?: unknown } | undefined
  if (!found && !layout?.document) await confirmImprovement(bundle, trial)
  const [before, after] = [await readCard(bundle), await readCard(trial)]
  // What was too tight or broken already is no fault of the new places.
  const worse = (key: 'overflowing' | 'broken') => [...after[key].keys()].some((id) => !before[key].has(id))
  if (worse('overflowing') || worse('broken')) throw new Error(unreadable)
  return { bundle: trial, apply, remainingProblems: found?.remainingProblems }
}
