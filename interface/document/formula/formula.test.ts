import { describe, expect, test, vi } from 'vitest'
import { inlineFormulaSource, scanInlineFormulas } from './inlineFormulaText'
import { checkInlineFormulas, renderInlineFormulas } from './inlineFormulas'
import { attachFormulaMenu, showFormulaMenu } from './menu'
import { latexText, renderFormula } from './renderFormula'
import { fractionTemplates, powerTemplates, templateGroups } from './templates'
import { ru } from '../dictionary/ru'

vi.spyOn(console, 'warn').mockImplementation(() => {})

test.each([
  ['x', 'ready'],
  ['  ', 'empty'],
  ['x'.repeat(5001), 'too-long'],
  ['\\href{x}{y}', 'unsupported-command'],
  ['\\definecolor', 'invalid'],
  ['\\frac{\\placeholder{}}{2}', 'ready'],
  ['\\frac{1}{', 'invalid'],
])('renders %.20s as %s', (latex, expected) => {
  const result = renderFormula(latex)
  expect('message' in result ? result.message : result.status).toBe(expected)
})

test.each([
  ['f^{\\doubleprime}(x)\\differentialD x', "f''(x)\\mathrm{d}x"],
  ['3\\exponentialE^{\\imaginaryI}', '3\\mathrm{e}^{\\mathrm{i}}'],
  ['x\\coloneq2', 'x:=2'],
  ['5\\euro\\questeq x', '5€≟x'],
  ['\\left\\{x\\middle{\\vert}x>0\\right\\}', '\\left\\{x\\middle\\vert x>0\\right\\}'],
  ['1\\pmodn', '1\\pmod{n}'],
])('what the field writes, %s, is drawn like %s', (written, plain) => {
  const drawn = (latex: string) => {
    const result = renderFormula(latex)
    return 'html' in result ? result.html.replace(/<annotation.*?<\/annotation>/, '') : result
  }
  expect(drawn(written)).toBe(drawn(plain))
  expect(drawn(plain)).toContain('<math')
})

test('chemical equations are drawn', () => {
  expect(renderFormula('\\ce{2H2 + O2 -> 2H2O}')).toMatchObject({ status: 'ready' })
})

test('plain text is written as LaTeX text', () => {
  expect(latexText('50% {a}^\\')).toBe('\\text{50\\% \\{a\\}\\textasciicircum{}\\textbackslash{}}')
})

describe('formulas in text', () => {
  test.each([
    ['a \\(x\\) b \\(y\\)', ['x', 'y'], true],
    ['\\\\(x\\\\)', [], true],
    ['\\\\\\(x\\)', ['x'], true],
    ['\\(a \\(b\\) c\\)', [], false],
    ['{{\\(x\\)}}', [], true],
    ['x\\)', [], false],
    ['\\(x', [], false],
  ])('%s holds %j', (text, latex, balanced) => {
    const scan = scanInlineFormulas(text)
    expect(scan.formulas.map((formula) => formula.latex)).toEqual(latex)
    expect(scan.balanced).toBe(balanced)
  })

  test('are drawn among hyphenated words and copied as their source', () => {
    const { fragment, valid } = renderInlineFormulas('<p>Поверхность \\(x\\) и <code>\\(y\\)</code></p>', 'syllables')
    const shown = document.createElement('div')
    shown.append(fragment)
    expect(valid).toBe(true)
    expect(shown.querySelectorAll('.card-inline-formula .katex')).toHaveLength(1)
    expect(shown.textContent).toContain('По\u00adверх\u00adность')
    expect(inlineFormulaSource(shown)).toBe('<p>Поверхность \\(x\\) и <code>\\(y\\)</code></p>')
  })

  test('may stay broken, but new ones may not come in', () => {
    expect(checkInlineFormulas('<p>\\(\\frac\\) новое</p>', '\\(\\frac\\)')).toBeUndefined()
    expect(checkInlineFormulas('\\(\\frac\\)\\(\\frac\\)', '\\(\\frac\\)')).toContain('Исправьте синтаксис')
  })
})

interface Item {
  id?: string
  type?: string
  submenu?: Item[]
  onMenuSelect?: () => void
}

describe('the insertion menus', () => {
  const templates = [...fractionTemplates, ...powerTemplates, ...templateGroups.flatMap((group) => group.templates)]

  test('have drawable previews and a label for everything', () => {
    expect(templates).toHaveLength(53)
    for (const { preview } of templates) expect(renderFormula(preview), preview).toMatchObject({ status: 'ready' })
    for (const { labelKey } of [...templates, ...templateGroups]) expect(ru).toHaveProperty([labelKey])
  })

  test('insert around a selection and keep the matrix commands of the field', () => {
    const insert = vi.fn()
    const size = { id: 'insert-matrix-2x3' }
    const field = {
      menuItems: <Item[]>[
        { type: 'divider' },
        { id: 'add-row-above' },
        { type: 'divider' },
        { id: 'insert' },
        { type: 'divider' },
        { id: 'insert-matrix', submenu: [size] },
        { id: 'mode' },
      ],
      selectionIsCollapsed: false,
      insert,
    }
    const element = field as never as Parameters<typeof attachFormulaMenu>[0]
    const item = (id: string, items: Item[] = field.menuItems) => items.find((candidate) => candidate.id === id)!
    expect(showFormulaMenu(element, 'fractions')).toBe(false)
    attachFormulaMenu(element, { renderLatex: (latex) => latex, translate: (key) => key })

    showFormulaMenu(element, 'templates')
    item('formula-factorial', item('formula-template-common-notation').submenu).onMenuSelect!()
    expect(insert.mock.calls[0]![0]).toBe('\\left(#@\\right)!')

    showFormulaMenu(element, 'matrices')
    expect(field.menuItems.map(({ id }) => id)).toEqual(['add-row-above', undefined, 'insert-matrix'])
    item('insert-matrix-2x3', item('insert-matrix').submenu).onMenuSelect!()
    expect(insert.mock.calls[1]![0]).toBe('\\begin{pmatrix}#? & #? & #?\\\\#? & #? & #?\\end{pmatrix}')
  })
})
