import { expect, test } from 'vitest'
import { codeColors } from './code/codeColors'
import { canonicalEditorColors } from './palette'
import {
  blendCardBackground,
  contrast,
  currentColorToken,
  nearestCanonicalColor,
  normalizeColor,
  normalizeOpacity,
  parseColor,
  propagateListItemColor,
  replaceTokenReferences,
  tokenHex,
  tokenizeDiagramColors,
} from './tokens'

test.each([
  ['#FFF', '#ffffff'],
  [' #25384A ', '#25384a'],
  ['rgb(37, 56, 74)', '#25384a'],
  ['rgb(37 56 74)', '#25384a'],
  ['rgb(300, 0, 0)', undefined],
  ['red', undefined],
  ['constructor', undefined],
])('reads the colour %s', (text, hex) => expect(parseColor(text)).toBe(hex))

test('every colour of the palette survives its own hex value', () => {
  expect(canonicalEditorColors).toHaveLength(80)
  for (const token of canonicalEditorColors) {
    expect(currentColorToken(tokenHex(token))).toBe(token)
    expect(normalizeColor(token, 'background')).toBe(token)
  }
})

test.each([
  ['#fff', 'background', true, 'white'],
  ['rgb(300,0,0)', 'foreground', true, 'ink'],
  ['transparent', 'foreground', false, 'ink'],
  [null, 'background', true, 'transparent'],
  ['slate', 'foreground', true, 'mist-deep'],
  ['#475569', 'foreground', true, 'mist-deep'],
  ['#B66D4A', 'foreground', true, 'peach-deep'],
  ['code-ink', 'foreground', true, nearestCanonicalColor('#2D2C27')],
] as const)('maps %s as %s (transparent allowed: %s) to %s', (value, context, transparent, token) =>
  expect(normalizeColor(value, context, transparent)).toBe(token),
)

test('mixes a translucent page background with white', () => {
  expect(blendCardBackground('sky', 'soft')).toBe(nearestCanonicalColor('#EEF6FF'))
  expect(blendCardBackground('sky', 'solid')).toBe('sky')
  expect(blendCardBackground('transparent', 'faint')).toBe('white')
})

test('keeps an opacity of the scale and reads faint ones generously', () => {
  expect([0.3, 0.75, 0.6, 'light'].map((value) => normalizeOpacity(value))).toEqual(['faint', 'soft', 'solid', 'light'])
})

test('diagram colours become token references and back', () => {
  const source =
    'A["color: #ff0000"]\nstyle A fill:#DDF3E8,stroke:token(color.slate),stroke-width:token(border-width.medium)'
  const stored = tokenizeDiagramColors(source)
  expect(stored).toBe(
    'A["color: #ff0000"]\n' +
      'style A fill:token(color.mint),stroke:token(color.mist-deep),stroke-width:token(border-width.medium)',
  )
  expect(tokenizeDiagramColors(stored)).toBe(stored)
  expect(replaceTokenReferences(stored)).toContain('fill:#DDF3E8,stroke:#4B5967,stroke-width:4')
  expect(replaceTokenReferences('fill:token(color.nonsense)')).toBe('fill:token(color.nonsense)')
})

test('a list item takes the colour all its own text has', () => {
  const list = document.createElement('ul')
  list.innerHTML =
    '<li><span data-color-token="accent">one</span><ul><li>inner</li></ul></li>' +
    '<li data-color-token="accent" style="color: red"><span data-color-token="ink">two</span> plain</li>'
  list.querySelector('li + li')!.removeAttribute('data-color-token')
  propagateListItemColor(list)
  const [first, inner, second] = list.querySelectorAll('li')
  expect(first!.dataset.colorToken).toBe('accent')
  expect(inner!.hasAttribute('data-color-token')).toBe(false)
  expect(second!.hasAttribute('style')).toBe(false)
})

test('highlighted code can be read on every ground, and keeps its colours on most', () => {
  const grounds = canonicalEditorColors.map((token) => tokenHex(token)!)
  const shades = grounds.map((ground) => {
    const { text, parts } = codeColors(ground)
    const all = [text, ...Object.values(parts)]
    expect(Math.min(...all.map((color) => contrast(ground, color)))).toBeGreaterThan(4.5)
    return new Set(all).size
  })
  expect(shades.filter((count) => count === 7).length).toBeGreaterThan(60)
})
