import { computed, nextTick, ref, watch, type Ref } from 'vue'
import { translate as t } from '@/document/dictionary'
import type { CardBundle } from '@/document/types'
import { useUiStore } from '@/shared/ui'
import type { DrawingController } from '../drawing/drawingController'
import type { EditorSession } from './session'
import type { ImageEditing } from './useImages'
import type { TextEditing } from './useTextEditing'

interface SavingParts {
  text: TextEditing
  images: ImageEditing
  drawing: DrawingController
  /** A tag is still being typed; `commitTag` puts it into the card. */
  typedTag: Readonly<Ref<boolean>>
  commitTag: () => void
  /** Changes of the screen around the editor that are saved together with the card. */
  additional: {
    readonly additionalDirty?: boolean
    readonly saveAdditionalChanges?: (bundle: CardBundle) => Promise<unknown>
  }
}

/** What is unsaved, and how it is saved. */
export function useSaving(session: EditorSession, parts: SavingParts) {
  const { text, images, drawing, additional } = parts
  const { history } = session
  const ui = useUiStore()
  const additionalSaving = ref(false)
  const additionalError = ref('')

  const busy = computed(() => history.isSaving || additionalSaving.value)
  const dirty = computed(() => history.isDirty || !!additional.additionalDirty || drawing.pending.length > 0)
  const unsaved = computed(() => dirty.value || parts.typedTag.value || images.cropChanged.value)

  const status = computed(() => {
    const error = additionalError.value || history.saveError
    if (error) return { kind: 'error' as const, text: error }
    if (images.inserting.value) return { kind: 'saving' as const, text: t('editor.save.inserting') }
    if (busy.value) return { kind: 'saving' as const, text: t('editor.save.saving') }
    if (unsaved.value) return { kind: 'dirty' as const, text: t('editor.save.dirty') }
    const saved = history.lastSavedAt
    return { kind: 'clean' as const, text: saved ? t('editor.save.saved', { value: saved }) : t('editor.save.local') }
  })

  /** Puts everything half done into the card: a crop, a tag still being typed, the text with the caret. */
  function finishInput() {
    images.applyCrop()
    parts.commitTag()
    text.settle()
  }

  /** Answers the card as it was saved, or null when it wasn't. */
  async function save(): Promise<CardBundle | null> {
    if (busy.value) return null
    drawing.setBlocked(true)
    try {
      await drawing.waitForStrokes()
      if (!unsaved.value || images.inserting.value) return null
      finishInput()
      let saved: CardBundle = history.bundle
      if (history.isDirty) {
        // "Saved" must not stand beside a save that fails.
        if (ui.toastOpen && ui.toastType === 'success' && !ui.toastAction) ui.hideToast()
        const answer = await history.saveNow()
        if (!answer) return null
        saved = answer
      }
      return (await saveAdditional(saved)) ? saved : null
    } finally {
      drawing.setBlocked(false)
    }
  }

  async function saveAdditional(saved: CardBundle): Promise<boolean> {
    additionalError.value = ''
    if (!additional.additionalDirty || !additional.saveAdditionalChanges) return true
    additionalSaving.value = true
    try {
      await additional.saveAdditionalChanges(saved)
      return true
    } catch (failure) {
      additionalError.value = (failure as Error | null)?.message || 'Не удалось сохранить настройки карточки'
      ui.showToast(additionalError.value, 'error')
      return false
    } finally {
      additionalSaving.value = false
    }
  }

  return {
    busy,
    dirty,
    /** Also counts what is not in the card yet. */
    unsaved,
    status,
    possible: computed(() => unsaved.value && !busy.value && !images.inserting.value),
    finishInput,
    save,
    /** Resolves when no save and no insertion is under way. */
    settled(): Promise<void> {
      return new Promise((resolve) => {
        const stop = watch(
          () => busy.value || images.inserting.value > 0,
          (running) => {
            if (running) return
            resolve()
            void nextTick(() => stop())
          },
          { immediate: true },
        )
      })
    },
  }
}
