type Parts = readonly string[]
const around = (command: string) => (base: string) => `\\${command}{${base}}`

/** Signs that belong to what they stand over or under. */
const accents: Record<string, (base: string) => string> = {
  '→': around('overrightarrow'),
  '⃗': around('vec'),
  '¯': around('overline'),
  '‾': around('overline'),
  ˉ: around('bar'),
  '^': (base) => `\\${base.length > 1 ? 'wide' : ''}hat{${base}}`,
  '~': (base) => `\\${base.length > 1 ? 'wide' : ''}tilde{${base}}`,
  '˙': around('dot'),
  '¨': around('ddot'),
  '⏞': around('overbrace'),
  '⏟': around('underbrace'),
  _: around('underline'),
  '̲': around('underline'),
}

/** Sums, limits and braces carry their limits themselves. */
const hasLimits = (base: string) => /^(?:[∑∏∐∫∮⋃⋂⨁]|\\(?:operatorname|overbrace|underbrace)\b)/.test(base)

const elements: Record<string, (parts: Parts, element: Element) => string> = {
  msup: ([base, up]) => `{${base}}^{${up}}`,
  msub: ([base, down]) => `${hasLimits(base!) ? base : `{${base}}`}_{${down}}`,
  msubsup: ([base, down, up]) => `${hasLimits(base!) ? base : `{${base}}`}_{${down}}^{${up}}`,
  munder: ([base, down]) =>
    accents[down!]?.(base!) ?? (hasLimits(base!) ? `${base}_{${down}}` : `\\underset{${down}}{${base}}`),
  mover: ([base, up]) => accents[up!]?.(base!) ?? (hasLimits(base!) ? `${base}^{${up}}` : `\\overset{${up}}{${base}}`),
  munderover: ([base, down, up]) =>
    hasLimits(base!) ? `${base}_{${down}}^{${up}}` : `\\overset{${up}}{\\underset{${down}}{${base}}}`,
  mfrac: ([above, below], element) =>
    /^0/.test(element.getAttribute('linethickness') ?? '')
      ? `{${above} \\atop ${below}}`
      : `\\frac{${above}}{${below}}`,
  msqrt: (parts) => `\\sqrt{${parts.join('')}}`,
  mroot: ([base, degree]) => `\\sqrt[${degree}]{${base}}`,
  mtable(rows, element) {
    const columns = Math.max(...[...element.children].map((row) => row.children.length))
    const sides = (element.getAttribute('columnalign') ?? '').split(' ').map((side) => /^[lr]/.exec(side)?.[0] ?? 'c')
    const aligned = Array.from({ length: columns }, (_, column) => sides[column] ?? sides.at(-1)).join('')
    return `\\begin{array}{${aligned}}${rows.join(' \\\\ ')}\\end{array}`
  },
  mtr: (cells) => cells.join(' & '),
  mphantom: () => '',
}

