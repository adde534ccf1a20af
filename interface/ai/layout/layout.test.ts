import { expect, test } from 'vitest'
import type { CardNode } from '@/document/types'
import type { Box } from '@/editor/model/blockGeometry'
import { imageBlock, shapeBlock, sampleCard, textBlock } from '@/editor/sampleCards'
import { checkLayoutCandidate } from './candidateCheck'
import { compareEvidence } from './evidence'
import { withRoomInGroups } from './groupRoom'
import { buildLayoutInput, checkArrangeable, sourceCandidate } from './layoutInput'
import { correctLocally } from './localCorrection'
import { checkKept, materialize } from './materialize'
import type { Observation } from './observation'
import { place, type SampleOf } from './placement'
import { recipesFor } from './recipes'
import type { Problem, ProblemCode } from './types'

const heading = textBlock('heading', { x: 2, y: 2, w: 62, h: 4 })
const left = textBlock('left', { x: 2, y: 8, w: 30, h: 10 })
const right = textBlock('right', { x: 34, y: 8, w: 30, h: 10 })
const good = [heading, left, right]

const moved = (id: string, change: Partial<Box>) => (box: Box, block: string) =>
  block === `node:${id}` ? { ...box, ...change } : box

test.each<[string, CardNode[], (box: Box, block: string) => Box, string[]]>([
  ['a good card', good, (box) => box, []],
  ['a block over another', good, moved('right', { x: 32.5 }), ['protected_regions_overlap']],
  ['a block at the edge', good, moved('left', { x: 1 }), ['outside_margins']],
  ['a later text above an earlier one', good, moved('right', { y: 26, x: 2.5 }), []],
  ['an earlier text below a later one', good, moved('left', { y: 26 }), ['reading_order']],
  ['a locked block moved', [{ ...heading, locked: true }, left], moved('heading', { y: 1.5 }), ['locked_geometry']],
  [
    'a shape of another size',
    [heading, shapeBlock('mark', { x: 10, y: 10 })],
    moved('mark', { w: 6 }),
    ['rigid_geometry'],
  ],
])('finds what is wrong with %s', (_name, nodes, move, expected) => {
  const card = sampleCard(nodes)
  card.document.meta.layoutTextOrder = [['left', 'right']]
  const input = buildLayoutInput(card)
  const candidate = sourceCandidate(input, 2)
  const places = new Map([...candidate.places].map(([id, { box }]) => [id, { box: move(box, id) }]))
  const codes = checkLayoutCandidate(input, { ...candidate, places }).map(({ code }) => code)
  expect(codes).toEqual(expected)
})

test('moves as one what belongs together', () => {
  const panel = shapeBlock('panel', { x: 1.5, y: 7.5, w: 32, h: 12, z: 0 })
  const arrow = shapeBlock('arrow', { x: 50, y: 30, w: 4, h: 1 }, 'arrow')
  const target = textBlock('target', { x: 54, y: 28 })
  const { blocks } = buildLayoutInput(sampleCard([heading, panel, left, arrow, target]))
  expect(blocks.map(({ id, nodeIds, rigid, lead }) => [id, nodeIds.length, rigid, lead])).toEqual([
    ['node:heading', 1, false, true],
    ['pair:panel', 2, false, false],
    ['figure:0', 2, true, false],
  ])
})

test('every arrangement keeps all blocks on the page, apart from each other and the locked one in its place', () => {
  const panel = shapeBlock('panel', { x: 1.5, y: 7.5, w: 32, h: 12, z: 0 })
  const mark = shapeBlock('mark', { x: 40.5, y: 30, w: 8, h: 5 })
  const fixed = textBlock('fixed', { x: 40, y: 14, w: 12, h: 5 })
  const words = [0, 1, 2].map((index) => textBlock(`words${index}`, { x: 20 + index, y: 20 + index }))
  // The same amount of words, whatever the width.
  const sampleOf: SampleOf = (_block, w) => ({ w, h: Math.ceil(200 / w), mostH: Math.ceil(200 / w), fits: true })

  for (const locked of [false, true]) {
    const card = sampleCard([heading, panel, left, mark, { ...fixed, locked }, ...words])
    const input = buildLayoutInput(card)
    const found = recipesFor(input).flatMap((recipe) => place(input, recipe, 2, sampleOf) ?? [])
    expect(found.length).toBeGreaterThan(1)
    const sound = found.filter((candidate) => !checkLayoutCandidate({ ...input, relations: [] }, candidate).length)
    expect(sound.length).toBe(found.length)
    for (const candidate of sound) {
      const { nodes } = materialize(card.document, input, candidate)
      // Written and read again, the card is what was checked.
      const again = buildLayoutInput(sampleCard(nodes, { document: materialize(card.document, input, candidate) }))
      expect(again.blocks.map(({ id, source }) => [id, source]).sort()).toEqual(
        [...candidate.places].map(([id, { box }]) => [id, box]).sort(),
      )
    }
  }
})

