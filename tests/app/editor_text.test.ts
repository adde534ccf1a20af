import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { EditorGateway } from '@/material/types'
import { App, Key } from './driver'
import { save } from './editing'

// Writing and formatting in the editor's own page (see CONTRIBUTING.md), where the web view's commands really run.
let app: App
const block = '.workspace-node:last-of-type'
const text = `${block} [contenteditable]`

const tool = (label: string) => app.click(`button[aria-label="${label}"]`)
const pick = async (menu: string, entry: string) => {
  await tool(menu)
  await app.click(`text=${entry}`)
}
const settled = (ms = 150) => new Promise((done) => setTimeout(done, ms))
const html = () => app.eval((text) => document.querySelector(text)!.innerHTML, text)
const undo = () => app.keys(Key.Control + 'z')
const colour = async (menu: string, place: number) => {
  await tool(menu)
  await app.click(`.color-cell:nth-child(${place})`)
}

beforeAll(async () => {
  app = await App.start({ env: { SORVELA_INTERFACE: 'build/editor' }, display: { width: 1200, height: 900 } })
  await app.until(() => 'openEditor' in window)
  await app.eval(() => (window as unknown as { openEditor(): void }).openEditor())
  await app.find('.app-dialog input:focus')
  await app.click('text=Сохранить')
  await app.find('.workspace-page')
})
afterAll(() => app.close())

beforeEach(async () => {
  await tool('Добавить текст')
  await app.openBlock(block)
  await settled()
  await app.keys(Key.Control + 'a')
  await app.keys('раз' + Key.Enter + 'два' + Key.Enter + 'три')
  await app.keys(Key.Control + 'a')
  await pick('Стиль текста', 'Стандартный')
})

test('every format can be taken back by one step, and the same words stay selected', async () => {
  const plain = '<p>раз</p><p>два</p><p>три</p>'
  await expect.poll(html).toBe(plain)
  const formats = [
    ['Стиль текста', 'Заголовок 2', '<h1>раз</h1><h1>два</h1><h1>три</h1>'],
    ['Форматирование текста', 'ВЕРХНИЙ/нижний регистр', '<p>РАЗ</p><p>ДВА</p><p>ТРИ</p>'],
    ['Список', 'Маркированный список', /^<ul><li>раз.*<li>два.*<li>три.*<\/ul>$/],
    ['Выравнивание', 'По центру', /^(<p style="text-align: center;">[^<]+<\/p>){3}$/],
  ] as const
  for (const [menu, entry, expected] of formats) {
    await pick(menu, entry)
    await expect.poll(html).toMatch(expected)
    await undo()
    await expect.poll(html).toBe(plain)
    expect(await app.eval(() => getSelection()!.toString())).toBe('раз\nдва\nтри')
  }
})

test('what is dragged in from a page leaves its look and its forms behind', async () => {
  await app.eval((text) => {
    const writing = document.querySelector(text)!
    writing.innerHTML =
      '<p>раз</p><div style="position: fixed; inset: 0; background: red"><form><input name="password">Войдите</form></div>'
    writing.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertFromDrop' }))
  }, text)
  expect(await html()).toBe('<p>раз</p><p>Войдите</p>')
})

test('code keeps its lines and indentation when it is pasted into a written line, and into other code', async () => {
  await app.eval(async () => {
    const code = new Blob(['<pre>if a:\n    b()</pre>'], { type: 'text/html' })
    await navigator.clipboard.write([new ClipboardItem({ 'text/html': code })])
  })
  await app.keys(Key.Left + Key.Right)
  await app.keys(Key.Control + 'v')
  await expect.poll(html).toBe('<p>р</p><pre>if a:\n    b()</pre><p>аз</p><p>два</p><p>три</p>')
  await app.keys(Key.Left)
  await app.keys(Key.Control + 'v')
  await expect.poll(html).toBe('<p>р</p><pre>if a:\n    b()if a:\n    b()</pre><p>аз</p><p>два</p><p>три</p>')
  await undo()
  await undo()
  await expect.poll(html).toBe('<p>раз</p><p>два</p><p>три</p>')
})

test('the marker of a list item has the colour of its text, also after a save', async () => {
  const markers = async () => {
    await save(app)
    return app.eval(async () => {
      const { library } = window as unknown as {
        library: { editor: EditorGateway; reads: { cards(query: object): Promise<{ id: string }[]> } }
      }
      const { bundle } = await library.editor.getCard((await library.reads.cards({}))[0]!.id)
      const node = bundle.document.nodes.at(-1)!
      const holder = document.createElement('div')
      holder.innerHTML = node.type === 'text' ? node.content.html : ''
      return [...holder.querySelectorAll('li')].map((item) => item.dataset.colorToken ?? '')
    })
  }
  await pick('Список', 'Маркированный список')
  await colour('Открыть меню цвета текста', 16)
  await app.keys(Key.Control + Key.End)
  await app.keys(Key.Shift + Key.Left)
  await colour('Открыть меню цвета текста', 20)
  expect(await markers()).toEqual(['accent-strong', 'accent-strong', ''])
  await app.keys(Key.Control + 'a')
  await tool('Очистить форматирование')
  expect(await markers()).toEqual(['', '', ''])
})

