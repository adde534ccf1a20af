import type { CardDocument } from '@/document/types'
import { closeness } from './candidateCheck'
import { marginsOf, pageCells, panelInset } from './surface'
import type { Candidate, LayoutInput, Problem } from './types'

/** Pixels that a word has to gain before anybody sees it. */
const leastGain = 0.05

/** Gives diagrams the free room below and above them, as far as it makes their words larger. */
export function growDiagrams(input: LayoutInput, candidate: Candidate): Candidate | undefined {
  const { gap, orientation } = candidate
  const places = new Map(candidate.places)
  const bottom = pageCells(orientation).rows - marginsOf(input).content
  const top = marginsOf(input).content
  let grew = false
  for (const { id, type, rigid, locked } of input.blocks) {
    const place = places.get(id)!
    if (type !== 'diagram' || rigid || locked || !place.sample) continue
    let { box } = place
    const wanted = place.sample.mostH
    // A lead's panel may be higher than its words: that room is better used here.
    for (const { id: other, lead, panel } of input.blocks) {
      const { box: above, sample } = places.get(other)!
      if (!lead || !panel || !sample || box.h >= wanted || above.y + above.h > box.y) continue
      const h = Math.min(above.h, sample.h + 2 * panelInset)
      places.set(other, { sample, box: { ...above, h } })
    }
    const isFree = ({ y, h }: typeof box) =>
      y >= top &&
      y + h <= bottom &&
      input.blocks.every((other) => other.id === id || !closeness(places.get(other.id)!.box, { ...box, y, h }, gap))
    for (const up of [0, 1]) {
      while (box.h < wanted) {
        const larger = { ...box, y: box.y - up, h: box.h + 1 }
        if (!isFree(larger)) break
        box = larger
        grew = true
      }
    }
    places.set(id, { ...place, box })
  }
  return grew ? { ...candidate, recipe: 'grown', places } : undefined
}

export const isSmallLabel = ({ code }: Problem) => code === 'diagram_labels_too_small'

/** The pixels that diagrams' words lack. */
export const labelsMissing = (problems: readonly Problem[]) =>
  problems.filter(isSmallLabel).reduce((sum, { deficit }) => sum + deficit, 0)

/** Whether nothing but small words is left to complain about, none of them smaller than before and some larger. */
export function labelsGrew(before: readonly Problem[], after: readonly Problem[]): boolean {
  const missing = (problems: readonly Problem[], id: string) =>
    problems.find((problem) => isSmallLabel(problem) && problem.blocks[0] === id)?.deficit ?? 0
  const ids = [...new Set([...before, ...after].filter(isSmallLabel).map(({ blocks }) => blocks[0]!))]
  const gains = ids.map((id) => missing(before, id) - missing(after, id))
  return after.every(isSmallLabel) && gains.every((gain) => gain > -0.01) && gains.some((gain) => gain >= leastGain)
}

const flowchart = /^\s*(?:---\n[\s\S]*?\n---\s*|%%.*\n\s*)*(?:flowchart|graph)(?![\w-])/

export const isFlowchart = (source: string) => flowchart.test(source)

/** The card with its flowcharts drawn closer together: their words become larger in the same room. */
export function withCompactFlowcharts(document: CardDocument, small: ReadonlySet<string>): CardDocument | undefined {
  let changed = false
  const nodes = document.nodes.map((node) => {
    if (node.type !== 'diagram' || !small.has(node.id) || node.locked || node.style.layoutProfile) return node
    if (!isFlowchart(node.content.source)) return node
    changed = true
    return { ...node, style: { ...node.style, layoutProfile: 'compact-flowchart' as const } }
  })
  return changed ? { ...document, nodes } : undefined
}
