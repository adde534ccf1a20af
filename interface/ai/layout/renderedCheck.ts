import { gridCell } from '@/document/page'
import type { CardBundle, CardDocument, CardNode } from '@/document/types'
import { pageBox } from '@/editor/model/blockGeometry'
import { checkLayoutCandidate, closeness } from './candidateCheck'
import { isHeaped } from './figures'
import type { DiagramInk, Observation } from './observation'
import { leastLabelPixels } from './surface'
import type { Candidate, LayoutInput, Problem } from './types'

/** How much larger than its own pixels a diagram is drawn in its block. */
export const scaleOf = ({ w, h }: Pick<CardNode, 'w' | 'h'>, ink: DiagramInk) =>
  Math.min((w * gridCell) / ink.width, (h * gridCell) / ink.height)

/** Blocks of a composed card may reach over each other, as long as the words of none are touched. */
function coveredWords({ nodes }: CardDocument, { blocks }: LayoutInput, { texts }: Observation): Problem[] {
  const blockOf = ({ id }: CardNode) => blocks.find(({ nodeIds }) => nodeIds.includes(id))?.id
  const inked = nodes
    .filter((node) => !['shape', 'image', 'drawing'].includes(node.type))
    .map((node) => ({
      block: blockOf(node),
      box: { ...pageBox(node), h: Math.min(node.h, texts.get(node.id) ?? node.h) },
    }))
  return inked.flatMap((a, index) =>
    inked.slice(index + 1).flatMap((b): Problem[] => {
      if (!a.block || !b.block || a.block === b.block) return []
      const missing = closeness(a.box, b.box, 0)
      return missing
        ? [{ code: 'protected_regions_overlap', blocks: [a.block, b.block], deficit: missing * gridCell }]
        : []
    }),
  )
}

/** What is wrong with an arrangement once it is drawn. */
export function renderedProblems(
  { document }: Pick<CardBundle, 'document'>,
  input: LayoutInput,
  candidate: Candidate,
  seen: Observation,
): Problem[] {
  const places = new Map(candidate.places)
  for (const { id, type, nodeIds } of input.blocks) {
    const place = places.get(id)
    if (type === 'diagram' && place) places.set(id, { ...place, region: seen.diagrams.get(nodeIds[0]!)?.region })
  }
  const problems = checkLayoutCandidate(input, { ...candidate, places })
  if (input.composed) problems.push(...coveredWords(document, input, seen))
  for (const { nodeIds, pixels } of seen.crowdedWords) {
    const group = input.blocks.find((block) => nodeIds.every((id) => block.nodeIds.includes(id)))
    if (group) problems.push({ code: 'group_internal_overlap', blocks: [group.id], deficit: pixels })
  }
  const nodes = new Map(document.nodes.map((node) => [node.id, node]))
  const least = leastLabelPixels(candidate.orientation)
  for (const { id: block, nodeIds } of input.blocks) {
    const report = (code: Problem['code'], deficit = gridCell) => problems.push({ code, blocks: [block], deficit })
    const isMarked = input.figures.some((figure) => figure.ink.length && figure.nodeIds.includes(nodeIds[0]!))
    if (isMarked && isHeaped(nodeIds.map((id) => nodes.get(id)!))) report('group_internal_overlap')
    for (const id of nodeIds) {
      if (!seen.ready) report('native_not_ready')
      else if (!seen.drawn.has(id)) report('native_node_coverage')
      const node = nodes.get(id)!
      const ink = seen.diagrams.get(id)
      const excess = seen.overflowing.get(id)
      // A diagram that fills its block is only "too small": its words tell how much.
      const isScaled = node.type === 'diagram' && node.style.scale !== 'original' && Number.isFinite(ink?.label)
      if (excess && !isScaled) report(excess.code, excess.pixels)
      if (node.type !== 'diagram' || !ink) continue
      if (node.style.layoutProfile && ink.crowded) report('diagram_labels_overlap')
      if (node.style.scale === 'original') continue
      const missing = Number.isFinite(ink.label) ? least - ink.label * scaleOf(node, ink) : 0
      if (missing > 0.5) report('diagram_labels_too_small', missing)
    }
  }
  return problems
}
