import { expect, test } from 'vitest'
import { longDiagrams } from '../../../tests/gallery/diagrams'
import { checkDiagramSource } from './checkDiagramSource'
import { highlightDiagramSource } from './highlightSource'
import { mergeDiagramStyles } from './mergeDiagramStyles'

test.each([
  ['flowchart LR\r\n  A --> B', undefined],
  ['A[Время: 10:30] --> B[данные: a, b]', undefined],
  [' \n ', 'empty'],
  ['x'.repeat(20_001), 'too-large'],
  ['A\t--> B', 'control-character'],
  ['%% {init: {}}%%\nflowchart LR', 'unsupported-directive'],
  ['---\ntitle: x\n---', 'unsupported-directive'],
  ['flowchart LR\n click A call x()', 'unsupported-directive'],
  ['A["https://example.org"]', 'unsupported-directive'],
  ['A[javascript:x]', 'unsupported-directive'],
  ['A[data:text/html,x]', 'unsupported-directive'],
])('%.40s is checked as %s', (source, message) => expect(checkDiagramSource(source)?.message).toBe(message))

const many = (amount: number, line: string) => Array(amount).fill(line).join('\n')
test.each<[string, boolean]>([
  ...Object.values(longDiagrams).map((source): [string, boolean] => [source, true]),
  ['mindmap\n' + many(200, '  a'), true],
  ['mindmap\n' + many(4000, '  a'), false],
  ['flowchart LR\n' + many(400, 'A --> B'), true],
  ['flowchart LR\n' + many(3000, 'A'), false],
  ['flowchart LR\nA' + ' & B'.repeat(3000), false],
  ['classDiagram\nclass A {\n' + many(300, '  +x : int') + '\n}', true],
  ['block-beta\n  a space:90000000 b', false],
  ['packet-beta\n0-15: "Порт 90000000"', true],
  ['packet-beta\n0-90000000: "x"', false],
  ['gantt\n  План 90000000 :a, 2026-01-01, 900d', true],
  ['gantt\n  excludes weekends\n  A :2026-01-01, 900d\n  B :2026-01-01, 2027-01-01', true],
  ['gantt\n  excludes 2026-01-01\n  A :2026-01-01, 90000000d', false],
  ['gantt\n  excludes 2026-01-01\n  A :2026-01-01, 9999-01-01', true],
  ['gantt\n  dateFormat YYYY-MM-DD HH:mm\n  excludes weekends\n  A :2026-01-01 00:00, 9999-01-01 00:00', false],
  ['gantt\n  dateFormat YYYYMMDD\n  excludes weekends\n  A :20260101, 99990101', false],
  ['gantt\n  dateFormat x\n  excludes weekends\n  A :1767225600000, 1769904000000', true],
  ['gantt\n  dateFormat x\n  excludes weekends\n  A :0, 8640000000000000', false],
  ['gantt\n  dateFormat X\n  excludes weekends\n  A :after b, 253370764800\n  B :b, 0, 1d', false],
  ['flowchart LR\nA["$$\\begin{matrix}a&b\\\\c&d\\end{matrix}$$"]', true],
  ['flowchart LR\nA["$$\\begin{matrix}' + 'a&'.repeat(900) + '\\end{matrix}$$"]', false],
  ['flowchart LR\n  A["' + 'Длинное пояснение к шагу. '.repeat(20) + '"] --> B', true],
  ['flowchart LR\n  accTitle: ' + 'слово '.repeat(3000) + '\n  subgraph A\n  direction TB\n  B\n  end', true],
  ['flowchart LR\n  direction --> accTitle1[Начало]', true],
  ['graph TD;' + 'A-->B;style A fill:#e8f0fe,stroke:#3367d6,stroke-width:2px,color:#202124;'.repeat(100), true],
  ['%% Схема; черновик\nkanban\n  План\n    A[' + many(600, 'одно слово за другим') + ']', false],
  ['xychart-beta\n  x-axis [' + 'a,'.repeat(5000) + 'a]\n  bar [1]', false],
  [
    'stateDiagram-v2\n' + many(200, '  Новая --> Старая : позже') + '\n  note right of Новая\n  Начало\n  end note',
    true,
  ],
  ['stateDiagram-v2\n  note right of A\n' + many(600, 'одно слово за другим') + '\n  end note', false],
  ['timeline\n' + many(30, '  1843 : Первая программа для машины, которой ещё не было'), true],
  ['timeline\n  1843 : ' + 'слово '.repeat(480), false],
  ['journey\n  Чтение: 5: ' + 'Аня, '.repeat(3000), false],
  ['venn-beta\n' + many(600, '  union A,B'), false],
  ['block-beta\n' + many(4, 'block') + '\na\n' + many(4, 'end'), true],
  ['block-beta\n' + many(40, 'block') + '\na\n' + many(40, 'end'), false],
  ['block-beta\n' + many(40, 'block\nstyle end fill:red') + '\na\n' + many(40, 'end'), false],
  ['block-beta\n' + many(40, 'accTitle block') + '\na\n' + many(40, 'end'), false],
  ['block-beta\n' + many(40, 'a.style block') + '\na\n' + many(40, 'end'), false],
  ['block-beta\na\n' + many(40, 'class a block'), true],
])('%.60s is drawn: %s', (source, drawn) =>
  expect(checkDiagramSource(source)?.message).toBe(drawn ? undefined : 'too-large'),
)

test('a rewritten flowchart keeps the look of what is left', () => {
  const previous = `flowchart LR
  A[Один; два] --> B
  classDef hot fill:#f00
  class A,B hot
  style A stroke:#333; style B stroke:#444
  linkStyle 0 stroke:#555`
  expect(mergeDiagramStyles(previous, 'flowchart LR\n  A --> C')).toBe(
    'flowchart LR\n  A --> C\n  classDef hot fill:#f00\n  class A hot\n  style A stroke:#333',
  )
  expect(mergeDiagramStyles(previous, 'flowchart LR\n  A[Иначе] --> B')).toContain('linkStyle 0')
  expect(mergeDiagramStyles(previous, 'pie\n "a": 1')).toBe('pie\n "a": 1')
})

test('source is coloured and escaped', () => {
  expect(highlightDiagramSource('flowchart LR\n A["<b>"] --> end %% x')).toBe(
    '<span class="diagram-source-keyword">flowchart</span> <span class="diagram-source-keyword">LR</span>\n' +
      ' A[<span class="diagram-source-string">&quot;&lt;b&gt;&quot;</span>] ' +
      '<span class="diagram-source-operator">--&gt;</span> <span class="diagram-source-keyword">end</span> ' +
      '<span class="diagram-source-comment">%% x</span>',
  )
})
