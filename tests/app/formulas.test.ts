import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { EditorGateway } from '@/material/types'
import { App, Key } from './driver'
import { save } from './editing'

// Formulas as hands type them, in the editor's own page (see CONTRIBUTING.md).
interface EditorPage {
  openEditor(cardId?: string): void
  library: { editor: EditorGateway; reads: { cards(query: object): Promise<{ id: string }[]> } }
}

let app: App

beforeAll(async () => {
  app = await App.start({ env: { SORVELA_INTERFACE: 'build/editor' } })
  await app.until(() => 'openEditor' in window)
  await app.eval(() => (window as unknown as EditorPage).openEditor())
  await app.find('.app-dialog input:focus')
  await app.click('text=Сохранить')
  await app.click('button[aria-label="Добавить формулу"]')
  await app.until(() => document.activeElement?.localName === 'math-field')
  await app.keys('x' + Key.Escape)
  await app.until(() => !document.querySelector('math-field'))
})
afterAll(() => app.close())

async function write(keys: string) {
  await app.openBlock('.node-formula')
  await app.keys(Key.Control + 'a')
  await app.keys(Key.Backspace + keys)
}
const stored = () =>
  app.eval(async () => {
    const { library } = window as unknown as EditorPage
    const { bundle } = await library.editor.getCard((await library.reads.cards({}))[0]!.id)
    return bundle.document.nodes.flatMap((node) => (node.type === 'formula' ? [node.content.latex] : []))[0]
  })

test('what is typed as one line is drawn as it was meant', { timeout: 300_000 }, async () => {
  const samples = {
    '(a + b)c': '\\left(a+b\\right)c',
    'x^2+10^23=y': 'x^2+10^{23}=y',
    'x^-1': 'x^{-1}',
    'Ca^2++A^2-B': 'Ca^{2+}+A^2-B',
    'x1=a_n+b_n+1': 'x_1=a_{n}+b_{n+1}',
    '1/(a+b)=2^(x+1)': '\\frac{1}{a+b}=2^{x+1}',
    'h=gt^2/2': 'h=\\frac{gt^2}{2}',
    'dy/dx': '\\frac{dy}{dx}',
    AA_1: 'AA_1',
    'P(A|B)': 'P\\left(A\\mid B\\right)',
    '3,14+f(1,2)': '3{,}14+f\\left(1,2\\right)',
    'v=5 м/с': 'v=5\\ м/с',
    '\\vec a+\\sqrt x': '\\vec{a}+\\sqrt{x}',
    '\\frac{\\text{м}}{\\text{с}}': '\\frac{\\text{м}}{\\text{с}}',
    'x^{n+1}y': 'x^{n+1}y',
    '1/2+1/3=5/6': '\\frac12+\\frac13=\\frac56',
    '2^3^2': '2^{3^2}',
    'x=1,2,3': 'x=1,2,3',
    'ker f': '\\ker f',
    'x/a+y/b=1': '\\frac{x}{a}+\\frac{y}{b}=1',
    'N=m/M*N_A': 'N=\\frac{m}{M}\\cdot N_{A}',
    'S=2*(a+b)/c': 'S=2\\cdot\\frac{a+b}{c}',
    'ln x/x^2=cos x/sin x': '\\frac{\\ln x}{x^2}=\\frac{\\cos x}{\\sin x}',
    'P(H_i|A)=e^x(x+1)': 'P\\left(H_{i}\\mid A\\right)=e^{x}\\left(x+1\\right)',
    'Ca(OH)2': 'Ca\\left(OH\\right)_2',
    'log2 8': '\\log_28',
    '2 1/3=sqrt2/2': '2\\frac13=\\frac{\\sqrt2}{2}',
    'tg^2x=[a_n;1]': '\\operatorname{\\mathrm{tg}}^2x=\\left\\lbrack a_{n};1\\right\\rbrack',
    ['sqrt(x^2' + Key.Right + '+1)-1']: '\\sqrt{x^2+1}-1',
    ['x>=' + Key.Backspace + '=1']: 'x=1',
    ['(x+y)z' + Key.Left.repeat(3) + '2' + Key.Right + 'w']: '\\left(x+2yw\\right)z',
  }
  const found: Record<string, string | null | undefined> = {}
  for (const keys of Object.keys(samples)) {
    await write(keys)
    await app.keys(Key.Escape)
    await app.until(() => !document.querySelector('math-field'))
    found[keys] = await app.eval(() => document.querySelector('.node-formula annotation')?.textContent)
  }
  expect(found).toEqual(samples)
})

