import { gridCell } from '@/document/page'
import type { CardDocument, CardNode, Orientation } from '@/document/types'
import { checkLayoutCandidate } from './candidateCheck'
import { growDiagrams, labelsGrew, labelsMissing } from './diagramGrowth'
import { reflowDiagrams } from './diagramReflow'
import { compareEvidence, comparisonGap, type Evidence } from './evidence'
import { sourceCandidate } from './layoutInput'
import { correctLocally, keptContent, straightened } from './localCorrection'
import { checkKept, materialize } from './materialize'
import { Measurements, type Question } from './measurement'
import type { Observation } from './observation'
import { place, widthsIn } from './placement'
import { layoutPolicy } from './policy'
import { recipesFor } from './recipes'
import { refine, type Drawn } from './refinement'
import { renderedProblems, scaleOf } from './renderedCheck'
import type { AttemptKind, LayoutLog } from './report'
import { leastLabelPixels, pageCells, usableCells } from './surface'
import type { Candidate, LayoutBlock, LayoutInput, Problem, Sample } from './types'

/** A better place for texts is only looked for with this much time left. */
const leastRefinement = 350

/** Cells of height by which texts may differ and still be as good. */
const fewLines = 4

/** How much higher than on the whole width of the page a table may be. */
const mostSqueezed = 1.5

/** The part of a page that may be filled without looking full. */
const roomy = 0.8
/** Pixels in the size of words that make another arrangement worth while. */
const leastSeen = 2

/** A form of the card that may be arranged: as it is, with its texts in parts, or with diagrams drawn closer. */
export interface Source {
  representation: string
  document: CardDocument
  /** Paragraphs and lists that it lacks compared with the best form of its texts. */
  debt: number
}

export interface Arrangement {
  document: CardDocument
  attemptId: number
  kind: AttemptKind
  debt: number
  /** What is still wrong with it: only diagrams may be left with small words. */
  left?: Problem[]
  /** Smaller is better, the first difference decides. */
  score: number[]
}

/** Better than the card was, though not good yet. */
export interface PartialArrangement {
  document: CardDocument
  attemptId: number
  evidence: Evidence
}

/** What all searches for one card share. */
export interface Run {
  log: LayoutLog
  baseline: Evidence
  partial?: PartialArrangement
  timeLeft: () => number
  observe: (document: CardDocument) => Promise<Observation>
  signal: AbortSignal
}

export interface Phase {
  gap: number
  /** Texts may break their words otherwise when that makes them shorter. */
  rewraps?: boolean
}

export function byScore(a: readonly number[], b: readonly number[]): number {
  const index = a.findIndex((value, at) => Math.abs(value - b[at]!) > 0.01)
  return index < 0 ? 0 : a[index]! - b[index]!
}

const resizable = ({ rigid, locked }: LayoutBlock) => !rigid && !locked

/** Looks for arrangements of one form of a card. */
export class CardSearch {
  private readonly nodes: ReadonlyMap<string, CardNode>
  private readonly measurements: Measurements

  constructor(
    private readonly input: LayoutInput,
    private readonly source: Source,
    /** The card as it was drawn in its old places. */
    private readonly drawn: Observation,
    private readonly run: Run,
  ) {
    this.nodes = new Map(source.document.nodes.map((node) => [node.id, node]))
    this.measurements = new Measurements(drawn, run.signal)
  }

  /** The author's own arrangement, or the nodes that something is wrong with there. */
  async asItStands(): Promise<{ found?: Arrangement; crowded: ReadonlySet<string> }> {
    const { input, source, run } = this
    const candidate = sourceCandidate(input, comparisonGap)
    const problems = renderedProblems(source, input, candidate, await run.observe(source.document))
    const attemptId = run.log.note('local', source.representation, candidate, problems, !problems.length)
    const faulty = problems.flatMap(({ blocks }) => blocks)
    const crowded = input.blocks.filter(({ id }) => faulty.includes(id)).flatMap(({ nodeIds }) => nodeIds)
    if (problems.length) return { crowded: new Set(crowded) }
    const { document } = source
    return {
      found: { document, attemptId, kind: 'local', debt: source.debt, score: this.scoreOf(candidate) },
      crowded: new Set(),
    }
  }

