import { execFileSync } from 'node:child_process'
import { build } from 'vite'
import { App, Key } from '../tests/app/driver'
import { median, type Figure } from './figures'

const frame = 1000 / 60

export default async (): Promise<Figure[]> => [await drawing(), await dragging()]

/** What our rendering adds to a card of 30 blocks, in frames, against the same elements written as ready HTML. */
async function drawing(): Promise<Figure> {
  await build({ configFile: 'tests/gallery/vite.config.ts', logLevel: 'error' })
  const app = await App.start({ env: { SORVELA_INTERFACE: 'build/gallery' } })
  try {
    type Measured = { measureCard(): Promise<{ card: number; plain: number }[]> }
    const times = await app.eval(() => (window as unknown as Measured).measureCard())
    // The fastest round of each: other work on the machine only ever adds.
    const card = Math.min(...times.map((time) => time.card))
    const plain = Math.min(...times.map((time) => time.plain))
    const note = `${card.toFixed(1)} ms against ${plain.toFixed(1)} ms, ${(card / plain).toFixed(1)} times`
    return { name: 'card', value: (card - plain) / frame, aim: 1, note }
  } finally {
    await app.close()
  }
}

/** Dragging a diagram of 31 nodes over the editor's page, against a block of code. */
async function dragging(): Promise<Figure> {
  execFileSync('npm', ['run', '--silent', 'editor', '--', '--logLevel', 'error'])
  const app = await App.start({ env: { SORVELA_INTERFACE: 'build/editor' } })
  try {
    await app.until(() => 'openEditor' in window)
    await app.eval(() => (window as unknown as { openEditor(): void }).openEditor())
    await app.find('.app-dialog input:focus')
    await app.click('text=Сохранить')
    await app.click('button[aria-label="Добавить код"]')
    await app.click('button[aria-label="Добавить диаграмму"]')
    await app.find('.diagram-source textarea:focus')
    await app.keys(Key.Control + 'a')
    await app.keys(`flowchart LR;${Array.from({ length: 30 }, (_, node) => `${node}-->${node + 1}`).join(';')}`)
    await app.keys(Key.Escape)
    await app.find('.card-diagram-picture svg')
    const rounds: { code: number; diagram: number }[] = []
    for (let round = 0; round < 5; ++round) {
      rounds.push({ code: await app.eval(drag, 'code'), diagram: await app.eval(drag, 'diagram') })
    }
    const code = median(rounds.map((times) => times.code))
    const diagram = median(rounds.map((times) => times.diagram))
    const note = `${diagram.toFixed(2)} ms a step against ${code.toFixed(2)} ms`
    return { name: 'dragging a diagram', value: diagram / code, aim: 1.5, note }
  } finally {
    await app.close()
  }
}

/** Runs in the page: milliseconds for each step of the pointer, with all that it sets off. */
async function drag(kind: string): Promise<number> {
  const steps = 20
  const block = document.querySelector(`.node-${kind}`)!
  const { left, top, width, height } = block.getBoundingClientRect()
  const send = (type: string, target: EventTarget, step: number) => {
    const [clientX, clientY] = [left + width / 2 + 2 * step, top + height / 2 - step]
    target.dispatchEvent(new PointerEvent(type, { clientX, clientY, pointerId: 1, isPrimary: true, bubbles: true }))
  }
  const channel = new MessageChannel()
  const turn = () =>
    new Promise((done) => {
      channel.port1.onmessage = done
      channel.port2.postMessage(0)
    })
  const begun = performance.now()
  send('pointerdown', block, 0)
  for (let step = 1; step <= steps; ++step) {
    send('pointermove', window, step)
    await turn()
    void (block as HTMLElement).offsetHeight
  }
  send('pointerup', window, 0)
  while (document.querySelector('[data-generated-content-render-state="pending"]')) await turn()
  return (performance.now() - begun) / steps
}
