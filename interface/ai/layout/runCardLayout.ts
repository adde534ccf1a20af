import { gridCell } from '@/document/page'
import type { CardBundle, CardDocument } from '@/document/types'
import { checkLayoutCandidate } from './candidateCheck'
import { buildLayoutInput, sourceCandidate } from './layoutInput'
import { materialize } from './materialize'
import { Measurements, type Question } from './measurement'
import { observe, type Observation } from './observation'
import { lanesOf, place, type SampleOf } from './placement'
import { recipesFor } from './recipes'
import { leastLabelPixels } from './surface'
import type { Candidate, LayoutInput, Problem } from './types'

const gaps = [2, 1]
const mostRecipes = 48
/** Whole cards drawn to see whether an arrangement holds what its numbers promise. */
const mostFinalists = 3

export const nothingFound = 'Не удалось подобрать проверенное оформление в пределах автоматического поиска.'

export interface CardLayout {
  version: 2
  status: 'fitted' | 'unchanged' | 'fast_search_stopped' | 'render_error'
  /** The card in its new arrangement, drawn and found good. */
  document: CardDocument | null
  message: string | null
}

interface Options {
  orientation?: 'auto' | 'preserve'
  signal?: AbortSignal
}

/** What an arrangement looks like once it is drawn. */
export function renderedProblems(
  { document }: Pick<CardBundle, 'document'>,
  input: LayoutInput,
  candidate: Candidate,
  seen: Observation,
): Problem[] {
  const problems = checkLayoutCandidate(input, candidate)
  const nodes = new Map(document.nodes.map((node) => [node.id, node]))
  const least = leastLabelPixels(candidate.orientation)
  for (const { id: block, nodeIds } of input.blocks) {
    for (const id of nodeIds) {
      if (!seen.ready || !seen.drawn.has(id)) problems.push({ code: 'native_not_ready', blocks: [block], deficit: 1 })
      if (seen.overflowing.has(id)) problems.push({ code: 'content_overflow', blocks: [block], deficit: 1 })
      const node = nodes.get(id)!
      const ink = seen.diagrams.get(id)
      if (node.type !== 'diagram' || !ink || node.style.scale === 'original') continue
      const scale = Math.min((node.w * gridCell) / ink.width, (node.h * gridCell) / ink.height)
      const missing = Number.isFinite(ink.label) ? least - ink.label * scale : 0
      if (missing > 0.5) problems.push({ code: 'diagram_labels_too_small', blocks: [block], deficit: missing })
    }
  }
  return problems
}

/** Smaller is better, the first difference decides. */
function scoreOf(input: LayoutInput, { orientation, places }: Candidate): number[] {
  const height = (type: string) =>
    input.blocks.reduce((sum, block) => sum + (block.type === type ? places.get(block.id)!.box.h : 0), 0)
  const moved = input.blocks.reduce((sum, { id, source }) => {
    const { box } = places.get(id)!
    return sum + Math.abs(box.x - source.x) + Math.abs(box.y - source.y)
  }, 0)
  return [orientation === input.orientation ? 0 : 1, height('table'), height('text'), moved]
}

function byScore(a: number[], b: number[]): number {
  const index = a.findIndex((value, at) => Math.abs(value - b[at]!) > 0.01)
  return index < 0 ? 0 : a[index]! - b[index]!
}

/** Looks for an arrangement of the card's blocks that fits its page and can be read. The card itself stays as it is. */
export async function runCardLayout(bundle: CardBundle, { orientation, signal }: Options = {}): Promise<CardLayout> {
  const input = buildLayoutInput(bundle, { orientation })
  const answer = (status: CardLayout['status'], document: CardDocument | null = null): CardLayout => ({
    version: 2,
    status,
    document,
    message: document || status === 'unchanged' ? null : nothingFound,
  })
  const original = await observe(bundle, signal)
  if (!original.ready || original.broken.size) return answer('render_error')
  if (gaps.some((gap) => !renderedProblems(bundle, input, sourceCandidate(input, gap), original).length)) {
    return answer('unchanged')
  }

  const nodes = new Map(bundle.document.nodes.map((node) => [node.id, node]))
  const contentOf = (block: LayoutInput['blocks'][number]) => nodes.get(block.panel?.contentId ?? block.nodeIds[0]!)!
  const measurements = new Measurements(original, signal)
  const sampleOf: SampleOf = (block, w, recipe) =>
    measurements.get({ node: contentOf(block), w }, leastLabelPixels(recipe.orientation))
  const recipes = recipesFor(input).slice(0, mostRecipes)

  for (const gap of gaps) {
    const questions: Question[] = recipes.flatMap((recipe) =>
      recipe.bands.flatMap((band) =>
        (lanesOf(recipe, band, gap) ?? []).flatMap(({ w, blocks }) =>
          blocks.filter(({ rigid, locked }) => !rigid && !locked).map((block) => ({ node: contentOf(block), w })),
        ),
      ),
    )
    await measurements.prepare(questions)
    const finalists = recipes
      .flatMap((recipe) => place(input, recipe, gap, sampleOf) ?? [])
      .filter((candidate) => !checkLayoutCandidate(input, candidate).length)
      .map((candidate) => ({ candidate, score: scoreOf(input, candidate) }))
      .sort((a, b) => byScore(a.score, b.score))
      .slice(0, mostFinalists)
    for (const { candidate } of finalists) {
      const document = materialize(bundle.document, input, candidate)
      const seen = await observe({ ...bundle, document }, signal)
      if (!renderedProblems({ document }, input, candidate, seen).length) return answer('fitted', document)
    }
  }
  return answer('fast_search_stopped')
}
