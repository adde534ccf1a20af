import type { CardBundle, CardDocument, CardNode } from '@/document/types'

/**
 * Bundles are never changed in place. An edit runs on a draft, and every part that came out equal keeps its old
 * object: undo copies are references, unchanged blocks don't render again, and images (megabytes of data URLs) are
 * shared by every copy instead of being compared or cloned.
 */
export function editBundle(bundle: CardBundle, change: (draft: CardBundle) => void): CardBundle {
  const draft = draftOf(bundle)
  change(draft)
  return reuseParts(bundle, draft)
}

function draftOf({ assets, ...rest }: CardBundle): CardBundle {
  return { ...clone(rest), assets: assets.map((asset) => ({ ...asset })) }
}

/** Plain JSON data only: bundles without their assets, documents, blocks. */
export const clone = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value

/** `next` with every part that equals its counterpart in `previous` replaced by that very object. */
export function reuseParts(previous: CardBundle, next: CardBundle): CardBundle {
  const assets = reuseAssets(previous, next)
  const document = reuseDocument(previous.document, next.document)
  const { assets: _oldAssets, document: _oldDocument, ...oldRest } = previous
  const { assets: _newAssets, document: _newDocument, ...newRest } = next
  if (assets === previous.assets && document === previous.document && sameJson(oldRest, newRest)) return previous
  const result = { ...next, assets, document }
  for (const key of ['recallItems', 'quizzes', 'links', 'meta', 'assignment'] as const) {
    if (sameJson(previous[key], next[key])) Object.assign(result, { [key]: previous[key] })
  }
  return result
}

function reuseAssets(previous: CardBundle, next: CardBundle) {
  const known = new Map(previous.assets.map((asset) => [asset.id, asset]))
  const assets = next.assets.map((asset) => {
    const old = known.get(asset.id)
    return old && sameFields(old, asset) ? old : asset
  })
  return sameItems(previous.assets, assets) ? previous.assets : assets
}

function reuseDocument(previous: CardDocument, next: CardDocument): CardDocument {
  const known = new Map(previous.nodes.map((node) => [node.id, node]))
  const nodes = next.nodes.map((node) => {
    const old = known.get(node.id)
    return old && nodeJson(old) === JSON.stringify(node) ? old : node
  })
  const sameNodes = sameItems(previous.nodes, nodes)
  const { nodes: _oldNodes, ...oldRest } = previous
  const { nodes: _newNodes, ...newRest } = next
  if (sameNodes && sameJson(oldRest, newRest)) return previous
  return { ...next, nodes: sameNodes ? previous.nodes : nodes }
}

const jsonOfNode = new WeakMap<CardNode, string>()

/** Blocks are immutable once they are in a bundle, so their text form is written once. */
function nodeJson(node: CardNode): string {
  let json = jsonOfNode.get(node)
  if (json === undefined) jsonOfNode.set(node, (json = JSON.stringify(node)))
  return json
}

const sameJson = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)

const sameItems = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((item, index) => item === b[index])

function sameFields(a: object, b: object): boolean {
  const left = Object.entries(a)
  const right = b as Record<string, unknown>
  return left.length === Object.keys(b).length && left.every(([key, value]) => right[key] === value)
}
