import { expect, test } from 'vitest'
import { newDiagramNode } from '@/document/factories'
import type { CardNode } from '@/document/types'
import { shapeBlock, sampleCard, textBlock } from '@/editor/sampleCards'
import { growDiagrams, isFlowchart, labelsGrew } from './diagramGrowth'
import { reflowDiagrams } from './diagramReflow'
import { buildLayoutInput, sourceCandidate } from './layoutInput'
import type { Problem } from './types'

const diagram = (y: number): CardNode => ({ ...newDiagramNode(), id: 'diagram', x: 2, y, w: 30, h: 8 })
const below = textBlock('below', { x: 2, y: 32, w: 30 })
const panel = [
  shapeBlock('panel', { x: 1.5, y: 1.5, w: 63, h: 14, z: 0 }),
  textBlock('words', { x: 2, y: 2, w: 62, h: 13 }),
]

test.each<[string, CardNode[], number, [number, number] | undefined]>([
  ['below', [diagram(10), below], 14, [10.5, 14]],
  ['below and above', [diagram(20), below], 16, [15.5, 16]],
  ['up to the margin', [diagram(10)], 60, [2.5, 40]],
  ['where a panel has more than its words need', [...panel, diagram(18), below], 20, [11.5, 20]],
  ['nowhere when it is large enough', [diagram(10)], 8, undefined],
])('a diagram grows into free room %s', (_name, nodes, mostH, expected) => {
  const input = buildLayoutInput(sampleCard(nodes))
  const source = sourceCandidate(input, 1)
  const sample = { w: 30, h: 4, mostH, fits: true }
  const places = new Map([...source.places].map(([id, { box }]) => [id, { box, sample }]))
  const box = growDiagrams(input, { ...source, places })?.places.get('node:diagram')?.box
  expect(box && [box.y, box.h]).toEqual(expected)
})

const small = (deficit: number, id = 'a'): Problem => ({ code: 'diagram_labels_too_small', blocks: [id], deficit })

test.each<[string, Problem[], Problem[], boolean]>([
  ['larger words', [small(5)], [small(3)], true],
  ['the same words', [small(5)], [small(5)], false],
  ['other words smaller', [small(5), small(1, 'b')], [small(3), small(2, 'b')], false],
  ['another fault', [small(5)], [{ ...small(3), code: 'content_overflow' }], false],
])('judges a diagram with %s', (_name, before, after, expected) => expect(labelsGrew(before, after)).toBe(expected))

test.each([
  ['flowchart LR\nA-->B', true],
  ['%% note\n---\ntitle: x\n---\ngraph TD\nA', true],
  ['sequenceDiagram\nA->>B: graph', false],
])('knows a flowchart: %j', (source, expected) => expect(isFlowchart(source)).toBe(expected))

test('blocks close up to let a diagram beside a text become as high as its picture', () => {
  const beside = textBlock('beside', { x: 34, y: 2, w: 30, h: 8 })
  const end = textBlock('end', { x: 2, y: 36, w: 62, h: 4 })
  const input = buildLayoutInput(sampleCard([diagram(2), beside, end]))
  const reflowed = (mostH: number) => {
    const sampleOf = ({ type }: { type: string }, w: number) => ({
      w,
      h: 4,
      mostH: type === 'diagram' ? mostH : 4,
      fits: true,
    })
    const { places } = reflowDiagrams(input, 2, sampleOf)!
    return ['diagram', 'beside', 'end'].map((id) => places.get(`node:${id}`)!.box).map(({ y, h }) => [y, h])
  }
  expect(reflowed(20)).toEqual([
    [2.5, 20],
    [2.5, 4],
    [24.5, 4],
  ])
  // As large as the page allows, with the text below it still on the page.
  const [[, height], , [y]] = reflowed(60) as [number[], number[], number[]]
  expect(height).toBeGreaterThan(20)
  expect(y! + 4).toBeLessThanOrEqual(42.5)
})
