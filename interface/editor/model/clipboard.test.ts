import { describe, expect, it } from 'vitest'
import { newDrawingNode, newTableNode } from '@/document/factories'
import type { ShapeNode, TableNode, TextNode } from '@/document/types'
import { imageBlock, localImage, sampleCard, shapeBlock, textBlock } from '../sampleCards'
import { fitColors, groundOf } from './pastedColors'
import { InternalClipboard } from './internalClipboard'
import { insertImages, prepareImages } from './images'
import { insertPastedTable, insertPastedText, pasteBlocks } from './pasteBlocks'
import { renderFormula } from '@/document/formula/renderFormula'
import { sanitizeRichText } from '@/document/richText'
import { keepFormulas, openSigns } from './pastedFormulas'
import { classifyPaste, parseTablePaste, parseTabSeparated, plainTextToParagraphs } from './pasteFormats'
import { plainWordsWithFormulas, readWords } from './pastedWords'

const paste = (data: object) =>
  classifyPaste({ internalPayload: null, files: [], tsv: '', text: '', html: '', ...data })
const lines = (count: number) => Array.from({ length: count }, (_, row) => `${row}\tx`).join('\n')
const file = (type: string, size = 20, beginning = '\x89PNG\r\n\x1a\n') => {
  const bytes = new Uint8Array(size)
  bytes.set(Array.from(beginning, (character) => character.charCodeAt(0)))
  return new File([bytes], 'f', { type })
}

it.each([
  ['copied blocks', { internalPayload: {}, text: 'x' }, { kind: 'internal-nodes' }],
  ['files, whatever they are called', { files: [file('')], text: 'x' }, { kind: 'files' }],
  [
    'a table',
    { text: 'a\tb\nc\td', html: '<b>a</b>' },
    {
      kind: 'table',
      rows: [
        ['a', 'b'],
        ['c', 'd'],
      ],
    },
  ],
  ['one line with a tab', { text: 'a\tb' }, { kind: 'text' }],
  ['50 rows', { tsv: lines(50) }, { kind: 'table' }],
  ['51 rows', { tsv: lines(51) }, { kind: 'unsupported', reason: 'table-too-large' }],
  ['long text', { text: 'ы'.repeat(60_000) }, { kind: 'text', truncated: true, text: 'ы'.repeat(50_000) }],
  [
    'a short text with the long styles of its page',
    { html: `<p style="--x:${'y'.repeat(60_000)}">Глагол</p>` },
    { kind: 'html', truncated: false, html: '<p>Глагол</p>' },
  ],
  ['nothing', {}, { kind: 'unsupported', reason: 'empty' }],
])('recognises %s', (_, data, expected) => {
  expect(paste(data)).toMatchObject(expected)
})

it.each([
  [
    'a table copied alone',
    '<style>td{}</style><table><tr><td rowspan="2">Город</td><td><b>Страна</b></td></tr><tr><td>"Ю"</td></tr></table>',
    {
      kind: 'table',
      rows: [
        ['Город', 'Страна'],
        ['', '"Ю"'],
      ],
    },
    '<p>Город | <b>Страна</b></p><p> | "Ю"</p>',
  ],
  [
    'numbered lines in a cell',
    '<table><tr><th>Печень</th><td><ol><li><p>обмен</p></li><li>защита</li></ol></td></tr><tr><th>Лёгкие</th></tr></table>',
    {
      kind: 'table',
      rows: [
        ['Печень', '1. обмен\n2. защита'],
        ['Лёгкие', ''],
      ],
    },
    '<p>Печень</p><ol><li>обмен</li><li>защита</li></ol><p>Лёгкие</p>',
  ],
  [
    'a table among text',
    '<p>Итог</p><table><tr><td><p>а</p></td><td>б</td></tr></table>',
    { kind: 'html' },
    '<p>Итог</p><p>а | б</p>',
  ],
  [
    'a page laid out by tables',
    '<table><tr><td><table><tr><td><h2>Тема</h2><p>раз</p></td><td><p>два</p><p>три</p></td></tr></table></td></tr></table>',
    { kind: 'html' },
    '<h2>Тема</h2><p>раз</p><p>два</p><p>три</p>',
  ],
  [
    'a line of a white page',
    '<b style="font-weight: normal"><p><span style="background-color: rgb(255, 255, 255)">Это действительно <i style="background-color: #ff0">важно</i></span></p></b>',
    { kind: 'html' },
    '<p>Это действительно <i data-highlight-token="yellow">важно</i></p>',
  ],
  [
    'small headings and a list of terms',
    '<h4>Клетка</h4><dl><dt>Ядро</dt><dd>хранит ДНК</dd></dl><figure><figcaption>Рисунок</figcaption></figure>',
    { kind: 'html' },
    '<h3>Клетка</h3><p>Ядро</p><p>хранит ДНК</p><p>Рисунок</p>',
  ],
  [
    'a line of a dark page',
    '<p style="color: #e8eaed; background-color: #202124">Ночь</p>',
    { kind: 'html' },
    '<p>Ночь</p>',
  ],
])('reads %s when only markup is there', (_, html, expected, text) => {
  const words = readWords({ getData: (type) => (type === 'text/html' ? html : '') })
  expect(paste(words)).toMatchObject(expected)
  expect(sanitizeRichText(words.html)).toBe(text)
})

