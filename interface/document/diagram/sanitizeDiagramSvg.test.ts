import { expect, test } from 'vitest'
import { sanitizeDiagramSvg } from './sanitizeDiagramSvg'

const svg = (content: string, attributes = 'viewBox="0 0 9 9"') =>
  sanitizeDiagramSvg(`<svg xmlns="http://www.w3.org/2000/svg" id="d" ${attributes}>${content}</svg>`)

test.each([
  ['a script', '<script>x</script>', 'script'],
  ['a link', '<a href="https://example.org"><text>x</text></a>', '<a'],
  ['a handler', '<g onclick="x"><path d="M0 0"/></g>', 'onclick'],
  [
    'a frame in a label',
    '<foreignObject><div xmlns="http://www.w3.org/1999/xhtml"><iframe/></div></foreignObject>',
    'iframe',
  ],
  ['a label outside its place', '<div xmlns="http://www.w3.org/1999/xhtml">x</div>', '<div'],
  ['a foreign picture', '<image href="https://example.org/x.png"/>', 'href'],
  ['a JPEG', '<image href="data:image/jpeg;base64,AAAA"/>', 'href'],
  ['a foreign fill', '<path fill="url(https://example.org#x)"/>', 'fill'],
  ['an import', '<style>@import "x.css";</style>', 'style'],
  ['a file in a style', '<style>#d { fill: url(x.svg) }</style>', 'style'],
  ['a style for the whole page', '<style>#d { fill: red } body { display: none }</style>', 'style'],
])('drops %s', (_, content, gone) => {
  const clean = svg(content)
  expect(clean).toContain('<svg')
  expect(clean).not.toContain(gone)
})

test('keeps what diagrams are made of', () => {
  const content =
    '<style>#d .node { fill: url(#a); }</style><path fill="url(#a)" marker-end="url(#b)"/>' +
    '<image href="data:image/png;base64,AAAA"/><text dominant-baseline="central"><tspan>x</tspan></text>' +
    '<a href="https://example.org" transform="scale(2)"><text>a\n3</text></a><rect transform-origin="3px 4px"/>'
  const clean = svg(content)!
  for (const part of [
    '#d .node',
    'fill="url(#a)"',
    'marker-end="url(#b)"',
    'data:image/png',
    'tspan dominant-baseline',
    'transform="scale(2)"><text>a 3</text>',
    'transform-origin="3px 4px"',
  ])
    expect(clean).toContain(part)
})

test.each(['<svg', '<div xmlns="http://www.w3.org/1999/xhtml"/>', '<svg xmlns="http://www.w3.org/2000/svg"/>'])(
  'refuses %s',
  (text) => expect(sanitizeDiagramSvg(text)).toBeUndefined(),
)
