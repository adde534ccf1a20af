import { describe, expect, test } from 'vitest'
import { card, drawing, shape, table, text } from '../../tests/gallery/build'
import { adoptQuestionIds, assignmentProblem, localDocumentHash, normalizeDescription } from './bundle'
import { clonePlain } from './clone'
import { keepsMargins, moveStrokes, pagePoints, storedPoints, strokeMargins } from './drawing'
import {
  newDiagramNode,
  newDocument,
  newDrawingNode,
  newFormulaNode,
  newImageNode,
  newShapeNode,
  newTextNode,
} from './factories'
import { shapeFromDrag } from './geometry'
import { normalizeDocument, prepareDocumentForSave } from './normalize'
import { cleanCardReferences, extractCardLinks, refreshCardLinks, registerCardReference } from './references'
import { resizeBoundary } from './render/tableSizes'
import type { CardAssignment, CardDocument, CardNode, DrawingStroke } from './types'
import { documentProblems, isValidNode } from './validation'

const stroke = (points: number[], width: DrawingStroke['width'] = 'bold'): DrawingStroke => ({
  color: 'ink',
  width,
  points,
})

describe('loading', () => {
  test('several drawings become the front-most visible one, strokes in stacking order', () => {
    const document = newDocument()
    const layer = (id: string, z: number, more = {}) => ({
      ...newDrawingNode(document),
      id,
      z,
      strokes: [stroke([z, z])],
      ...more,
    })
    document.nodes = [layer('front', 9), layer('hidden', 12, { hidden: true }), layer('back', 1, { locked: true })]
    const loaded = normalizeDocument(document)
    expect(loaded.nodes).toMatchObject([
      { id: 'front', locked: true, strokes: [{ points: [1, 1] }, { points: [9, 9] }, { points: [12, 12] }] },
    ])
    expect(document.nodes).toHaveLength(3)
  })

  test('odd parts of a foreign card cost no more than themselves', () => {
    const odd = table([0, 0, 9, 9], [['a', 'b']]) as unknown as { content: { columns: unknown[]; rows: unknown[] } }
    odd.content.columns.push(null)
    odd.content.rows.push(null)
    const code = { ...newTextNode(), type: 'code', content: { language: { name: 'C' }, code: 'int' } }
    const document = { ...newDocument(), nodes: [odd, null, code] } as unknown as CardDocument
    const loaded = normalizeDocument(document)
    expect(loaded.nodes).toMatchObject([
      { content: { columns: [{}, {}], rows: [{ cells: [{}, {}] }] } },
      { content: { language: 'plain', code: 'int' } },
    ])
  })

  test('a document of 12 wide columns moves to the fine grid', () => {
    const old = {
      ...newDocument(),
      card: { orientation: 'portrait', width: 880, height: 1320, background: { fill: '#fff', opacity: 1 } },
      grid: { columns: 12, rowHeight: 40, gap: 10 },
      nodes: [{ ...newTextNode(), x: 0, y: 1, w: 12, h: 2 }],
    } as unknown as CardDocument
    const loaded = normalizeDocument(old)
    expect(loaded.card).toEqual(newDocument().card)
    expect(loaded.grid).toEqual({ columns: 44, rowHeight: 20, gap: 0 })
    expect(loaded.nodes[0]).toMatchObject({ x: 1, y: 3, w: 43, h: 5 })
  })

  test('shapes keep half cells, blocks are rounded into the grid', () => {
    const { document } = card('portrait', [shape([1.5, 2.5, 3, 3], 'ellipse'), text([43.4, 70, 9, 9], 'x')])
    expect(document.nodes).toMatchObject([
      { x: 1.5, y: 2.5 },
      { x: 43, y: 65, w: 1, h: 1 },
    ])
  })

  test('nodes without their usual parts do no harm', () => {
    const bare = ['text', 'image', 'shape', 'table', 'code', 'formula', 'diagram', 'drawing'].map((type) => ({
      id: type,
      type,
      x: 0,
      y: 0,
      w: 1,
      h: 1,
      z: 0,
    }))
    const document = { ...newDocument(), nodes: bare as unknown as CardNode[] }
    expect(normalizeDocument(document).nodes).toHaveLength(8)
    expect(() => prepareDocumentForSave(document)).not.toThrow()
  })
})

