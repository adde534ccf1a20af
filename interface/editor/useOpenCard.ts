import { computed, onBeforeUnmount, ref, shallowRef } from 'vue'
import { newCardBundle } from '@/document/factories'
import type { CardBundle } from '@/document/types'
import type { CardDraft, CardSnapshot, EditorGateway } from '@/material/types'
import { errorText } from '@/shared/errors'
import { useUiStore } from '@/shared/ui'
import type { OpenQuestion } from './model/assessments'
import { DraftKeeper } from './model/draftKeeper'
import { createEditorPersistence, type EditorPersistence } from './model/editorPersistence'

export interface OpenCard {
  /** Another one after each opening. */
  key: number
  /** The card's id, or for a new card the deck's. */
  id: string
  creating: boolean
  bundle: CardBundle
  question?: OpenQuestion
  persistence: EditorPersistence
  gateway: EditorGateway
}

type Unsaved = Pick<CardDraft, 'bundle' | 'question'>

interface OpenCardHost {
  gateway: () => EditorGateway
  /** What the card is written in. */
  editor: () => Readonly<{
    /** Something is written in a dialog that isn't part of the card yet. */
    isWriting?(): boolean
    /** The card as it stands. */
    snapshot(): Unsaved | undefined
    /** The unsaved card with everything half done, when its editor goes away. */
    captureDraft(): Unsaved | undefined
  }> | null
}

const draftWaits = 'Карточка не сохранена. Войдите в аккаунт снова: черновик откроется вместе с ней.'

