import { withPage } from '@/document/page'
import { referenceKey } from '@/document/referenceKey'
import type { CardAsset, CardBundle } from '@/document/types'
import { errorCode } from '@/shared/errors'
import { stableKey } from '@/shared/stableKey'
import { base64ToBytes, fileToBase64 } from '@/native/fileData'
import { newEntityId } from '@/native/identifiers'
import type { LibraryIndex } from './libraryIndex'
import { cardView, readCard, type Raw } from './records'
import type {
  CardChange,
  CardConflict,
  CardRecord,
  CardSnapshot,
  CommitOptions,
  EditorGateway,
  LinkTarget,
  LocalLibraryOptions,
  ResolvedLinkTarget,
  Thumbnail,
} from './types'

/** What the gateway uses of its adapter. */
export interface GatewayHost {
  readonly options: LocalLibraryOptions
  readonly identityKey: string
  readonly isAccount: boolean
  readonly revision: () => number
  readonly foreignRevision: () => number
  send<Answer = Raw>(command: Raw): Promise<Answer>
  mutate(change: Raw, operation?: string, derive?: (answer: Raw) => CardChange | undefined): Promise<Raw>
  index(): Promise<LibraryIndex>
  thumbnails(kind: 'card' | 'deck', ids: string[]): Promise<Map<string, Thumbnail>>
  invalidate(): void
}

interface StoredFile {
  name: string
  type: string
  lastModified: number
  data: string
}

const REMEMBERED_OPERATIONS = 16

/** Images travel beside the bundle; inside it they are only named. */
function storable(bundle: CardBundle): CardBundle {
  const assets = bundle.assets.map(({ file: _file, ...asset }) => ({ ...asset, url: '' }))
  // The editor may go on changing the bundle while the save waits for its turn.
  return JSON.parse(JSON.stringify({ ...bundle, assets }))
}

const isWhole = (bundle?: Raw) =>
  [bundle?.document?.nodes, bundle?.assets, bundle?.recallItems, bundle?.quizzes].every(Array.isArray)