test('a palette used by keyboard right after typing works on the selected letters', async () => {
  await app.keys(Key.Right + ' быстро')
  await app.keys(Key.Shift + Key.Left + Key.Left)
  await app.eval(() => document.querySelector<HTMLElement>('[aria-label="Форматирование текста"]')!.focus())
  await app.keys(Key.Enter)
  await app.find('[role=menu] :focus')
  await app.keys(Key.Enter)
  await expect.poll(html).toContain('<p>три быст<b>ро</b></p>')
})

test('what is typed after taking a highlight off is plain', async () => {
  await tool('Применить подсветку текста')
  await app.keys(Key.Right)
  await colour('Открыть меню подсветки текста', 1)
  await app.keys('!')
  await expect.poll(html).toMatch(/три<\/span>(<span>)?!/)
})

test('undo in a table goes back through typing and changes of the table in their order', async () => {
  await tool('Добавить таблицу')
  await app.openBlock(block, { dx: -60, dy: 30 })
  await app.find('.card-table-cell--selected :focus')
  const state = () =>
    app.eval((block) => {
      const rows = document.querySelectorAll(`${block} tr`).length
      return [rows, (document.activeElement as HTMLElement).innerText]
    }, block)
  await app.keys('!')
  await pick('Таблица', 'Добавить строку')
  await app.keys('?')
  await expect.poll(state).toEqual([3, 'Фотосинтез!?'])
  const back = [
    [3, 'Фотосинтез!'],
    [2, 'Фотосинтез!'],
    [2, 'Фотосинтез'],
  ]
  for (const expected of back) {
    await undo()
    await expect.poll(state).toEqual(expected)
  }
  await pick('Таблица', 'Удалить строку')
  await expect.poll(state).toEqual([1, 'Термин'])
  await app.keys('*')
  await expect.poll(state).toEqual([1, 'Термин*'])
})

test('a heading can be made bold, though its letters are heavy anyway', async () => {
  await pick('Стиль текста', 'Заголовок 3')
  await app.keys(Key.Control + 'b')
  await expect.poll(html).toBe('<h2><b>раз</b></h2><h2><b>два</b></h2><h2><b>три</b></h2>')
  await app.keys(Key.Control + 'b')
  await expect.poll(html).toBe('<h2>раз</h2><h2>два</h2><h2>три</h2>')
})

test('a formula keeps the undo of its own field', async () => {
  await tool('Добавить формулу')
  await app.find('math-field')
  await app.until(() => document.activeElement?.localName === 'math-field')
  await app.keys('x+1')
  await undo()
  await expect.poll(() => app.eval(() => document.querySelector<HTMLInputElement>('math-field')!.value)).toBe('x+')
})

test('undo in code takes back what was typed since the last rest', async () => {
  await tool('Добавить код')
  await app.openBlock(block)
  await app.until(() => document.activeElement?.localName === 'textarea')
  const end = () => app.eval(() => (document.activeElement as HTMLTextAreaElement).value.slice(-3))
  await app.keys('раз')
  await settled(900)
  await app.keys('два')
  await undo()
  expect(await end()).toBe('раз')
  await tool('Повторить')
  expect(await end()).toBe('два')
  await tool('Отменить')
  expect(await end()).toBe('раз')
})

test('a new block of code shows the colours of its language', async () => {
  await tool('Добавить код')
  await app.openBlock(block)
  await app.keys(Key.Control + 'a')
  await app.keys('return 1')
  await pick('Язык кода: Обычный текст', 'Python')
  await app.keys(Key.Escape)
  const colors = () =>
    app.eval(() =>
      [...document.querySelectorAll('.card-code code:has(span), .card-code code span')].map(
        (part) => getComputedStyle(part).color,
      ),
    )
  await expect.poll(async () => new Set(await colors()).size).toBe(3)
})

test('typing without a pause is kept as a draft while it goes on', async () => {
  await settled(1500) // for the draft of the block itself
  for (const end = Date.now() + 3000; Date.now() < end;) await app.keys('я')
  expect(app.sql("SELECT count(*) FROM profile_work WHERE id LIKE 'editor-draft:%' AND document LIKE '%яяя%'")).toEqual(
    ['1'],
  )
})