/** How word processors write the sign of a list's item. */
const item = (sign: string, text: string, indent = 36) =>
  `<p style="margin-left: ${indent}pt"><span><span>${sign}<span style="font-size: 7pt">&nbsp;&nbsp; </span></span></span>${text}</p>`

it.each([
  [
    'pictures of letters',
    '<p><img alt="{\\displaystyle S=\\pi r^{2}}"> <img alt="👍🏽"> <img alt="Схема"></p>',
    '<p>\\(S=\\pi r^{2}\\) 👍🏽 </p>',
  ],
  [
    'formulas told in words or by an attribute',
    '<p><img alt="корень из 3" style="vertical-align: -6px">, <b data-math="\\frac{a}{b}">b<i>a</i></b></p>',
    '<p>корень из 3, <b>\\(\\frac{a}{b}\\)</b></p>',
  ],
  [
    'signs that are letters of a font',
    '<p><span style="font-family: Symbol">a <i>³</i></span> a <span style="font-family: Wingdings">àJ</span></p>',
    '<p>α <i>≥</i> a →☺</p>',
  ],
  [
    'answers of a form',
    '<label style="display: block">кот</label><label style="display: block">пёс</label>',
    '<p>кот</p><p>пёс</p>',
  ],
  [
    'a list that goes on',
    '<ol start="5"><li><p>пять</p></li><li>шесть</li></ol><ol start="7"><li>семь</li></ol><ol type="a"><li>Рим</li></ol><div><ol><li>раз</li></ol></div><div><ol start="2"><li>два</li></ol></div>',
    '<p>5. пять</p><p>6. шесть</p><p>7. семь</p><p>a. Рим</p><ol><li>раз</li><li>два</li></ol>',
  ],
  [
    'the points and numbers of a word processor',
    `${item('·', 'Тема').replaceAll('p>', 'h2>').replace('<p', '<h2')}${item('·', 'раз')}${item('o', 'внутри', 72)}${item('§', 'два')}${item('4.', 'четыре')}`,
    '<h2>• Тема</h2><ul><li>раз<ul><li>внутри</li></ul></li><li>два</li></ul><p>4. четыре</p>',
  ],
  [
    'inner lists beside their items',
    '<ul><li>раз</li><ul><li>внутри</li></ul><li>два</li></ul>',
    '<ul><li>раз<ul><li>внутри</li></ul></li><li>два</li></ul>',
  ],
  [
    'a message',
    '<div style="white-space: pre-wrap">Завтра:\n- тест</div><span style="display: block">Удачи</span>',
    '<p>Завтра:<br>- тест</p><p>Удачи</p>',
  ],
  [
    'lines of code',
    '<div style="white-space: pre"><div>if a:</div><br><div><i>  b</i></div></div>',
    '<pre>if a:\n\n<i>  b</i></pre>',
  ],
  [
    'code in the font of a document',
    '<p>Цикл:</p><p><font face="Courier New, monospace">if a:</font></p><p><span style="font-family: Consolas">\u00a0 b()</span></p><p>x<sup>2</sup></p>',
    '<p>Цикл:</p><pre><font>if a:</font>\n  b()</pre><p>x<sup>2</sup></p>',
  ],
  [
    'code in the font of a page',
    '<h3>Пример</h3><div style="font-family: Consolas">while a:<br>\u00a0 b()</div><p>Всё</p>',
    '<h3>Пример</h3><pre>while a:\n  b()</pre><p>Всё</p>',
  ],
  [
    'code whose lines are blocks',
    '<pre><code style="display: grid"><span style="display: block">if a:</span><span style="display: block">  b()</span></code></pre>',
    '<pre><code>if a:\n  b()</code></pre>',
  ],
  [
    'items without their list, and tasks',
    '<li>раз<ul><li>внутри</li></ul></li><li><input type="checkbox" checked> два</li><li><img alt="unchecked"><p>три</p></li>',
    '<ul><li>раз<ul><li>внутри</li></ul></li><li>☑ два</li><li>☐ три</li></ul>',
  ],
  [
    'a footnote',
    '<p>Слово<a class="sdfootnoteanc"><sup>1</sup></a></p><p><a class="sdfootnotesym">1</a>От латинского</p>',
    '<p>Слово<sup>1</sup></p><p>1 От латинского</p>',
  ],
  [
    'readings, quotes and words for screen readers',
    '<p><ruby>東<rt>とう</rt></ruby> <q>да</q><span style="position: absolute; clip: rect(0px, 0px, 0px, 0px)">нет</span></p>',
    '<p>東(とう) «да»</p>',
  ],
  [
    'joined cells beside a text',
    '<p>Итог</p><table><tr><th rowspan="2">Марс</th><td>Фобос</td></tr><tr><td><p>Деймос</p><p>малый</p></td></tr></table>',
    '<p>Итог</p><p>Марс | Фобос</p><p> | Деймос<br>малый</p>',
  ],
])('keeps what %s says', (_, html, text) => {
  const words = readWords({ getData: (type) => (type === 'text/html' ? html : '') })
  expect(sanitizeRichText(words.html)).toBe(text)
})

