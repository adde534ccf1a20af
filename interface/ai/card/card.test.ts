// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { newDocument, newTableNode, newTextNode } from '@/document/factories'
import { standardPage } from '@/document/page'
import { parseFragment } from '@/document/richText'
import type { CardBundle } from '@/document/types'
import type { AiOperation, Payload, TextSelection } from '../types'
import { candidateProblem } from './answerChecks'
import { planAnswer } from './applyAnswer'
import { damagedTable, nodeOfPayload } from './generatedBlocks'
import { changedSource, nodeFingerprint, visualContextFingerprint } from './improvement'
import { snapshotFor } from './snapshots'
import { isValidSelection, replaceSelection } from './textEdit'
import { indexHtml, spanOfRange, indexText } from './textIndex'

const select = (html: string, text: string, nodeId = 'node'): TextSelection => {
  const characters = indexHtml(html).characters
  const wanted = [...text]
  const start = characters.findIndex((_, at) => wanted.every((letter, offset) => characters[at + offset] === letter))
  return { node_id: nodeId, text, start, end: start + wanted.length }
}

function cardWith(html: string) {
  const node = { ...newTextNode(), id: 'node' }
  node.content.html = html
  const document = { ...newDocument('landscape'), nodes: [node] }
  const bundle = { id: 'card', title: 'Осло', description: '', deckId: 'deck', document, assets: [], meta: {} }
  return { ...bundle, recallItems: [], quizzes: [], links: [], assignment: null } as unknown as CardBundle
}
const sourceOf = (bundle: CardBundle) => ({ bundle, deckTitle: 'Столицы', deckDescription: '' })
const answer = (type: AiOperation['type'], payload: Payload, more: Partial<AiOperation> = {}): AiOperation => ({
  id: 'operation',
  type,
  status: 'completed',
  created_at: '2026-01-01T00:00:00Z',
  target: { card_id: 'card', node_id: 'node' },
  suggestions: [{ id: 'one', payload }],
  ...more,
})
async function applied(bundle: CardBundle, operation: AiOperation) {
  const draft = structuredClone(bundle)
  ;(await planAnswer(sourceOf(bundle), operation, operation.suggestions!)).apply(draft)
  return draft
}

test('the words of a text count the same whatever stands around them', () => {
  const { text, formulas } = indexHtml('<p>  Не\u00adбо 🌍</p><ul><li>a&nbsp;\n b<br></li></ul><p>\\(x^2\\)</p>')
  expect(text).toBe('Небо 🌍 a b \\(x^2\\) ')
  expect(formulas).toEqual([{ start: 11, end: 18 }])

  const root = document.createElement('div')
  root.append(parseFragment('<p>один <b>два</b> три</p>'))
  const range = document.createRange()
  range.setStart(root.querySelector('p')!.firstChild!, 4)
  range.setEnd(root.querySelector('b')!.firstChild!, 3)
  expect(spanOfRange(indexText(root), range)).toEqual({ start: 5, end: 8 })
})

const inFormula = { node_id: 'node', text: 'x^2', start: 2, end: 5 }
test.each([
  ['a formula cut apart', '<p>\\(x^2\\)</p>', inFormula, false],
  ['the same in a cell', '<p>\\(x^2\\)</p>', { ...inFormula, table_cell: { row_id: 'r', column_id: 'c' } }, true],
  ['words that have moved', '<p>сначала один два</p>', select('<p>один два</p>', 'два'), false],
  ['two paragraphs', '<p>один</p><p>два</p>', select('<p>один</p><p>два</p>', 'один два'), false],
  ['across a link', '<p>a <a href="#X" data-card-id="X">b</a> c</p>', select('<p>a b c</p>', 'a b'), false],
] as const)('a selection is kept only while it can be rewritten: %s', (_name, html, selection, valid) => {
  expect(isValidSelection(html, selection, true)).toBe(valid)
})

test.each([
  ['<p>Раз <strong>два</strong> три</p>', 'два', '<p>2</p>', '<p>Раз <strong>2</strong> три</p>'],
  ['<p>Раз <b>два три</b></p>', 'два', '<ul><li>2</li></ul>', '<p>Раз </p><ul><li>2</li></ul><p><b> три</b></p>'],
  ['<ul><li>раз</li><li>два</li></ul>', 'два', 'три', '<ul><li>раз</li><li>три</li></ul>'],
])('new words take the place of the selected ones in %s', (html, text, replacement, expected) => {
  expect(replaceSelection(html, select(html, text), replacement)).toBe(expected)
})

test('a rewritten text replaces only what it was made from, and brings nothing that a card may not hold', async () => {
  const html = '<p>Осло стоит у фьорда.</p>'
  const source = { result: { source: { node_id: 'node', content: html } } }
  const foreign =
    '<p onclick="x()">Короче<img src=x onerror="x()"><a href="javascript:x()">тут</a></p><script>x()</script>'
  const operation = answer('shorten_admin_text_block', { html: foreign }, source)
  const { document } = await applied(cardWith(html), operation)
  expect(document.nodes[0]).toMatchObject({ content: { html: '<p>Короче<a>тут</a></p>' } })

  const changed = sourceOf(cardWith('<p>Осло окружён лесом.</p>'))
  expect(candidateProblem(changed, operation, operation.suggestions![0]!)).toContain('Исходный текст изменился')
})