export function createEditorGateway(host: GatewayHost): EditorGateway {
  const { options } = host
  const { writes, programId } = options
  const operations = new Map<string, Map<string, string>>()

  const draftKey = (id: string, creating: boolean) => stableKey([host.identityKey, creating, id])

  /**
   * Once the account has left the device its drafts can't change any more. What was refused for that must not be tried
   * again before every sign-in and closing, which it would prevent for good.
   */
  function trackDraft(key: string, change: () => Promise<void>) {
    return writes.track(key, async () => {
      try {
        await change()
      } catch (failure) {
        if (errorCode(failure) === 'local_forbidden') writes.forget(key)
        throw failure
      }
    })
  }

  /** The ids given to the new parts of a card, the same for every try of one save. */
  function partIds(operation: string) {
    let ids = operations.get(operation)
    if (!ids) {
      operations.set(operation, (ids = new Map()))
      if (operations.size > REMEMBERED_OPERATIONS) operations.delete(operations.keys().next().value!)
    }
    const known = ids
    return (part: string) => {
      let id = known.get(part)
      if (!id) known.set(part, (id = newEntityId()))
      return id
    }
  }

  async function snapshot(answer: Raw): Promise<CardSnapshot> {
    const summary = readCard({ ...answer.summary })
    const stored = (await host.thumbnails('card', [summary.id])).get(summary.id)
    // With the first card: the library itself shows no rich text.
    const { extractCardLinks } = await import('@/document/references')
    const document = withPage(answer.bundle.document)
    return {
      ...cardView(summary, stored ?? answer.summary.thumbnail ?? null),
      localRevision: answer.localRevision,
      editorRevision: summary.editorRevision ?? 0,
      // An imported card comes without the list of its links.
      bundle: { ...answer.bundle, document, links: extractCardLinks(document) },
      document,
      accessContext: host.identityKey,
    }
  }

  async function readAnswer(id: string): Promise<Raw> {
    const read = () =>
      programId
        ? host.send({ type: 'downloads', request: { type: 'program_card', id: programId, card: id } })
        : host.send({ type: 'card', id })
    const answer = await read()
    const incomplete = answer.bundle.assets?.some((asset: CardAsset) => !asset.url)
    if (!incomplete || programId || !host.isAccount || !options.fetchCardAssets) return answer
    return (await options.fetchCardAssets(id)) ? read() : answer
  }

  async function linkTargets(cards: CardRecord[]): Promise<LinkTarget[]> {
    const thumbnails = await host.thumbnails(
      'card',
      cards.map((card) => card.id),
    )
    return cards.map((card) => ({
      id: card.id,
      reference: { kind: 'direct', cardId: card.id },
      deckId: card.deckId,
      deckTitle: card.deckTitle,
      title: card.title,
      orientation: card.orientation,
      thumbnail: thumbnails.get(card.id) ?? null,
    }))
  }

  async function search(q = '', deck?: string, exclude?: string): Promise<CardRecord[]> {
    const { cards } = await host.send({ type: 'search', query: q, deck, exclude, picker: true })
    return cards.map(readCard)
  }

  return {
    editorContextKey: host.identityKey,
    newCardId: () => newEntityId(),
    syncConflictRevision: host.revision,
    foreignRevision: host.foreignRevision,
    cardRevision: async (id) => (await host.index()).cards.get(id)?.localRevision,

    async getSyncConflict(card) {
      if (!host.isAccount) return null
      return host.send<CardConflict | null>({ type: 'sync', request: { type: 'card_conflict', card } })
    },

    async getServerVersion(id) {
      const [conflicts, here] = await Promise.all([
        host.send<Raw[]>({ type: 'sync', request: { type: 'conflicts' } }),
        readAnswer(id),
      ])
      const bundle = conflicts.find((each) => each.kind === 'card' && each.id === id)?.server?.data?.bundle
      if (!bundle) throw new Error('Сервер пока не прислал свою версию карточки.')
      // Pictures that only the server's version has come with it once it is chosen.
      const urls = new Map(here.bundle.assets.map((asset: CardAsset) => [asset.id, asset.url]))
      const assets = (bundle.assets ?? []).map((asset: CardAsset) => ({ ...asset, url: urls.get(asset.id) ?? '' }))
      const theirs = await snapshot({ ...here, bundle: { ...here.bundle, ...bundle, assets } })
      return { ...theirs, title: theirs.bundle.title }
    },

    async resolveSyncConflict(conflict, choice) {
      await writes.settle()
      await host.send({
        type: 'sync',
        request: {
          type: 'resolve',
          operation: conflict.operationId,
          choice,
          expected_revision: conflict.serverRevision,
          expected_local_sequence: conflict.localSequence,
        },
      })
      host.invalidate()
      options.onConflictResolved?.()
    },

    retainDraft({ bundle, base, localRevision, question }, creating) {
      const id = creating ? bundle.deckId : bundle.id
      const draft = { bundle: storable(bundle), base: base && storable(base), localRevision, question }
      const picked = bundle.assets.flatMap(({ id: image, file }) => (file ? [{ image, file }] : []))
      return trackDraft(draftKey(id, creating), async () => {
        const files: Record<string, StoredFile> = {}
        for (const { image, file } of picked) {
          const { name, type, lastModified } = file
          files[image] = { name, type, lastModified, data: await fileToBase64(file) }
        }
        // Not bound to the active profile: the draft of a profile just left must still be kept.
        await options.send(options.identity, {
          type: 'save_draft',
          id,
          creating,
          document: { ...draft, files },
        })
      })
    },

    async takeDraft(id, creating) {
      await writes.settle(draftKey(id, creating))
      const draft = await host.send<Raw | null>({ type: 'read_draft', id, creating })
      // A damaged draft must not keep the card from being opened.
      if (!draft || !isWhole(draft.bundle)) return undefined
      const files: Record<string, StoredFile> = draft.files ?? {}
      const bundle = draft.bundle as CardBundle
      const stored = creating || bundle.assets.every((asset) => files[asset.id]) ? undefined : await readAnswer(id)
      const urls = new Map<string, string>(stored?.bundle.assets.map((asset: CardAsset) => [asset.id, asset.url]))
      const assets = bundle.assets.map((asset): CardAsset => {
        const kept = files[asset.id]
        if (!kept) return { ...asset, url: urls.get(asset.id) ?? '' }
        const file = new File([base64ToBytes(kept.data)], kept.name, {
          type: kept.type,
          lastModified: kept.lastModified,
        })
        return { ...asset, file, url: URL.createObjectURL(file) }
      })
      const base = isWhole(draft.base) ? draft.base : undefined
      return { bundle: { ...bundle, assets }, base, localRevision: draft.localRevision, question: draft.question }
    },

    // Tracked like a save: an earlier save of the same draft must not bring it back.
    discardDraft: (id, creating) =>
      trackDraft(draftKey(id, creating), async () => {
        await options.send(options.identity, { type: 'discard_draft', id, creating })
      }),

    hasLeft: () => host.isAccount && !options.isActive(),

    async mayEdit(id) {
      if (programId) return true
      const index = await host.index()
      const card = index.cards.get(id)
      return !card || (!card.downloadOnly && index.source(card.deckId)?.capabilities.editMetadata !== false)
    },

    getCard: async (id) => snapshot(await readAnswer(id)),

    async deleteCard(id) {
      await host.mutate({ kind: 'card', action: 'delete', id })
    },

    async remainingDeck(id, cardTitle) {
      if (programId || (await host.index()).source(id)) return id
      const deck = newEntityId()
      const title = `${cardTitle.trim().slice(0, 150) || 'Карточка'} (восстановлено)`
      await host.mutate({ kind: 'deck', action: 'create', deckKind: 'deck', id: deck, lineId: deck, title })
      return deck
    },

    async commitCard(bundle, { operationId, create, expectedLocalRevision }: CommitOptions) {
      const idOf = partIds(operationId)
      const uploads: Record<string, { assetId: string; base64: string }> = {}
      for (const { id, source, file } of bundle.assets) {
        if (source !== 'local') continue
        if (!file) throw new Error('Файл изображения отсутствует.')
        uploads[id] = { assetId: idOf(`asset:${id}`), base64: await fileToBase64(file) }
      }
      const sent = storable(bundle)
      sent.recallItems.forEach((item, position) => (item.id ??= idOf(`recall:${item.clientKey ?? position}`)))
      sent.quizzes.forEach((quiz, position) => {
        quiz.id ??= idOf(`quiz:${quiz.clientKey ?? position}`)
        quiz.items.forEach((item, place) => (item.id ??= idOf(`option:${position}:${item.clientKey ?? place}`)))
      })
      const answer = await host.mutate(
        {
          kind: 'card',
          action: create ? 'create' : 'update',
          id: bundle.id,
          expectedLocalRevision,
          uploads,
          bundle: sent,
        },
        operationId,
        ({ summary, previous }) => {
          if (create || programId || !host.isAccount) return undefined
          const card = readCard({ ...summary })
          return { type: 'card', card: cardView(card), tags: card.tags, previous: previous ?? null }
        },
      )
      // The native half dropped the draft with the save; a failed save of it must not bring it back.
      writes.forget(draftKey(create ? bundle.deckId : bundle.id, create))
      options.onCardCommitted?.(programId)
      return snapshot(answer)
    },

    mergeCard: ({ opened, written, newer }) =>
      host.send({ type: 'merge_card', opened: storable(opened), written: storable(written), newer: storable(newer) }),

    async searchLinkTargets({ q, excludeCardId, deckId, limit = 20 }) {
      const cards = await search(q, deckId, excludeCardId)
      return linkTargets(cards.filter((card) => !deckId || card.deckId === deckId).slice(0, limit))
    },

    ...(!programId && {
      async searchDocumentLinkTargets({ q, excludeCardId, limit = 20 }) {
        const cards = await search(q, undefined, excludeCardId)
        return linkTargets(cards.filter((card) => !card.downloadOnly).slice(0, limit))
      },
    }),

    async getLinkTargets(ids) {
      const { cards } = await host.index()
      return linkTargets(ids.flatMap((id) => cards.get(id) ?? []))
    },

    async resolveLinkTargets(references) {
      const { cards } = await host.index()
      const byLine = new Map<string, CardRecord>()
      if (references.some(({ kind }) => kind === 'line_card')) {
        for (const card of cards.values()) byLine.set(`${card.lineId}:${card.cardKey}`, card)
      }
      const found = references.map((reference) => {
        const card =
          reference.kind === 'direct'
            ? cards.get(reference.cardId)
            : byLine.get(`${reference.lineId.toUpperCase()}:${reference.cardKey}`)
        return card?.archiveMatchId ? (cards.get(card.archiveMatchId) ?? card) : card
      })
      const thumbnails = await host.thumbnails(
        'card',
        found.flatMap((card) => card?.id ?? []),
      )
      return references.map((reference, position): ResolvedLinkTarget => {
        const card = found[position]
        return {
          reference,
          referenceKey: referenceKey(reference),
          state: card ? 'available' : 'unavailable',
          resolvedCardId: card?.id ?? null,
          deckId: card?.deckId ?? null,
          deckTitle: card?.deckTitle ?? null,
          title: card?.title ?? null,
          thumbnail: (card && thumbnails.get(card.id)) ?? null,
          orientation: card?.orientation ?? 'landscape',
          openTarget: card ? { kind: 'card', cardId: card.id } : null,
        }
      })
    },

    listTags: async (deckId) => (await host.index()).deckTags(deckId),
  }
}
