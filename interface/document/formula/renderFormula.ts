import katex from 'katex'
import { characterCount } from '../bundle'

const maxLatexLength = 5000
/** Cells cost far more than signs: a card full of wide matrices would hold up the window. */
const maxCells = 500

export type FormulaResult =
  | { status: 'ready'; html: string }
  | { status: 'invalid'; message: 'empty' | 'too-long' | 'unsupported-command' | 'invalid' }
  | { status: 'error'; message: 'render-failed' }

/** Commands that define macros, load files or put attributes and links into the page. */
const unsupportedCommand = new RegExp(
  '\\\\(?:def|edef|gdef|xdef|newcommand|renewcommand|providecommand|include|input|includegraphics|' +
    'href|url|htmlClass|htmlId|htmlStyle|htmlData)(?![A-Za-z])',
)

const rendered = new Map<string, FormulaResult>()

/** The same few formulas are drawn again and again: on the card, in its previews, after every step of a study. */
export function renderFormula(latex: string, displayMode = true): FormulaResult {
  const key = `${displayMode}${latex}`
  let result = rendered.get(key)
  if (!result) {
    result = render(latex, displayMode)
    if (rendered.size >= 300) rendered.delete(rendered.keys().next().value!)
    rendered.set(key, result)
  }
  return result
}

function render(latex: string, displayMode: boolean): FormulaResult {
  if (!latex.trim()) return { status: 'invalid', message: 'empty' }
  if (characterCount(latex) > maxLatexLength) return { status: 'invalid', message: 'too-long' }
  if ((latex.match(/&|\\\\/g)?.length ?? 0) > maxCells) return { status: 'invalid', message: 'too-long' }
  if (unsupportedCommand.test(latex)) return { status: 'invalid', message: 'unsupported-command' }
  try {
    const html = katex.renderToString(latex, {
      displayMode,
      output: 'htmlAndMathml',
      throwOnError: true,
      trust: false,
      strict: 'warn',
      maxSize: 20,
      maxExpand: 1000,
      // A place of a template that its author left empty.
      macros: { '\\placeholder': '\\square{#1}' },
    })
    return { status: 'ready', html }
  } catch (error) {
    return error instanceof katex.ParseError
      ? { status: 'invalid', message: 'invalid' }
      : { status: 'error', message: 'render-failed' }
  }
}

/** Plain text as LaTeX, for the placeholder inside the formula field. */
export function latexText(text: string): string {
  const written: Record<string, string> = {
    '\\': '\\textbackslash{}',
    '^': '\\textasciicircum{}',
    '~': '\\textasciitilde{}',
  }
  return `\\text{${text.replace(/[#$%&_{}\\^~]/g, (sign) => written[sign] ?? `\\${sign}`)}}`
}
