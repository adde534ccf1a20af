import { expect, test } from 'vitest'
import { newDiagramNode } from '@/document/factories'
import type { Box } from '@/editor/model/blockGeometry'
import { sampleCard, textBlock } from '@/editor/sampleCards'
import { checkLayoutCandidate } from './candidateCheck'
import { buildLayoutInput, sourceCandidate } from './layoutInput'
import { besideRegion, refine } from './refinement'
import { profileOf, regionBoxes } from './regions'
import type { Candidate } from './types'

/** A narrow head over a wide foot, with nothing between them. */
const head: Box = { x: 8, y: 0, w: 4, h: 4 }
const foot: Box = { x: 2, y: 6, w: 16, h: 2 }
const region = profileOf([head, foot], 20, 10)!

test('a drawing covers only the rows that it paints, and what lies between them', () => {
  const spans = region.bands.map((band) => band && [band.left, band.right])
  expect(spans).toHaveLength(40)
  expect([0, 15, 16, 24, 31, 32].map((index) => spans[index])).toEqual([
    [8, 12],
    [8, 12],
    [2, 18],
    [2, 18],
    [2, 18],
    null,
  ])
  expect(profileOf([], 20, 10)).toBeUndefined()
  expect(profileOf([head], 20, 1000)!.bands).toHaveLength(128)
})

const rows = regionBoxes({ x: 20, y: 10, w: 20, h: 10 }, region)
test.each<[string, Box, Partial<Box>]>([
  ['left of the head', { x: 2, y: 10, w: 10, h: 2 }, { x: 2, w: 25 }],
  ['left of the foot', { x: 2, y: 16, w: 10, h: 2 }, { x: 2, w: 19 }],
  ['right of the head', { x: 50, y: 10, w: 10, h: 2 }, { x: 33, w: 27 }],
  ['below it', { x: 2, y: 30, w: 10, h: 2 }, { x: 2, w: 10 }],
])('a text %s takes the room there', (_name, text, expected) =>
  expect(besideRegion(text, rows, 1)).toMatchObject(expected),
)

test('texts beside a diagram become wider, and may reach into its free corners', async () => {
  const diagram = { ...newDiagramNode(), id: 'diagram', x: 20, y: 10, w: 20, h: 10 }
  const input = buildLayoutInput(sampleCard([textBlock('text', { x: 2, y: 10, w: 16, h: 3 }), diagram]))
  const source = sourceCandidate(input, 1)
  const measure = async (_block: unknown, w: number) => ({ w, h: 2, mostH: 2, fits: true })
  const [refined] = (await refine(input, source, new Map([['node:diagram', { region, spare: 1.5 }]]), measure)) as [
    Candidate,
  ]
  expect(refined.places.get('node:text')!.box).toEqual({ x: 2.5, y: 10.5, w: 25, h: 2 })
  expect(refined.places.get('node:diagram')!.box).toEqual({ x: 21.5, y: 10.5, w: 18, h: 10 })

  const drawn = profileOf(
    [
      { ...head, x: 7 },
      { ...foot, x: 1 },
    ],
    18,
    10,
  )
  const place = refined.places.get('node:diagram')!
  const codes = (candidate: typeof refined) => checkLayoutCandidate(input, candidate).map(({ code }) => code)
  expect(codes(refined)).toEqual(['protected_regions_overlap'])
  expect(
    codes({ ...refined, places: new Map(refined.places).set('node:diagram', { ...place, region: drawn }) }),
  ).toEqual([])
})

test('the end of a column that runs on below a drawing goes under both when that makes the card shorter', async () => {
  const diagram = { ...newDiagramNode(), id: 'diagram', x: 34, y: 2, w: 30, h: 10 }
  const texts = [0, 1, 2].map((index) => textBlock(`text${index}`, { x: 2, y: 2 + 10 * index, w: 30, h: 8 }))
  const end = textBlock('end', { x: 2, y: 32, w: 62, h: 4 })
  const input = buildLayoutInput(sampleCard([diagram, ...texts, end]))
  const measure = async (_block: unknown, w: number) => ({ w, h: Math.ceil(240 / w), mostH: 4, fits: true })
  const drawn = new Map([['node:diagram', { region: profileOf([{ x: 0, y: 0, w: 30, h: 10 }], 30, 10)!, spare: 0 }]])
  const [better] = await refine(input, sourceCandidate(input, 2), drawn, measure)
  const boxes = ['text0', 'text1', 'text2', 'end'].map((id) => better!.places.get(`node:${id}`)!.box)
  expect(boxes.map(({ x, y, w }) => [x, y, w])).toEqual([
    [2.5, 2.5, 30],
    [2.5, 14.5, 62],
    [2.5, 20.5, 62],
    [2.5, 26.5, 62],
  ])
  expect(checkLayoutCandidate(input, better!)).toEqual([])
})
