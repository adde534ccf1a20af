import { expect, test } from 'vitest'
import { textBlock, sampleCard } from '@/editor/sampleCards'
import { arrange } from '../card/arrangement'
import { buildLayoutInput } from './layoutInput'
import { cutsOf, prepareTextSplits, textOrderOf } from './textSplits'

const [a, b, c] = ['Первый', 'Второй', 'Третий'].map((words) => `<p>${words} абзац.</p>`) as [string, string, string]

test.each<[string, string, string[][]]>([
  ['one paragraph', a, []],
  ['words without a paragraph', `слова${a}`, []],
  [
    'three paragraphs',
    a + b + c,
    [
      [a, b, c],
      [a, b + c],
      [a + b, c],
    ],
  ],
  ['a heading and its text', `<h2>Тема</h2>${a}`, []],
  [
    'a list and what announces it',
    `<p>Части:</p><ul><li>${a}</li></ul>${b}`,
    [[`<p>Части:</p><ul><li>${a}</li></ul>`, b]],
  ],
])('cuts %s only between its blocks', (_name, html, expected) => expect(cutsOf(html)).toEqual(expected))

const long = (change = {}) => {
  const node = textBlock('long', { x: 2, y: 2, w: 20, h: 20, ...change }) as ReturnType<typeof textBlock> & {
    type: 'text'
  }
  node.content.html = a + b + c
  return node
}
const beside = textBlock('beside', { x: 30, y: 12 })
const htmls = (nodes: ReturnType<typeof textBlock>[]) =>
  nodes.map((node) => (node.type === 'text' ? node.content.html : ''))

test('a text in several blocks is read in order, and comes into the card with exactly its own words', () => {
  const card = sampleCard([long(), beside])
  const [document] = prepareTextSplits(card, buildLayoutInput(card))
  expect(htmls(document!.nodes)).toEqual([a, b, c, '<p>beside</p>'])
  const [chain] = textOrderOf(document!)
  expect(buildLayoutInput({ document: document! }).blocks.flatMap(({ nodeIds }) => nodeIds)).toEqual([
    ...chain!,
    'beside',
  ])
  // What was cut once isn't cut again.
  expect(prepareTextSplits({ ...card, document: document! }, buildLayoutInput({ document: document! }))).toEqual([])

  const draft = sampleCard([long(), beside])
  arrange(draft, document!)
  expect(draft.document.nodes).toEqual(document!.nodes)

  const foreign = structuredClone(document!)
  Object.assign(foreign.nodes[1]!, { content: { format: 'html', html: '<p>Чужое.</p>' } })
  const other = sampleCard([long(), beside])
  arrange(other, foreign)
  expect(htmls(other.document.nodes)).toEqual([a + b + c, '<p>beside</p>'])
})

test.each([
  ['locked', sampleCard([long({ locked: true })])],
  [
    'the subject of a question',
    sampleCard([long()], { quizzes: [{ context: { kind: 'node', nodeId: 'long' } }] as never }),
  ],
])('leaves a text whole that is %s', (_name, card) => {
  expect(prepareTextSplits(card, buildLayoutInput(card))).toEqual([])
})
