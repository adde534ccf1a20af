import { dropUnusedLocalAssets, localDocumentHash, normalizeDescription } from '@/document/bundle'
import { normalizeDocument } from '@/document/normalize'
import type { CardSnapshot, EditorGateway } from '@/material/types'
import { runWithIncidentEvent } from '@/incident/trail'
import { base64ToBytes } from '@/native/fileData'
import { errorCode } from '@/shared/errors'
import { stableKey } from '@/shared/stableKey'
import type { CardAsset, CardBundle } from '@/document/types'

export interface EditorPersistenceOptions {
  gateway: Pick<EditorGateway, 'commitCard' | 'getCard' | 'newCardId' | 'remainingDeck'>
  /** This editor was opened to create the card. */
  createOnSave: boolean
  localRevision: number
  recoveredDraft: boolean
}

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
  let known = opened
  /** Set once the card was deleted elsewhere while it was written in. */
  let renewed: ((id: string) => string) | null = null
  /** Where the card is saved, once its deck was deleted as well. */
  let deckId = opened.deckId

  /** Undo can bring back an image that a save in between has dropped from the library: it is then sent again. */
  function sendable(asset: CardAsset): CardAsset {
    if (asset.file) files.set(asset.id, asset.file)
    if (asset.source === 'local' || storedImages.has(asset.id)) return asset
    const file = files.get(asset.id) ?? fileFromDataUrl(asset)
    return file ? { ...asset, source: 'local', file } : asset
  }

  /** The server names new questions its own way. Copies that undo brings back still have the first name. */
  const renamed = new Map<string, string>()
  const nameOf = (id: string): string => (renamed.has(id) ? nameOf(renamed.get(id)!) : id)

  function follow(newer: Pick<CardSnapshot, 'bundle' | 'localRevision'>) {
    known = newer.bundle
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

  async function commit(bundle: CardBundle, operationId: string): Promise<CardSnapshot> {
    const send = () =>
      gateway.commitCard(withIds(bundle, nameOf), {
        create: localRevision === 0 && createOnSave,
        expectedLocalRevision: localRevision,
        operationId,
      })
    try {
      return await send()
    } catch (failure) {
      if (errorCode(failure) !== 'local_conflict') throw failure
      const newer = await gateway.getCard(bundle.id).catch(() => null)
      if (!newer || !recognise(newer)) throw failure
      return send()
    }
  }

  return {
    /** The card was taken from a draft and has not been saved since. */
    get initialDirty() {
      return options.recoveredDraft && !saved
    },
    get localRevision() {
      return localRevision
    },
    async saveCardBundle(bundle: CardBundle): Promise<CardBundle> {
      const own = renewed ? withIds(bundle, (id) => renewed!(nameOf(id))) : bundle
      const copy: CardBundle = {
        ...own,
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
        commit(copy, operationId),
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
     * The card was saved elsewhere since it was opened, and its save is refused. Puts the next one on top of the newer
     * version; a card that was deleted comes back as a new one, and so does its deck.
     */
    async catchUp(title: string) {
      const newer = await gateway.getCard(renewed?.(opened.id) ?? opened.id).catch((failure) => {
        if (errorCode(failure) === 'local_missing') return null
        throw failure
      })
      localRevision = newer?.localRevision ?? 0
      storedImages = new Set(newer?.bundle.assets.map((asset) => asset.id))
      if (newer) return
      deckId = await gateway.remainingDeck(deckId, title)
      createOnSave = true
      renewed = renewIds(() => gateway.newCardId())
    },
  }
}

/** The ids of a deleted card and its questions are used up. Each gets one new id, also in copies that undo brings back. */
function renewIds(newId: () => string) {
  const known = new Map<string, string>()
  return (id: string) => {
    const own = known.get(id) ?? newId()
    known.set(id, own).set(own, own)
    return own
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
  [...recallItems, ...quizzes.flatMap((quiz) => [quiz, ...quiz.items])].map(({ id }) => id)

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
