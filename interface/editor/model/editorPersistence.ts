import { dropUnusedLocalAssets, localDocumentHash } from '@/document/bundle'
import type { EditorGateway } from '@/material/types'
import { runWithIncidentEvent } from '@/incident/trail'
import { errorCode } from '@/shared/errors'
import type { CardAsset, CardBundle } from '@/document/types'

export interface EditorPersistenceOptions {
  gateway: Pick<EditorGateway, 'commitCard' | 'getCard' | 'newCardId'>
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
  /** Set once the card was deleted elsewhere while it was written in. */
  let renewed: ((id: string) => string) | null = null

  /** Undo can bring back an image that a save in between has dropped from the library: it is then sent again. */
  function sendable(asset: CardAsset): CardAsset {
    if (asset.file) files.set(asset.id, asset.file)
    if (asset.source === 'local' || storedImages.has(asset.id)) return asset
    const file = files.get(asset.id) ?? fileFromDataUrl(asset)
    return file ? { ...asset, source: 'local', file } : asset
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
      const own = renewed ? withIds(bundle, renewed) : bundle
      const copy: CardBundle = {
        ...own,
        documentHash: localDocumentHash(bundle),
        contentVersion: bundle.contentVersion + 1,
        assets: bundle.assets.map(sendable),
      }
      dropUnusedLocalAssets(copy)
      const content = contentOf(copy)
      if (attempt?.content !== content) attempt = { content, operationId: crypto.randomUUID() }
      const commit = {
        create: localRevision === 0 && createOnSave,
        expectedLocalRevision: localRevision,
        operationId: attempt.operationId,
      }
      const snapshot = await runWithIncidentEvent({ operation: 'card_save', phase: 'apply' }, () =>
        gateway.commitCard(copy, commit),
      )
      attempt = null
      saved = true
      localRevision = snapshot.localRevision
      storedImages = new Set(snapshot.bundle.assets.map((asset) => asset.id))
      return snapshot.bundle
    },
    /**
     * The card was saved elsewhere since it was opened, and its save is refused. Puts the next one on top of the newer
     * version; a card that was deleted comes back as a new one.
     */
    async catchUp() {
      const newer = await gateway.getCard(renewed?.(opened.id) ?? opened.id).catch((failure) => {
        if (errorCode(failure) === 'local_missing') return null
        throw failure
      })
      localRevision = newer?.localRevision ?? 0
      storedImages = new Set(newer?.bundle.assets.map((asset) => asset.id))
      if (newer) return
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
  const bytes = Uint8Array.from(atob(data[2]!), (character) => character.charCodeAt(0))
  return new File([bytes], name, { type: data[1] || mimeType })
}
