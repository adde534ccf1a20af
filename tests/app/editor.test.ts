import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EditorGateway } from '@/material/types'
import type { CardBundle, CardNode, TableNode } from '@/document/types'
import { App, Key } from './driver'
import { save } from './editing'

// The editor's own page (see CONTRIBUTING.md) over the real library of the application.
interface EditorPage {
  openEditor(cardId?: string): void
  library: { editor: EditorGateway }
}

let app: App
let cardId = ''

const tool = (label: string) => app.click(`button[aria-label="${label}"]`)
const settled = (ms = 150) => new Promise((done) => setTimeout(done, ms))

async function open(id?: string) {
  await app.until(() => 'openEditor' in window)
  await app.eval((card) => (window as unknown as EditorPage).openEditor(card), id)
  await app.find(id ? '.workspace-page' : 'text=Создать карточку')
  await settled(300)
}

async function stored(): Promise<CardBundle> {
  const card = await app.eval((id) => (window as unknown as EditorPage).library.editor.getCard(id), cardId)
  return card.bundle
}
const kinds = (nodes: CardNode[]) => nodes.map((node) => (node.type === 'shape' ? node.shape : node.type)).sort()

/** Gives an event of the clipboard or of drag and drop what another application would put into it. */
function hand(
  kind: 'paste' | 'drop',
  target: string,
  data: Record<string, string>,
  image: boolean | 'damaged' | 'misnamed' = false,
) {
  return app.eval(
    async (kind, target, data, image) => {
      const transfer = new DataTransfer()
      for (const [type, value] of Object.entries(data)) transfer.setData(type, value)
      if (image) {
        const canvas = Object.assign(document.createElement('canvas'), { width: 300, height: 200 })
        canvas.getContext('2d')!.fillRect(20, 20, 100, 100)
        const blob = await new Promise<Blob | null>((done) =>
          canvas.toBlob(done, image === 'misnamed' ? 'image/jpeg' : 'image/png'),
        )
        const bytes = image === 'damaged' ? blob!.slice(0, -20) : blob!
        transfer.items.add(new File([bytes], 'схема.png', { type: 'image/png' }))
      }
      const element = document.querySelector(target)!
      const { left, top } = element.getBoundingClientRect()
      const init = { bubbles: true, cancelable: true }
      element.dispatchEvent(
        kind === 'paste'
          ? new ClipboardEvent('paste', { ...init, clipboardData: transfer })
          : new DragEvent('drop', { ...init, dataTransfer: transfer, clientX: left + 200, clientY: top + 200 }),
      )
    },
    kind,
    target,
    data,
    image,
  )
}

/** Presses a block whatever lies in front of it. */
function press(kind: string, times = 1, shiftKey = false) {
  return app.eval(
    (kind, times, shiftKey) => {
      const block = document.querySelector(`.workspace-node${kind}`)!
      const { left, top } = block.getBoundingClientRect()
      const place = { clientX: left + 9, clientY: top + 9, isPrimary: true, pointerId: 1, bubbles: true, shiftKey }
      for (let time = 0; time < times; time++) {
        for (const type of ['pointerdown', 'pointerup']) block.dispatchEvent(new PointerEvent(type, place))
      }
    },
    kind,
    times,
    shiftKey,
  )
}

/** Moves the pen, or the selecting hand, over the drawing. */
function drag(from: [number, number], to = from) {
  return app.eval(
    (from, to) => {
      const surface = document.querySelector('.drawing-surface')!
      const { left, top } = surface.getBoundingClientRect()
      surface.setPointerCapture = () => undefined
      const send = (type: string, share: number) => {
        const [x, y] = from.map((start, axis) => start + (to[axis]! - start) * share) as [number, number]
        const place = { clientX: left + x, clientY: top + y, pointerId: 1, isPrimary: true, bubbles: true }
        surface.dispatchEvent(new PointerEvent(type, place))
      }
      send('pointerdown', 0)
      for (let share = 0.1; share < 1; share += 0.1) send('pointermove', share)
      send('pointerup', 1)
    },
    from,
    to,
  )
}

