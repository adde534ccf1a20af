import { afterAll, beforeAll, expect, test } from 'vitest'
import { build, type Rollup } from 'vite'
import { endlessDiagrams, writtenDiagrams } from '../gallery/diagrams'
import { App } from './driver'

// The sample cards as the application shows them: in its web view, under its policy.
let app: App
let output: Rollup.RollupOutput['output']
beforeAll(async () => {
  const built = await build({ configFile: 'tests/gallery/vite.config.ts', logLevel: 'error' })
  output = (built as Rollup.RollupOutput).output
  app = await App.start({ env: { SORVELA_INTERFACE: 'build/gallery' } })
})
afterAll(() => app.close())

async function open(sample: string) {
  await app.eval((name) => void (location.hash = name), sample)
  await app.until((name) => {
    const shown = document.querySelector(`[data-sample="${name}"]`)
    return shown !== null && !shown.querySelector('[data-generated-content-render-state="pending"]')
  }, sample)
}
const states = () =>
  app.eval(() =>
    [...document.querySelectorAll<HTMLElement>('[data-generated-content-kind]')].map(
      (content) => content.dataset.generatedContentRenderState,
    ),
  )
test('formulas, diagrams and their editors are loaded by the first card that needs them', async () => {
  const chunks = new Map(output.flatMap((file) => (file.type === 'chunk' ? [[file.fileName, file]] : [])))
  const atStart = new Set([...chunks.values()].filter((chunk) => chunk.isEntry))
  for (const chunk of atStart) for (const name of chunk.imports) atStart.add(chunks.get(name)!)
  const modules = [...atStart].flatMap((chunk) => chunk.moduleIds)
  expect(modules.some((id) => id.includes('/highlight.js/'))).toBe(true)
  expect(modules.filter((id) => /node_modules\/(mermaid|mathlive|katex)\/.*js$/.test(id))).toEqual([])

  await open('typography')
  expect(await app.eval(() => document.querySelectorAll('.card-inline-formula .katex').length)).toBe(2)
})

test('every kind of diagram is drawn', async () => {
  for (const page of [1, 2, 3, 4, 5, 6, 'long']) {
    await open(`diagrams-${page}`)
    expect(await states(), `diagrams-${page}`).toEqual(Array(4).fill('ready'))
  }
  await open('diagram-states')
  expect(await states()).toEqual(['invalid', 'invalid', 'invalid', 'ready', 'ready', 'ready'])
})

test('diagrams show every word their author wrote, whole and beside the others', async () => {
  await open('diagrams-written')
  const drawn = await app.eval(() =>
    [...document.querySelectorAll<SVGSVGElement>('.card-diagram-picture > svg')].map((svg) => {
      const texts = [...svg.querySelectorAll('text, foreignObject')].filter((text) => text.textContent!.trim())
      const boxes = texts.map((text) => text.getBoundingClientRect())
      const covers = (a: DOMRect, b: DOMRect) =>
        Math.min(a.right, b.right) - Math.max(a.left, b.left) > 2 &&
        Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) > a.height / 3
      return {
        words: texts.map((text) => text.textContent!.replace(/\s+/g, ' ').trim()),
        covered: boxes.some((box, index) => boxes.slice(0, index).some((other) => covers(box, other))),
        cut: svg.getBBox().width > svg.viewBox.baseVal.width + 1,
      }
    }),
  )
  expect(drawn).toEqual(
    writtenDiagrams.map(([, ...texts]) => ({ words: expect.arrayContaining(texts), covered: false, cut: false })),
  )
})

test(
  'a diagram that would freeze the window is given up, and the next one is drawn',
  { timeout: 180_000 },
  async () => {
    type Page = { drawDiagram(source: string): Promise<{ status: string; message?: string }> }
    const draw = (source: string) => app.eval((text) => (window as unknown as Page).drawDiagram(text), source)
    for (const source of endlessDiagrams) {
      expect(await draw(source), source.slice(0, 40)).toEqual({ status: 'invalid', message: 'too-large' })
      expect(await app.eval(() => document.querySelectorAll('body > svg, body > [id^="ddiagram"]').length)).toBe(0)
    }
    expect((await draw('flowchart LR\n  A["' + 'Длинное пояснение к шагу. '.repeat(20) + '"] --> B')).status).toBe(
      'ready',
    )
  },
)

