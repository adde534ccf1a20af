import { computed, ref, watch, type Ref } from 'vue'
import { useProfile } from '@/profile/profile'

/** The way back to a program from its decks and tests; none while there is no program. */
export function useProgramCrumb(program: Ref<string | null | undefined>) {
  const { programs } = useProfile().library
  const title = ref('')
  watch(
    program,
    async (id) => {
      const view = id && (await programs.read(id).catch(() => null))
      title.value = view ? view.program.title : ''
    },
    { immediate: true },
  )
  return computed(() =>
    program.value
      ? [
          {
            label: title.value || 'Учебная программа',
            to: { name: 'library.program', params: { participationId: program.value } },
          },
        ]
      : [],
  )
}
