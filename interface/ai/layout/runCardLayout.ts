import type { CardBundle, CardDocument } from '@/document/types'
import { byScore, CardSearch, type Arrangement, type Phase, type Run, type Source } from './cardSearch'
import { layoutHash } from './compactAnswer'
import { prepareCompaction, type Compaction } from './compactRequest'
import { isSmallLabel, withCompactFlowcharts } from './diagramGrowth'
import { comparisonGap, type Evidence } from './evidence'
import { isInFigure } from './figures'
import { withRoomInGroups } from './groupRoom'
import { buildLayoutInput, sourceCandidate } from './layoutInput'
import { isArranged } from './localCorrection'
import { nothingSeen, observe, type Observation } from './observation'
import { layoutPolicy } from './policy'
import { renderedProblems } from './renderedCheck'
import { LayoutLog, type LayoutReport, type LayoutStatus, type TextStructureSize } from './report'
import { addedStructure, textSources, withoutStructure } from './sources'
import { prepareTextSplits } from './textSplits'
import type { LayoutInput } from './types'

const nothingFound = 'Не удалось подобрать проверенное оформление в пределах автоматического поиска.'

const brokenDiagram = 'Диаграмма Mermaid содержит ошибку.'
const noFonts = 'Не удалось загрузить шрифты карточки.'
const notDrawn = 'Не удалось отобразить содержимое карточки. Проверьте формулы, схемы и изображения.'

/** Why a card can't be arranged, as far as its author can do something about it. */
type Failure = { code: 'diagram_invalid'; line?: number } | { code: 'text_height' | 'diagram_readability' }

export interface CardLayout {
  version: 2
  status: LayoutStatus
  /** The card in its new arrangement, drawn and found good. */
  document: CardDocument | null
  /** Not good yet, but better than the card in every respect. */
  partialDocument: CardDocument | null
  partialEvidence: Evidence | null
  baselineEvidence: Evidence | null
  remainingProblems: number
  /** The card with paragraphs and lists in its texts, in the old places, when they can have more of them. */
  working: CardDocument | null
  structure: TextStructureSize
  /** What to ask for when only less text would help. */
  request: Compaction['request'] | null
  failure: Failure | null
  message: string | null
  report: LayoutReport
}

/** Time that several searches share. */
export interface LayoutBudget {
  end: number
}
export const newBudget = (): LayoutBudget => ({ end: performance.now() + layoutPolicy.maxWorkMs })

export interface LayoutOptions {
  /** "format" leaves every text in one block, "compact" asks for less text when nothing else helps. */
  level?: 'format' | 'recompose' | 'compact'
  orientation?: NonNullable<Parameters<typeof buildLayoutInput>[1]>['orientation']
  signal?: AbortSignal
  budget?: LayoutBudget
  /** What the card is compared with when it is only better than before: by default itself. */
  safetyBaseline?: Evidence
}

/** Blocks of a composed card may touch. */
const leastGap = ({ composed }: LayoutInput) => (composed ? 0 : comparisonGap)

const evidenceFrom = (bundle: CardBundle, input: LayoutInput, seen: Observation): Evidence => ({
  gap: leastGap(input),
  policy: layoutHash(layoutPolicy),
  orientation: input.orientation,
  problems: renderedProblems(bundle, input, sourceCandidate(input, leastGap(input)), seen),
})

/** What is wrong with a card as it stands. */
export const evidenceOf = async (bundle: CardBundle): Promise<Evidence> =>
  evidenceFrom(bundle, buildLayoutInput(bundle), await observe(bundle))

/** The narrowest gap and broken words only where nothing else fits. */
const phases: Phase[] = [{ gap: 2 }, { gap: 1 }, { gap: 1, rewraps: true }]

type Way = (search: CardSearch, phase: Phase) => Promise<Arrangement | undefined>

/**
 * Looks for an arrangement of the card's blocks that fits its page and can be read, with long paragraphs in parts where
 * there is room for that. The card itself stays as it is.
 */
export async function runCardLayout(bundle: CardBundle, options: LayoutOptions = {}): Promise<CardLayout> {
  const input = buildLayoutInput(bundle, options)
  const { signal, budget = newBudget() } = options
  const original = await observe(bundle, signal).catch((failure: unknown) => {
    if (signal?.aborted) throw failure
    console.error(failure)
    return nothingSeen
  })
  const work = new AbortController()
  const cancel = () => work.abort(signal!.reason)
  if (signal?.aborted) cancel()
  signal?.addEventListener('abort', cancel)
  const timeLeft = () => budget.end - performance.now()
  const timer = setTimeout(() => work.abort(new Error('layout_work_deadline')), Math.max(0, timeLeft()))
  try {
    return await new LayoutRun(bundle, input, options, original, work.signal, timeLeft).result()
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
  }
}

