import { computed, nextTick, watch, type Ref } from 'vue'
import { translate as t } from '@/document/dictionary'
import { useUiStore } from '@/shared/ui'
import type { ConflictPart } from '@/material/conflictParts'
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
  /** It is in its dialog, not in the card yet. */
  writtenQuestion: Readonly<Ref<object | null>>
}

/** What is unsaved, and how it is saved. */
export function useSaving(session: EditorSession, parts: SavingParts) {
  const { text, images, drawing } = parts
  const { history } = session
  const ui = useUiStore()

  const busy = computed(() => history.isSaving)
  const dirty = computed(() => history.isDirty || drawing.pending.length > 0 || parts.writtenQuestion.value !== null)
  const unsaved = computed(() => dirty.value || parts.typedTag.value || images.cropChanged.value)

  const status = computed(() => {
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

  /** Answers whether the card is saved. */
  async function save(overruled?: readonly ConflictPart[]): Promise<boolean> {
    if (busy.value) return false
    drawing.setBlocked(true)
    try {
      await drawing.waitForStrokes()
      if (!unsaved.value || images.inserting.value) return false
      finishInput()
      if (!history.isDirty) return true
      // "Saved" must not stand beside a save that fails.
      if (ui.toastOpen && ui.toastType === 'success' && !ui.toastAction) ui.hideToast()
      return !!(await history.saveNow(overruled))
    } finally {
      drawing.setBlocked(false)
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
