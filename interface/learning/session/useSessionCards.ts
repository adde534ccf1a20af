import { shallowRef } from 'vue'

/** Which card stands open over the session. */
export function useSessionCards() {
  const viewed = shallowRef<{ id: string; title: string } | null>(null)
  const edited = shallowRef<string | null>(null)
  return {
    viewed,
    edited,
    view: ({ id, title }: { id: string; title: string }) => (viewed.value = { id, title }),
    edit(id: string) {
      viewed.value = null
      edited.value = id
    },
  }
}

export type SessionCards = ReturnType<typeof useSessionCards>