  /** The author's own arrangement with its faults mended. */
  async keep({ gap, rewraps }: Phase): Promise<Arrangement | undefined> {
    const candidate = await this.corrected(gap, rewraps)
    return candidate && this.accept('local', candidate)
  }

  /** The best arrangement that was drawn and found good. */
  async arrange({ gap, rewraps }: Phase): Promise<Arrangement | undefined> {
    for (const candidate of await this.catalogue(gap, rewraps)) {
      if (this.run.timeLeft() < 0) break
      const found = await this.accept('catalogue', candidate)
      if (found) return found
    }
    return undefined
  }

  /** Diagrams whose words no arrangement makes large enough, as large as there is room for. */
  async enlargeDiagrams(): Promise<Arrangement | undefined> {
    const gap = comparisonGap
    const sampleOf = (block: LayoutBlock, w: number) => this.sampleOf(block, w, this.input.orientation, true)
    const corrected = await this.corrected(gap, true, true)
    const candidates: [AttemptKind, Candidate | undefined][] = [
      ['diagram-reflow', reflowDiagrams(this.input, gap, sampleOf)],
      ['diagram-growth', corrected && growDiagrams(this.input, corrected)],
      ...(await this.catalogue(gap, true, true)).map((candidate): [AttemptKind, Candidate] => ['catalogue', candidate]),
    ]
    let best: Arrangement | undefined
    for (const [kind, candidate] of candidates) {
      if (!candidate || checkLayoutCandidate(this.input, candidate).length || this.run.timeLeft() < 0) continue
      const { document, problems } = await this.draw(candidate)
      const passed = labelsGrew(this.run.baseline.problems, problems)
      const attemptId = this.run.log.note(kind, this.source.representation, candidate, problems, passed)
      if (!passed) {
        this.offerPartial(candidate, document, problems, attemptId)
        continue
      }
      const score = [Math.round(labelsMissing(problems) / leastSeen), ...this.scoreOf(candidate)]
      const { debt } = this.source
      if (!best || byScore(score, best.score) < 0) best = { document, attemptId, kind, debt, score, left: problems }
    }
    return best
  }

  /**
   * The author's own arrangement with everything mended but blocks for which no page is large enough: those get what room is
   * left. Never good, but it may be better than the card was.
   */
  async mendRest(): Promise<void> {
    const gap = comparisonGap
    await this.corrected(gap, true)
    const kept = straightened(this.input)
    const own = kept.blocks.filter(resizable).flatMap((block) => {
      const { w, h } = keptContent(kept, block)
      const sample = this.sampleOf(block, w, kept.orientation)
      return sample ? [{ id: block.id, sample, h, lacking: sample.fits ? sample.h - h : Infinity }] : []
    })
    const short = new Map<string, Sample>()
    for (const { id, sample, h, lacking } of own.sort((a, b) => b.lacking - a.lacking)) {
      if (lacking <= 0) return
      const most = sample.fits ? Math.min(sample.h, pageCells(kept.orientation).rows) : h
      for (let height = most; height >= h; height--) {
        short.set(id, { ...sample, h: height, fits: true })
        const sampleOf = (block: LayoutBlock, w: number) =>
          short.get(block.id) ?? this.sampleOf(block, w, kept.orientation)
        const candidate = correctLocally(this.input, gap, sampleOf)
        if (!candidate || checkLayoutCandidate(this.input, candidate).length) continue
        const { document, problems } = await this.draw(candidate)
        const attemptId = this.run.log.note('local', this.source.representation, candidate, problems, false)
        return this.offerPartial(candidate, document, problems, attemptId)
      }
    }
  }

  private contentOf({ panel, nodeIds }: LayoutBlock) {
    return this.nodes.get(panel?.contentId ?? nodeIds[0]!)!
  }