it.each([
  'x_{1,2}=\\frac{-b\\pm\\sqrt{D}}{2a}',
  'f(x)=\\begin{cases}x^2,&x>0\\\\0,&x\\le0\\end{cases}',
  '\\overset{\\text{опр}}{=}\\left(\\frac{1}{2}\\right)^n\\in\\mathbb{R}',
  '\\vec{F}=m\\vec{a},\\ \\overline{AB}\\parallel\\sqrt[3]{\\{8\\}}',
  'v_{\\max}^2=3{,}6\\ \\text{км/ч},\\ \\binom{n}{k}',
])('reads a formula of a page back as it was drawn: %s', (written) => {
  const page = document.createElement('template')
  const draw = (latex: string) => {
    const result = renderFormula(latex, false)
    page.innerHTML = openSigns(result.status === 'ready' ? result.html : result.message)
    return page.content.querySelector('.katex-html')?.textContent!.replace(/\s/g, '')
  }
  const shown = draw(written)
  for (const source of page.content.querySelectorAll('annotation')) source.remove()
  keepFormulas(page.content)
  expect(draw(/^\\\((.*)\\\)$/.exec(page.content.textContent!)![1]!)).toBe(shown)
})

it('reads names that a page writes as signs', () => {
  const page = document.createElement('template')
  page.innerHTML = '<math><munder><mo>lim</mo><mi>n</mi></munder></math>'
  keepFormulas(page.content)
  expect(page.content.textContent).toBe('\\(\\operatorname{lim}_{n}\\)')
})

it.each([
  ['rows without their table', 'а\tб\nв\tг', 'а б в г', { kind: 'table' }, '<p>а | б</p><p>в | г</p>'],
  [
    'a list with tabs',
    '1.\tраз\n2.\tдва',
    '<p>1. раз</p><p>2. два</p>',
    { kind: 'html' },
    '<p>1. раз</p><p>2. два</p>',
  ],
  [
    'a command within a text',
    'Введите ls:\n  права',
    '<p>Введите <code style="font-family: monospace">ls</code>:</p><p><b>права</b></p>',
    { kind: 'html' },
    '<p>Введите <code>ls</code>:</p><p><b>права</b></p>',
  ],
  [
    'lines of a poem',
    'Мороз и солнце;\nдень чудесный!\nЕщё ты дремлешь',
    '<p><i>Мороз</i> и солнце;<i>день чудесный!</i> Ещё ты дремлешь</p>',
    { kind: 'html' },
    '<p><i>Мороз</i> и солнце;<i><br>день чудесный!</i> <br>Ещё ты дремлешь</p>',
  ],
])('tells %s by markup and plain text together', (_, text, html, expected, rich) => {
  const words = readWords({ getData: (type) => ({ 'text/html': html, 'text/plain': text })[type] ?? '' })
  expect(paste(words)).toMatchObject(expected)
  expect(sanitizeRichText(words.html)).toBe(rich)
})

