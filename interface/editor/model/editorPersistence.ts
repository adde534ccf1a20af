import { dropUnusedLocalAssets, localDocumentHash, normalizeDescription } from '@/document/bundle'
import { normalizeDocument } from '@/document/normalize'
import type { CardSnapshot, EditorGateway } from '@/material/types'
import { runWithIncidentEvent } from '@/incident/trail'
import { base64ToBytes } from '@/native/fileData'
import { errorCode } from '@/shared/errors'
import { stableKey } from '@/shared/stableKey'
import type { ConflictPart } from '@/material/conflictParts'
import type { CardAsset, CardBundle } from '@/document/types'
import { MAX_QUIZZES, MAX_RECALL_ITEMS } from './assessments'
import { mergeWork } from './mergeWork'

export interface EditorPersistenceOptions {
  gateway: Pick<EditorGateway, 'commitCard' | 'getCard' | 'mergeCard' | 'newCardId' | 'remainingDeck'>
  /** This editor was opened to create the card. */
  createOnSave: boolean
  /** The version that the work began with, and its revision. */
  base: CardBundle
  localRevision: number
  recoveredDraft: boolean
}

interface OpenEditor {
  /** With all that was typed so far. */
  card(): CardBundle
  show(merged: CardBundle): void
}

/** Collides with every change. */
export const deletion: ConflictPart = { kind: 'deletion' }

export type EditorPersistence = ReturnType<typeof createEditorPersistence>

/** Turns "save this card" into one repeatable commit of the library. */
export function createEditorPersistence(opened: CardBundle, options: EditorPersistenceOptions) {
  const { gateway } = options
  let { localRevision, createOnSave } = options
  let attempt: { content: string; operationId: string } | null = null
  // A card that was never stored has no images in the library yet; its pictures all travel with the first save.
  let storedImages = new Set(opened.assets.filter((asset) => asset.source === 'api').map((asset) => asset.id))
  const files = new Map<string, File>()
  let saved = false
  /** What the library held of the card when the editor last knew. */
  let known = options.base
  /** Of the card and all questions it has had, which undo can bring back. */
  const usedIds = new Set([opened.id, ...questionIds(opened)])
  /** Another one once the card was moved, or its deck deleted. */
  let deckId = opened.deckId

  /** Undo can bring back an image that a save in between has dropped from the library: it is then sent again. */
  function sendable(asset: CardAsset): CardAsset {
    if (asset.file) files.set(asset.id, asset.file)
    if (asset.source === 'local' || storedImages.has(asset.id)) return asset
    const file = files.get(asset.id) ?? fileFromDataUrl(asset)
    return file ? { ...asset, source: 'local', file } : asset
  }

  /**
   * The server names new questions its own way, and a deleted card comes back under new names. Copies that undo brings back
   * still have the first name.
   */
  const renamed = new Map<string, string>()
  const nameOf = (id: string): string => (renamed.has(id) ? nameOf(renamed.get(id)!) : id)

  function follow(newer: Pick<CardSnapshot, 'bundle' | 'localRevision'>) {
    known = newer.bundle
    deckId = known.deckId
    for (const id of questionIds(known)) usedIds.add(id)
    localRevision = newer.localRevision
    storedImages = new Set(newer.bundle.assets.map((asset) => asset.id))
  }

  /**
   * Synchronisation brings the author's own last save back as a newer version. Nobody else's work is in it, so the editor
   * goes on as it is.
   */
  function recognise(newer: Pick<CardSnapshot, 'bundle' | 'localRevision'>): boolean {
    if (wordingOf(newer.bundle) !== wordingOf(known)) return false
    const names = questionIds(newer.bundle)
    questionIds(known).forEach((id, place) => {
      const name = names[place]
      if (id && name && id !== name) renamed.set(id, name)
    })
    follow(newer)
    return true
  }

  /** The ids of a deleted card and its questions are used up: it comes back as a new one, and so does its deck. */
  async function renew(title: string) {
    deckId = await gateway.remainingDeck(deckId, title)
    for (const id of new Set([...usedIds].map(nameOf))) renamed.set(id, gateway.newCardId())
    localRevision = 0
    createOnSave = true
    storedImages = new Set()
  }

  return {
    /** The card was taken from a draft and has not been saved since. */
    get initialDirty() {
      return options.recoveredDraft && !saved
    },
    get localRevision() {
      return localRevision
    },
    get base() {
      return known
    },
    async saveCardBundle(bundle: CardBundle): Promise<CardBundle> {
      checkQuestionCount(bundle, known)
      const copy: CardBundle = {
        ...withIds(bundle, nameOf),
        deckId,
        documentHash: localDocumentHash(bundle),
        contentVersion: bundle.contentVersion + 1,
        assets: bundle.assets.map(sendable),
      }
      dropUnusedLocalAssets(copy)
      const content = contentOf(copy)
      if (attempt?.content !== content) attempt = { content, operationId: crypto.randomUUID() }
      const { operationId } = attempt
      const snapshot = await runWithIncidentEvent({ operation: 'card_save', phase: 'apply' }, () =>
        gateway.commitCard(copy, {
          create: localRevision === 0 && createOnSave,
          expectedLocalRevision: localRevision,
          operationId,
        }),
      )
      attempt = null
      saved = true
      follow(snapshot)
      return snapshot.bundle
    },
    recognise,
    /** The editor goes on with a newer version, as if it had opened that. */
    follow,
    /**
     * A save was refused as outdated: brings what was saved elsewhere into the editor, so that it can be repeated. Answers
     * what both have changed instead, unless the author has `overruled` all of that; nothing when no version is newer.
     */
    async catchUp(editor: OpenEditor, overruled: readonly ConflictPart[]): Promise<ConflictPart[] | undefined> {
      const isOverruled = (part: ConflictPart) => overruled.some((each) => stableKey(each) === stableKey(part))
      const newer = await gateway.getCard(nameOf(opened.id)).catch((failure) => {
        if (errorCode(failure) === 'local_missing') return null
        throw failure
      })
      if (!newer) {
        if (!isOverruled(deletion)) return [deletion]
        await renew(editor.card().title)
        return []
      }
      if (newer.localRevision === localRevision) return undefined
      if (recognise(newer)) return []
      for (;;) {
        const written = editor.card()
        const versions = { opened: known, written: withIds(written, nameOf), newer: newer.bundle }
        const { bundle, parts } = await mergeWork(gateway, versions)
        if (!parts.every(isOverruled)) return parts
        // What was typed meanwhile isn't in it.
        if (editor.card() !== written) continue
        editor.show(bundle)
        follow(newer)
        return []
      }
    },
  }
}

