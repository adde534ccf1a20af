import { describe, expect, it } from 'vitest'
import { newDrawingNode, newTableNode } from '@/document/factories'
import { imageBlock, shapeBlock, sampleCard, textBlock } from '../sampleCards'
import { movedBlock, resizedBlock } from './blockGeometry'
import { insertBlock, keepInSight, moveBlocks, moveLayer, placeCopies, removeBlocks, turnPage } from './blockOperations'
import { isBlocked, selectNodes, selectionEntries, toggleNode } from './selection'
import { addTableColumn, cellRange, fillCells, removeTableColumn } from './tableOperations'

const page = (...nodes: Parameters<typeof sampleCard>[0] & object) => sampleCard(nodes).document
const ids = (...names: string[]) => new Set(names)

describe('selection', () => {
  const document = page(
    textBlock('a'),
    textBlock('b', { groupId: 'g' }),
    textBlock('c', { groupId: 'g', locked: true }),
    textBlock('d'),
  )
  it('takes groups whole', () => {
    expect(selectNodes(document, ['b'])).toEqual({ kind: 'group', id: 'g' })
    const both = selectNodes(document, ['a', 'b'])
    expect(both).toEqual({ kind: 'nodes', ids: ['a', 'b', 'c'] })
    expect(selectionEntries(document, both).map((entry) => entry.key)).toEqual(['a', 'g'])
    expect(toggleNode(document, both, document.nodes[2]!)).toEqual({ kind: 'node', id: 'a' })
  })
  it('is held by one locked member of a group', () => {
    expect([document.nodes[1]!, document.nodes[3]!].map((node) => isBlocked(document, [node]))).toEqual([true, false])
  })
})

describe('moving', () => {
  it('moves shapes by half cells, and any mix by whole ones', () => {
    const document = page(shapeBlock('s', { x: 2, y: 2 }), textBlock('t', { x: 2, y: 2 }))
    moveBlocks(document, ids('s'), { x: 1, y: 0 })
    moveBlocks(document, ids('s', 't'), { x: 1, y: 1 })
    expect(document.nodes.map(({ x, y }) => [x, y])).toEqual([
      [3.5, 3],
      [3, 3],
    ])
  })

  it.each([
    [{ y: 30, h: 10 }, 5, { y: 35, h: 9 }],
    [{ y: 30, h: 10 }, 7, { y: 37, h: 7 }],
    [{ y: 30, h: 10 }, 12, { y: 38, h: 6 }],
  ])('shortens a text pushed past the bottom down to its words (%o by %i)', (place, dy, expected) => {
    const node = textBlock('t', place)
    expect(movedBlock(page(node), node, { x: 0, y: dy }, () => 6)).toMatchObject(expected)
  })

  it('keeps the far corner and, when asked, the proportions', () => {
    const node = textBlock('t', { x: 10, y: 10, w: 8, h: 4 })
    const resize = (corner: Parameters<typeof resizedBlock>[2], x: number, y: number, ratio: number | null = null) =>
      resizedBlock(page(node), node, corner, { x, y }, ratio)
    expect(resize('resize-start', 2, 1)).toEqual({ x: 12, y: 11, w: 6, h: 3 })
    expect(resize('resize-end', -20, 0)).toEqual({ x: 10, y: 10, w: 1, h: 4 })
    expect(resize('resize-end', 4, 0, 2)).toEqual({ x: 10, y: 10, w: 12, h: 6 })
    expect(resize('resize-top-right', 100, 0, 1)).toEqual({ x: 10, y: 0, w: 14, h: 14 })
  })
})

it.each([
  [{ x: 10, w: 10 }, 12],
  [{ x: 56, w: 10 }, 54],
  [{ x: 0, w: 66 }, 0],
])('puts a copy beside its source: %o', (place, x) => {
  const node = textBlock('t', place)
  const document = page(node)
  const [copy] = placeCopies(document, [node], ids())
  expect(copy!.x).toBe(x)
  expect(copy!.id).not.toBe('t')
})

it('puts new blocks where they hide nothing, and without such a place where both can be seen', () => {
  const document = page()
  const insert = (w: number, h: number) => insertBlock(document, textBlock(`${w}`, { w, h }))
  for (const width of [40, 41, 42, 43]) insert(width, 14)
  insert(11, 44)
  expect(document.nodes.map(({ x, y }) => [x, y])).toEqual([
    [13, 15],
    [13, 30],
    [13, 0],
    [11, 15],
    [0, 0],
  ])
})

it.each([
  ['words', textBlock('t', { w: 60, h: 40, z: 2 }), false],
  ['a picture', { ...imageBlock('i', 'asset'), w: 60, h: 40 }, true],
  ['a picture elsewhere', { ...imageBlock('i', 'asset'), w: 2, h: 2 }, false],
])('brings new ink before what would hide it, not before the rest: %s', (_name, above, raised) => {
  const document = page(above)
  const drawing = newDrawingNode(document)
  document.nodes.push(drawing)
  keepInSight(document, drawing, [{ color: 'ink', width: 'medium', points: [1000, 1000, 2000, 2000] }])
  expect(drawing.z > above.z).toBe(raised)
})

it('moves one layer at a time and numbers the layers anew', () => {
  const document = page(textBlock('a', { z: 3 }), textBlock('b', { z: 3 }), textBlock('c', { z: 9 }))
  const order = () => [...document.nodes].sort((a, b) => a.z - b.z).map((node) => node.id)
  moveLayer(document, 'a', 'bringForward')
  expect(order()).toEqual(['b', 'a', 'c'])
  moveLayer(document, 'c', 'sendToBack')
  expect(order()).toEqual(['c', 'b', 'a'])
})

it('shows a question with the whole card once its group has lost a block', () => {
  const context = { kind: 'group', groupId: 'g' } as const
  const nodes = [textBlock('a', { groupId: 'g' }), textBlock('b', { groupId: 'g' }), textBlock('c')]
  const card = sampleCard(nodes, { recallItems: [{ prompt: '?', answer: '!', context }] })
  removeBlocks(card, ids('c'))
  expect(card.recallItems[0]!.context).toBe(context)
  removeBlocks(card, ids('a'))
  expect(card.recallItems[0]!.context).toEqual({ kind: 'card' })
})

it('turns the page with every block inside it', () => {
  const document = page(textBlock('t', { x: 56, w: 10, y: 2 }))
  turnPage(document)
  expect([document.card.width, document.grid.columns, document.nodes[0]!.x]).toEqual([900, 44, 34])
})

describe('tables', () => {
  it('keeps the last column and gives new cells their column', () => {
    const table = newTableNode()
    addTableColumn(table, table.content.columns[0]!.id)
    expect(table.content.columns).toHaveLength(3)
    expect(
      table.content.rows.every((row) => row.cells.some((cell) => cell.columnId === table.content.columns[1]!.id)),
    ).toBe(true)
    for (let count = 0; count < 4; count++) removeTableColumn(table)
    expect(table.content.columns).toHaveLength(1)
  })

  it('fills cells from one cell and reports what did not fit', () => {
    const table = newTableNode()
    const from = { nodeId: table.id, rowId: table.content.rows[0]!.id, columnId: table.content.columns[1]!.id }
    const { filled, dropped } = fillCells(table, from, [['1', '2', '3']])
    expect([filled.length, dropped]).toEqual([1, true])
    const corner = { nodeId: table.id, rowId: table.content.rows[1]!.id, columnId: table.content.columns[0]!.id }
    expect(cellRange(table, from, corner)).toHaveLength(4)
  })
})