it.each([
  ['x_{1,2}=\\frac{-b\\pm\\sqrt{b^2-4ac}}{2a}', 'x₁,₂=(−b±√(b²−4ac))/(2a)'],
  ['2\\sin^2x+1\\frac12=\\log_28', '2 sin² x+1 1/2=log₂ 8'],
  ['v_{\\max}=10^{-3}\\text{ м/с},\\ a_n=e^{kt}', 'v_max=10⁻³ м/с, a_n=e^(kt)'],
  ['\\begin{cases}x+y=5,\\\\\\sqrt[3]{x}=2\\end{cases}', '{x+y=5; ³√x=2'],
  ['\\ce{2H2 + O2}', '2 H₂+O₂'],
  ['\\binom{n}{k}', '(n; k)'],
  ['\\frac{1', '\\frac{1'],
])('writes %s into a field of plain text so that it can be read', (latex, written) => {
  const html = `<p>Дано:</p><ol><li><img alt="{\\displaystyle ${latex}}"></li><li>a &lt; b</li></ol>`
  const paste = (text: string) =>
    plainWordsWithFormulas({ getData: (type) => ({ 'text/html': html, 'text/plain': text })[type] ?? '' })
  expect(paste(`Дано: {\\displaystyle ${latex}} a < b`)).toBe(`Дано:\n1. ${written}\n2. a < b`)
})

it('leaves words without formulas, and signs of code that look like them, to the field', () => {
  for (const [html, text] of [
    ['<p>раз</p><p>два</p>', 'раз\n\nдва'],
    ['<code>s/\\(a\\)/б/</code>', 's/\\(a\\)/б/'],
  ]) {
    const data = { getData: (type: string) => ({ 'text/html': html, 'text/plain': text })[type] ?? '' }
    expect(plainWordsWithFormulas(data)).toBeUndefined()
  }
})

it('keeps raised and lowered letters in cells', () => {
  const html =
    '<table><tr><td>Заряд</td><td>10<sup>−19</sup></td></tr><tr><td>Вода</td><td>\\({H}_{2} O\\)</td></tr></table>'
  const table = paste(readWords({ getData: (type) => (type === 'text/html' ? html : '') })) as { rows: string[][] }
  const card = sampleCard()
  insertPastedTable(card, table.rows, null)
  const [node] = card.document.nodes as TableNode[]
  expect(node!.content.rows.map(({ cells }) => cells[1])).toMatchObject([
    { text: '10−19', html: '10<sup>−19</sup>' },
    { text: 'H2O', html: 'H<sub>2</sub>O' },
  ])
})

it('keeps the indentation of code and the columns of a terminal in plain text', () => {
  expect(plainTextToParagraphs('\n\tif a < b:\n\t\tc()\n')).toBe('<pre>\tif a &lt; b:\n\t\tc()</pre>')
  expect(paste({ text: '\tint a;\n\tint b;' })).toMatchObject({ kind: 'text' })
  expect(plainTextToParagraphs('ИМЯ    БАЛЛ\nЯна    5')).toBe('<pre>ИМЯ    БАЛЛ\nЯна    5</pre>')
  expect(plainTextToParagraphs('  Был ноябрь.\n  Шёл снег.\n\n\nКонец')).toBe(
    '<p>Был ноябрь.<br>  Шёл снег.</p><p>Конец</p>',
  )
})

it('draws the formulas of an answer that holds code and lists', () => {
  const answer = 'Шаги:\n1. Найдём \\(x\\)\n   - так:\n\n```python\nif x:\n\n  y()\n```\nГотово'
  expect(plainTextToParagraphs(answer)).toBe(
    '<p>Шаги:<br>1. Найдём \\(x\\)<br>   - так:</p><pre>```python\nif x:\n\n  y()\n```</pre><p>Готово</p>',
  )
  expect(plainTextToParagraphs("sed '\n  s/\\(a\\)/б/'")).toMatch(/^<pre>/)
})