/** The card in the window: read from the library or made anew, with a draft of its unsaved work. */
export function useOpenCard({ gateway: currentGateway, editor }: OpenCardHost) {
  const ui = useUiStore()
  const opened = shallowRef<OpenCard | null>(null)
  /** A card of the list, or behind a link, that can only be read. */
  const viewed = shallowRef<CardSnapshot | null>(null)
  const dirty = ref(false)
  const loading = ref(false)
  const error = ref('')
  const creating = ref(false)
  const createError = ref('')
  let sequence = 0

  /* ---- Drafts ---- */

  let kept = false

  function keepDraft(work: Unsaved | undefined) {
    const current = opened.value
    if (!current || !work) return undefined
    kept = true
    const { base, localRevision } = current.persistence
    return current.gateway.retainDraft({ ...work, base, localRevision }, current.creating)
  }

  const unsaved = () => dirty.value || !!editor()?.isWriting?.()

  /** A question begun and given up leaves the card as it was: its draft must not come back. */
  function dropDraft() {
    const current = kept ? opened.value : null
    kept = false
    return current?.gateway.discardDraft(current.id, current.creating)
  }

  const drafts = new DraftKeeper(() => (unsaved() ? keepDraft(editor()?.snapshot()) : dropDraft()))

  async function discardDraft() {
    const current = opened.value
    if (!current) return
    await drafts.stop()
    // Tried again later: a full disk must not hold anybody in the editor.
    await current.gateway
      .discardDraft(current.id, current.creating)
      .catch((failure: unknown) => ui.showToast(errorText(failure, 'Не удалось удалить черновик.'), 'error'))
    dirty.value = false
  }

  /** The work of an editor that goes away unasked stays on the device. */
  async function leaveDraft() {
    const gateway = opened.value?.gateway
    void drafts.stop()
    if (!unsaved()) return dropDraft()?.catch(() => undefined)
    const last = keepDraft(editor()?.captureDraft())
    try {
      await last
      if (last && gateway?.hasLeft()) ui.showToast(draftWaits, 'info')
    } catch (failure) {
      ui.showToast(errorText(failure, 'Не удалось сохранить черновик.'), 'error')
    }
  }

  onBeforeUnmount(() => {
    sequence = -1
    void leaveDraft()
  })

  /* ---- Opening ---- */

  /** What was last asked for: the card of the screen, or one reached from there. */
  let wanted: [cardId?: string | null, deckId?: string | null] = []

  /** Opens the card, or without one makes a new card in the deck. */
  async function open(cardId?: string | null, deckId?: string | null) {
    wanted = [cardId, deckId]
    const run = ++sequence
    const gateway = currentGateway()
    if (opened.value) await leaveDraft()
    loading.value = true
    error.value = ''
    try {
      if (cardId && !(await gateway.mayEdit(cardId))) {
        const view = await gateway.getCard(cardId)
        if (run !== sequence) return
        dirty.value = false
        opened.value = null
        viewed.value = view
        return
      }
      const { draft, ...card } = cardId ? await loadCard(gateway, cardId) : await newCard(gateway, deckId)
      if (run !== sequence) return
      const bundle = draft?.bundle ?? card.bundle
      const persistence = createEditorPersistence(bundle, {
        gateway: {
          ...gateway,
          commitCard: (...commit) =>
            drafts.during(async () => {
              const saved = await gateway.commitCard(...commit)
              await adoptId(saved.bundle.id)
              return saved
            }),
        },
        createOnSave: card.creating,
        base: baseOf(card, draft),
        localRevision: draft?.localRevision ?? card.localRevision,
        recoveredDraft: !!draft,
      })
      dirty.value = !!draft
      viewed.value = null
      const { id, creating } = card
      opened.value = { key: run, id, creating, bundle, question: draft?.question, persistence, gateway }
    } catch (failure) {
      if (run !== sequence) return
      fail(failure)
    } finally {
      if (run === sequence) loading.value = false
    }
  }

  /** No card is open after all. Its draft, if it has one, stays on the device. */
  function fail(failure?: unknown) {
    opened.value = viewed.value = null
    dirty.value = false
    error.value = errorText(failure, 'Не удалось загрузить редактор')
  }

  /** A card that was deleted elsewhere is saved as a new one, and its draft would come back for nothing. */
  async function adoptId(id: string) {
    const current = opened.value
    if (!current || current.creating || current.id === id) return
    opened.value = { ...current, id }
    await current.gateway.discardDraft(current.id, false).catch(() => undefined)
  }

  /** The card as it was saved elsewhere takes the place of the one in the editor, which has nothing unsaved. */
  function follow(newer: CardSnapshot) {
    const current = opened.value
    if (!current) return
    current.persistence.follow(newer)
    opened.value = { ...current, bundle: newer.bundle }
  }

  /** A new card appears once it is stored, and is then edited like any other. */
  async function create(bundle: CardBundle): Promise<boolean> {
    const current = opened.value
    if (!current || creating.value) return false
    creating.value = true
    createError.value = ''
    try {
      const saved = await current.persistence.saveCardBundle(bundle)
      dirty.value = false
      opened.value = { ...current, key: ++sequence, id: saved.id, creating: false, bundle: saved }
      return true
    } catch (failure) {
      createError.value = errorText(failure, 'Не удалось создать карточку.')
      return false
    } finally {
      creating.value = false
    }
  }

  async function remove({ id, gateway }: OpenCard) {
    await drafts.stop()
    try {
      await gateway.deleteCard(id)
      dirty.value = false
    } catch (failure) {
      drafts.touch()
      throw failure
    }
  }

  return {
    opened,
    viewed,
    shownId: computed(() => opened.value?.id ?? viewed.value?.id),
    dirty,
    loading,
    error,
    creating,
    createError,
    open,
    fail,
    follow,
    retry: () => open(...wanted),
    create,
    remove,
    discardDraft,
    /** The card changed a moment ago. */
    touched: () => drafts.touch(),
  }
}

/** Where a draft doesn't tell what it began with, all in which it differs from the card counts as changed by both. */
function baseOf({ bundle, localRevision }: Pick<CardSnapshot, 'bundle' | 'localRevision'>, draft?: CardDraft) {
  if (!draft || draft.localRevision === localRevision) return bundle
  return draft.base ?? newCardBundle({ id: bundle.id, deckId: bundle.deckId, title: '' })
}

async function loadCard(gateway: EditorGateway, id: string) {
  const { bundle, localRevision } = await gateway.getCard(id)
  return { id, creating: false, localRevision, bundle, draft: await gateway.takeDraft(id, false) }
}

async function newCard(gateway: EditorGateway, deckId: string | null | undefined) {
  if (!deckId) throw new Error('Не передана карточка или колода для редактора')
  const draft = await gateway.takeDraft(deckId, true).catch((failure) => {
    throw new Error(errorText(failure, 'Не удалось загрузить черновик.'))
  })
  const bundle = newCardBundle({ id: gateway.newCardId(), deckId, title: 'Новая карточка' })
  return { id: deckId, creating: true, localRevision: 0, bundle, draft }
}
