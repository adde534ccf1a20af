import { richTextToPlain } from '@/document/richText'
import type { CardBundle, CardNode, Orientation } from '@/document/types'
import { compactLimits, contentOf, layoutHash, type CompactBlock, type CompactRequest } from './compactAnswer'
import { protectedFragments } from './compactGuards'
import { buildLayoutInput, sourceCandidate, type PageChoice } from './layoutInput'
import { Measurements } from './measurement'
import { observe } from './observation'
import { widthsIn } from './placement'
import { recipesFor } from './recipes'
import { renderedProblems } from './renderedCheck'
import { leastLabelPixels, panelInset, usableCells } from './surface'
import type { Grid, LayoutBlock, LayoutInput, Unit } from './types'
import { isGrid, leavesOf } from './units'

export interface Compaction {
  status: 'requested' | 'admin_rework_recommended' | 'preflight-refused'
  reason?: Refusal
  request?: CompactRequest
  /** On which pages everything but texts has room, and how much of their height the texts would get. */
  fit: { objectFitOrientations: Orientation[]; fitBudget: number | null }
}
type Refusal = 'non_text_fit_not_confirmed' | 'requires_deep_rework' | 'no_bounded_local_task'

/** Shorter texts have nothing to spare. */
const leastText = 100
const gap = 1

export interface Need {
  id: string
  type: LayoutBlock['type']
  /** Cells it takes at the full width of the page. */
  h: number
  /** Letters of a text that may be shortened. */
  length: number
  /** Something was wrong with it where it stands. */
  faulty: boolean
}

const sum = (parts: readonly Need[]) => parts.reduce((total, { h }) => total + h, 0)
const heightOf = (needs: readonly Need[]) => sum(needs) + gap * (needs.length - 1)
const roomForTexts = (needs: readonly Need[], height: number) =>
  height - sum(needs.filter(({ type }) => type !== 'text')) - gap * (needs.length - 1)

/** Which texts have to give how much of their height for everything to stand below one another in `height` cells. */
export function sharesOf(needs: readonly Need[], height: number): Map<string, number> | Refusal {
  const texts = needs.filter(({ type }) => type === 'text')
  const forTexts = roomForTexts(needs, height)
  if (forTexts <= 0 || forTexts >= sum(texts)) return 'non_text_fit_not_confirmed'
  if (forTexts / sum(texts) < compactLimits.min_fit_ratio) return 'requires_deep_rework'
  const chosen = texts
    .filter(({ length }) => length >= leastText)
    .sort((a, b) => b.h - a.h || Number(b.faulty) - Number(a.faulty) || b.length - a.length)
    .slice(0, compactLimits.max_blocks)
  const ratio = (forTexts - sum(texts) + sum(chosen)) / sum(chosen)
  const shares = new Map(chosen.map(({ id, h }) => [id, Math.max(1, Math.floor(h * ratio))]))
  const tooLittle = chosen.some(({ id, h }) => shares.get(id)! < h * compactLimits.min_fit_ratio)
  return tooLittle ? 'requires_deep_rework' : shares
}

interface TextColumn {
  page: Orientation
  w: number
  blocks: readonly LayoutBlock[]
  /** What fills the other columns of the page. */
  beside: readonly { w: number; blocks: readonly LayoutBlock[] }[]
  /** What stands over all of them. */
  above: readonly LayoutBlock[]
}

