import { extractCardLinks } from '@/document/references'
import type { CardBundle } from '@/document/types'
import type { CardVersions, EditorGateway } from '@/material/types'
import { numberQuizzes } from './assessments'
import { editable, savable } from './cardForms'
import { releaseLostContexts } from './editorHistory'

/** What opening and saving put right is nobody's change, and the links only follow from the texts. */
const comparable = (bundle: CardBundle): CardBundle => ({
  ...savable(editable(bundle)),
  links: [],
  meta: { ...bundle.meta, tags: bundle.meta.tags ?? [] },
})

/** Has the library merge the versions, and makes a card of its answer that the editor can go on with. */
export async function mergeWork(gateway: Pick<EditorGateway, 'mergeCard'>, { opened, written, newer }: CardVersions) {
  const { bundle: merged, parts } = await gateway.mergeCard({
    opened: comparable(opened),
    written: comparable(written),
    newer: comparable(newer),
  })
  const own = written.assets.filter(
    ({ id, file, url }) => (file || url) && !newer.assets.some((each) => each.id === id),
  )
  const assets = [...newer.assets, ...own]
  // A draft only names stored pictures: one that was removed elsewhere meanwhile is nowhere any more.
  const nodes = merged.document.nodes.filter(
    (node) => node.type !== 'image' || assets.some(({ id }) => id === node.assetId),
  )
  const document = { ...merged.document, nodes }
  const bundle: CardBundle = { ...merged, assets, document, links: extractCardLinks(document) }
  if (parts.some(({ kind }) => kind === 'quizzes')) numberQuizzes(bundle)
  releaseLostContexts(bundle)
  return { bundle, parts }
}
