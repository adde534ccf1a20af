import { normalizeLineEnds } from './richText'
import type { AssignmentReference, CardAssignment, CardBundle, Quiz, RecallItem } from './types'

const maxDescription = 2000

/** Limits of the fields around the page: what a deck archive can carry. */
export const fieldLimits = {
  title: 180,
  description: maxDescription,
  prompt: 4000,
  answer: 8000,
  option: 4000,
} as const

export function characterCount(text: string): number {
  return [...text].length
}

export function normalizeDescription(value: unknown): string {
  if (value === null || value === undefined) return ''
  if (typeof value !== 'string') throw new Error('Описание карточки должно быть текстом.')
  const description = normalizeLineEnds(value).trim()
  if (characterCount(description) > maxDescription) {
    throw new Error(`Описание карточки должно содержать не более ${maxDescription} символов.`)
  }
  return description
}

export interface AssignmentProblem {
  /** "version", "aspects", "sources", or one entry: "aspects.0", "sources.2". */
  field: string
  message: string
}

/** The first thing to correct. Requirements longer than today's limit stay allowed while they are not touched. */
export function assignmentProblem(
  assignment: CardAssignment,
  initial: CardAssignment | null = null,
): AssignmentProblem | undefined {
  if (assignment.version !== 2) return { field: 'version', message: 'Неподдерживаемая версия задания.' }
  if (assignment.aspects.length > 30) return { field: 'aspects', message: 'Допускается не более 30 требований.' }

  const initialRequirements = new Map(
    initial?.aspects.map((aspect) => [aspect.key, normalRequirement(aspect.requirement)]),
  )
  for (const [index, aspect] of assignment.aspects.entries()) {
    const requirement = normalRequirement(aspect.requirement)
    const bound = requirement && initialRequirements.get(aspect.key) === requirement ? 1000 : 300
    const length = characterCount(requirement)
    if (length < 1 || length > bound) {
      return { field: `aspects.${index}`, message: `Заполните требование: от 1 до ${bound} символов.` }
    }
  }
  const keys = new Set<string>()
  for (const [index, { key }] of assignment.aspects.entries()) {
    if (!/^[A-Za-z0-9_-]{1,80}$/.test(key) || keys.has(key)) {
      return { field: `aspects.${index}`, message: 'Требования должны иметь уникальные ключи.' }
    }
    keys.add(key)
  }

  if (assignment.sources.length > 20) return { field: 'sources', message: 'Допускается не более 20 источников.' }
  const cards = new Set<string>()
  for (const [index, { reference }] of assignment.sources.entries()) {
    const identity = sourceIdentity(reference)
    if (cards.has(identity)) return { field: `sources.${index}`, message: 'Карточка-источник уже выбрана.' }
    cards.add(identity)
  }
  return undefined
}

export function normalRequirement(requirement: string): string {
  return normalizeLineEnds(requirement).trim()
}

export function sourceIdentity(reference: AssignmentReference): string {
  return reference.kind === 'direct' ? `card:${reference.card_id}` : `line:${reference.line_id}:${reference.card_key}`
}

/** Tells the interface that content changed; no checksum of anything stored. */
export function localDocumentHash(bundle: CardBundle): string {
  const { document, recallItems, quizzes, links, title, meta } = bundle
  const json = JSON.stringify({ document, recallItems, quizzes, links, title, meta })
  let hash = 0
  for (let index = 0; index < json.length; index++) hash = (Math.imul(hash, 31) + json.charCodeAt(index)) | 0
  return `local:${Math.abs(hash).toString(16)}`
}

/** Images chosen on this device that the page no longer shows are not sent. */
export function dropUnusedLocalAssets(bundle: CardBundle): void {
  const used = new Set(bundle.document.nodes.flatMap((node) => (node.type === 'image' ? [node.assetId] : [])))
  bundle.assets = bundle.assets.filter((asset) => asset.source !== 'local' || used.has(asset.id))
}

/**
 * Gives the questions of another copy of a card (an undo step, say) the ids that the saved card gave them. Without this,
 * undoing past a save and saving again would make a new question and orphan its review history.
 */
export function adoptQuestionIds(copy: Questions, saved: Questions): void {
  const adopt = (items: Keyed[], from: Keyed[]) => {
    const byKey = new Map(from.flatMap((item) => (item.clientKey && item.id ? [[item.clientKey, item.id]] : [])))
    for (const item of items) if (!item.id && item.clientKey) item.id = byKey.get(item.clientKey) ?? item.id
  }
  adopt(copy.recallItems, saved.recallItems)
  adopt(copy.quizzes, saved.quizzes)
  adopt(options(copy.quizzes), options(saved.quizzes))
}

type Questions = Pick<CardBundle, 'recallItems' | 'quizzes'>
type Keyed = Pick<RecallItem, 'id' | 'clientKey'>

function options(quizzes: Quiz[]): Keyed[] {
  return quizzes.flatMap((quiz) => quiz.items)
}