class LayoutRun {
  private readonly log = new LayoutLog()
  private readonly drawings = new Map<string, Observation>()
  private run!: Run
  private best?: Arrangement
  private comfortable = false
  private passed = false

  constructor(
    private readonly bundle: CardBundle,
    private readonly input: LayoutInput,
    private readonly options: LayoutOptions,
    private readonly original: Observation,
    private readonly signal: AbortSignal,
    private readonly timeLeft: () => number,
  ) {
    this.drawings.set(layoutHash(bundle.document), original)
  }

  async result(): Promise<CardLayout> {
    const { document } = this.bundle
    const { original } = this
    const faultsAt = (gap: number) =>
      renderedProblems(this.bundle, this.input, sourceCandidate(this.input, gap), original)
    const baseline = evidenceFrom(this.bundle, this.input, original)
    this.run = {
      log: this.log,
      baseline: this.options.safetyBaseline ?? baseline,
      timeLeft: this.timeLeft,
      observe: (drawn) => this.observe(drawn),
      signal: this.signal,
    }
    if (!original.ready || original.broken.size || original.lacksFonts) {
      const diagram = document.nodes.some(({ id, type }) => type === 'diagram' && original.broken.has(id))
      const failure: Failure | null = diagram ? { code: 'diagram_invalid', line: original.errorLine } : null
      return this.answer('render_error', {
        failure,
        message: diagram ? brokenDiagram : original.lacksFonts ? noFonts : notDrawn,
      })
    }
    const isAllowed = this.input.surfaces.includes(this.input.orientation)
    this.comfortable = isAllowed && !faultsAt(2).length
    this.passed = isAllowed && (this.comfortable || !baseline.problems.length)

    let found: Arrangement | undefined
    let isBroken = false
    try {
      found = this.passed ? await this.structured(original) : await this.search(original)
    } catch (failure) {
      if (this.options.signal?.aborted) throw failure
      isBroken = !this.signal.aborted
      if (isBroken) console.error(failure)
      // The search is over before its end. What was found by then is as good as ever.
      found = this.best
    }
    if (found) return this.answer('fitted', { found })
    if (this.passed) return this.answer('unchanged')
    const { partial } = this.run
    if (isBroken) return this.answer('runtime_error', { partial, message: partial ? undefined : nothingFound })
    const compaction =
      (this.options.level ?? 'compact') === 'compact'
        ? await prepareCompaction(this.bundle, { orientation: this.options.orientation, signal: this.options.signal })
        : undefined
    return this.answer('fast_search_stopped', { partial, compaction })
  }

  /** Each arrangement is drawn once, however many roads lead to it. */
  private async observe(document: CardDocument): Promise<Observation> {
    const key = layoutHash(document)
    const { stats } = this.log
    const known = this.drawings.get(key)
    stats.fullRenders++
    if (known) stats.cachedRechecks++
    else stats.uniqueRenders++
    const seen = known ?? (await observe({ ...this.bundle, document }, this.signal))
    this.drawings.set(key, seen)
    return seen
  }

  private searchOf(source: Source, drawn: Observation) {
    const input =
      source.document === this.bundle.document ? this.input : buildLayoutInput(source, this.options, this.input)
    return new CardSearch(input, source, drawn, this.run)
  }

  /** A good card keeps its arrangement: only its texts get paragraphs and lists, as far as they have room for them. */
  private async structured(drawn: Observation): Promise<Arrangement | undefined> {
    if (this.input.composed || this.input.deliberate) return undefined
    const { document } = this.bundle
    const [full, ...others] = textSources(document).filter((source) => source.document !== document)
    if (!full) return undefined
    const search = this.searchOf(full, drawn)
    const direct = await search.asItStands()
    if (direct.found) return direct.found
    for (const gap of [2, 1]) {
      const kept = await search.keep({ gap })
      if (kept) return kept
    }
    const partly = withoutStructure(full, document, direct.crowded)
    for (const source of [...(partly ? [partly] : []), ...others]) {
      const { found } = await this.searchOf(source, drawn).asItStands()
      if (found) return found
    }
    return undefined
  }

