/**
 * What the formula menus insert. "#?" is a placeholder to fill and "#@" the selection; without a `selected` form the empty
 * one replaces the selection.
 */
export interface FormulaTemplate {
  id: string
  labelKey: string
  preview: string
  empty: string
  selected?: string
}

export interface FormulaTemplateGroup {
  id: string
  labelKey: string
  templates: FormulaTemplate[]
}

function template(name: string, preview: string, empty: string, selected?: string): FormulaTemplate {
  const id = name.replace(/[A-Z]/g, (letter) => '-' + letter.toLowerCase())
  return { id: `formula-${id}`, labelKey: `formula.insert.${name}`, preview, empty, selected }
}

function group(id: string, heading: string, templates: FormulaTemplate[]): FormulaTemplateGroup {
  return { id: `formula-${id}`, labelKey: `formula.insert.heading.${heading}`, templates }
}

/** A function with its argument in parentheses. */
function call(name: string, command: string, preview = `${command} x`): FormulaTemplate {
  return template(name, preview, `${command}\\left(#?\\right)`, `${command}\\left(#@\\right)`)
}

function delimited(name: string, left: string, right: string): FormulaTemplate {
  const between = (content: string) => `\\left${left}${content}\\right${right}`
  return template(name, between('x'), between('#?'), between('#@'))
}

export const fractionTemplates: FormulaTemplate[] = [
  template('fraction', '\\frac{a}{b}', '\\frac{#?}{#?}', '\\frac{#@}{#?}'),
  template('reciprocal', '\\frac{1}{x}', '\\frac{1}{#?}', '\\frac{1}{#@}'),
  template('mixedNumber', 'n\\frac{a}{b}', '#?\\frac{#?}{#?}', '#?\\frac{#@}{#?}'),
  template('proportion', '\\frac{a}{b}=\\frac{c}{d}', '\\frac{#?}{#?}=\\frac{#?}{#?}', '\\frac{#@}{#?}=\\frac{#?}{#?}'),
]

export const powerTemplates: FormulaTemplate[] = [
  template('square', 'x^2', '{#?}^{2}', '{#@}^{2}'),
  template('cube', 'x^3', '{#?}^{3}', '{#@}^{3}'),
  template('power', 'x^n', '{#?}^{#?}', '{#@}^{#?}'),
  template('fractionalPower', 'x^{\\frac{a}{b}}', '{#?}^{\\frac{#?}{#?}}', '{#@}^{\\frac{#?}{#?}}'),
  template('subscript', 'x_i', '{#?}_{#?}', '{#@}_{#?}'),
  template('powerSubscript', 'x_i^n', '{#?}_{#?}^{#?}', '{#@}_{#?}^{#?}'),
  template('squareRoot', '\\sqrt{x}', '\\sqrt{#?}', '\\sqrt{#@}'),
  template('cubeRoot', '\\sqrt[3]{x}', '\\sqrt[3]{#?}', '\\sqrt[3]{#@}'),
  template('nthRoot', '\\sqrt[n]{x}', '\\sqrt[#?]{#?}', '\\sqrt[#?]{#@}'),
  template('scientificNotation', 'a\\cdot10^n', '#?\\cdot10^{#?}', '#@\\cdot10^{#?}'),
]