const letters: Record<string, string> = {
  normal: 'mathrm',
  bold: 'mathbf',
  'double-struck': 'mathbb',
  script: 'mathcal',
}
const escaped = (text: string) =>
  text
    .replace(/\s+/g, ' ')
    .replace(/\\/g, '\\backslash ')
    .replace(/[{}%#&_$]/g, '\\$&')

/** The smallest parts of a formula: names, numbers, signs and words. */
function latexOfToken(element: Element): string {
  const text = element.textContent!
  if (element.localName === 'mtext') return text.trim() ? `\\text{${escaped(text)}}` : '\\ '
  const sign = escaped(text).trim()
  if (element.localName === 'mn') return sign.replace(/,/g, '{,}')
  if (sign === '∣' || sign === '∥') return sign === '∣' ? '|' : '\\|'
  if (/^\p{L}{2,}$/u.test(sign)) return /[а-яё]/i.test(sign) ? `\\text{${sign}}` : `\\operatorname{${sign}}`
  if (element.localName !== 'mi') return sign
  const look = /^[a-z]$/i.test(sign) && letters[element.getAttribute('mathvariant') ?? '']
  return look ? `\\${look}{${sign}}` : sign
}

const pairs: Record<string, string> = {
  '(': ')',
  '[': ']',
  '\\{': '\\}',
  '⟨': '⟩',
  '⌈': '⌉',
  '⌊': '⌋',
  '|': '|',
  '\\|': '\\|',
}

/** Whether brackets stand around the whole row; those of a system have no other half. */
function isFenced(parts: Parts, [, second]: readonly Element[]): boolean {
  const [first = ''] = parts
  const end = pairs[first]
  if (first === '\\{' && second?.localName === 'mtable' && parts.length === 2) return true
  return (
    end !== undefined && parts.length > 2 && parts.findIndex((part, at) => at > 0 && part === end) === parts.length - 1
  )
}

/** Invisible signs say that a function is applied, or a factor multiplied. */
export const visibleParts = (element: Element) =>
  [...element.children].filter((child) => !/^[\u2061-\u2064]+$/.test(child.textContent!))

function latexOf(element: Element): string {
  const children = visibleParts(element)
  if (children.length === 0) return latexOfToken(element)
  const parts = children.map(latexOf)
  const made = elements[element.localName]
  if (made) return made(parts, element)
  if (isFenced(parts, children) && element.querySelector('mfrac, mtable, munderover')) {
    const end = parts.length > 2 ? parts.pop() : '.'
    return `\\left${parts[0]} ${parts.slice(1).join(' ')} \\right${end}`
  }
  return parts.join(' ')
}

/** Two braces in a row would begin a placeholder. */
const inText = (latex: string) => `\\(${latex.replace(/\{(?=\{)/g, '{ ').trim()}\\)`

/**
 * Pages draw a formula for the eye, and write the same once more, unseen, for screen readers. Answers the element that holds
 * nothing else but the formula, without its drawing.
 */
function withoutDrawing(formula: Element): Element {
  let whole = formula
  for (let parent = formula.parentElement; parent?.localName === 'span'; parent = parent.parentElement) {
    for (const drawing of parent.querySelectorAll(':scope > [aria-hidden="true"], :scope > img')) drawing.remove()
    if (parent.textContent!.trim() !== formula.textContent!.trim()) break
    whole = parent
  }
  return whole
}

/** Some pages write "lim" as a sign made of parts, which no parser leaves in it. */
export const openSigns = (html: string) =>
  html.replace(/<mo\b[^>]*>(?=\s*<m)/g, '<mrow>').replace(/(?<=<\/m\w+>\s*)<\/mo>/g, '</mrow>')

const latexOfPicture = /^\s*(?:\{\\(?:display|text)style (.*)\}|\$+([^$]+)\$+)\s*$/s
const emoji =
  /^(?:[\p{Extended_Pictographic}\p{Regional_Indicator}\p{Emoji_Modifier}\u200d\ufe0f\u{e0020}-\u{e007f}]+|[\d#*]\ufe0f?\u20e3|:[\w+-]+:)$/u

/** Formulas become those of texts, and pictures that stand for letters these letters. */
export function keepFormulas(fragment: DocumentFragment) {
  // Some pages draw letters one above the other, and keep the source beside them.
  for (const drawn of fragment.querySelectorAll<HTMLElement>('[data-math], [data-latex], [data-tex]')) {
    const { math, latex = math, tex = latex } = drawn.dataset
    if (tex?.trim() && drawn.textContent!.trim()) drawn.replaceChildren(inText(tex))
  }
  for (const formula of [...fragment.querySelectorAll('math')]) {
    const whole = withoutDrawing(formula)
    // The web view takes a formula that is drawn by styles alone for nothing, and the space behind it with it.
    const joined = whole === formula && /^\p{L}/u.test(formula.nextSibling?.nodeValue ?? '')
    whole.replaceWith(inText(latexOf(formula)) + (joined ? ' ' : ''))
  }
  for (const picture of [...fragment.querySelectorAll('img')]) {
    const { alt, style } = picture
    const [, styled, quoted] = latexOfPicture.exec(alt) ?? []
    const latex = styled ?? quoted ?? (/\\[a-z]+[\s{^_]|\^/i.test(alt) && !/\.\w{3,4}$/.test(alt) ? alt : undefined)
    // School sites draw formulas too, and tell them in words. Only what belongs into a line hangs below it.
    const isRead = emoji.test(alt) || style.verticalAlign.startsWith('-')
    picture.replaceWith(latex ? inText(latex) : isRead ? alt : '')
  }
}
