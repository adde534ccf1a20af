import { parseFragment } from '@/document/richText'
import type { CardDocument } from '@/document/types'
import type { Source } from './cardSearch'
import type { TextStructureSize } from './report'
import { prepareTextStructure } from './textStructure'

function sizeOf({ nodes }: CardDocument): TextStructureSize {
  const size = { plannedParagraphs: 0, plannedLists: 0 }
  for (const node of nodes) {
    if (node.type !== 'text') continue
    const fragment = parseFragment(node.content.html)
    size.plannedParagraphs += fragment.querySelectorAll('p').length
    size.plannedLists += fragment.querySelectorAll('ul, ol').length
  }
  return size
}

/** How many paragraphs and lists `next` has more. */
export function addedStructure(before: CardDocument, next: CardDocument): TextStructureSize {
  const [old, now] = [sizeOf(before), sizeOf(next)]
  return {
    plannedParagraphs: Math.max(0, now.plannedParagraphs - old.plannedParagraphs),
    plannedLists: Math.max(0, now.plannedLists - old.plannedLists),
  }
}

const weightOf = ({ plannedParagraphs, plannedLists }: TextStructureSize) => plannedParagraphs + 2 * plannedLists

/** The forms that a card's texts may have, the best structured first; the last is the card as it is. */
export function textSources(document: CardDocument): Source[] {
  const full = prepareTextStructure(document)
  if (!full) return [{ representation: 'original', document, debt: 0 }]
  const debt = (form: CardDocument) => weightOf(addedStructure(form, full))
  const lists = prepareTextStructure(document, 'lists')
  const original: Source = { representation: 'original', document, debt: weightOf(addedStructure(document, full)) }
  const structured: Source = { representation: 'structured', document: full, debt: 0 }
  if (!lists || !debt(lists)) return [structured, original]
  return [structured, { representation: 'structured-lists', document: lists, debt: debt(lists) }, original]
}

/** The same texts without their new structure where it found no room. */
export function withoutStructure(
  source: Source,
  original: CardDocument,
  crowded: ReadonlySet<string>,
): Source | undefined {
  const old = new Map(original.nodes.map((node) => [node.id, node]))
  const nodes = source.document.nodes.map((node) => (crowded.has(node.id) ? old.get(node.id)! : node))
  const document = { ...source.document, nodes }
  const debt = weightOf(addedStructure(document, source.document))
  const isLeft = nodes.some((node) => node !== old.get(node.id))
  return isLeft && debt ? { representation: 'structured-partly', document, debt: source.debt + debt } : undefined
}