beforeAll(async () => {
  app = await App.start({ env: { SORVELA_INTERFACE: 'build/editor' }, display: { width: 1400, height: 960 } })
})
afterAll(() => app.close())

test('a new card takes every kind of block and comes back from the library as it was', async () => {
  await open()
  await app.find('.app-dialog input:focus')
  await app.keys('Карточка о сетях') // in place of the suggested name
  await app.type('.tag-field__input', 'связь')
  await app.click('text=Сохранить')
  await app.find('.workspace-page')
  cardId = await app.eval(async () => {
    const { library } = window as unknown as {
      library: { reads: { cards(query: object): Promise<{ id: string }[]> } }
    }
    return (await library.reads.cards({}))[0]!.id
  })
  for (const name of ['текст', 'таблицу', 'код', 'прямоугольник']) await tool(`Добавить ${name}`)
  await tool('Добавить формулу')
  await app.find('math-field')
  await settled(500)
  await app.keys('x+1')
  await app.keys(Key.Escape)
  await tool('Добавить диаграмму')
  await app.keys(Key.Escape)
  await hand('drop', '.workspace-page', {}, true)
  await app.find('.node-image img')
  await hand('paste', '.workspace-page', { 'text/plain': 'SYN\tначало\nFIN\tконец' })
  await hand('paste', '.workspace-page', { 'text/html': '<div>Со <b>страницы</b><script>1</script></div>' })
  await save(app)
  const { title, meta, document, assets } = await stored()
  expect(title).toBe('Карточка о сетях')
  expect(meta.tags).toEqual(['связь'])
  expect(kinds(document.nodes)).toEqual([
    'code',
    'diagram',
    'formula',
    'image',
    'rectangle',
    'table',
    'table',
    'text',
    'text',
  ])
  expect(document.nodes.find((node) => node.type === 'formula')).toMatchObject({ content: { latex: 'x+1' } })
  expect(document.nodes.at(-1)).toMatchObject({ content: { html: '<p>Со <b>страницы</b></p>' } })
  expect(assets).toMatchObject([{ name: 'схема.png', url: expect.stringMatching(/^data:image\/png/) }])
})

test('a picture copied in another application is pasted, also into the middle of writing', async () => {
  await app.eval(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 60, height: 40 })
    canvas.getContext('2d')!.fillRect(0, 0, 30, 30)
    const picture = await new Promise<Blob | null>((done) => canvas.toBlob(done))
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture! })])
  })
  await press('.node-text', 2)
  await app.find('.node-text [contenteditable]:focus')
  for (const count of [2, 3]) {
    await app.keys(Key.Control + 'v')
    await app.until((wanted) => document.querySelectorAll('.node-image img').length === wanted, count)
  }
  await app.keys(Key.Control + 'zz')
  await app.until(() => document.querySelectorAll('.node-image').length === 1)
})

test('a picture that was cut off on its way is refused, for it would show nothing', async () => {
  const pictures = await app.eval(() => document.querySelectorAll('.node-image').length)
  await hand('drop', '.workspace-page', {}, 'damaged')
  await app.until(() => document.body.innerText.includes('Не удалось прочитать одно или несколько изображений.'))
  expect(await app.eval(() => document.querySelectorAll('.node-image').length)).toBe(pictures)
})

test('cells of a spreadsheet become a table, though a picture of them is on the clipboard too', async () => {
  const tables = await app.eval(() => document.querySelectorAll('.node-table').length)
  await app.eval(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 60, height: 40 })
    const picture = await new Promise<Blob | null>((done) => canvas.toBlob(done))
    const cells = '<table><tr><td>Рим</td><td>Италия</td></tr><tr><td>Осло</td><td>Норвегия</td></tr></table>'
    const markup = new Blob([cells], { type: 'text/html' })
    await navigator.clipboard.write([new ClipboardItem({ 'text/html': markup, 'image/png': picture! })])
  })
  await app.keys(Key.Control + 'v')
  await app.until((wanted) => document.querySelectorAll('.node-table').length === wanted, tables + 1)
  expect((await app.text('.node-table:last-of-type')).replaceAll('\u00ad', '').split(/\s+/)).toContain('Норвегия')
  await press('.node-table:last-of-type', 2)
  await app.find('.node-table [contenteditable]')
  await app.eval(() => document.querySelector<HTMLElement>('.node-table [contenteditable]')!.focus())
  await app.keys(Key.End + '!' + Key.Tab + '?')
  expect(await app.text('.node-table:last-of-type')).toMatch(/Рим!\s+Италия\?\s+Осло/)
  await app.keys(Key.Escape + Key.Control + 'z')
  await app.keys(Key.Control + 'z')
})

