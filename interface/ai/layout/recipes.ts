import type { Orientation } from '@/document/types'
import { layoutPolicy } from './policy'
import { leastColumn } from './surface'
import type { Grid, LayoutInput, Unit } from './types'
import { isGrid } from './units'

/** Units below one another on the whole width of a page. */
export interface Recipe {
  name: string
  orientation: Orientation
  units: Unit[]
}

const shares = [0.5, 0.425, 0.575]
const columnsOf = (columns: Unit[][], widths: number[]): Grid => ({
  columns: widths.map((share) => ({ share, least: leastColumn })),
  rows: [columns],
})

/**
 * Every way to read the units in their order: some of them in two or three columns, what comes before and after those on
 * the whole width.
 */
function* recipesOn(orientation: Orientation, units: Unit[]): Generator<Recipe> {
  const count = units.length
  yield { name: 'stack', orientation, units }
  for (let size = count; size > 1; size--) {
    for (let from = 0; from + size <= count; from++) {
      const to = from + size
      const isFree = units.slice(from, to).every((unit) => !isGrid(unit) || unit.joined)
      // What stands side by side already leaves no room for more beside it.
      if (!isFree) continue
      const band = (name: string, grid: Grid): Recipe => ({
        name: `${name}-${from}-${to}`,
        orientation,
        units: [...units.slice(0, from), grid, ...units.slice(to)],
      })
      for (let cut = from + 1; cut < to; cut++) {
        const columns = [units.slice(from, cut), units.slice(cut, to)]
        for (const share of size === count ? shares : shares.slice(0, 1))
          yield band(`columns-${share}-${cut}`, columnsOf(columns, [share, 1 - share]))
      }
      if (size < count) continue
      for (let first = 1; first < count - 1; first++) {
        for (let second = first + 1; second < count; second++) {
          const columns = [units.slice(0, first), units.slice(first, second), units.slice(second)]
          const sizes = columns.map(({ length }) => length)
          // None much fuller than another.
          if (count > 7 && Math.max(...sizes) - Math.min(...sizes) > 1) continue
          yield band(`thirds-${first}-${second}`, columnsOf(columns, [1, 1, 1]))
        }
      }
    }
  }
}

export const recipesFor = ({ surfaces, blocks, units }: LayoutInput): Recipe[] =>
  surfaces.flatMap((orientation) => {
    const opening = blocks.filter(({ lead }) => lead)
    return [...recipesOn(orientation, units)]
      .slice(0, layoutPolicy.maxInitial / surfaces.length)
      .map((recipe) => ({ ...recipe, units: [...opening, ...recipe.units] }))
  })