/** Where texts can stand that are to become shorter: on the whole width of a page, or beside other blocks. */
function columnsOn(page: Orientation, input: LayoutInput): TextColumn[] {
  return recipesFor({ ...input, surfaces: [page] }).flatMap((recipe): TextColumn[] => {
    const isSplit = (unit: Unit): unit is Grid => isGrid(unit) && !unit.joined
    const [grid, ...more] = recipe.units.filter(isSplit)
    const above = recipe.units.filter((unit) => unit !== grid).flatMap(leavesOf)
    if (!grid) return [{ page, w: usableCells(page).w, blocks: above, beside: [], above: [] }]
    if (more.length || (!grid.own && above.some(({ lead }) => !lead))) return []
    const widths = new Map(widthsIn(recipe, gap).map(({ block, w }) => [block, w]))
    const columns = grid.columns.flatMap((_, index) => {
      const blocks = grid.rows.flatMap((row) => row[index]!.flatMap(leavesOf))
      const w = widths.get(blocks[0]!)
      return w ? [{ w, blocks }] : []
    })
    return columns
      .filter(({ blocks }) => blocks.some(({ type }) => type === 'text'))
      .map((texts) => ({ page, ...texts, beside: columns.filter((column) => column !== texts), above }))
  })
}

type ShortenedColumn = TextColumn & { shares: Map<string, number> }

/** The column whose texts have to give the least. Notes in `fit` what room there is at all. */
function chooseColumn(
  columns: readonly TextColumn[],
  needsIn: (page: Orientation, w: number, blocks: readonly LayoutBlock[]) => Need[] | undefined,
  fit: Compaction['fit'],
): ShortenedColumn | Refusal {
  let refusal: Refusal = 'non_text_fit_not_confirmed'
  let best: (ShortenedColumn & { kept: number }) | undefined
  for (const column of columns) {
    const { page, w, blocks, beside, above } = column
    const needs = needsIn(page, w, blocks)
    const opening = above.length ? needsIn(page, usableCells(page).w, above) : []
    if (!needs || !opening) continue
    const height = usableCells(page).h - (opening.length ? heightOf(opening) + gap : 0)
    const others = beside.map((other) => needsIn(page, other.w, other.blocks))
    if (others.some((other) => !other || heightOf(other) > height)) continue
    const ratio = roomForTexts(needs, height) / sum(needs.filter(({ type }) => type === 'text'))
    if (ratio > 0 && !fit.objectFitOrientations.includes(page)) fit.objectFitOrientations.push(page)
    if (ratio > 0 && ratio < 1) fit.fitBudget = Math.max(fit.fitBudget ?? 0, ratio)
    const shares = sharesOf(needs, height)
    if (typeof shares === 'string') {
      if (shares !== 'non_text_fit_not_confirmed') refusal = shares
      continue
    }
    const asked = needs.filter(({ id }) => shares.has(id)).reduce((sum, { h }) => sum + h, 0)
    const kept = asked && [...shares.values()].reduce((sum, h) => sum + h, 0) / asked
    if (!best || kept > best.kept) best = { ...column, shares, kept }
  }
  return best ?? refusal
}

