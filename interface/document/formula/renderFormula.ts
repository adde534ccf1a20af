import katex from 'katex'
import 'katex/contrib/mhchem'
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

/** Signs that the formula field writes as commands of its own, each after its name. */
const fieldSigns =
  'euro € textbullet • backdoubleprime ‶ Yup ⅄ lightning ↯ nvrightarrow ⇸ leftarrowtriangle ⇽ rightarrowtriangle ⇾ ' +
  'leftrightarrowtriangle ⇿ differencedelta ∆ measeq ≝ eqdef ≞ questeq ≟ nsubset ⊄ nsupset ⊅ originalof ⊶ ' +
  'parallelogram ▱ boxbar ◫ Lbag ⟅ Rbag ⟆ biconditional ⟷ longmapsfrom ⟻ Longmapsfrom ⟽ Longmapsto ⟾ Colon ∷ ' +
  'nvtwoheadrightarrow ⤀ Mapsfrom ⤆ MapsTo ⤇ nvrightarrowtail ⤔ twoheadrightarrowtail ⤖ nvtwoheadrightarrowtail ⤗ ' +
  'roundimplies ⥰ boxslash ⧄ boxbslash ⧅ boxast ⧆ boxcircle ⧇ boxbox ⧈ fatsemi ⨟ leftslice ⪦ rightslice ⪧ ' +
  'interleave ⫴ biginterleave ⫼ sslash ⫽ talloblong ⫾ slash /'

const fieldFunctions = 'arcsec arccsc arsinh arcosh artanh arcsech arccsch lb'

/** What the formula field writes, and the renderer doesn't know or draws otherwise. */
const fieldCommands: Record<string, string> = {
  ...Object.fromEntries([...fieldSigns.matchAll(/(\w+) (\S+)/g)].map(([, name, sign]) => [`\\${name}`, sign!])),
  ...Object.fromEntries(fieldFunctions.split(' ').map((name) => [`\\${name}`, `\\operatorname{${name}}`])),
  // A place of a template that its author left empty.
  '\\placeholder': '\\square{#1}',
  '\\differentialD': '\\mathrm{d}',
  '\\capitalDifferentialD': '\\mathrm{D}',
  '\\exponentialE': '\\mathrm{e}',
  '\\imaginaryI': '\\mathrm{i}',
  '\\imaginaryJ': '\\mathrm{j}',
  '\\doubleprime': '\\prime\\prime',
  '\\coloneq': ':=',
  '\\mbox': '\\text{#1}',
  '\\C': '\\Complex',
  '\\Q': '\\mathbb{Q}',
  '\\overparen': '\\overgroup{#1}',
  '\\wideparen': '\\overgroup{#1}',
  '\\overarc': '\\overgroup{#1}',
  '\\underparen': '\\undergroup{#1}',
}

/** Delimiters and arguments that the field writes in a way of its own: "\middle{|}", "\pmodn". */
function asRendererReads(latex: string): string {
  return latex.replace(/\\middle\{([^{}]+)\}/g, '\\middle$1 ').replace(/\\pmod([A-Za-z])/g, '\\pmod{$1}')
}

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
    const html = katex.renderToString(asRendererReads(latex), {
      displayMode,
      output: 'htmlAndMathml',
      throwOnError: true,
      trust: false,
      strict: 'warn',
      maxSize: 20,
      maxExpand: 1000,
      macros: { ...fieldCommands }, // a formula may change them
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

/** What a drawn formula shows, without the groups that can't be seen. */
function shown(latex: string): string | undefined {
  const result = renderFormula(latex.replaceAll('\\placeholder{}', ''))
  if (result.status !== 'ready') return undefined
  const math = result.html.slice(result.html.indexOf('<math'), result.html.indexOf('<annotation'))
  const looks = math.match(/(?:mathvariant|mathcolor|mathbackground|columnalign|columnlines|rowlines)="[^"]*"/g) ?? []
  const signs = math.replace(
    /<\/?(?:math|semantics|m(?:row|style|padded|space|i|n|o|text)\b)[^>]*>|<(\w+)[^>]*>|\s/g,
    '<$1>',
  )
  return [signs.replaceAll('<>', ''), ...new Set(looks.sort())].join()
}

export function isDrawnAlike(one: string, other: string): boolean {
  const sight = shown(one)
  return sight !== undefined && sight === shown(other)
}
