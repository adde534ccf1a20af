import { gridCell } from '@/document/page'
import type { CardBundle, CardDocument, CardNode, Orientation } from '@/document/types'
import { checkLayoutCandidate } from './candidateCheck'
import { growDiagrams, isSmallLabel, labelsGrew, withCompactFlowcharts } from './diagramGrowth'
import { compareEvidence } from './evidence'
import { buildLayoutInput, sourceCandidate } from './layoutInput'
import { correctLocally, keptContent } from './localCorrection'
import { materialize } from './materialize'
import { Measurements, type Question } from './measurement'
import { observe, type DiagramInk, type Observation } from './observation'
import { lanesOf, place } from './placement'
import { refine, type Drawn } from './refinement'
import { recipesFor } from './recipes'
import { leastLabelPixels } from './surface'
import { prepareTextSplits } from './textSplits'
import { prepareTextStructure } from './textStructure'
import type { Candidate, LayoutBlock, LayoutInput, Problem } from './types'

const mostRecipes = 48
/** Whole cards drawn to see whether an arrangement holds what its numbers promise. */
const mostFinalists = 3
/** Milliseconds after which no other arrangement is begun. */
const mostWork = 12_000

/** A better place for texts is only looked for with this much time left. */
const leastRefinement = 350

export const nothingFound = 'Не удалось подобрать проверенное оформление в пределах автоматического поиска.'

const brokenDiagram = 'Диаграмма Mermaid содержит ошибку.'
const notDrawn = 'Не удалось отобразить содержимое карточки. Проверьте формулы, схемы и изображения.'

export interface CardLayout {
  version: 2
  status: 'fitted' | 'unchanged' | 'fast_search_stopped' | 'render_error'
  /** The card in its new arrangement, drawn and found good. */
  document: CardDocument | null
  /** Not good yet, but better than the card in every respect. */
  partialDocument: CardDocument | null
  remainingProblems: number
  message: string | null
}

interface Options {
  orientation?: 'auto' | 'preserve'
  signal?: AbortSignal
}

const scaleOf = ({ w, h }: CardNode, ink: DiagramInk) =>
  Math.min((w * gridCell) / ink.width, (h * gridCell) / ink.height)

/** What an arrangement looks like once it is drawn. */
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
  const nodes = new Map(document.nodes.map((node) => [node.id, node]))
  const least = leastLabelPixels(candidate.orientation)
  for (const { id: block, nodeIds } of input.blocks) {
    for (const id of nodeIds) {
      if (!seen.ready || !seen.drawn.has(id)) problems.push({ code: 'native_not_ready', blocks: [block], deficit: 1 })
      if (seen.overflowing.has(id)) problems.push({ code: 'content_overflow', blocks: [block], deficit: 1 })
      const node = nodes.get(id)!
      const ink = seen.diagrams.get(id)
      if (node.type === 'diagram' && node.style.layoutProfile && ink?.crowded) {
        problems.push({ code: 'diagram_labels_overlap', blocks: [block], deficit: 1 })
      }
      if (node.type !== 'diagram' || !ink || node.style.scale === 'original') continue
      const missing = Number.isFinite(ink.label) ? least - ink.label * scaleOf(node, ink) : 0
      if (missing > 0.5) problems.push({ code: 'diagram_labels_too_small', blocks: [block], deficit: missing })
    }
  }
  return problems
}

