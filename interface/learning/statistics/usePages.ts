import { ref, shallowRef } from 'vue'
import { errorText } from '@/shared/errors'

interface Page<Item> {
  items: Item[]
  nextCursor: string | null
}

/** A list that grows page by page. An answer for an earlier question is dropped. */
export function usePages<Answer extends Page<unknown>>(
  read: (cursor: string | null) => Promise<Answer>,
  fallback: string,
) {
  type Item = Answer['items'][number]
  const items = shallowRef<Item[]>([])
  const answer = shallowRef<Answer>()
  const loading = ref(false)
  const error = ref('')
  let generation = 0

  async function load(cursor: string | null = null) {
    const mine = ++generation
    loading.value = true
    error.value = ''
    try {
      const page = await read(cursor)
      if (mine !== generation) return
      answer.value = page
      items.value = cursor ? [...items.value, ...page.items] : page.items
    } catch (failure) {
      if (mine === generation) error.value = errorText(failure, fallback)
    } finally {
      if (mine === generation) loading.value = false
    }
  }
  return {
    items,
    answer,
    loading,
    error,
    load: () => load(),
    more: () => answer.value?.nextCursor && load(answer.value.nextCursor),
  }
}

/** A list of any rows, for what only frames it. */
export type Pages = Pick<
  ReturnType<typeof usePages<Page<unknown>>>,
  'items' | 'answer' | 'loading' | 'error' | 'load' | 'more'
>