  private sampleOf(block: LayoutBlock, w: number, page: Orientation, keepsSmallLabels = false) {
    const node = this.contentOf(block)
    const ink = this.drawn.diagrams.get(node.id)
    const least = leastLabelPixels(page)
    const label = keepsSmallLabels && ink ? Math.min(least, ink.label * scaleOf(node, ink)) : least
    return this.measurements.get({ node, w }, label)
  }

  private async measure(questions: readonly Question[], rewraps?: boolean) {
    const { stats } = this.run.log
    const drawn = await this.measurements.prepare(questions, rewraps)
    stats.samples += drawn
    stats.cacheHits += Math.max(0, questions.length - drawn)
  }

  private async corrected(gap: number, rewraps?: boolean, keepsSmallLabels?: boolean) {
    const { input } = this
    const kept = straightened(input)
    const questions = kept.blocks
      .filter(resizable)
      .map((block) => ({ node: this.contentOf(block), w: keptContent(kept, block).w }))
    await this.measure(questions, rewraps)
    const candidate = correctLocally(input, gap, (block, w) =>
      this.sampleOf(block, w, input.orientation, keepsSmallLabels),
    )
    return candidate && !checkLayoutCandidate(input, candidate).length ? candidate : undefined
  }

  private async catalogue(gap: number, rewraps?: boolean, keepsSmallLabels?: boolean): Promise<Candidate[]> {
    const { input } = this
    const { stats } = this.run.log
    if (input.composed || input.deliberate) return []
    const recipes = recipesFor(input)
    const questions = recipes.flatMap((recipe) =>
      widthsIn(recipe, gap)
        .filter(({ block }) => resizable(block))
        .map(({ block, w }) => ({ node: this.contentOf(block), w })),
    )
    await this.measure(questions, rewraps)
    const placed = recipes
      .flatMap(
        (recipe) =>
          place(input, recipe, gap, (block, w) => this.sampleOf(block, w, recipe.orientation, keepsSmallLabels)) ?? [],
      )
      .filter((candidate) => !checkLayoutCandidate(input, candidate).length)
      .filter((candidate) => rewraps || !this.isSqueezed(candidate))
    stats.initial += recipes.length
    stats.evaluations += recipes.length
    stats.numericalFits += placed.length
    stats.numericalRejections += recipes.length - placed.length
    return placed
      .map((candidate) => {
        const lacking = keepsSmallLabels ? [this.labelsLacking(candidate)] : []
        return { candidate, score: [...lacking, ...this.scoreOf(candidate)] }
      })
      .sort((a, b) => byScore(a.score, b.score))
      .slice(0, layoutPolicy.maxFinal)
      .map(({ candidate }) => candidate)
  }

  /** Whether a table breaks so many of its words that only a card without any other arrangement may look so. */
  private isSqueezed({ orientation, places }: Candidate): boolean {
    return this.input.blocks.some((block) => {
      if (block.type !== 'table' || !resizable(block)) return false
      const free = this.sampleOf(block, usableCells(orientation).w, orientation)
      return !!free && places.get(block.id)!.box.h > mostSqueezed * free.h
    })
  }

  private async draw(candidate: Candidate, raised: ReadonlySet<string> = new Set()) {
    const document = materialize(this.source.document, this.input, candidate)
    checkKept(this.source.document, document)
    // Whoever clicks a text that reaches into a diagram's box means the text.
    const top = Math.max(0, ...document.nodes.filter(({ type }) => type === 'diagram').map(({ z }) => z))
    for (const node of document.nodes) if (raised.has(node.id) && node.z <= top) node.z = top + 1
    const seen = await this.run.observe(document)
    return { document, seen, problems: renderedProblems({ document }, this.input, candidate, seen) }
  }

  private async accept(kind: AttemptKind, candidate: Candidate): Promise<Arrangement | undefined> {
    const { log } = this.run
    const { document, seen, problems } = await this.draw(candidate)
    const attemptId = log.note(kind, this.source.representation, candidate, problems, !problems.length)
    if (problems.length) {
      this.offerPartial(candidate, document, problems, attemptId)
      return undefined
    }
    const found = { document, attemptId, kind, debt: this.source.debt, score: this.scoreOf(candidate) }
    const isOwn = kind === 'local'
    return (!isOwn && this.run.timeLeft() > leastRefinement && (await this.refined(candidate, document, seen))) || found
  }