  private async search(original: Observation): Promise<Arrangement | undefined> {
    const document = withRoomInGroups(this.bundle.document, this.input, original)
    if (this.input.composed) {
      return this.searchOf({ representation: 'original', document, debt: 0 }, original).keep({ gap: 0 })
    }
    // A new paragraph would move words from under their marks.
    const sources = textSources(document).slice(this.input.figures.some(({ nodeIds }) => nodeIds.length) ? -1 : 0)
    const searches = sources.map((source) => this.searchOf(source, original))
    const found = await this.arrange(searches)
    if (found) return found

    const small = this.run.baseline.problems.filter(isSmallLabel).flatMap(({ blocks }) => blocks)
    const nodes = this.input.blocks
      .filter(({ id }) => small.includes(id))
      .flatMap(({ nodeIds }) => nodeIds)
      .filter((id) => !isInFigure(this.input.figures, id))
    const closer = withCompactFlowcharts(document, new Set(nodes))
    const { debt } = sources.at(-1)!
    const compact =
      closer &&
      this.searchOf({ representation: 'compact-flowchart', document: closer, debt }, await this.observe(closer))
    const splits =
      this.options.level === 'format'
        ? []
        : prepareTextSplits({ ...this.bundle, document: sources[0]!.document }, this.input).map((split) =>
            this.searchOf({ representation: 'text-split', document: split, debt: 0 }, original),
          )
    const other = await this.arrange([...(compact ? [compact] : []), ...splits])
    if (other) return other
    const asWritten = searches.at(-1)!
    if (!small.length) {
      await asWritten.mendRest()
      return undefined
    }

    const enlarged: Arrangement[] = []
    for (const search of [asWritten, ...(compact ? [compact] : [])]) {
      const found = await search.enlargeDiagrams()
      if (!found) continue
      enlarged.push(found)
      this.best ??= found
    }
    if (!enlarged.length) await asWritten.mendRest()
    return enlarged.sort((a, b) => byScore(a.score, b.score))[0]
  }

  /** What the author arranged is mended, as long as that is enough; only then does anything get a new place. */
  private async arrange(searches: readonly CardSearch[]): Promise<Arrangement | undefined> {
    const ways: Way[] = [(search, phase) => search.arrange(phase)]
    if (isArranged(this.input)) ways.unshift((search, phase) => search.keep(phase))
    for (const way of ways) {
      for (const phase of phases) {
        const found = await this.phase(phase, searches, way)
        if (found) return found
      }
    }
    return undefined
  }

  /** The first source that finds something has the best texts, so only a card that would be turned looks further. */
  private async phase(phase: Phase, searches: readonly CardSearch[], way: Way): Promise<Arrangement | undefined> {
    let best: Arrangement | undefined
    for (const search of searches) {
      if (this.timeLeft() < 0) break
      const found = await way(search, phase)
      if (found && (!best || byScore(found.score, best.score) < 0)) best = this.best = found
      if (best && !best.score[0]) break
    }
    this.log.phases.push({ gap: phase.gap, rewraps: !!phase.rewraps, selected: !!best })
    return best
  }

  private answer(
    status: LayoutStatus,
    {
      found,
      partial,
      compaction,
      failure = null,
      message,
    }: {
      found?: Arrangement
      partial?: Run['partial']
      compaction?: Compaction
      failure?: Failure | null
      message?: string
    } = {},
  ): CardLayout {
    const { bundle, log, run } = this
    const { baseline } = run
    const structure = textSources(bundle.document)
    const planned = addedStructure(bundle.document, structure[0]!.document)
    const document = found?.document ?? (status === 'unchanged' ? bundle.document : null)
    const { request, reason } = compaction ?? {}
    if (compaction) Object.assign(log.stats, compaction.fit)
    const stopped = status === 'fast_search_stopped'
    const remaining = partial?.evidence.problems ?? baseline.problems
    const readable = remaining.every(isSmallLabel) ? 'diagram_readability' : 'text_height'
    return {
      version: 2,
      status,
      document,
      partialDocument: partial?.document ?? null,
      partialEvidence: partial?.evidence ?? null,
      baselineEvidence: baseline,
      remainingProblems: (found?.left ?? partial?.evidence.problems ?? []).length,
      working: structure.length > 1 ? structure[0]!.document : null,
      structure: planned,
      request: request ?? null,
      failure: stopped ? { code: readable } : failure,
      message: message ?? (stopped && !partial ? nothingFound : null),
      report: log.report({
        sourceHash: layoutHash(bundle.document),
        status,
        selection: found
          ? { kind: found.kind, quality: found.score, attemptId: found.attemptId }
          : status === 'unchanged'
            ? { kind: 'original', quality: [], attemptId: 0 }
            : null,
        baseline: { passed: this.passed, comfortable: this.comfortable, diagnostics: baseline.problems },
        baselineEvidence: baseline,
        partial: partial ? { attemptId: partial.attemptId, needsManualReview: true, evidence: partial.evidence } : null,
        compaction: compaction ? { status: compaction.status, reason } : null,
        textStructure: { ...planned, remainingDebt: found?.debt ?? structure.at(-1)!.debt },
      }),
    }
  }
}
