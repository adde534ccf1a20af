import type { LocationQueryRaw } from 'vue-router'
import { useProfile } from '@/profile/profile'

/** The screens of a deck. Only its program knows a program's deck, so their addresses name it. */
export function useDeckPlaces() {
  const { programId } = useProfile().library
  return {
    page: (deckId: string, query: LocationQueryRaw = {}) => ({
      name: 'deck',
      params: { deckId },
      query: { ...query, programParticipationId: programId },
    }),
    /** What the addresses of study, tests and reviews have to say for it. */
    learning: { materialProgramId: programId },
  }
}