  /** The arrangement with texts in the room that the pictures of diagrams leave free, if it is as good when it is drawn. */
  private async refined(candidate: Candidate, document: CardDocument, seen: Observation) {
    const diagrams = new Map<string, Drawn>()
    for (const block of this.input.blocks.filter(({ type }) => type === 'diagram').filter(resizable)) {
      const node = document.nodes.find(({ id }) => id === block.nodeIds[0])!
      const ink = seen.diagrams.get(node.id)
      if (node.type !== 'diagram' || node.style.scale !== 'fit' || node.style.align !== 'center' || !ink?.region)
        continue
      const spare = (node.w - (ink.width * scaleOf(node, ink)) / gridCell) / 2
      diagrams.set(block.id, { region: ink.region, spare })
    }
    if (!diagrams.size) return undefined
    const options = await refine(this.input, candidate, diagrams, async (block, w) => {
      await this.measure([{ node: this.contentOf(block), w }])
      return this.sampleOf(block, w, candidate.orientation)
    })
    for (const better of options) {
      const isWider = ({ id }: LayoutBlock) => better.places.get(id)!.box.w > candidate.places.get(id)!.box.w
      const raised = this.input.blocks.filter((block) => block.type === 'text' && isWider(block))
      const result = await this.draw(better, new Set(raised.flatMap(({ nodeIds }) => nodeIds)))
      const passed = !result.problems.length
      const { representation, debt } = this.source
      const attemptId = this.run.log.note('refinement', representation, better, result.problems, passed)
      const score = this.scoreOf(better)
      if (passed) return { document: result.document, attemptId, kind: 'refinement' as const, debt, score }
    }
    return undefined
  }

  private offerPartial(candidate: Candidate, document: CardDocument, problems: Problem[], attemptId: number) {
    const { run } = this
    const { gap, orientation } = candidate
    const evidence: Evidence = { gap, policy: run.baseline.policy, orientation, problems }
    if (!compareEvidence(run.baseline, evidence).safe) return
    const badness = (all: readonly Problem[]) => [all.length, all.reduce((sum, { deficit }) => sum + deficit, 0)]
    const known = run.partial && badness(run.partial.evidence.problems)
    if (!known || byScore(badness(problems), known) < 0) run.partial = { document, attemptId, evidence }
  }

  /** Pixels that the words of diagrams will lack. */
  private labelsLacking({ orientation, places }: Candidate): number {
    return this.input.blocks.reduce((sum, { id, type, nodeIds }) => {
      const ink = type === 'diagram' ? this.drawn.diagrams.get(nodeIds[0]!) : undefined
      if (!ink || !Number.isFinite(ink.label)) return sum
      return sum + Math.max(0, leastLabelPixels(orientation) - ink.label * scaleOf(places.get(id)!.box, ink))
    }, 0)
  }

  /** Smaller is better, and the first difference decides. */
  private scoreOf({ recipe, orientation, places }: Candidate): number[] {
    const { input, source } = this
    const placed = input.blocks.map((block) => ({ block, ...places.get(block.id)! }))
    const heightOf = (...types: string[]) =>
      placed.reduce((sum, { block, box }) => sum + (types.includes(block.type) ? box.h : 0), 0)
    const bottom = Math.max(...placed.map(({ box }) => box.y + box.h))
    return [
      orientation === input.orientation ? 0 : 1,
      source.debt,
      // A table or code grows by the lines that it has to break.
      heightOf('table', 'code'),
      // A line more or less of text matters less than a page that isn't filled down to its last row.
      Math.round(heightOf('text') / fewLines),
      placed.filter(({ sample }) => sample?.wrapMode === 'syllables').length,
      Math.max(roomy * pageCells(orientation).rows, bottom),
      // One column is read without looking for the next one.
      recipe === 'stack' ? 0 : bottom,
      placed.reduce(
        (sum, { block, box }) => sum + Math.abs(box.x - block.source.x) + Math.abs(box.y - block.source.y),
        0,
      ),
    ]
  }
}