it('reads quoted cells and pads short rows', () => {
  expect(parseTabSeparated('"a\tb ""c"""\tx\r\ny\n\t\n')).toEqual({
    ok: true,
    rows: [
      ['a\tb "c"', 'x'],
      ['y', ''],
    ],
  })
  // Quotes that no program had to add are the author's.
  expect(parseTabSeparated('Толстой\t"Война и мир"\nэкран 15"\t"А", "Б"')).toEqual({
    ok: true,
    rows: [
      ['Толстой', '"Война и мир"'],
      ['экран 15"', '"А", "Б"'],
    ],
  })
  expect(parseTabSeparated('"a\tb\nc\td')).toEqual({ ok: false, reason: 'invalid' })
  expect(parseTablePaste('', 'a\tb')).toMatchObject({ ok: true })
  expect(parseTablePaste('', '1. Введение\n\t1.1. Цель')).toMatchObject({ ok: false, reason: 'invalid' })
})

describe('copied blocks', () => {
  const marker = { schemaVersion: 1 as const, editorInstanceId: 'e', sourceCardId: 'card', copyToken: 't' }
  function clipboards() {
    const stored = new Map<string, string>()
    const time = { now: 0 }
    const storage = {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => void stored.set(key, value),
      removeItem: (key: string) => void stored.delete(key),
    }
    const open = () => new InternalClipboard({ storage: () => storage, now: () => time.now })
    const first = open()
    first.stageSelection({ groupedSourceIds: new Set(['g']), nodes: [textBlock('a')], sourceCardId: 'card' })
    first.commitPayload(marker)
    return { first, open, time }
  }

  it('survive a restart for half an hour, within one profile', () => {
    const { open, time } = clipboards()
    time.now = 1_700_000
    const stranger = open()
    stranger.accessContext = 'other:none'
    expect(stranger.isCurrentPayload(marker)).toBe(false)
    const restarted = open()
    expect(restarted.isCurrentPayload(marker)).toBe(true)
    expect(restarted.selectionForSource('card')!.groupedSourceIds).toEqual(new Set(['g']))
    time.now = 1_800_001
    expect(open().isCurrentPayload(marker)).toBe(false)
  })

  it('are pasted each time beside the last copies, groups as new groups', () => {
    const card = sampleCard([textBlock('a', { groupId: 'g' }), textBlock('b', { groupId: 'g' })])
    const copy = (nodes: typeof card.document.nodes, group: string) => ({
      nodes,
      sourceCardId: 'card',
      groupedSourceIds: new Set([group]),
    })
    const first = pasteBlocks(card, copy([...card.document.nodes], 'g'), () => null)
    if (typeof first === 'string') throw new Error(first)
    expect(first.map((node) => node.x)).toEqual([2, 2])
    expect(new Set(card.document.nodes.map((node) => node.groupId)).size).toBe(2)
    expect(pasteBlocks(card, copy(first, first[0]!.groupId!), () => null)).toMatchObject([{ x: 4 }, { x: 4 }])
  })

  it('carry images only within their card, and drawings only into an open one', () => {
    const image = { nodes: [imageBlock('i', 'asset')], sourceCardId: 'other', groupedSourceIds: new Set<string>() }
    expect(pasteBlocks(sampleCard([], { assets: [localImage('asset')] }), image, () => null)).toBe('cross-card-image')
    const locked = sampleCard()
    const drawing = newDrawingNode(locked.document)
    locked.document.nodes = [{ ...drawing, locked: true }]
    const copied = { nodes: [drawing], sourceCardId: 'card', groupedSourceIds: new Set<string>() }
    expect(pasteBlocks(locked, copied, () => [])).toBe('drawing-unavailable')
  })
})

it('makes a text block of a web page, or of its plain text when nothing of it shows', () => {
  const card = sampleCard()
  expect(insertPastedText(card, { html: '<script>x</script>', text: '' }, null)).toBeNull()
  insertPastedText(card, { html: '<div onclick="x()"><b>Да</b></div><img src=x>', text: 'Да' }, null)
  insertPastedText(card, { html: '<img src=x>', text: 'a\n\nb' }, { x: 90, y: 90 })
  expect(card.document.nodes).toMatchObject([
    { content: { html: '<p><b>Да</b></p>' } },
    { content: { html: '<p>a</p><p>b</p>' }, x: 26 },
  ])
})

