import { closeness } from './candidateCheck'
import { keptContent, straightened } from './localCorrection'
import { marginsOf, pageCells, panelInset } from './surface'
import type { Candidate, LayoutBlock, LayoutInput, Placed, Sample } from './types'

/**
 * The card with its diagrams as high as their pictures are at the width they have: every column keeps its place and is
 * closed up, so that the room between blocks goes to the diagrams. They share what there is when it isn't enough.
 */
export function reflowDiagrams(
  card: LayoutInput,
  gap: number,
  sampleOf: (block: LayoutBlock, w: number) => Sample | undefined,
): Candidate | undefined {
  const input = straightened(card)
  const { orientation } = input
  // A heading is read first, even when a line stands above it.
  const blocks = input.blocks.toSorted((a, b) => a.source.y - b.source.y)
  if (input.composed || input.deliberate || blocks.some(({ locked }) => locked)) return undefined
  const margins = marginsOf(input)
  const { rows } = pageCells(orientation)
  const bottomFor = ({ panel }: LayoutBlock) => rows - (panel ? margins.backing : margins.content)

  const measured = new Map<string, { content: ReturnType<typeof keptContent>; sample: Sample }>()
  for (const block of blocks) {
    if (block.rigid) continue
    const content = keptContent(input, block)
    const sample = sampleOf(block, content.w)
    if (!sample?.fits) return undefined
    measured.set(block.id, { content, sample })
  }

  /** `share` of the way from the least height of the diagrams to the most they can use. */
  const attempt = (share: number): Map<string, Placed> | undefined => {
    const places = new Map<string, Placed>()
    for (const block of blocks) {
      const { source, panel } = block
      const inset = panel ? panelInset : 0
      const own = measured.get(block.id)
      let box = source
      if (own) {
        const { content, sample } = own
        const h = sample.h + (block.type === 'diagram' ? Math.floor((sample.mostH - sample.h) * share) : 0)
        box = { x: content.x - inset, y: 0, w: content.w + 2 * inset, h: h + 2 * inset }
      }
      const top = panel ? margins.backing : margins.content
      const above = [...places.values()].filter(({ box: other }) =>
        closeness({ ...other, y: 0, h: 1 }, { ...box, y: 0, h: 1 }, gap),
      )
      const y = Math.max(top, ...above.map(({ box: other }) => other.y + other.h + gap))
      // Parts of a rigid block may be unable to leave their lines of the grid.
      box = { ...box, y: own ? y : source.y + Math.ceil(y - source.y - 0.001) }
      if (box.y + box.h > bottomFor(block) + 0.001) return undefined
      places.set(block.id, { box, sample: own?.sample })
    }
    return places
  }
  for (const share of [1, 0.8, 0.6, 0.4, 0.2, 0]) {
    const places = attempt(share)
    if (places) return { recipe: 'reflow', orientation, gap, places }
  }
  return undefined
}
