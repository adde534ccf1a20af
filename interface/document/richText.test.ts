import { expect, test } from 'vitest'
import { hostileHtml } from '../../tests/gallery/hostile'
import { plainTextToRichText, richTextToPlain, safeRichText, sanitizeRichText } from './richText'

const marker = `card-ref-${'0'.repeat(31)}1`

test.each([
  ['plain text', 'a < b &amp; c', 'a &lt; b &amp; c'],
  ['a table', '<table><tr><td>a</td></tr></table>', 'a'],
  ['a wrapper of text', '<div>one</div><div>two</div>', '<p>one</p><p>two</p>'],
  ['wrappers inside one another', '<section><div>one</div>two</section>', '<p>one</p>two'],
  ['a wrapper between text', 'a<aside>b</aside>c', 'a<br>b<br>c'],
  ['a heading around a paragraph', '<h2><p>a</p></h2>', '<p>a</p>'],
  ['a comparison beside a comment', '<p>Если x&lt;y, то…<!-- заметка --></p>', '<p>Если x&lt;y, то…</p>'],
  ['a mark', '<p><mark>a</mark></p>', '<p>a</p>'],
  [
    'soft hyphens and hard spaces',
    '<p>сло\u00adво\u00a0и</p><p>&nbsp;</p><p>x</p>',
    '<p>слово и</p><p>&nbsp;</p><p>x</p>',
  ],
  ['empty edges', '<p>&nbsp;</p> <p>a</p><p></p><p><br></p>', '<p>a</p>'],
  ['a list item', '<ul><li><br><p>a</p> </li></ul>', '<ul><li>a</li></ul>'],
  ['a colour of the palette', '<span style="color:#25384A">a</span>', '<span data-color-token="ink">a</span>'],
  ['an older colour name', '<span data-color-token="slate">a</span>', '<span data-color-token="mist-deep">a</span>'],
  [
    'inline style',
    '<p style="text-align:center;position:fixed;font-weight:700">a</p>',
    '<p style="text-align: center; font-weight: bold;">a</p>',
  ],
  [
    'split spans',
    '<p><span class="text-small">a</span><span class="text-small">b</span></p>',
    '<p><span class="text-small">ab</span></p>',
  ],
  ['a card link', '<a data-card-id="01J" href="x" title="y">a</a>', '<a href="#01J" data-card-id="01J">a</a>'],
  [
    'a registered link',
    `<a data-card-ref="${marker}" href="#${marker}">a</a>`,
    `<a href="#${marker}" data-card-ref="${marker}">a</a>`,
  ],
  ['a link that points elsewhere', `<a data-card-ref="${marker}" href="#other">a</a>`, '<a>a</a>'],
])('stores %s', (_, html, stored) => {
  expect(sanitizeRichText(html)).toBe(stored)
  expect(sanitizeRichText(stored)).toBe(stored)
})

test.each(hostileHtml)('shows and stores nothing that acts: %s', (html) => {
  for (const clean of [safeRichText(html), sanitizeRichText(html)]) {
    const shown = document.createElement('div')
    shown.innerHTML = clean
    for (const element of shown.querySelectorAll('*')) {
      expect('P BR STRONG B EM I U SUP SUB UL OL LI H1 H2 H3 FONT SPAN A CODE PRE'.split(' ')).toContain(
        element.tagName,
      )
      for (const { name, value } of element.attributes) {
        expect(['href', 'class', 'style', 'data-card-id', 'data-color-token', 'data-highlight-token']).toContain(name)
        expect(value).not.toMatch(/url|script|position|\/\//)
      }
    }
  }
})

test('plain text keeps its lines both ways', () => {
  expect(plainTextToRichText('a\r\nb<c')).toBe('a<br>b&lt;c')
  expect(richTextToPlain('<h2>a</h2><p>b<br>c</p><ul><li>d</li></ul>')).toBe('a\nb\nc\nd')
})