describe('saving', () => {
  test('what the factories make has no problems and is valid as pasted data', () => {
    const { document } = card('portrait', [
      newTextNode(),
      newImageNode('a'),
      newShapeNode('arrow'),
      newDiagramNode(),
      newFormulaNode(),
      table([1, 1, 5, 5], [['a']]),
      drawing([]),
    ])
    expect(documentProblems(document)).toEqual([])
    for (const node of document.nodes) expect(isValidNode(node), node.type).toBe(true)
  })

  test('names what stands in the way', () => {
    const { document } = card('portrait', [text([1, 1, 4, 4], 'x'), drawing([stroke([0, 500])])])
    const [block, ink] = document.nodes
    block!.w = 80
    expect(documentProblems(document)).toEqual([
      `${block!.id}: node is outside horizontal card bounds`,
      `${ink!.id}: invalid drawing strokes`,
    ])
    const { document: large } = card('portrait', [text([1, 1, 4, 4], 'ы'.repeat(131_000))])
    expect(documentProblems(large)).toEqual(['Card document exceeds byte limit'])
  })

  test('cells get their plain text, images lose their preview', () => {
    const document = newDocument()
    document.nodes = [
      table([1, 1, 5, 5], [['<b>a</b><br>b', { text: 'x < y' }]]),
      { ...newImageNode('a'), previewUrl: 'blob:x' },
    ]
    const [grid, picture] = prepareDocumentForSave(document).nodes
    expect(grid).toMatchObject({
      content: { rows: [{ cells: [{ text: 'a\nb' }, { text: 'x < y', html: 'x &lt; y' }] }] },
    })
    expect(picture).not.toHaveProperty('previewUrl')
  })

  test('a copy of a card shares its picked files', () => {
    const bundle = card('portrait', [])
    const file = new File(['x'], 'x.png')
    bundle.assets = [{ id: 'a', name: 'x.png', mimeType: 'image/png', url: 'blob:x', source: 'local', file }]
    expect(clonePlain(bundle).assets[0]!.file).toBe(file)
    expect(localDocumentHash(clonePlain(bundle))).toBe(localDocumentHash(bundle))
  })

  test('an undo copy made before the save takes over the ids of its questions', () => {
    const copy = card('portrait', [])
    const item = { clientKey: 'quiz_item_1', text: 'a', explanation: '', isCorrect: true }
    copy.recallItems = [{ clientKey: 'recall_1', prompt: 'a', answer: 'b', context: { kind: 'card' } }]
    copy.quizzes = [{ clientKey: 'quiz_1', prompt: 'a', position: 1, context: { kind: 'card' }, items: [item] }]
    const saved = clonePlain(copy)
    saved.recallItems[0]!.id = 'R'
    saved.quizzes[0]!.id = 'Q'
    saved.quizzes[0]!.items[0]!.id = 'I'
    adoptQuestionIds(copy, saved)
    expect([copy.recallItems[0]!.id, copy.quizzes[0]!.id, copy.quizzes[0]!.items[0]!.id]).toEqual(['R', 'Q', 'I'])
  })
})