/** What to ask for when no arrangement holds the card: a little less text, in as few blocks as possible. */
export async function prepareCompaction(
  bundle: CardBundle,
  { orientation, signal }: { orientation?: PageChoice; signal?: AbortSignal } = {},
): Promise<Compaction> {
  const { document } = bundle
  const input = buildLayoutInput(bundle, { orientation })
  const fit: Compaction['fit'] = { objectFitOrientations: [], fitBudget: null }
  const rework = (reason: Refusal): Compaction => ({ status: 'admin_rework_recommended', reason, fit })
  // What can't move leaves no column whose height could be told.
  if (input.composed || input.deliberate || input.blocks.some(({ locked }) => locked))
    return rework('non_text_fit_not_confirmed')
  const seen = await observe(bundle, signal)
  const problems = renderedProblems(bundle, input, sourceCandidate(input, gap), seen)
  const faulty = new Set(problems.flatMap(({ blocks }) => blocks))
  const nodes = new Map(document.nodes.map((node) => [node.id, node]))
  const nodeOf = ({ panel, nodeIds }: LayoutBlock) => nodes.get(panel?.contentId ?? nodeIds[0]!)!
  const measurements = new Measurements(seen, signal)
  const columns = input.surfaces.flatMap((page) => columnsOn(page, input))
  const questions = columns.flatMap(({ w, blocks, beside }) =>
    [{ w, blocks }, ...beside].flatMap((column) =>
      column.blocks.filter(({ rigid }) => !rigid).map((block) => ({ node: nodeOf(block), w: column.w })),
    ),
  )
  await measurements.prepare(questions, true)

  const needsIn = (page: Orientation, w: number, blocks: readonly LayoutBlock[]): Need[] | undefined => {
    const needs = blocks.map((block): Need | undefined => {
      const { id, type, rigid, source, panel } = block
      const node = nodeOf(block)
      const sample = rigid ? undefined : measurements.get({ node, w }, leastLabelPixels(page))
      if (rigid ? source.w > w || source.h > usableCells(page).h : !sample?.fits) return undefined
      const length = !rigid && node.type === 'text' ? richTextToPlain(node.content.html).trim().length : 0
      const height = rigid ? Math.ceil(source.h) : sample!.h + (panel ? 2 * panelInset : 0)
      return { id, type, h: height, length, faulty: faulty.has(id) }
    })
    return needs.every((need) => need !== undefined) ? needs : undefined
  }
  const chosen = chooseColumn(columns, needsIn, fit)
  if (typeof chosen === 'string') return rework(chosen)

  const { page, w, blocks: column, shares } = chosen
  const blocks = input.blocks.flatMap((block): CompactBlock[] => {
    const share = shares.get(block.id)
    if (share === undefined) return []
    const node = nodeOf(block)
    return [
      {
        id: node.id,
        type: 'text',
        content: contentOf(node)!,
        operations: ['shorten', 'restructure'],
        measurements: { w, requiredHeight: measurements.get({ node, w }, 0)!.h },
        target: { w, maxHeight: Math.max(1, share - (block.panel ? 2 * panelInset : 0)), gridStepPx: 20 },
      },
    ]
  })
  const texts = [...blocks]
  // Shorter labels make a diagram lower. It may stay as it is when less text is enough.
  for (const block of column) {
    if (blocks.length === compactLimits.max_blocks) break
    if (block.type !== 'diagram') continue
    const node = nodeOf(block)
    const requiredHeight = measurements.get({ node, w }, leastLabelPixels(page))!.h
    blocks.push({
      id: node.id,
      type: 'diagram',
      content: contentOf(node)!,
      operations: ['wrap-labels', 'shorten-labels'],
      measurements: { w, requiredHeight },
      target: { w },
    })
  }
  if (!blocks.length) return rework('no_bounded_local_task')

  // What must stay may be too much already: then nobody has to be asked.
  const kept = texts.map(({ id, content }) => ({ node: withHtml(nodes.get(id)!, protectedText(content)), w }))
  const alone = new Measurements(seen, signal)
  await alone.prepare(kept)
  const fits = texts.every(({ target }, index) => {
    const sample = alone.get(kept[index]!, 0)
    return sample?.fits && sample.h <= target.maxHeight!
  })
  if (!fits) return { status: 'preflight-refused', fit }

  const documentHash = layoutHash(document)
  return {
    status: 'requested',
    fit,
    request: {
      format: 'card-smart-layout-request',
      version: 2,
      command: 'suggest_card_layout',
      level: 'compact',
      sourceHash: documentHash,
      policyHash: layoutHash({ gap, leastText, ...compactLimits }),
      target: { cardId: bundle.id, key: `card:${bundle.id}`, documentHash },
      context: { title: bundle.title.slice(0, 300), description: bundle.description.slice(0, 400) },
      blocks,
      baseline: { passed: false, problems: [...new Set(problems.map(({ code }) => code))] },
      limits: compactLimits,
    },
  }
}

const protectedText = (html: string) => protectedFragments(html).join(' ')

const withHtml = (node: CardNode, html: string): CardNode =>
  node.type === 'text' ? { ...node, content: { ...node.content, html } } : node