test('foreign HTML only shows its text', async () => {
  await open('hostile')
  await new Promise((done) => setTimeout(done, 300))
  const found = await app.eval(() => {
    const texts = document.querySelectorAll('.card-rich-text')
    const elements = [...texts].flatMap((text) => [...text.querySelectorAll('*')])
    const permitted = 'P BR STRONG B EM I U SUP SUB UL OL LI H1 H2 H3 FONT SPAN A CODE PRE'.split(' ')
    return {
      texts: texts.length,
      breach: (window as { breach?: unknown }).breach ?? null,
      strangers: elements.map((element) => element.tagName).filter((name) => !permitted.includes(name)),
      handlers: elements.filter((element) => element.getAttributeNames().some((name) => name.startsWith('on'))).length,
      hidden: getComputedStyle(document.body).display === 'none',
    }
  })
  expect(found).toEqual({ texts: 28, breach: null, strangers: [], handlers: 0, hidden: false })
})

const rounds = Number(process.env.ROUNDS ?? 3)
test(
  'whatever foreign markup holds, nothing but permitted text comes through',
  { timeout: rounds * 30_000 },
  async () => {
    type Page = { hammer(seed: number, pieces: number): Promise<string[]> }
    const first = Number(process.env.SEED ?? 1)
    for (let seed = first; seed < first + rounds; seed++) {
      const found = await app.eval((...given) => (window as unknown as Page).hammer(...given), seed, 1000)
      expect(found, `seed ${seed}`).toEqual([])
    }
    expect(await app.eval(() => (window as { breach?: unknown }).breach ?? null)).toBeNull()
  },
)

test('a card link answers and leads nowhere by itself', async () => {
  await open('typography')
  await app.click('text=закон Кулона')
  await app.until(() => document.body.innerText.includes('Ссылка: 01JCARD0000000000000000001'))
  expect(await app.eval(() => location.hash)).toBe('#typography')
})

test('the number of a line of code stands where the line begins, though lines before it wrap', async () => {
  await open('code')
  const [number, line] = await app.eval(() => {
    const block = document.querySelector<HTMLElement>('.card-code:has(.card-code-lines)')!
    block.style.width = '220px'
    const text = document.createRange()
    const last = document.createTreeWalker(block.querySelector('code')!, NodeFilter.SHOW_TEXT)
    while (last.nextNode()) text.selectNodeContents(last.currentNode)
    const numbers = [...block.querySelectorAll('[data-line]')]
    return [numbers.at(-1)!.getBoundingClientRect().top, text.getBoundingClientRect().top]
  })
  expect(Math.abs(number! - line!)).toBeLessThan(6)
})

test('heaped cards are arranged so that nothing covers anything else, leaves the page or loses words', async () => {
  type Page = { arrangeCard(seed: number): Promise<{ status: string; problems: string[] }> }
  for (const seed of [1, 17, 35, 56, 81]) {
    const { status, problems } = await app.eval((number) => (window as unknown as Page).arrangeCard(number), seed)
    expect({ seed, status, problems }).toEqual({ seed, status: 'fitted', problems: [] })
  }
})

test(
  'teachers’ cards keep what they say when they are arranged, even where a page is too small for all of it',
  { timeout: 180_000 },
  async () => {
    type Page = {
      lessonOutcomes(): Promise<Record<string, string>>
      arrangeCard(name: string): Promise<{ status: string; problems: string[] }>
    }
    for (const [name, outcome] of Object.entries(await app.eval(() => (window as unknown as Page).lessonOutcomes()))) {
      const { status, problems } = await app.eval((card) => (window as unknown as Page).arrangeCard(card), name)
      expect({ name, status, problems }).toEqual({ name, status: outcome, problems: [] })
    }
  },
)
