import { renderFormula } from '@/document/formula/renderFormula'
import { visibleParts } from './pastedFormulas'

const smallSigns = {
  '^': ['0123456789+−=()ni∘′', '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ⁿⁱ°′'],
  _: ['0123456789+−=(),', '₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎,'],
} as const

/** "x²" and "x₁"; "x^(a+b)" and "v_max" where there are no such signs. */
function small(place: keyof typeof smallSigns, text = ''): string {
  const [signs, written] = smallSigns[place]
  if ([...text].every((sign) => signs.includes(sign))) {
    return text.replace(/./g, (sign) => written[signs.indexOf(sign)]!)
  }
  return place + (text.length === 1 || (place === '_' && /^\p{L}+$/u.test(text)) ? text : `(${text})`)
}

/** A number, a letter or a segment needs no brackets under a fraction or a root. */
const single = /^(?:[\p{Nd},]+|[d∂]?\p{L}|\p{Lu}{2})\p{No}*$/u
const grouped = (text = '') => (single.test(text) ? text : `(${text})`)

type Form = (parts: readonly string[]) => string
const withIndex: Form = ([base, down]) => base + small('_', down)
const withBoth: Form = ([base, down, up]) => base + small('_', down) + small('^', up)

const forms: Record<string, Form> = {
  semantics: ([formula = '']) => formula,
  msup: ([base, up]) => base + small('^', up),
  msub: withIndex,
  munder: withIndex,
  msubsup: withBoth,
  munderover: withBoth,
  mfrac: ([above = '', below]) => `${/[\s+−±=/]/.test(above) ? `(${above})` : above}/${grouped(below)}`,
  msqrt: (parts) => `√${grouped(parts.join(''))}`,
  mroot: ([base, degree]) => `${small('^', degree)}√${grouped(base)}`,
  mtable: (rows) => rows.map((row) => row.replace(/[,;]$/, '')).join('; '),
  mtr: (cells) => cells.join(' ').trim(),
  mspace: () => ' ',
  mphantom: () => '',
}

function textOf(element: Element): string {
  const children = visibleParts(element)
  const parts = children.map(textOf)
  // Without a line it is no fraction: "C" from n by k, or a column.
  const form = forms[element.hasAttribute('linethickness') ? 'mtable' : element.localName]
  if (form) return form(parts)
  if (children.length === 0) return element.textContent!
  // "2 sin x" and "1 1/2": names and fractions would run into what stands beside them.
  const apart = children.map((child) => child.localName === 'mfrac' || /^\p{L}{2}/u.test(child.textContent!))
  return parts.reduce((line, part, at) => {
    const meets = /[\p{L}\p{N})]$/u.test(line) && /^[\p{L}\p{N}(√∑∏∫]/u.test(part)
    return line + (meets && (apart[at] || apart[at - 1]) ? ' ' : '') + part
  }, '')
}

/** A formula for a line that can't draw it, as in "x=(−b+√D)/(2a)". */
export function formulaAsText(latex: string): string {
  const result = renderFormula(latex, false)
  if (result.status !== 'ready') return latex
  const drawn = document.createElement('template')
  drawn.innerHTML = result.html
  return textOf(drawn.content.querySelector('math')!).replace(/\s+/g, ' ').trim()
}
