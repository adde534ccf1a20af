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

const column = (blocks: LayoutBlock[], share = 1): Column => ({ blocks, share })

/** Numbers of blocks in three columns next to each other, none much fuller than another. */
function* thirds(count: number): Generator<[first: number, second: number]> {
  const spare = count <= 7 ? count : 1
  for (let first = 1; first < count - 1; first++) {
    for (let second = 1; first + second < count; second++) {
      const sizes = [first, second, count - first - second]
      if (Math.max(...sizes) - Math.min(...sizes) <= spare) yield [first, second]
    }
  }
}

const shares = [0.5, 0.425, 0.575]

function* recipesOn(orientation: Orientation, blocks: LayoutBlock[], flows: boolean): Generator<Recipe> {
  const leads = blocks.filter(({ lead }) => lead)
  const rest = blocks.filter(({ lead }) => !lead)
  const primary = primaryOf(rest)
  const others = rest.filter((block) => block !== primary)
  const texts = rest.filter(({ type }) => type === 'text')
  const things = rest.filter(({ type }) => type !== 'text')
  const top = leads.length ? [whole(leads)] : []
  const recipe = (name: string, ...bands: Column[][]): Recipe => ({ name, orientation, bands: [...top, ...bands] })

  /** What a text is about on one side of it, the side that it is on already first. */
  function* beside(
    name: string,
    objects: LayoutBlock[],
    words: LayoutBlock[],
    share: number,
    below?: Column[],
  ): Generator<Recipe> {
    const middle = (side: LayoutBlock[]) =>
      side.reduce((sum, { source }) => sum + source.x + source.w / 2, 0) / side.length
    const bands = below ? [below] : []
    const [object, text] = [column(objects, share), column(words, 1 - share)]
    const left = recipe(name.replace('-', '-left-'), [object, text], ...bands)
    const right = recipe(name.replace('-', '-right-'), [text, object], ...bands)
    yield* middle(objects) < middle(words) ? [left, right] : [right, left]
  }

  if (primary && others.length) {
    for (const share of [0.575, 0.5, 0.425]) yield* beside(`object-${share}`, [primary], others, share)
  }
  if (things.length > 1 && texts.length) {
    for (const share of shares) yield* beside(`objects-${share}`, things, texts, share)
  }
  yield recipe('stack', whole(rest))
  for (let split = 1; split < rest.length; split++) {
    for (const share of shares) {
      yield recipe(`columns-${share}-${split}`, [
        column(rest.slice(0, split), share),
        column(rest.slice(split), 1 - share),
      ])
    }
  }
  if (primary && others.length > 1) {
    // What stands beside the beginning of a text leaves it the whole page further down.
    for (const split of new Set([Math.ceil(others.length / 2), 1, others.length - 1])) {
      const below = whole(others.slice(split))
      for (const share of flows ? [0.5, 0.575] : [0.5]) {
        yield* beside(`flow-${share}-${split}`, [primary], others.slice(0, split), share, below)
      }
      const left = others.slice(split)
      for (let cut = 1; cut < left.length; cut++) {
        const columns = [column(left.slice(0, cut), 0.5), column(left.slice(cut), 0.5)]
        yield* beside(`rows-0.5-${split}-${cut}`, [primary], others.slice(0, split), 0.5, columns)
      }
    }
    for (let split = 1; split < others.length; split++) {
      const columns = [column(others.slice(0, split), 0.5), column(others.slice(split), 0.5)]
      yield recipe(`object-above-${split}`, whole([primary]), columns)
      yield recipe(`object-below-${split}`, columns, whole([primary]))
    }
  }
  // A small picture takes no row of its own when it can stand beside a text.
  for (const [index, picture] of rest.entries()) {
    if (!picture.rigid || rest.length < 3) continue
    for (const text of texts) {
      const at = rest.indexOf(text)
      const without = (blocks: LayoutBlock[]) => blocks.filter((block) => block !== picture)
      const [above, below] = [without(rest.slice(0, at)), without(rest.slice(at + 1))]
      const bands = [
        above.length ? [whole(above)] : [],
        [[column([text]), column([picture])]],
        below.length ? [whole(below)] : [],
      ]
      yield recipe(`beside-${index}-${at}`, ...bands.flat())
    }
  }
  for (const [first, second] of thirds(rest.length)) {
    const [one, two, three] = [rest.slice(0, first), rest.slice(first, first + second), rest.slice(first + second)]
    yield recipe(`thirds-${first}-${second}`, [column(one), column(two), column(three)])
  }
}

export const recipesFor = ({ surfaces, blocks, flows }: LayoutInput): Recipe[] =>
  surfaces.flatMap((orientation) => [...recipesOn(orientation, blocks, flows)])