const named = (id: string, html: string, place: Partial<CardNode>) => {
  const node = textBlock(id, place)
  if (node.type === 'text') node.content.html = html
  return node
}

test('a heading stays with what it names, and the line over a title with the title', () => {
  const card = sampleCard([
    named('overline', '<p>Раздел</p>', { x: 2, y: 2, w: 28, h: 2 }),
    named('title', '<h1>Название</h1>', { x: 2, y: 4, w: 28, h: 4 }),
    named('first', '<h3>Первое</h3>', { x: 2, y: 10, w: 28, h: 2 }),
    named('second', '<p><b>Второе</b></p>', { x: 34, y: 10, w: 28, h: 2 }),
    textBlock('one', { x: 2, y: 12, w: 28 }),
    textBlock('two', { x: 34, y: 12, w: 28 }),
  ])
  const input = buildLayoutInput(card)
  expect(input.blocks.flatMap(({ id, lead }) => (lead ? [id] : []))).toEqual(['node:overline', 'node:title'])
  expect(input.units).toMatchObject([
    {
      rows: [
        [
          [{ rows: [[[{ id: 'node:first' }, { id: 'node:one' }]]] }],
          [{ rows: [[[{ id: 'node:second' }, { id: 'node:two' }]]] }],
        ],
      ],
    },
  ])
  const { places, ...source } = sourceCandidate(input, 0)
  expect(checkLayoutCandidate(input, { ...source, places })).toEqual([])
  const apart = new Map(places).set('node:second', { box: { x: 34.5, y: 20.5, w: 28, h: 2 } })
  expect(checkLayoutCandidate(input, { ...source, places: apart })).toMatchObject([
    { code: 'reading_order', blocks: ['node:second', 'node:two'] },
  ])
})

test('an arrangement that changed what a card says is a fault of its own', () => {
  const { document } = sampleCard([heading, { ...left, locked: true }])
  const changed = (id: string, change: object) => ({
    ...document,
    nodes: document.nodes.map((node) => (node.id === id ? ({ ...node, ...change } as CardNode) : node)),
  })
  expect(() => checkKept(document, changed('heading', { x: 9, h: 9 }))).not.toThrow()
  expect(() => checkKept(document, changed('heading', { content: { format: 'html', html: '' } }))).toThrow('immutable')
  expect(() => checkKept(document, changed('left', { x: 9 }))).toThrow('immutable')
})

test('a column that would leave the page uses the free room above', () => {
  const input = buildLayoutInput(sampleCard([left, textBlock('end', { x: 2, y: 34, w: 30, h: 6 })]))
  const sampleOf = (_block: unknown, w: number) => ({ w, h: 12, mostH: 12, fits: true })
  const { places } = correctLocally(input, 2, sampleOf)!
  expect([...places.values()].map(({ box }) => [box.y, box.h])).toEqual([
    [8.5, 12],
    [30.5, 12],
  ])
})

test('many small texts stand in three columns', () => {
  const words = Array.from({ length: 23 }, (_, index) => textBlock(`${index}`, { x: index, y: index, w: 10, h: 2 }))
  const input = buildLayoutInput(sampleCard(words), { orientation: 'preserve' })
  const sampleOf: SampleOf = (_block, w) => ({ w, h: 2, mostH: 2, fits: true })
  const found = recipesFor(input).flatMap((recipe) => place(input, recipe, 2, sampleOf) ?? [])
  expect(found.length).toBeGreaterThan(0)
  for (const candidate of found) {
    expect(checkLayoutCandidate(input, candidate)).toEqual([])
    expect(new Set([...candidate.places.values()].map(({ box }) => box.x)).size).toBe(3)
  }
})

test('two columns too close to the edge move together, so that their lines still belong to each other', () => {
  const words = Array.from({ length: 8 }, (_, index) =>
    textBlock(`${index}`, { x: index % 2 ? 20 : 0, y: 4 * Math.floor(index / 2), w: 18, h: 2 }),
  )
  const sampleOf = (_block: unknown, w: number) => ({ w, h: 2, mostH: 2, fits: true })
  const { places } = correctLocally(buildLayoutInput(sampleCard(words)), 2, sampleOf)!
  expect([...places.values()].map(({ box: { x, y } }) => [x, y])).toEqual(words.map(({ x, y }) => [x + 2.5, y + 2.5]))
})

test('labels stay on their picture, words thrown onto it don’t', () => {
  const picture = { ...imageBlock('picture', 'asset'), x: 10, y: 10, w: 20, h: 14, z: 1 }
  const label = (id: string, x: number) => textBlock(id, { x, y: 12, w: 6, h: 2, z: 2 })
  const blocksOf = (...labels: CardNode[]) =>
    buildLayoutInput(sampleCard([picture, ...labels])).blocks.map(({ nodeIds }) => nodeIds.length)
  expect(blocksOf(label('a', 12), label('b', 20))).toEqual([3])
  expect(blocksOf(label('a', 12), label('b', 15))).toEqual([1, 1, 1])
})