test.each([
  ['/2', 'a+\\frac{bc}{2}'],
  ['\\pi', 'a+\\pi'],
])('%s is written for the chosen part', async (keys, latex) => {
  await write('a+bc')
  await app.keys(Key.Shift + Key.Left + Key.Left)
  await app.keys(keys)
  await save(app)
  expect(await stored()).toBe(latex)
  await app.keys(Key.Escape)
})

test.each([
  ['a+b\\pi +', 4, 'a+'],
  ['ab\\p', 1, 'ab'],
])('what was written before a command can be undone: %s', async (keys, steps, latex) => {
  await write(keys)
  for (let step = 0; step < steps; step++) await app.keys(Key.Control + 'z')
  await save(app)
  expect(await stored()).toBe(latex)
  await app.keys(Key.Escape)
})

test('"Tab" goes from cell to cell of a matrix, and on behind it', async () => {
  await write('\\begin{pmatrix}1&2\\\\3&4\\end{pmatrix}' + Key.Home + Key.Right)
  await app.keys('a' + Key.Tab + 'b' + Key.Tab + 'c' + Key.Tab + 'd' + Key.Tab + 'e')
  await save(app)
  expect(await stored()).toBe('\\begin{pmatrix}a1 & 2b\\\\ 3c & 4d\\end{pmatrix}e')
  await app.keys(Key.Escape)
})

test.each([
  ['\\mathrm{m/s^2}', '\\mathrm{m/}\\mathrm{s}^2+x'], // not "\mathrm{m/s}^2", whose index would stand higher
  ['\\begin{pmatrix*}[r]1&2\\\\3&4\\end{pmatrix*}', '\\begin{pmatrix*}[r]1&2\\\\3&4\\end{pmatrix*}+x'],
])('a sign added to %s changes nothing else', async (latex, longer) => {
  await write(latex)
  await app.keys(Key.Escape)
  await app.openBlock('.node-formula')
  await app.keys(Key.Control + Key.End)
  await app.keys('+x')
  await save(app)
  expect(await stored()).toBe(longer)
  await app.keys(Key.Escape)
  await write('x' + Key.Escape) // some are edited as text: the next one gets its field again
})

test('a number and its unit stay apart when the language of the keyboard is changed between them', async () => {
  await write('5 ')
  // The driver has no key for it.
  await app.eval(() => void document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'GroupNext' })))
  await app.keys('м')
  await save(app)
  expect(await stored()).toBe('5\\ м')
  await app.keys(Key.Escape)
})

test('Russian words within a command are not lost', async () => {
  const latex = '\\begin{cases}1,&\\text{если }x>0\\\\0\\end{cases}'
  await write(latex)
  await save(app)
  expect(await stored()).toBe(latex)
  await app.keys(Key.Escape)
})

describe('an unfinished command is kept', () => {
  test.each<[string, () => Promise<unknown>]>([
    ['by "Escape"', () => app.keys(Key.Escape)],
    ['by a press beside the block', () => app.mouse('.workspace-page', { dx: -300, dy: -150 })],
    ['by "Ctrl+S"', () => save(app)],
    ['when the window closes', () => app.closeWindow().then(() => app.click('text=Сохранить и закрыть'))],
  ])('%s', async (way, leave) => {
    await write('x+1' + Key.Left + Key.Left + '\\pi')
    await leave()
    if (way.includes('window')) {
      await app.ended()
      await app.restart()
      await app.until(() => 'openEditor' in window)
    } else await save(app)
    expect(await stored()).toBe('x\\pi+1')
    if (await app.eval(() => !!document.querySelector('math-field'))) await app.keys(Key.Escape)
  })
})
