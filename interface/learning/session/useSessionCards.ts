import { shallowRef, watch } from 'vue'
import { canEditCards } from '@/library/materials'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import type { EditorGateway } from '@/material/types'
import { useProfile } from '@/profile/profile'

/** Who edits the cards of a deck: of a program's decks the learner's own are edited in the library, the notes here. */
async function editorOf(library: LocalLibraryAdapter, deckId: string): Promise<EditorGateway | null> {
  const deck = await library.getDeck(deckId).catch(() => null)
  if (deck && canEditCards(deck)) return library.editor
  return library.whole === library ? null : editorOf(library.whole, deckId)
}

/** Which card stands open over the session, and whether those of its deck may be edited. */
export function useSessionCards(deckId: () => string | undefined = () => undefined) {
  const { library } = useProfile()
  const viewed = shallowRef<{ id: string; title: string } | null>(null)
  const edited = shallowRef<string | null>(null)
  /** Null where cards are only read. */
  const editor = shallowRef<EditorGateway | null>(null)

  watch(
    [deckId, edited, () => library.reads.revision],
    async ([id, open]) => {
      if (open) return // it must not lose what is being written
      const found = id ? await editorOf(library, id) : null
      if (id === deckId() && !edited.value) editor.value = found
    },
    { immediate: true },
  )

  return {
    viewed,
    edited,
    editor,
    view: ({ id, title }: { id: string; title: string }) => (viewed.value = { id, title }),
    edit(id: string) {
      viewed.value = null
      edited.value = id
    },
  }
}

export type SessionCards = ReturnType<typeof useSessionCards>
