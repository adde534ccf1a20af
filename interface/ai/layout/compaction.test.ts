import { expect, test } from 'vitest'
import { newDiagramNode } from '@/document/factories'
import type { CardNode } from '@/document/types'
import { sampleCard, textBlock } from '@/editor/sampleCards'
import { pageChoice } from '../card/arrangement'
import { compactedDocuments, contentOf, type CompactBlock } from './compactAnswer'
import { sharesOf } from './compactRequest'
import { buildLayoutInput } from './layoutInput'

const text = (html: string) => ({ ...textBlock('a'), content: { format: 'html', html } }) as CardNode
const diagram = (source: string) => {
  const node = { ...newDiagramNode(), id: 'a' }
  return { ...node, content: { ...node.content, source } } as CardNode
}
const block = ({ id, type }: CardNode, content: string) => ({ id, type, content }) as CompactBlock

const long = '<p>Вода, как всем известно, не кипит, если её нагреть до 90 °C на уровне моря.</p>'
const list = '<ul><li>красные спелые яблоки</li><li>жёлтые груши</li></ul>'
const flow = 'flowchart TD\n  A["Начало всей работы"] -->|да, конечно| B["Конец"]\n  A -- нет --> C'

test.each<[string, (content: string) => CardNode, string, string, boolean]>([
  ['a shorter text', text, long, '<p>Вода не кипит, если нагреть до 90 °C на уровне моря.</p>', true],
  ['a lost negation', text, long, '<p>Вода кипит, если нагреть до 90 °C на уровне моря.</p>', false],
  ['a lost condition', text, long, '<p>Вода не кипит до 90 °C.</p>', false],
  ['another number', text, long, '<p>Вода не кипит, если нагреть до 95 °C.</p>', false],
  ['another unit', text, '<p>Ждите ровно 5 минут.</p>', '<p>Ждите 5 часов.</p>', false],
  ['lost emphasis', text, '<p>Это <strong>важно</strong> знать.</p>', '<p>Это важно.</p>', false],
  ['a script', text, '<p>Много слов.</p>', '<p>Слов.</p><script>1</script>', false],
  ['a handler', text, '<p>Много слов.</p>', '<p onclick="1">Слов.</p>', false],
  ['shorter items', text, list, '<ul><li>красные яблоки</li><li>груши</li></ul>', true],
  ['items changed about', text, list, '<ul><li>груши</li><li>яблоки</li></ul>', false],
  ['items become a sentence', text, list, '<p>яблоки, груши</p>', false],
  ['shorter labels', diagram, flow, flow.replace('Начало всей работы', 'Начало').replace(', конечно', ''), true],
  ['an edge turned', diagram, flow, flow.replace('-->|', '<--|'), false],
  ['ends of an edge changed about', diagram, flow, flow.replace('A -- нет --> C', 'C -- нет --> A'), false],
  ['answers on edges changed about', diagram, flow, flow.replace('да, конечно', 'нет').replace('- нет', '- да'), false],
  ['a relation changed', diagram, 'erDiagram\n A }|..|{ B : x', 'erDiagram\n A }|--|{ B : x', false],
  ['a relation of a box changed', diagram, 'erDiagram\n Box |o--o| B : x', 'erDiagram\n Box |o..o| B : x', false],
  ['another address', diagram, 'flowchart\nA\nclick A "one"', 'flowchart\nA\nclick A "two"', false],
])('a compacted block with %s', (_name, make, before, after, allowed) => {
  const node = make(before)
  const { document } = sampleCard([node])
  const change = { id: 'a', type: node.type, content: after }
  const found = compactedDocuments(document, { blocks: [block(node, before)] }, [[change]])
  expect(found.map(({ nodes }) => contentOf(nodes[0]!))).toEqual(allowed ? [after] : [])
})

test('an answer changes what it was asked for and nothing else, as little as will do first', () => {
  const nodes = ['a', 'b', 'c'].map((id) => ({ ...text('<p>Много лишних слов.</p>'), id }) as CardNode)
  const { document } = sampleCard(nodes)
  const blocks = nodes.slice(0, 2).map((node) => block(node, '<p>Много лишних слов.</p>'))
  const change = (id: string, content: string) => ({ id, type: 'text', content })
  const [a, b, c] = [change('a', '<p>Слов.</p>'), change('b', '<p>Много слов.</p>'), change('c', '<p>Слов.</p>')]
  const changed = (...variants: unknown[]) =>
    compactedDocuments(document, { blocks }, variants).map((found) =>
      found.nodes.flatMap((node, index) => (node === nodes[index] ? [] : node.id)).join(),
    )
  expect(changed([a, b])).toEqual(['b', 'a', 'a,b'])
  for (const refused of [[a], [a, c], [a, a], [a, b, c], 'text', [a, { ...b, type: 'diagram' }]]) {
    expect(changed(refused)).toEqual([])
  }
  expect(changed([a, b], [a, b], [a, b])).toEqual([])
  expect(changed([a, change('b', `<p>${'Слов. '.repeat(1500)}</p>`)])).toEqual([])
})

test.each<[string, [type: 'text' | 'table', h: number, length?: number][], ReturnType<typeof sharesOf>]>([
  ['one long text', [['text', 50]], new Map([['0', 40]])],
  [
    'a long and a short text',
    [
      ['text', 10, 50],
      ['text', 34],
    ],
    new Map([['1', 29]]),
  ],
  [
    'more than two texts',
    [
      ['text', 10],
      ['text', 18],
      ['text', 16],
    ],
    new Map([
      ['1', 14],
      ['2', 13],
    ]),
  ],
  ['far too much text', [['text', 60]], 'requires_deep_rework'],
  [
    'most of it in texts too short to give',
    [
      ['text', 30, 50],
      ['text', 19],
    ],
    'requires_deep_rework',
  ],
  [
    'a table higher than the page',
    [
      ['table', 41],
      ['text', 5],
    ],
    'non_text_fit_not_confirmed',
  ],
  ['room for everything', [['text', 20]], 'non_text_fit_not_confirmed'],
])('how much shorter texts must be: %s', (_name, needs, expected) => {
  const all = needs.map(([type, h, length = 500], id) => ({ id: String(id), type, h, length, faulty: false }))
  expect(sharesOf(all, 40)).toEqual(expected)
})

test.each([
  ['auto', ['landscape', 'portrait']],
  ['preserve', ['landscape']],
  ['landscape', ['landscape']],
  ['portrait', ['portrait']],
])('pages tried when the author chose "%s" for a wide card', (orientation, pages) => {
  const card = sampleCard([text(long)])
  expect(buildLayoutInput(card, { orientation: pageChoice({ orientation }) }).surfaces).toEqual(pages)
})