test('an answer with a formula, code and a list that goes on arrives as it was seen, on the page and in a text', async () => {
  await app.eval(async () => {
    const math = '<mi>E</mi><mo>=</mo><mi>m</mi><msup><mi>c</mi><mn>2</mn></msup>'
    const markup = `<p>Энергия <span class="katex"><span style="position: absolute; clip: rect(1px, 1px, 1px, 1px)"><math>${math}</math></span>
      <span aria-hidden="true">E=mc2</span></span> покоя</p><ol start="3"><li>раз</li><li>два</li></ol>
      <div style="white-space: pre"><div>if m:</div><div>    print(m)</div></div><p>Готово <img alt="👍"></p>`
    await navigator.clipboard.write([new ClipboardItem({ 'text/html': new Blob([markup], { type: 'text/html' }) })])
  })
  const pasted = () =>
    app.until(() => {
      const text = document.querySelector('.workspace-node.node-text:last-of-type .card-rich-text')!
      if (!text.querySelector('.card-inline-formula')) return
      const lines = [...text.querySelectorAll('p, pre')].slice(-5)
      return lines.map((line) => {
        const copy = line.cloneNode(true) as Element
        copy.querySelector('.katex-mathml')?.remove()
        return copy.textContent!.replace(/[\u200b\u00ad]/g, '')
      })
    })
  const seen = ['Энергия E=mc2 покоя', '3. раз', '4. два', 'if m:\n    print(m)', 'Готово 👍']
  await app.keys(Key.Control + 'v')
  expect(await pasted()).toEqual(seen)
  await app.keys(Key.Control + 'z')
  await tool('Добавить текст')
  await app.openBlock('.workspace-node.node-text:last-of-type')
  await app.keys(Key.Control + 'a')
  await app.keys(Key.Right + Key.Enter)
  await app.keys(Key.Control + 'v')
  await app.keys(Key.Escape)
  expect(await pasted()).toEqual(seen)
  await app.keys(Key.Control + 'zz')
})

test('undo goes back past a save, and what it brings back can be saved again', async () => {
  const before = (await stored()).document.nodes.length
  for (let step = 0; step < 3; step++) await app.keys(Key.Control + 'z')
  await save(app)
  expect((await stored()).document.nodes).toHaveLength(before - 3)
  for (let step = 0; step < 3; step++) await app.keys(Key.Control + Key.Shift + 'z')
  await save(app)
  const { document, assets } = await stored()
  expect([document.nodes.length, assets.length]).toEqual([before, 1])
})

test('questions keep their identity when undo crosses the save that gave it', async () => {
  await tool('Добавить вопрос для повторения')
  await app.type('textarea[placeholder="Вопрос для повторения"]', 'Сколько шагов?')
  await app.type('textarea[placeholder="Ответ"]', 'Три')
  await app.click('.app-dialog .btn-primary')
  await tool('Добавить текст')
  await save(app)
  const [question] = (await stored()).recallItems
  await app.keys(Key.Control + 'z')
  await save(app)
  expect((await stored()).recallItems).toEqual([question])
  expect(question!.id).toMatch(/^[0-9A-Z]{26}$/)
})

