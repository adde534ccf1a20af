import { expect, test } from 'vitest'
import { checkDiagramSource } from './checkDiagramSource'
import { highlightDiagramSource } from './highlightSource'
import { mergeDiagramStyles } from './mergeDiagramStyles'

test.each([
  ['flowchart LR\r\n  A --> B', undefined],
  ['A[Время: 10:30] --> B[данные: a, b]', undefined],
  [' \n ', 'empty'],
  ['x'.repeat(20_001), 'too-long'],
  ['A\t--> B', 'control-character'],
  ['%% {init: {}}%%\nflowchart LR', 'unsupported-directive'],
  ['---\ntitle: x\n---', 'unsupported-directive'],
  ['flowchart LR\n click A call x()', 'unsupported-directive'],
  ['A["https://example.org"]', 'unsupported-directive'],
  ['A[javascript:x]', 'unsupported-directive'],
  ['A[data:text/html,x]', 'unsupported-directive'],
])('%.40s is checked as %s', (source, message) => expect(checkDiagramSource(source)?.message).toBe(message))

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
