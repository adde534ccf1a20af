import type { CardAsset, CardBundle, DrawingStroke } from '@/document/types'
import { card, code, diagram, drawing, formula, image, shape, table, text } from './build'
import { diagramSources, longDiagrams, writtenDiagrams } from './diagrams'
import { hostileHtml } from './hostile'

export interface Sample {
  name: string
  bundle: CardBundle
}

export const picture: CardAsset = {
  id: 'asset-mountains',
  name: 'Горы.svg',
  mimeType: 'image/svg+xml',
  source: 'api',
  width: 480,
  height: 320,
  url:
    'data:image/svg+xml,' +
    encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="480" height="320" viewBox="0 0 480 320">
      <linearGradient id="s" x2="0" y2="1"><stop stop-color="#7cb7e8"/><stop offset="1" stop-color="#fbe3c0"/></linearGradient>
      <path fill="url(#s)" d="M0 0h480v320H0z"/><circle cx="350" cy="92" r="34" fill="#fff4cc"/>
      <path fill="#5b7f9e" d="M0 250 110 110l70 80 60-60 120 130 60-50 60 60v100H0z"/>
      <path fill="#34745b" d="M0 270q120-50 240 0t240-10v60H0z"/></svg>`),
}

const link = (id: string, label: string) => `<a href="#${id}" data-card-id="${id}">${label}</a>`

const typography = card('portrait', [
  text(
    [1, 1, 42, 13],
    '<h1 class="text-h0">Электродинамика</h1><h1 class="text-h0">сплошных сред</h1><h1>Уравнения Максвелла</h1>',
  ),
  text(
    [1, 15, 42, 12],
    '<h2>Что они описывают</h2><p>Электромагнитное взаимодействие распространяется со скоростью света: изменение ' +
      'поля в одной точке <strong>не мгновенно</strong> сказывается в другой. Это <em>главное отличие</em> от ' +
      'ньютоновского дальнодействия, где <u>запаздывания нет</u>.</p>',
    { wrapMode: 'syllables', align: 'justify' },
  ),
  text(
    [1, 28, 20, 19],
    '<h3>Список</h3><ul><li>закон Гаусса</li><li data-color-token="accent-strong"><span ' +
      'data-color-token="accent-strong">отсутствие магнитных зарядов</span></li><li>закон Фарадея<ul><li>вихревое ' +
      'поле</li></ul></li></ul><ol><li>Запишите условие</li><li>Выберите контур</li></ol>',
  ),
  text(
    [22, 28, 21, 19],
    '<h3>Оттенки</h3><p>Важное <span data-highlight-token="yellow">выделяется фоном, который переносится вместе со ' +
      'строкой</span>, а <span data-color-token="blue-soft-deep">термин — цветом</span>.</p><p>См. ' +
      link('01JCARD0000000000000000001', 'закон Кулона') +
      '.</p><p><span class="text-small">Мелкий текст: примечание, источник, подпись к рисунку или оговорка, которая не ' +
      'должна спорить с главным.</span></p><p>H<sub>2</sub>O, м<sup>2</sup>, <code>F = qE</code></p>',
  ),
  text(
    [1, 48, 42, 8],
    '<p>Для точечного заряда \\(E = \\frac{1}{4\\pi\\varepsilon_0}\\frac{q}{r^2}\\), а поток через замкнутую поверхность ' +
      'равен \\(\\oint \\vec E\\,d\\vec S = \\frac{q}{\\varepsilon_0}\\). Не формула: \\\\(x\\\\) и {{\\(поле\\)}}.</p>',
    { wrapMode: 'syllables' },
  ),
  text([1, 57, 13, 8], '<p>По словам: высокопроизводительный</p>', { wrapMode: 'words' }),
  text([15, 57, 13, 8], '<p>По слогам: высокопроизводительный</p>', { wrapMode: 'syllables' }),
  text([29, 57, 13, 8], '<p>По буквам: высокопроизводительный</p>', { wrapMode: 'characters', opacity: 'light' }),
])

const composition = card(
  'landscape',
  [
    text([1, 1, 40, 6], '<h1>Рельеф и климат</h1>'),
    image([1, 8, 24, 16], picture.id),
    image([26, 8, 14, 16], picture.id, {
      crop: { positionX: 75, positionY: 20, zoom: 2 },
      style: { radius: 'pill', opacity: 1, borderColor: 'accent', borderWidth: 'medium' },
    }),
    image([1, 26, 18, 14], undefined, {
      placeholder: { kind: 'upload', label: 'Схема циркуляции', hint: 'Подойдёт снимок с доски' },
    }),
    image([20, 26, 20, 14], undefined),
    {
      ...shape([42.5, 8, 23, 17], 'rectangle', { fill: 'lavender-subtle', stroke: 'transparent', radius: 'round' }),
      groupId: 'g1',
      z: 4,
    },
    {
      ...text(
        [43, 9, 21, 15],
        '<h2>Тезис</h2><p>Горы задерживают влагу: наветренный склон сырой, подветренный — сухой.</p>',
      ),
      groupId: 'g1',
    },
    { ...shape([42.5, 26, 23, 15], 'ellipse', { fill: 'sky', stroke: 'sky-deep', strokeStyle: 'dashed' }), z: 4 },
    text([47, 30, 14, 7], '<p style="text-align: center;">Слой поверх эллипса</p>', { align: 'center' }),
    { ...text([1, 41, 20, 2], '<p>скрытый блок</p>'), hidden: true },
  ],
  [picture],
)

const shapes = card('landscape', [
  ...(['thin', 'medium', 'bold'] as const).flatMap((strokeWidth, row) => [
    shape([1, 1 + row * 8, 12, 6], 'arrow', { strokeWidth }),
    shape([15, 1 + row * 8, 12, 6], 'line', { strokeWidth, startMarker: 'open-arrow', endMarker: 'open-arrow' }),
    shape(
      [29, 1 + row * 8, 12, 6],
      'line',
      { strokeWidth, strokeStyle: 'dashed', startMarker: 'arrow', endMarker: 'arrow' },
      { x1: 0, y1: 50, x2: 100, y2: 50 },
    ),
    shape([43, 1 + row * 8, 9, 6], 'rectangle', {
      strokeWidth,
      strokeStyle: 'dotted',
      radius: row ? 'soft' : 'square',
    }),
    shape([54, 1 + row * 8, 11, 6], 'ellipse', {
      strokeWidth,
      fill: 'coral',
      stroke: 'coral-deep',
      opacity: row ? 'light' : 'solid',
    }),
  ]),
  ...(['square', 'soft', 'round', 'pill'] as const).map((radius, index) =>
    shape([1 + index * 16, 27, 14, 8], 'rectangle', { radius, fill: 'mint', stroke: 'mint-deep' }),
  ),
  shape([0, 0, 67, 45], 'rectangle', { fill: 'transparent', stroke: 'slate-soft', strokeWidth: 'thin' }),
  shape([1.5, 37.5, 64, 0.5], 'line', { strokeWidth: 'bold', stroke: 'accent' }, { x1: 0, y1: 0, x2: 100, y2: 0 }),
])

const formulas = card('landscape', [
  formula([1, 1, 31, 9], 'x_{1,2}=\\frac{-b\\pm\\sqrt{b^2-4ac}}{2a}'),
  formula([33, 1, 32, 9], '\\int_{-\\infty}^{\\infty}e^{-x^2}\\,dx=\\sqrt{\\pi}', {
    fontSize: 'large',
    color: 'accent-strong',
  }),
  formula([1, 11, 31, 10], 'f(x)=\\begin{cases}x^2,&\\text{если }x\\ge0\\\\-x,&\\text{иначе}\\end{cases}', {
    align: 'left',
  }),
  formula(
    [33, 11, 32, 10],
    '\\begin{pmatrix}\\cos\\varphi&-\\sin\\varphi\\\\\\sin\\varphi&\\cos\\varphi\\end{pmatrix}\\begin{pmatrix}x\\\\y\\end{pmatrix}',
    { align: 'right' },
  ),
  formula([1, 22, 31, 8], '\\sum_{i=1}^{n} i = \\frac{n(n+1)}{2}', { fontSize: 'small' }),
  formula([33, 22, 14, 5], 'a+b+c+d+e+f+g+h+i+j+k+l+m+n'),
  formula([1, 31, 20, 5], '\\href{x}{y}'),
  formula([22, 31, 20, 5], '\\frac{1}{'),
  formula([44, 31, 20, 5], ''),
])

const tables = card('landscape', [
  table(
    [1, 1, 64, 18],
    [
      ['Состояние', 'Что означает', 'Следующий шаг'],
      ['<strong>SYN_SENT</strong>', 'Клиент отправил запрос на установление соединения', 'Дождаться подтверждения'],
      [
        '<strong>ESTABLISHED</strong>',
        'Соединение установлено, данные передаются в обе стороны',
        { text: 'Обмен', backgroundColor: 'mint', align: 'center' },
      ],
      ['<strong>TIME_WAIT</strong>', 'Ожидание запоздавших сегментов', { text: '2 × MSL', align: 'right' }],
    ],
    {},
    [2, 4, 2],
  ),
  table(
    [1, 21, 30, 16],
    [
      ['Год', 'Население'],
      ['1990', '147,7 млн'],
      ['2020', '146,7 млн'],
    ],
    { headerBackgroundColor: 'lavender', borderColor: 'primary', borderWidth: 'medium' },
  ),
  table(
    [33, 21, 32, 16],
    [
      ['а', 'б', 'в'],
      ['г', { text: 'Достопримечательность', wrapMode: 'syllables' }, 'е'],
    ],
    { headerRow: false, backgroundColor: 'transparent', borderColor: 'mist-strong' },
  ),
])

const languages = card('portrait', [
  code(
    [1, 1, 42, 10],
    'python',
    'def fibonacci(n: int) -> int:\n    """Число Фибоначчи с номером n."""\n    a, b = 0, 1\n    for _ in range(n):\n        a, b = b, a + b\n    return a',
  ),
  code(
    [1, 12, 42, 8],
    'typescript',
    'interface Card { id: string; title: string }\nexport const titles = (cards: Card[]) =>\n  cards.map(({ title }) => title.trim()) // без пробелов',
    { backgroundColor: 'white' },
  ),
  code(
    [1, 21, 42, 7],
    'sql',
    "SELECT deck.title, COUNT(*) AS cards\nFROM deck JOIN card USING (deck_id)\nWHERE card.due_at < '2026-01-01' GROUP BY deck.id;",
    { backgroundColor: 'mist' },
  ),
  code([1, 29, 20, 9], 'bash', 'for file in *.txt; do\n  wc -l "$file"\ndone | sort -n'),
  code(
    [22, 29, 21, 9],
    'go',
    'func main() {\n\tch := make(chan int)\n\tgo func() { ch <- 42 }()\n\tfmt.Println(<-ch)\n}',
  ),
  code([1, 39, 20, 10], 'php', '<?php\n$sum = array_sum([1, 2, 3]);\necho "Итого: $sum";'),
  code([22, 39, 21, 10], 'javascript', 'const wait = ms =>\n  new Promise(r => setTimeout(r, ms))\nawait wait(500)', {
    color: 'warm',
    lineNumbers: false,
  }),
  code([1, 50, 42, 14], 'plain', 'Обычный текст крупнее, без номеров строк\nи без подсветки.', {
    fontSize: 'large',
    lineNumbers: false,
    backgroundColor: 'transparent',
    color: 'ink',
  }),
])

const strokes: DrawingStroke[] = [
  { color: 'accent', width: 'bold', points: wave(900, 0) },
  { color: 'blue-soft-strong', width: 'thin', points: wave(1300, 1) },
  { color: 'yellow', width: 'wide-marker', opacity: 'light', points: [400, 2000, 1500, 2000, 3600, 2040] },
  { color: 'mint-deep', width: 'wide-marker-36', points: [2048, 2600] },
  { color: 'ink', width: 'medium', points: [500, 3000, 500, 3600, 1200, 3600, 1200, 3000, 500, 3000] },
]

function wave(y: number, phase: number): number[] {
  return Array.from({ length: 60 }, (_, i) => [300 + i * 58, Math.round(y + 160 * Math.sin(i / 4 + phase))]).flat()
}

const drawnParts = [drawing(strokes), text([2, 2, 30, 5], '<h2>Рисунок поворачивается вместе со страницей</h2>')]

const diagrams: Sample[] = []
const places = [
  [1, 1, 32, 20],
  [34, 1, 31, 20],
  [1, 22, 32, 21],
  [34, 22, 31, 21],
] as const
for (let first = 0; first < diagramSources.length; first += 4) {
  const parts = diagramSources.slice(first, first + 4)
  diagrams.push({
    name: `diagrams-${first / 4 + 1}`,
    bundle: card(
      'landscape',
      parts.map(({ source, theme }, index) => diagram(places[index]!, source, { theme })),
    ),
  })
}

const diagramStates = card('landscape', [
  diagram([1, 1, 20, 10], 'flowchart LR\n  A[Да] -->'),
  diagram([22, 1, 20, 10], 'flowchart LR\n  A --> B\n  click A href "https://example.org"'),
  diagram([43, 1, 20, 10], ''),
  diagram([1, 12, 64, 8], 'flowchart TB\n  A --> B --> C --> D --> E --> F --> G'),
  diagram(
    [1, 21, 30, 20],
    'flowchart LR\n  A[Мятный]:::m --> B{Выбор}\n  classDef m fill:token(color.mint),stroke:token(color.mint-deep)\n  style B fill:#FFF4CC',
    { align: 'left' },
  ),
  diagram([33, 21, 32, 20], 'flowchart LR\n  A[Исходный размер] --> B[Справа]', { align: 'right', scale: 'original' }),
])

const hostile = card('portrait', [
  diagram([1, 30, 20, 20], 'flowchart LR\n  A:::x --> B\n  classDef x fill:#f00}body{display:none'),
  diagram([22, 30, 20, 20], 'flowchart LR\n  A["<img src=x onerror=window.breach=20><b>x</b>"] --> B'),
  ...hostileHtml.map((html, index) => text([1 + (index % 3) * 14, 1 + Math.floor(index / 3) * 4, 13, 4], html)),
  table(
    [1, 52, 42, 12],
    [
      [hostileHtml[0]!, hostileHtml[1]!],
      [hostileHtml[2]!, hostileHtml[3]!],
    ],
  ),
])

export const samples: Sample[] = [
  { name: 'typography', bundle: typography },
  { name: 'composition', bundle: composition },
  { name: 'shapes', bundle: shapes },
  { name: 'formulas', bundle: formulas },
  { name: 'tables', bundle: tables },
  { name: 'code', bundle: languages },
  { name: 'drawing-portrait', bundle: card('portrait', drawnParts) },
  { name: 'drawing-landscape', bundle: card('landscape', drawnParts) },
  ...diagrams,
  {
    name: 'diagrams-long',
    bundle: card(
      'landscape',
      Object.values(longDiagrams).map((source, index) => diagram(places[index]!, source)),
    ),
  },
  { name: 'diagram-states', bundle: diagramStates },
  {
    name: 'diagrams-written',
    bundle: card(
      'landscape',
      writtenDiagrams.map(([source], index) =>
        diagram([1 + (index % 3) * 22, 1 + Math.floor(index / 3) * 15, 21, 14], source),
      ),
    ),
  },
  { name: 'hostile', bundle: hostile },
]