export const templateGroups: FormulaTemplateGroup[] = [
  group('template-delimiters', 'delimiters', [
    delimited('absoluteValue', '|', '|'),
    delimited('parentheses', '(', ')'),
    delimited('squareBrackets', '[', ']'),
    delimited('curlyBraces', '\\{', '\\}'),
    template(
      'floor',
      '\\left\\lfloor x\\right\\rfloor',
      '\\left\\lfloor #?\\right\\rfloor',
      '\\left\\lfloor #@\\right\\rfloor',
    ),
    template(
      'ceiling',
      '\\left\\lceil x\\right\\rceil',
      '\\left\\lceil #?\\right\\rceil',
      '\\left\\lceil #@\\right\\rceil',
    ),
  ]),
  group('template-systems', 'systemsAndPiecewise', [
    template('system', '\\begin{cases}x+y=1\\\\x-y=0\\end{cases}', '\\begin{cases}#?=#?\\\\#?=#?\\end{cases}'),
    template(
      'systemThreeEquations',
      '\\begin{cases}x+y+z=1\\\\x-y=0\\\\z=2\\end{cases}',
      '\\begin{cases}#?=#?\\\\#?=#?\\\\#?=#?\\end{cases}',
    ),
    template(
      'piecewise',
      'f(x)=\\begin{cases}x,&x\\ge0\\\\-x,&x<0\\end{cases}',
      '#?=\\begin{cases}#?,&#?\\\\#?,&#?\\end{cases}',
    ),
  ]),
  group('template-common-notation', 'commonNotation', [
    template('percent', 'x\\%', '#?\\%', '#@\\%'),
    template('degree', 'x^\\circ', '#?^\\circ', '#@^\\circ'),
    template('overline', '\\overline{x}', '\\overline{#?}', '\\overline{#@}'),
    template('underline', '\\underline{x}', '\\underline{#?}', '\\underline{#@}'),
    template('factorial', 'n!', '#?!', '\\left(#@\\right)!'),
    template('binomialCoefficient', '\\binom{n}{k}', '\\binom{#?}{#?}', '\\binom{#@}{#?}'),
  ]),
  group('template-trigonometric-functions', 'trigonometricFunctions', [
    call('sine', '\\sin'),
    call('cosine', '\\cos'),
    call('tangent', '\\tan'),
    call('cotangent', '\\cot'),
  ]),
  group('template-logarithms', 'logarithms', [
    call('naturalLogarithm', '\\ln'),
    call('decimalLogarithm', '\\lg'),
    template('logarithm', '\\log_a x', '\\log_{#?}\\left(#?\\right)', '\\log_{#?}\\left(#@\\right)'),
  ]),
  group('advanced-calculus', 'calculus', [
    template('limit', '\\lim_{x\\to a}f(x)', '\\lim_{#?\\to#?}#?'),
    template('derivative', '\\frac{d}{dx}f(x)', '\\frac{d}{d#?}#?', '\\frac{d}{d#?}\\left(#@\\right)'),
    template(
      'nthDerivative',
      '\\frac{d^n}{dx^n}f(x)',
      '\\frac{d^{#?}}{d#?^{#?}}#?',
      '\\frac{d^{#?}}{d#?^{#?}}\\left(#@\\right)',
    ),
    template(
      'partialDerivative',
      '\\frac{\\partial f}{\\partial x}',
      '\\frac{\\partial #?}{\\partial #?}',
      '\\frac{\\partial #@}{\\partial #?}',
    ),
    template('indefiniteIntegral', '\\int f(x)\\,dx', '\\int #?\\,d#?', '\\int #@\\,d#?'),
    template('definiteIntegral', '\\int_a^b f(x)\\,dx', '\\int_{#?}^{#?}#?\\,d#?', '\\int_{#?}^{#?}#@\\,d#?'),
    template('doubleIntegral', '\\iint_D f\\,dA', '\\iint_{#?}#?\\,d#?', '\\iint_{#?}#@\\,d#?'),
    template('contourIntegral', '\\oint_C f\\,ds', '\\oint_{#?}#?\\,d#?', '\\oint_{#?}#@\\,d#?'),
  ]),
  group('advanced-operators', 'operators', [
    template('sum', '\\sum_{i=1}^n a_i', '\\sum_{#?}^{#?}#?', '\\sum_{#?}^{#?}#@'),
    template('product', '\\prod_{i=1}^n a_i', '\\prod_{#?}^{#?}#?', '\\prod_{#?}^{#?}#@'),
  ]),
  group('advanced-vector-analysis', 'vectorAnalysis', [
    template('vector', '\\vec{a}', '\\vec{#?}', '\\vec{#@}'),
    template('gradient', '\\nabla f', '\\nabla #?', '\\nabla #@'),
    template('divergence', '\\nabla\\cdot\\vec{F}', '\\nabla\\cdot#?', '\\nabla\\cdot#@'),
  ]),
  group('advanced-complex-numbers', 'complexNumbers', [
    call('argument', '\\arg', '\\arg(z)'),
    call('realPart', '\\Re', '\\Re(z)'),
    call('imaginaryPart', '\\Im', '\\Im(z)'),
    template('conjugate', '\\overline{z}', '\\overline{#?}', '\\overline{#@}'),
  ]),
]