describe('colours of a page', () => {
  const page = `<p style="color: rgb(0, 0, 0)">Как все, <b style="color: #fff">белое</b>, <i style="color: red">важное</i>
    и <u style="background: yellow">яркое</u></p><h1 style="background: #203764; color: #fff">Шапка</h1>`
  const words = readWords({ getData: (type) => (type === 'text/html' ? page : '') })
  const tokens = (rich: string) => {
    const text = document.createElement('div')
    text.innerHTML = rich
    return [...text.querySelectorAll<HTMLElement>('*')].flatMap(({ dataset, localName }) => {
      const { colorToken, highlightToken } = dataset
      return colorToken || highlightToken ? [[localName, colorToken, highlightToken]] : []
    })
  }
  const red = ['i', 'coral-strong', undefined]

  it('come along to a white card but for those that fit the page alone', () => {
    const card = sampleCard()
    insertPastedText(card, words, null)
    const [text] = card.document.nodes as TextNode[]
    expect(tokens(text!.content.html)).toEqual([red, ['u', undefined, 'yellow']])
  })

  it('can be read on a dark block and in a dark cell', () => {
    const dark = shapeBlock('dark', { w: 44, h: 60 }) as ShapeNode
    dark.style.fill = 'ink'
    const card = sampleCard([dark])
    insertPastedText(card, words, { x: 2, y: 2 })
    const text = card.document.nodes.at(-1) as TextNode
    expect(tokens(text.content.html)).toEqual([
      ['b', 'white', undefined],
      red,
      ['u', undefined, 'yellow'],
      ['h1', 'white', undefined],
    ])

    const table = newTableNode()
    const cell = { nodeId: table.id, rowId: table.content.rows[0]!.id, columnId: table.content.columns[0]!.id }
    const ground = groundOf(card.document, table, cell)
    expect(tokens(fitColors(sanitizeRichText(words.html), ground))).toEqual([['u', 'ink', 'yellow']])
  })
})

describe('images', () => {
  const tools = { measure: async () => ({ width: 100, height: 50 }), address: () => 'blob:x', now: () => new Date(0) }
  it('are taken in order while the insertion has room', async () => {
    const sizes = [4.5, 4.5, 4.5, 4.5, 4.5, 4.5, 2].map((size) => file('image/png', size * 1_000_000))
    const { images, rejectedFiles } = await prepareImages(sizes, tools)
    expect([images.length, rejectedFiles.map(({ reason }) => reason)]).toEqual([6, ['batch-too-large']])
    const many = await prepareImages(
      Array.from({ length: 11 }, () => file('image/png')),
      tools,
    )
    expect(many.rejectedFiles).toMatchObject([{ reason: 'too-many-images' }])
    const gone = Object.assign(file('image/png'), { arrayBuffer: () => Promise.reject(new Error('NotFoundError')) })
    const others = await prepareImages([gone, file('image/png')], tools)
    expect([others.images.length, others.rejectedFiles.map(({ reason }) => reason)]).toEqual([1, ['decode-failed']])
  })

  it.each([
    ['image/jpeg', 'RIFF\0\0\0\0WEBP', 'image/webp'],
    ['image/png', '\xff\xd8\xff', 'image/jpeg'],
    ['image/png', 'GIF87a', 'unsupported-type'],
    ['image/gif', 'GIF89a', 'unsupported-type'],
    ['', '\x89PNG\r\n\x1a\n', 'image/png'],
    ['image/png', 'BM', 'unsupported-type'],
    ['image/jpeg', '\0\0\0\x1cftypavif', 'unsupported-type'],
    ['image/webp', 'RIFF\0\0\0\0WAVE', 'unsupported-type'],
  ])('are what their bytes say, not their names: %j holding %j', async (named, beginning, found) => {
    const { images, rejectedFiles } = await prepareImages([file(named, 20, beginning)], tools)
    expect(images[0]?.asset.mimeType ?? rejectedFiles[0]?.reason).toBe(found)
  })

  it('step right and down from one another', () => {
    const card = sampleCard()
    const small = (id: string) => ({ ...localImage(id), width: 1, height: 40 })
    insertImages(card, [small('a'), small('b')], { x: 3, y: 0 })
    expect(card.document.nodes.map(({ x, y }) => [x, y])).toEqual([
      [3, 0],
      [4, 1],
    ])
  })
})
