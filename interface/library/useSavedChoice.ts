import { computed, ref, watch } from 'vue'

/** A view setting that outlives the window. A changed key, as of another deck, brings that key's own choice. */
export function useSavedChoice<Choice extends string>(key: () => string, choices: readonly Choice[], initial: Choice) {
  const read = () => {
    try {
      return choices.find((choice) => choice === localStorage.getItem(key())) ?? initial
    } catch {
      return initial
    }
  }
  const chosen = ref(read())
  watch(key, () => (chosen.value = read()))
  return computed<Choice>({
    get: () => chosen.value as Choice,
    set(choice) {
      chosen.value = choice
      try {
        localStorage.setItem(key(), choice)
      } catch {
        // The choice then lasts until the window closes.
      }
    },
  })
}

export type TileSize = 'small' | 'medium' | 'large'
export const TILE_SIZES = ['small', 'medium', 'large'] as const
export type MaterialLayout = 'vertical' | 'table'
export type CardLayout = 'vertical' | 'horizontal' | 'table'
export const CARD_LAYOUTS = ['vertical', 'horizontal', 'table'] as const
export const cardLayoutLabels: Record<CardLayout, string> = {
  vertical: 'Вертикально',
  horizontal: 'Горизонтально',
  table: 'Таблица',
}