test('a formula pasted into a question arrives once, and undo takes back the paste alone', async () => {
  await app.eval(async () => {
    const math = '<math><mfrac><msup><mi>x</mi><mn>2</mn></msup><mn>2</mn></mfrac></math>'
    const parts = {
      'text/html': `<p>Найдите <span class="katex"><span>${math}</span><span aria-hidden="true">2x2</span></span></p>`,
      'text/plain': 'Найдите x22\\frac{x^2}{2}2x2',
    }
    const blobs = Object.entries(parts).map(([type, part]) => [type, new Blob([part], { type })])
    await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))])
  })
  await tool('Добавить вопрос для повторения')
  await app.find('.question-form textarea:focus')
  const prompt = () => app.eval(() => document.querySelector<HTMLTextAreaElement>('.question-form textarea')!.value)
  await app.keys('Тема: ')
  await app.keys(Key.Control + 'v')
  await expect.poll(prompt).toBe('Тема: Найдите x²/2')
  await app.keys(Key.Control + 'z')
  await expect.poll(prompt).toBe('Тема: ')
  await app.click('.question-overlay .app-dialog__footer .btn')
  await app.click('.btn-danger')
  await app.until(() => !document.querySelector('.question-form'))
})

test('text typed while a save runs stays and keeps the card unsaved', async () => {
  await tool('Добавить текст')
  const text = '.workspace-node.node-text:last-of-type'
  await app.openBlock(text)
  await app.find(`${text} [contenteditable]`)
  await settled()
  await app.keys('раз' + Key.Control + 's')
  await app.keys('два')
  await settled(800)
  await app.keys('три')
  await app.keys(Key.Control + 'z') // takes back what was written since the last rest
  expect(await app.text(text)).toMatch(/раздва\s*$/)
  await app.keys(Key.Escape)
  await save(app)
  expect(JSON.stringify((await stored()).document)).toContain('раздва')
})

test('the keyboard for formulas leaves the one that is written in sight', async () => {
  await press('.node-formula')
  for (let step = 0; step < 12; step++) await app.keys(Key.Shift + Key.Down)
  await press('.node-formula', 2)
  await app.find('math-field')
  await tool('Математическая клавиатура')
  await app.until(() => {
    const { visible, boundingRect } = window.mathVirtualKeyboard
    const { bottom } = document.querySelector('math-field')!.getBoundingClientRect()
    return visible && boundingRect.height > 100 && bottom <= innerHeight - boundingRect.height
  })
  await app.keys(Key.Escape)
})

test('blocks are styled, grouped, layered, locked and turned with the page', async () => {
  await press('.node-shape', 2)
  await tool('Фон блока')
  await app.click('.color-cell:nth-child(16)')
  await tool('Порядок')
  await app.click('text=На передний план')
  await app.keys(Key.Escape)
  await press('.node-shape')
  await press('.node-code', 1, true)
  await app.keys(Key.Control + 'g')
  await tool('Повернуть карточку')
  await save(app)
  const { document: card } = await stored()
  const block = card.nodes.find((node) => node.type === 'shape')!
  const others = card.nodes.filter((node) => node !== block)
  expect(block.style.fill).not.toBe('mist')
  expect(block.z).toBeGreaterThan(Math.max(...others.map((node) => node.z)))
  expect(others.filter((node) => node.groupId === block.groupId).map((node) => node.type)).toEqual(['code'])
  expect([card.card.orientation, card.card.width]).toEqual(['portrait', 900])
  expect(card.nodes.every((node) => node.x + node.w <= 45)).toBe(true)
})

test('a drawing keeps its strokes as they were changed, and a link leads to another card', async () => {
  await tool('Рисунок')
  await app.find('.drawing-surface')
  await drag([50, 50], [210, 60])
  await tool('Рисовать')
  await app.click('text=Выделить')
  await drag([130, 55])
  await drag([130, 55], [130, 95])
  await tool('Цвет штриха') // of what was just moved
  await app.click('.color-cell:nth-child(14)')
  await app.keys(Key.Escape)

  const other = await app.eval(async (id) => {
    const { library } = window as unknown as EditorPage
    const { bundle } = await library.editor.getCard(id)
    const copy = { ...bundle, id: library.editor.newCardId(), title: 'Окно приёма', assets: [], recallItems: [] }
    copy.document = { ...bundle.document, nodes: [] }
    await library.editor.commitCard(copy, { operationId: crypto.randomUUID(), create: true, expectedLocalRevision: 0 })
    return copy.id
  }, cardId)
  await tool('Добавить текст')
  const text = '.workspace-node.node-text:last-of-type'
  await app.openBlock(text)
  await app.find(`${text} [contenteditable]`)
  await settled()
  await app.keys('приё')
  await tool('Добавить ссылку на карточку')
  await app.find('.app-dialog input:focus')
  await app.keys(Key.Escape)
  await app.until(() => !document.querySelector('.app-dialog input[type=search]'))
  await app.keys('м') // where the caret was
  await tool('Добавить ссылку на карточку')
  await app.type('.app-dialog input[type=search]', 'окно приёма')
  await app.click('.link-results .link-target')
  await app.click('.app-dialog .btn-primary')
  await app.keys(Key.Escape)
  await save(app)
  const { document: card, links } = await stored()
  const [last, drawn] = [...card.nodes].sort((a, b) => b.z - a.z)
  expect([last, drawn]).toMatchObject([{ type: 'text' }, { type: 'drawing', strokes: [{ color: 'coral-deep' }] }])
  expect(links).toMatchObject([{ target: other, label: 'приём' }])
})