test('cut-off words of a group get more height unless its other blocks are in the way', () => {
  const group = { groupId: 'group' }
  const card = sampleCard([
    { ...textBlock('free', { x: 2, y: 2, h: 2 }), ...group },
    { ...textBlock('above', { x: 20, y: 2, h: 2 }), ...group },
    { ...textBlock('below', { x: 20, y: 5, h: 2 }), ...group },
  ])
  const excess = { code: 'render.node_overflow' as const, pixels: 40 }
  const seen = {
    overflowing: new Map(['free', 'above'].map((id) => [id, excess])),
    texts: new Map(['free', 'above'].map((id) => [id, 3.7])),
  } as unknown as Observation
  const { nodes } = withRoomInGroups(card.document, buildLayoutInput(card), seen)
  expect(nodes.map(({ h }) => h)).toEqual([4, 2, 2])
})

test('cut-off words of a figure get more height, but none beyond the shape that they stand on', () => {
  const card = sampleCard([
    shapeBlock('circle', { x: 10, y: 10, w: 8, h: 4, z: 0 }, 'ellipse'),
    textBlock('within', { x: 11, y: 10, w: 6, h: 2 }),
    textBlock('beside', { x: 18, y: 10, w: 10, h: 2 }),
  ])
  const seen = {
    overflowing: new Map(['within', 'beside'].map((id) => [id, { code: 'render.node_overflow', pixels: 60 }])),
    texts: new Map(['within', 'beside'].map((id) => [id, 5])),
  } as unknown as Observation
  const { nodes } = withRoomInGroups(card.document, buildLayoutInput(card), seen)
  expect(nodes.map(({ h }) => h)).toEqual([4, 2, 5])
})

test.each([
  [{ nodes: [] }, 'Добавьте содержимое'],
  [{ nodes: Array.from({ length: 25 }, (_, index) => textBlock(`${index}`)) }, 'не более чем с 24 блоками'],
  [{ annotations: [{}] }, 'с аннотациями'],
  [{ grid: { columns: 12, rowHeight: 20, gap: 0 } }, 'стандартный формат'],
])('refuses a card that it can’t arrange', (change, message) => {
  const card = sampleCard([heading])
  expect(() => checkArrangeable({ document: { ...card.document, ...change } })).toThrow(message)
})

const fault = (code: ProblemCode, deficit: number, ...blocks: string[]) => ({ code, deficit, blocks })
const small = fault('diagram_labels_too_small', 4, 'a')
const over = fault('protected_regions_overlap', 2, 'a', 'b')

test.each<[string, Problem[], Problem[], object]>([
  ['fewer faults', [small, over], [{ ...small, deficit: 3 }], { safe: true, remaining: [{ ...small, deficit: 3 }] }],
  ['a new fault', [small], [over], { safe: false, reason: 'new_problem' }],
  ['a worse fault', [small, over], [{ ...small, deficit: 5 }], { safe: false, reason: 'problem_worsened' }],
  ['a block covered that stood close', [over, small], [{ ...over, severe: true }], { reason: 'severity_changed' }],
  ['more faults of a kind', [{ ...small, deficit: 9 }, over], [small, small], { safe: false, reason: 'new_problem' }],
  ['the same faults', [small, over], [over, small], { safe: false, reason: 'no_problem_removed' }],
])('judges a partly improved card with %s', (_name, before, after, expected) => {
  const evidence = (problems: Problem[]) => ({ gap: 1, policy: 'same', orientation: 'landscape' as const, problems })
  expect(compareEvidence(evidence(before), evidence(after))).toMatchObject(expected)
})

test('keeps the author’s arrangement when a text only needs more height', () => {
  const input = buildLayoutInput(sampleCard([heading, left, right, textBlock('end', { x: 2, y: 20, w: 62, h: 4 })]))
  const needs = (height: number) => (block: { id: string }, w: number) => {
    const h = block.id === 'node:left' ? height : 3
    return { w, h, mostH: h, fits: true }
  }
  const box = (height: number, id: string) => correctLocally(input, 2, needs(height))?.places.get(`node:${id}`)?.box
  expect(box(14, 'left')).toEqual({ x: 2.5, y: 8.5, w: 30, h: 14 })
  expect(box(14, 'right')).toEqual({ x: 34.5, y: 8.5, w: 30, h: 10 })
  expect(box(14, 'end')).toEqual({ x: 2.5, y: 24.5, w: 62, h: 4 })
  expect(box(40, 'end')).toBeUndefined()
})

test('leaves a card alone that was composed on a ground of its own', () => {
  const ground = shapeBlock('ground', { x: 33, y: 0, w: 34, h: 45, z: 0 })
  const input = buildLayoutInput(
    sampleCard([ground, textBlock('title', { x: 1, y: 1 }), textBlock('on', { x: 36, y: 1 })]),
  )
  expect(input.blocks.map(({ id }) => id)).toEqual(['node:title', 'node:on'])
  expect(input.surfaces).toEqual(['landscape'])
  expect(checkLayoutCandidate(input, sourceCandidate(input, 0))).toEqual([])
})