test('a text of tags within tags, of which nothing would be left, is refused', async () => {
  const nested = (depth: number) => `${'<b>'.repeat(depth)}Осло${'</b>'.repeat(depth)}`
  const example = (depth: number) => answer('suggest_admin_supporting_example', { html: nested(depth) })
  expect((await applied(cardWith('<p>Осло</p>'), example(5))).document.nodes).toHaveLength(2)
  await expect(applied(cardWith('<p>Осло</p>'), example(2000))).rejects.toThrow('Текст ответа повреждён')
})

test('links go in together only when they do not touch each other', async () => {
  const bundle = cardWith('<p>Осло, столица Норвегии</p>')
  const link = (id: string, quote: string) => ({
    id,
    payload: {
      card_link: {
        reference_key: `direct:${id}`,
        title: id,
        quote,
        source: select('<p>Осло, столица Норвегии</p>', quote),
      },
    },
  })
  const ask = (...suggestions: ReturnType<typeof link>[]) => answer('suggest_card_links', {}, { suggestions })
  const { document, links } = await applied(bundle, ask(link('A', 'Осло'), link('B', 'Норвегии')))
  expect(document.nodes[0]).toMatchObject({
    content: {
      html: '<p><a href="#A" data-card-id="A">Осло</a>, столица <a href="#B" data-card-id="B">Норвегии</a></p>',
    },
  })
  expect(links.map(({ target }) => target)).toEqual(['A', 'B'])
  await expect(applied(bundle, ask(link('A', 'столица Норвегии'), link('B', 'Норвегии')))).rejects.toThrow(
    'Выберите только один вариант',
  )
})

test('a card takes no more questions than it has room for, and none twice', async () => {
  const bundle = cardWith('<p>Осло</p>')
  const question = (prompt: string) => answer('suggest_recall_questions', { prompt, answer: 'Осло' })
  let card = bundle
  for (const prompt of ['Раз?', 'Два?']) card = await applied(card, question(prompt))
  await expect(applied(card, question('  рАЗ? '))).rejects.toThrow('Такой вопрос уже есть')
  card = await applied(card, question('Три?'))
  await expect(applied(card, question('Четыре?'))).rejects.toThrow('Свободных мест недостаточно')
})

test('a damaged table is refused', () => {
  const row = (header: boolean, ...cells: string[]) => ({ header, cells: cells.map((html) => ({ html })) })
  const table = (...rows: unknown[]) => nodeOfPayload({ type: 'table', rows }, standardPage('landscape'))
  expect(table(row(true, 'a', 'b'), row(false, 'c', 'd')).type).toBe('table')
  for (const rows of [[row(false, 'a'), row(true, 'b')], [row(true, 'a', 'b'), row(false, 'c')], []]) {
    expect(() => table(...rows)).toThrow(damagedTable)
  }
})

test('an empty cell is filled only while its row and column say the same', () => {
  const table = newTableNode()
  const [head, row] = table.content.rows
  const [, column] = table.content.columns
  row!.cells[1]!.text = ''
  const bundle = cardWith('<p>Осло</p>')
  bundle.document.nodes = [table]
  const cell = { row_id: row!.id, column_id: column!.id }
  const snapshot = snapshotFor(sourceOf(bundle), 'fill_table_cell', { node: table, cell })
  const operation = answer(
    'fill_table_cell',
    { text: 'Норвегия' },
    {
      target: { card_id: 'card', node_id: table.id },
      repeat_scope: {
        version: 1,
        kind: 'table_cell',
        table_cell: { node_id: table.id, ...cell },
        source_fingerprint: snapshot.source_fingerprint as string,
      },
    },
  )
  const problem = () => candidateProblem(sourceOf(bundle), operation, operation.suggestions![0]!)
  expect(problem()).toBeUndefined()
  head!.cells[1]!.text = 'Другой столбец'
  expect(problem()).toBe('Ячейка или её контекст изменились. Повторите запрос.')
})

test('an improvement of the whole card is refused once something around its text was moved', () => {
  const bundle = cardWith('<p>Осло</p>')
  const [node] = bundle.document.nodes
  const edits = [{ node_id: node!.id, operation: 'replace_content', content: { html: '<p>Осло — столица</p>' } }]
  const improvement = {
    sources: [{ node_id: node!.id, fingerprint: nodeFingerprint(node!) }],
    visual_context_fingerprint: visualContextFingerprint(bundle.document),
  }
  const operation = answer('suggest_improvement', { edits }, { result: { improvement } })
  const problem = () => candidateProblem(sourceOf(bundle), operation, operation.suggestions![0]!)
  expect(problem()).toBeUndefined()
  node!.x += 1
  expect(problem()).toBe(changedSource)
})