test('with a question and a link, an upright card keeps its room in a narrow window', async () => {
  await app.resize(680, 900)
  await app.find('.assessment-rail__toggle')
  await app.find('.link-gallery__list')
  const share = () => app.eval(() => document.querySelector('.workspace-page')!.getBoundingClientRect().height / 900)
  await expect.poll(share).toBeGreaterThan(0.65)
})

test('in a narrow window a block is written in over the whole window', async () => {
  await app.resize(360, 480)
  await app.until(() => innerWidth === 360 && document.querySelector('.assessment-rail__toggle'))
  await settled()
  const text = '.workspace-node.node-text:last-of-type'
  const write = async (words: string, end: string) => {
    await app.openBlock(text)
    await app.find('.focused-editor [contenteditable]')
    await app.keys(words)
    await tool(end)
    await app.until(() => !document.querySelector('.focused-editor'))
  }
  await write(' на ладони', 'Применить изменения и выйти')
  await write(' лишнее', 'Отменить изменения и выйти')
  expect(await app.text(text)).toMatch(/на ладони\s*$/)
  await app.keys(Key.Control + 'z')
  expect(await app.text(text)).toContain('на ладони лишнее')
  await app.keys(Key.Control + 'z')

  await press('.node-table', 2)
  await app.eval(() => document.querySelector<HTMLElement>('.node-table [contenteditable]')!.focus())
  await tool('Редактировать текст ячейки на весь экран')
  await app.find('.focused-editor [contenteditable]')
  await app.keys(' в ячейке')
  await tool('Применить изменения и выйти')
  await save(app)
  expect(JSON.stringify((await stored()).document)).toMatch(/на ладони.* в ячейке|в ячейке.*на ладони/)
  expect(JSON.stringify((await stored()).document)).not.toContain('лишнее')

  await tool('Показать вопросы и тесты')
  await app.click('.assessment-rail--panel button')
  await app.click('text=Отмена')
  await app.resize(1400, 960)
})

test('a crash costs the last moments only, and the work can still be thrown away', async () => {
  await tool('Открыть фигуры')
  await app.click('text=Добавить эллипс')
  const drafts = () =>
    app.sql("SELECT count(*) FROM profile_work WHERE id LIKE 'editor-draft:%' AND document LIKE '%ellipse%'")
  await expect.poll(drafts, { timeout: 8000 }).toEqual(['1'])
  await app.restart()
  await app.until(() => 'openEditor' in window)
  expect(kinds((await stored()).document.nodes)).not.toContain('ellipse')
  await open(cardId)
  expect(await app.eval(() => document.querySelectorAll('.node-shape').length)).toBe(2)
  await tool('Закрыть редактор')
  await app.click('text=Не сохранять')
  await app.find('#closed')
  await open(cardId)
  expect(await app.eval(() => document.querySelectorAll('.node-shape').length)).toBe(1)
})