/** The questions that two authors have added may together be more than a deck archive can carry. */
function checkQuestionCount(bundle: CardBundle, stored: CardBundle) {
  const limits = [
    ['recallItems', MAX_RECALL_ITEMS, 'вопросов для повторения'],
    ['quizzes', MAX_QUIZZES, 'тестов'],
  ] as const
  for (const [list, limit, name] of limits) {
    if (bundle[list].length <= Math.max(limit, stored[list].length)) continue
    throw new Error(`В карточке больше ${limit} ${name}. Удалите лишние и сохраните её снова.`)
  }
}

function withIds(bundle: CardBundle, idOf: (id: string) => string): CardBundle {
  const own = <Item extends { id?: string }>(item: Item): Item => (item.id ? { ...item, id: idOf(item.id) } : item)
  const quizzes = bundle.quizzes.map((quiz) => ({ ...own(quiz), items: quiz.items.map(own) }))
  return { ...own(bundle), recallItems: bundle.recallItems.map(own), quizzes }
}

/** All that an author can change, the same for both sides of synchronisation. */
const wordingOf = ({ title, description, assignment, document, recallItems, quizzes, meta }: CardBundle) =>
  stableKey([
    ...[title, normalizeDescription(description ?? ''), assignment, normalizeDocument(document), meta.tags ?? []],
    recallItems.map(({ prompt, answer, context }) => [prompt, answer, context]),
    quizzes.map(({ prompt, context, items }) => [
      ...[prompt, context],
      items.map(({ text, isCorrect, explanation }) => [text, isCorrect, explanation || null]),
    ]),
  ])

const questionIds = ({ recallItems, quizzes }: CardBundle) =>
  [...recallItems, ...quizzes.flatMap((quiz) => [quiz, ...quiz.items])].map(({ id }) => id ?? '')

/** Images are told apart by their file, so that megabytes of picture data aren't written out to compare them. */
const contentOf = (bundle: CardBundle) =>
  JSON.stringify(bundle, (key, value) => {
    if (key === 'url') return undefined
    return value instanceof File ? [value.name, value.size, value.type, value.lastModified].join('\0') : value
  })

/** The policy of the page forbids fetching even data addresses, so the picture is decoded here. */
function fileFromDataUrl({ url, name, mimeType }: CardAsset): File | null {
  const data = /^data:([^;,]*);base64,(.*)$/s.exec(url)
  if (!data) return null
  return new File([base64ToBytes(data[2]!)], name, { type: data[1] || mimeType })
}
