import type { Orientation } from '@/document/types'
import type { LayoutBlock, LayoutInput } from './types'

/** Blocks below one another; `share` is the part of the page's width they get. */
export interface Column {
  blocks: LayoutBlock[]
  share: number
}

/** Columns side by side, one band below the other. */
export interface Recipe {
  name: string
  orientation: Orientation
  bands: Column[][]
}

const whole = (blocks: LayoutBlock[]): Column[] => [{ blocks, share: 1 }]
const area = ({ source }: LayoutBlock) => source.w * source.h

/** What a text is about: the largest block that isn't one. */
const primaryOf = (blocks: readonly LayoutBlock[]) =>
  blocks.filter(({ type, locked }) => type !== 'text' && !locked).sort((a, b) => area(b) - area(a))[0]

function* recipesOn(orientation: Orientation, blocks: LayoutBlock[], flows: boolean): Generator<Recipe> {
  const lead = blocks.find((block) => block.lead)
  const rest = blocks.filter((block) => block !== lead)
  const primary = primaryOf(rest)
  const others = rest.filter((block) => block !== primary)
  const top = lead ? [whole([lead])] : []
  const recipe = (name: string, ...bands: Column[][]): Recipe => ({ name, orientation, bands: [...top, ...bands] })

  if (primary && others.length) {
    for (const share of [0.575, 0.5, 0.425]) {
      const object = { blocks: [primary], share }
      const texts = { blocks: others, share: 1 - share }
      const right = recipe(`object-right-${share}`, [texts, object])
      const left = recipe(`object-left-${share}`, [object, texts])
      // The side it is on already comes first.
      const middle = others.reduce((sum, { source }) => sum + source.x + source.w / 2, 0) / others.length
      yield* primary.source.x + primary.source.w / 2 < middle ? [left, right] : [right, left]
    }
  }
  yield recipe('stack', whole(rest))
  // A text in several blocks runs on below what stands beside its beginning.
  if (flows && primary && others.length > 1) {
    for (const split of new Set([Math.ceil(others.length / 2), 1, others.length - 1])) {
      for (const share of [0.5, 0.575]) {
        const object = { blocks: [primary], share }
        const texts = { blocks: others.slice(0, split), share: 1 - share }
        const below = whole(others.slice(split))
        yield recipe(`flow-right-${share}-${split}`, [texts, object], below)
        yield recipe(`flow-left-${share}-${split}`, [object, texts], below)
      }
    }
  }
  for (let split = 1; split < rest.length; split++) {
    const columns = [rest.slice(0, split), rest.slice(split)].map((part) => ({ blocks: part, share: 0.5 }))
    yield recipe(`columns-${split}`, columns)
  }
  if (primary && others.length > 1) {
    for (let split = 1; split < others.length; split++) {
      const columns = [others.slice(0, split), others.slice(split)].map((part) => ({ blocks: part, share: 0.5 }))
      yield recipe(`object-above-${split}`, whole([primary]), columns)
      yield recipe(`object-below-${split}`, columns, whole([primary]))
    }
  }
}

export const recipesFor = ({ surfaces, blocks, flows }: LayoutInput): Recipe[] =>
  surfaces.flatMap((orientation) => [...recipesOn(orientation, blocks, flows)])