test('text keeps its colours when it is cut and pasted into a cell, made bold there and dragged into another one', async () => {
  const card = await app.eval(async (id) => {
    const { library } = window as unknown as EditorPage
    const { bundle } = await library.editor.getCard(id)
    const copy = { ...bundle, id: library.editor.newCardId(), title: 'Цвета', assets: [], recallItems: [], quizzes: [] }
    const [text] = bundle.document.nodes.filter((node) => node.type === 'text')
    const [table] = bundle.document.nodes.filter((node) => node.type === 'table')
    const html =
      '<p>раз <span data-color-token="coral-deep">два</span><span data-highlight-token="yellow"> три</span></p>'
    const place = { x: 2, w: 40, h: 8, hidden: false, locked: false }
    const nodes = [
      { ...text!, ...place, y: 2, content: { format: 'html' as const, html } },
      { ...table!, ...place, y: 14 },
    ]
    copy.document = { ...bundle.document, nodes }
    await library.editor.commitCard(copy, { operationId: crypto.randomUUID(), create: true, expectedLocalRevision: 0 })
    return copy.id
  }, cardId)
  await open(card)
  await app.openBlock('.node-text')
  await app.eval(() => {
    const [red, yellow] = document.querySelectorAll('.node-text [contenteditable] span')
    document.getSelection()!.setBaseAndExtent(red!.firstChild!, 0, yellow!.firstChild!, 4)
  })
  await app.keys(Key.Control + 'x')
  await expect.poll(async () => (await app.text('.node-text')).trim()).toBe('раз')
  await app.keys(Key.Escape)
  await app.openBlock('.node-table')
  await app.keys(Key.Control + 'a')
  await app.keys(Key.Control + 'v')
  await app.keys(Key.Control + 'a')
  await app.keys(Key.Control + 'b')
  const cells = () =>
    app.eval(() => [...document.querySelectorAll('.node-table [contenteditable]')].map((cell) => cell.textContent))
  const before = await cells()
  await app.eval(() => {
    const cells = [...document.querySelectorAll('.node-table [contenteditable]')]
    const from = document.activeElement!
    const to = cells.find((cell) => cell !== from)!
    const { right, top, height } = to.getBoundingClientRect()
    const place = { clientX: right - 2, clientY: top + height / 2, bubbles: true, cancelable: true }
    from.dispatchEvent(new DragEvent('dragstart', { bubbles: true }))
    document.getSelection()!.collapseToStart() // the web view loses what is dragged
    to.dispatchEvent(new DragEvent('drop', place))
  })
  const after = await cells()
  await app.keys(Key.Control + 'z')
  expect(await cells()).toEqual(before)
  await app.keys(Key.Control + Key.Shift + 'z')
  expect(await cells()).toEqual(after)
  await app.keys(Key.Escape)
  await save(app)
  const nodes = await app.eval(async (id) => {
    const { bundle } = await (window as unknown as EditorPage).library.editor.getCard(id)
    return bundle.document.nodes
  }, card)
  expect(nodes.find((node) => node.type === 'text')).toMatchObject({ content: { html: expect.stringMatching(/раз/) } })
  const table = nodes.find((node) => node.type === 'table') as { content: TableNode['content'] }
  const found = table.content.rows.flatMap((row) => row.cells).filter(({ text }) => text.includes('два'))
  expect(found).toMatchObject([{ text: expect.stringMatching(/.два три$/) }])
  expect(found[0]!.html).toMatch(/data-color-token="coral-deep"[^а-я]*два.*data-highlight-token="yellow"[^а-я]* три/)
  await open(cardId)
})

test('a full card refuses a paste, says only that, and stays as it is', async () => {
  const full = await app.eval(async (id) => {
    const { library } = window as unknown as EditorPage
    const { bundle } = await library.editor.getCard(id)
    const copy = {
      ...bundle,
      id: library.editor.newCardId(),
      title: 'Полная',
      assets: [],
      recallItems: [],
      quizzes: [],
    }
    const shape = bundle.document.nodes.find((node) => node.type === 'shape')!
    const nodes = Array.from({ length: 80 }, (_, at) => ({ ...shape, id: `node_${at}`, groupId: undefined, z: at }))
    copy.document = { ...bundle.document, nodes }
    await library.editor.commitCard(copy, { operationId: crypto.randomUUID(), create: true, expectedLocalRevision: 0 })
    return copy.id
  }, cardId)
  await open(full)
  await hand('paste', '.workspace-page', { 'text/plain': 'ы'.repeat(60_000) })
  await app.until(() => document.body.innerText.includes('Карточка достигла лимита данных или блоков.'))
  await settled()
  expect(await app.text()).not.toContain('Вставлен текст')
  expect(await app.eval(() => document.querySelectorAll('.workspace-node').length)).toBe(80)
  await open(cardId)
})

