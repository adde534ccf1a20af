import { expect, test } from 'vitest'
import { figures, lessons } from '../../../tests/gallery/lessons'
import { brokenIn } from '../../../tests/gallery/meaning'
import { checkLayoutCandidate } from './candidateCheck'
import { buildLayoutInput } from './layoutInput'
import { correctLocally, isArranged } from './localCorrection'
import { materialize } from './materialize'
import { place } from './placement'
import { recipesFor } from './recipes'
import type { LayoutBlock } from './types'

/** Texts of the same amount as their blocks hold, however wide they become. */
const sampleOf = ({ source }: LayoutBlock, w: number) => {
  const h = Math.max(2, Math.ceil((0.6 * source.w * Math.min(source.h, 12)) / w))
  return { w, h, mostH: h, fits: true }
}

test.each([...lessons, ...figures.filter(({ outcome }) => outcome !== 'fast_search_stopped')])(
  'whatever becomes of the places, the card $name says the same',
  (lesson) => {
    const { document } = lesson.bundle
    const input = buildLayoutInput({ document })
    const kept = isArranged(input) && correctLocally(input, 2, sampleOf)
    const placed = recipesFor(input).flatMap((recipe) => place(input, recipe, 2, sampleOf) ?? [])
    const sound = placed.filter((candidate) => !checkLayoutCandidate(input, candidate).length)
    expect(sound.length).toBeGreaterThan(0)
    for (const candidate of [...(kept ? [kept] : []), ...sound]) {
      expect({ [candidate.recipe]: brokenIn(materialize(document, input, candidate), lesson) }).toEqual({
        [candidate.recipe]: [],
      })
    }
  },
)
