import { nextTick, shallowRef, type ShallowRef } from 'vue'
import { waitForRenderedContent } from '@/document/render/waitForRenderedContent'
import type { CardBundle } from '@/document/types'

/** One picture to draw, as the native renderer hands it to the page. */
export interface ThumbnailJob {
  token: string
  bundle: CardBundle
  width: number
  height: number
  cover: boolean
}

/** Takes the renderer's jobs and tells it when the card is drawn. Only the latest job is answered. */
export function listenForJobs(post: (message: object) => void): ShallowRef<ThumbnailJob | undefined> {
  const job = shallowRef<ThumbnailJob>()
  window.addEventListener('sorvela-thumbnail', async (event) => {
    const current = (event as CustomEvent<ThumbnailJob | undefined>).detail
    if (!current) return
    job.value = current
    await nextTick()
    const ready = await waitForRenderedContent(document.querySelector('main')!).then(
      () => true,
      () => false,
    )
    if (job.value === current) post({ token: current.token, ready })
  })
  return job
}