test('a picture with the extension of another format is saved as what it is', async () => {
  const pictures = await app.eval(() => document.querySelectorAll('.node-image').length)
  await hand('paste', '.workspace-page', {}, 'misnamed')
  await app.until((before) => document.querySelectorAll('.node-image').length > before, pictures)
  await save(app)
  expect((await stored()).assets.map(({ mimeType }) => mimeType)).toContain('image/jpeg')
})

test('a diagram is drawn once, however its block is moved, and its editor leads to the documentation', async () => {
  await app.find('.card-diagram-picture svg')
  await app.eval(() => document.querySelector('.card-diagram-picture svg')!.setAttribute('data-drawn', ''))
  await press('.node-diagram')
  await app.keys(Key.Shift + Key.Right + Key.Right)
  await settled(500)
  await app.find('.card-diagram-picture svg[data-drawn]')
  await press('.node-diagram', 2)
  await app.mouse('.diagram-source-help a')
  expect((await app.asked()).at(-1)).toHaveProperty('browse')
  await app.keys(Key.Escape)
  await save(app)
})

test('only what is drawn of a line or a frame takes presses: the text beside and inside stays in reach', async () => {
  await tool('Закрыть редактор')
  await app.find('#closed')
  await open()
  await app.click('text=Сохранить')
  await app.find('.workspace-page')
  await tool('Добавить текст')
  /** Where in the text block this place of the shape's box lies. */
  const inText = (x: number, y: number) =>
    app.eval(
      (x, y) => {
        const [text, shape] = ['.node-text', '.node-shape'].map((kind) =>
          document.querySelector(kind)!.getBoundingClientRect(),
        )
        const across = shape!.left + x * shape!.width - text!.left - text!.width / 2
        return { dx: Math.round(across), dy: Math.round(shape!.top + y * shape!.height - text!.top - text!.height / 2) }
      },
      x,
      y,
    )
  async function addOverText(label: string) {
    await tool('Открыть фигуры')
    await app.click(`text=${label}`)
    for (let step = 0; step < 5; step++) await app.keys(Key.Shift + Key.Up)
  }

  await addOverText('Добавить линию')
  await app.keys(Key.Escape)
  await app.openBlock('.node-text', await inText(0.1, 0.2))
  await app.keys(Key.Escape)
  await app.mouse('.shape-reach > line')
  await app.find('.selection-frame--line')
  await app.keys(Key.Delete)

  await addOverText('Добавить прямоугольник')
  await app.mouse('.shape-reach > rect', { clicks: 2 })
  await tool('Фон блока')
  await app.click('.color-cell') // none
  await app.keys(Key.Escape)
  await app.openBlock('.node-text', await inText(0.5, 0.5))
  await app.keys(Key.Escape)
  await app.mouse('.node-text', await inText(0.98, 0.5))
  await app.keys(Key.Delete)
  await app.until(() => !document.querySelector('.node-shape') && document.querySelector('.node-text'))
})

test('the editor works in a card window beside the main one', async () => {
  const [main] = await app.windows()
  await app.eval(async (card) => {
    const shell = (window as unknown as { sorvela: { invoke(command: string, input?: object): Promise<unknown> } })
      .sorvela
    const { installation_id, context_id } = (await shell.invoke('session_status')) as Record<string, string>
    await shell.invoke('open_sync_card_window', { identity: { installation_id, context_id }, card, program: null })
  }, cardId)
  await expect.poll(() => app.windows()).toHaveLength(2)
  await app.use((await app.windows()).find((handle) => handle !== main)!)
  await open(cardId)
  await tool('Добавить код')
  await save(app)
  await app.use(main!)
  expect((await stored()).document.nodes.filter((node) => node.type === 'code')).toHaveLength(2)
})