const zOf = ({ nodes }: CardDocument, { blocks }: LayoutInput, block: string) => {
  const id = blocks.find((each) => each.id === block)!.nodeIds[0]
  return nodes.find((node) => node.id === id)!.z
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

interface Phase {
  gap: number
  /** Texts may break their words otherwise when that makes them shorter. */
  rewraps?: boolean
  /** Diagrams that no page has room enough for may stay as small as they are. */
  keepsSmallLabels?: boolean
}

const phases: Phase[] = [{ gap: 2 }, { gap: 1 }, { gap: 1, rewraps: true }, { gap: 1, keepsSmallLabels: true }]

/**
 * Looks for an arrangement of the card's blocks that fits its page and can be read, with long paragraphs in parts where
 * there is room for that. The card itself stays as it is.
 */
export async function runCardLayout(bundle: CardBundle, options: Options = {}): Promise<CardLayout> {
  const input = buildLayoutInput(bundle, options)
  const deadline = performance.now() + mostWork
  if (input.composed) return arrangeBlocks(bundle, options, deadline)
  const changed = async (document: CardDocument): Promise<CardLayout | undefined> => {
    const kept = { ...options, orientation: 'preserve' } as const
    const found = await arrangeBlocks({ ...bundle, document }, kept, deadline, phases.slice(0, 2))
    if (found.status === 'unchanged') return { ...found, status: 'fitted', document }
    return found.document ? found : undefined
  }
  const structured = prepareTextStructure(bundle.document)
  const better = structured && (await changed(structured))
  if (better) return better

  const own = await arrangeBlocks(bundle, options, deadline, phases.slice(0, -1))
  if (own.status !== 'fast_search_stopped') return own
  const source = { ...bundle, document: structured ?? bundle.document }
  const seen = await observe(bundle, options.signal)
  const small = renderedProblems(bundle, input, sourceCandidate(input, 1), seen).filter(isSmallLabel)
  const smallNodes = new Set(
    input.blocks.flatMap(({ id, nodeIds }) => (small.some(({ blocks }) => blocks[0] === id) ? nodeIds : [])),
  )
  const compact = withCompactFlowcharts(bundle.document, smallNodes)
  for (const document of [...(compact ? [compact] : []), ...prepareTextSplits(source, input)]) {
    if (performance.now() > deadline) break
    const found = await changed(document)
    if (found) return found
  }
  const last = await arrangeBlocks(bundle, options, deadline, phases.slice(-1))
  return last.document || !own.partialDocument ? last : own
}

async function arrangeBlocks(
  bundle: CardBundle,
  { orientation, signal }: Options,
  deadline: number,
  tried = phases,
): Promise<CardLayout> {
  const input = buildLayoutInput(bundle, { orientation })
  const answer = (status: CardLayout['status'], found: Partial<CardLayout> = {}): CardLayout => ({
    version: 2,
    status,
    document: null,
    partialDocument: null,
    remainingProblems: 0,
    message: found.document || found.partialDocument || status === 'unchanged' ? null : nothingFound,
    ...found,
  })
  const original = await observe(bundle, signal)
  if (!original.ready || original.broken.size) {
    const diagram = bundle.document.nodes.some(({ id, type }) => type === 'diagram' && original.broken.has(id))
    return answer('render_error', { message: diagram ? brokenDiagram : notDrawn })
  }
  const faultsAt = (gap: number) => renderedProblems(bundle, input, sourceCandidate(input, gap), original)
  const faults = faultsAt(input.composed ? 0 : 1)
  if (!faults.length || !faultsAt(2).length) return answer('unchanged')

  const nodes = new Map(bundle.document.nodes.map((node) => [node.id, node]))
  const contentOf = (block: LayoutBlock) => nodes.get(block.panel?.contentId ?? block.nodeIds[0]!)!
  const measurements = new Measurements(original, signal)
  const recipes = (input.composed ? [] : recipesFor(input)).slice(0, mostRecipes)
  const resizable = ({ rigid, locked }: LayoutBlock) => !rigid && !locked
  const kept = input.blocks
    .filter(resizable)
    .map((block) => ({ node: contentOf(block), w: keptContent(input, block).w }))
  let partial: Partial<CardLayout> | undefined

  /** The arrangement with texts in the room that the pictures of diagrams leave free, if it is as good when it is drawn. */
  async function refined(candidate: Candidate, document: CardDocument, seen: Observation) {
    const diagrams = new Map<string, Drawn>()
    for (const block of input.blocks.filter(({ type }) => type === 'diagram').filter(resizable)) {
      const node = document.nodes.find(({ id }) => id === block.nodeIds[0])!
      const ink = seen.diagrams.get(node.id)
      if (node.type !== 'diagram' || node.style.scale !== 'fit' || node.style.align !== 'center' || !ink?.region)
        continue
      const spare = (node.w - (ink.width * scaleOf(node, ink)) / gridCell) / 2
      diagrams.set(block.id, { region: ink.region, spare })
    }
    const better = await refine(input, candidate, diagrams, async (block, w) => {
      const question = { node: contentOf(block), w }
      await measurements.prepare([question])
      return measurements.get(question, 0)
    })
    if (!better) return undefined
    const result = materialize(bundle.document, input, better)
    // Whoever clicks a text that reaches into a diagram's box means the text.
    const top = Math.max(...[...diagrams.keys()].map((id) => zOf(result, input, id)))
    for (const { id, type, nodeIds } of input.blocks) {
      const node = result.nodes.find((each) => each.id === nodeIds[0])!
      const isWider = better.places.get(id)!.box.w > candidate.places.get(id)!.box.w
      if (type === 'text' && isWider && node.z <= top) node.z = top + 1
    }
    const problems = renderedProblems(
      { document: result },
      input,
      better,
      await observe({ ...bundle, document: result }, signal),
    )
    return problems.length ? undefined : result
  }

  for (const { gap, rewraps, keepsSmallLabels } of input.composed ? [{ gap: 0 } as Phase] : tried) {
    if (performance.now() > deadline) break
    const labelOf = (node: CardNode, page: Orientation) => {
      const ink = original.diagrams.get(node.id)
      const least = leastLabelPixels(page)
      return keepsSmallLabels && ink ? Math.min(least, ink.label * scaleOf(node, ink)) : least
    }
    const sampleOf = (block: LayoutBlock, w: number, page: Orientation) => {
      const node = contentOf(block)
      return measurements.get({ node, w }, labelOf(node, page))
    }
    const questions: Question[] = recipes.flatMap((recipe) =>
      recipe.bands.flatMap((band) =>
        (lanesOf(recipe, band, gap) ?? []).flatMap(({ w, blocks }) =>
          blocks.filter(resizable).map((block) => ({ node: contentOf(block), w })),
        ),
      ),
    )
    await measurements.prepare([...kept, ...questions], rewraps)
    const corrected = correctLocally(input, gap, (block, w) => sampleOf(block, w, input.orientation))
    const grown = keepsSmallLabels && corrected && growDiagrams(input, corrected)
    const found = recipes
      .flatMap((recipe) => place(input, recipe, gap, (block, w) => sampleOf(block, w, recipe.orientation)) ?? [])
      .map((candidate) => ({ candidate, score: scoreOf(input, candidate) }))
      .sort((a, b) => byScore(a.score, b.score))
    // An author's own arrangement is worth more than any other.
    const finalists = [
      ...(grown ? [grown] : []),
      ...(corrected ? [corrected] : []),
      ...found.map(({ candidate }) => candidate),
    ]
      .filter((candidate) => !checkLayoutCandidate(input, candidate).length)
      .slice(0, mostFinalists)
    for (const candidate of finalists) {
      if (performance.now() > deadline) break
      const document = materialize(bundle.document, input, candidate)
      const seen = await observe({ ...bundle, document }, signal)
      const problems = renderedProblems({ document }, input, candidate, seen)
      if (candidate === grown && labelsGrew(faults, problems)) return answer('fitted', { document })
      if (!problems.length) {
        const isOwn = candidate === corrected || performance.now() > deadline - leastRefinement
        return answer('fitted', { document: (!isOwn && (await refined(candidate, document, seen))) || document })
      }
      if (partial || gap > 1 || candidate.orientation !== input.orientation) continue
      const comparison = compareEvidence(faults, problems)
      if (comparison.safe) partial = { partialDocument: document, remainingProblems: comparison.remaining.length }
    }
  }
  return answer('fast_search_stopped', partial)
}