describe('card links', () => {
  const marker = `card-ref-${'a'.repeat(32)}`
  const anchor = (attributes: string, label = 'Карточка') => `<a ${attributes}>${label}</a>`
  const reference = { kind: 'line_card', lineId: ' 01line', cardKey: "o'k" } as const

  test('are read from the text, one for each card', () => {
    const { document } = card('portrait', [
      text(
        [1, 1, 9, 9],
        anchor('data-card-id="01J" href="#01J"') +
          anchor('data-card-id="01J" href="#01J"', 'другая') +
          anchor('data-card-id="02J"', ''),
      ),
      table([1, 1, 9, 9], [[anchor(`data-card-ref="${marker}" href="#${marker}"`)]]),
    ])
    expect(registerCardReference(document, reference, marker)).toBe(marker)
    expect(registerCardReference(document, { ...reference, lineId: '01LINE' }, `card-ref-${'b'.repeat(32)}`)).toBe(
      marker,
    )
    expect(extractCardLinks(document)).toMatchObject([
      { label: 'Карточка', referenceKey: 'direct:01J', target: '01J' },
      { anchorKey: marker, referenceKey: 'line:01LINE:card:o%27k' },
    ])
  })

  test('lose their mark when nobody registered it, and registrations when nobody uses them', () => {
    const { document } = card('portrait', [text([1, 1, 9, 9], anchor(`data-card-ref="${marker}" href="#${marker}"`))])
    expect(cleanCardReferences(document).nodes[0]).toMatchObject({ content: { html: '<a>Карточка</a>' } })
    document.nodes = []
    document.meta.cardReferences = [{ marker, reference }]
    expect(refreshCardLinks(document)).toEqual([])
    expect(document.meta.cardReferences).toEqual([])
  })
})

test('descriptions and assignments keep their limits', () => {
  expect(normalizeDescription(' a\r\nb ')).toBe('a\nb')
  expect(normalizeDescription('😀'.repeat(2000))).toHaveLength(4000)
  expect(() => normalizeDescription('x'.repeat(2001))).toThrow('не более 2000')

  const assignment = (requirement: string, count = 1): CardAssignment => ({
    version: 2,
    aspects: Array.from({ length: count }, (_, index) => ({ key: `k${index}`, requirement })),
    sources: [],
  })
  const long = assignment('x'.repeat(400))
  expect(assignmentProblem(long, long)).toBeUndefined()
  expect(assignmentProblem(long)?.message).toBe('Заполните требование: от 1 до 300 символов.')
  expect(assignmentProblem(assignment('x', 31))?.field).toBe('aspects')
})

describe('drawings', () => {
  const pages = [newDocument('portrait').card, newDocument('landscape').card]

  test('turn with the page and come back as they were', () => {
    const drawn = stroke([100, 300, 4000, 2500])
    expect(pagePoints(drawn, pages[1]!)[0]).toEqual({ x: ((4096 - 300) * 1340) / 4096, y: (100 * 900) / 4096 })
    for (const page of pages) expect(storedPoints(pagePoints(drawn, page), page)).toEqual(drawn.points)
  })

  test('stay on the page when moved', () => {
    const { x, y } = strokeMargins('bold')
    expect(keepsMargins(stroke([x, y]))).toBe(true)
    for (const page of pages) {
      const drawn = [stroke([x, y, 800, 800])]
      expect(moveStrokes(drawn, { dx: page === pages[0] ? -50 : 50 }, page)).toBeUndefined()
      const shifted = moveStrokes(drawn, { dx: -5000, dy: 5000 }, page, true)!
      expect(shifted.every(keepsMargins)).toBe(true)
      expect(moveStrokes([stroke([x, y, 4096 - x, 4096 - y])], { angle: Math.PI / 4 }, pages[1]!, true)).toBeUndefined()
    }
  })
})

test('a drag draws a line between its two points, however short', () => {
  const line = shapeFromDrag(newShapeNode('line'), { x: 4, y: 9 }, { x: 10, y: 9 }, 45, 67)
  expect(line).toMatchObject({ x: 4, y: 8.5, w: 6, h: 1, line: { x1: 0, y1: 50, x2: 100, y2: 50 } })
  expect(shapeFromDrag(newShapeNode('ellipse'), { x: 45, y: 67 }, { x: 45, y: 67 }, 45, 67)).toMatchObject({
    x: 44,
    y: 66,
    w: 1,
    h: 1,
  })
})

test('a table boundary moves between its neighbours only', () => {
  expect(resizeBoundary([1, 1, undefined, -2], 0, 0.125)).toEqual([1.5, 0.5, 1, 1])
  expect(resizeBoundary([1, 1, 2], 0, -1)).toEqual([0.2, 1.8, 2])
})
