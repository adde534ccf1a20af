import { computed } from 'vue'
import { narrowScreen } from '@/shared/sidebar'
import { useMediaQuery } from '@/shared/useMediaQuery'
import { useUiStore } from '@/shared/ui'

/** One size for the cards and questions of every session; phones begin with the large one. */
export function useViewportMode() {
  const ui = useUiStore()
  const phone = useMediaQuery(narrowScreen)
  const expanded = computed(() => ui.learningViewportExpanded ?? phone.value)
  const toggle = () => (ui.learningViewportExpanded = !expanded.value)
  return {
    expanded,
    phone,
    toggle,
    mode: computed<'fit-screen' | 'standard'>(() => (expanded.value ? 'fit-screen' : 'standard')),
  }
}
