import { createApp, nextTick } from 'vue'
import ReadonlyCardSurface from '@/document/ReadonlyCardSurface.vue'
import type { CardNode } from '@/document/types'
import { card, code, formula, shape, table, text, type Place } from './build'

/** 30 blocks as a full card has them. The words of `round` make every text new, so that none comes from a cache. */
function fullCard(round: string) {
  const place = (index: number): Place => [1 + (index % 5) * 13, 1 + Math.floor(index / 5) * 7, 12, 6]
  const kinds: ((at: Place) => CardNode)[] = [
    (at) => text(at, `<h2>Тема ${round}</h2><p>Электромагнитное взаимодействие и <b>скорость</b> света.</p>`),
    (at) =>
      text(at, `<p>Дальнодействие ${round}: <span data-color-token="accent">запаздывания</span> нет.</p>`, {
        wrapMode: 'syllables',
      }),
    (at) => text(at, `<ul><li>Гаусс ${round}</li><li>Фарадей</li><li>Максвелл</li></ul>`),
    (at) => text(at, `<p>Поле ${round} равно \\(E = \\frac{q}{r^2}\\).</p>`),
    (at) =>
      table(at, [
        ['Величина', 'Единица'],
        [`Сила ${round}`, 'ньютон'],
      ]),
    (at) => code(at, 'python', `def f(x):\n    return x + ${round.length}`),
    (at) => shape(at, 'rectangle', { radius: 'soft' }),
    (at) => shape(at, 'arrow'),
    (at) => formula(at, `x_{${round.length}}=\\sqrt{a^2+b^2}`),
    (at) => text(at, `<h3>Вывод ${round}</h3><p>Изменение поля сказывается не мгновенно.</p>`),
  ]
  return card(
    'landscape',
    Array.from({ length: 30 }, (_, index) => kinds[index % kinds.length]!(place(index))),
  )
}

/** Milliseconds to show a full card, and to show the very same elements from ready HTML. */
export async function measureCard(): Promise<{ card: number; plain: number }[]> {
  const host = document.createElement('div')
  document.body.replaceChildren(host)
  const times: { card: number; plain: number }[] = []
  for (let round = 0; round < 44; round++) {
    const bundle = fullCard('круг'.repeat(1 + (round % 3)) + round)
    const app = createApp(ReadonlyCardSurface, { bundle, capture: true, surfaceWidth: 1340 })
    let begun = performance.now()
    app.mount(host)
    await nextTick()
    host.getBoundingClientRect()
    const shown = performance.now() - begun

    const html = host.innerHTML
    app.unmount()
    begun = performance.now()
    host.innerHTML = html
    host.getBoundingClientRect()
    times.push({ card: shown, plain: performance.now() - begun })
    host.replaceChildren()
    await new Promise((done) => setTimeout(done, 40))
  }
  return times.slice(4) // the first ones fetch the formula renderer and warm the engine up
}
