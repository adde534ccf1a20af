import { median, type Figure } from './figures'
import { fillLibrary } from './large-library'
import { withWindows } from './window'

const look = `await new Promise(done => setTimeout(done, 3000)) // what the start needed is given back
  return webkit.messageHandlers.memory.postMessage('')`

/** Ten times down a long list of cards and up again, then 300 cards with diagrams, one after the other. */
const day = `const look = async () => { ${look} }
  const until = async find => { while (!find()) await frame(); return find() }
  document.querySelector('.route-tab:not([aria-current])').click()
  await until(() => document.querySelector('.card-tile'))
  const list = document.querySelector('.app-shell__content')
  const pass = async () => {
    for (const way of [1, -1]) for (let page = 0; page < 40; ++page) {
      list.scrollTop += way * list.clientHeight
      await frame()
    }
  }
  await pass()
  const first = await look()
  for (let more = 1; more < 10; ++more) await pass()
  document.querySelector('.card-tile__title').click()
  for (let shown = 1, last; shown <= 300; ++shown) {
    last = await until(() => {
      const drawing = document.querySelector('.card-diagram-picture svg')
      return drawing !== last && drawing
    })
    const next = await until(() => document.querySelector('[aria-label="Следующая карточка"]:not(:disabled)'))
    next.click()
  }
  return first + ' ' + await look()`

/** The private memory of both processes with a large library on the screen, beside those of a bare web view. */
export default async (): Promise<Figure[]> =>
  withWindows(async (run, data) => {
    await fillLibrary(run, data, { rated: true, drawn: true })
    const sizes = { bare: [] as number[][], application: [] as number[][] }
    for (let round = 0; round < 3; ++round) {
      for (const kind of ['bare', 'application'] as const) {
        const { answer } = await run(kind, look)
        sizes[kind].push(answer.split(' ').map((kilobytes) => Number(kilobytes) / 1024))
      }
    }
    const figure = (name: string, process: number, aim: number) => {
      const [bare, value] = [sizes.bare, sizes.application].map((rounds) =>
        median(rounds.map((size) => size[process]!)),
      )
      return { name, value: value!, aim, note: `MB against ${bare!.toFixed()} MB` }
    }
    const { answer } = await run('application', day, undefined, 10)
    const [, before, , after] = answer.split(' ').map((kilobytes) => Number(kilobytes) / 1024) as [
      number,
      number,
      number,
      number,
    ]
    const longDay = { name: 'memory of a long day', value: after / before, aim: 1.5 }
    return [
      figure('memory', 0, 70),
      figure('memory of the page', 1, 100),
      { ...longDay, note: `${after.toFixed()} MB against ${before.toFixed()} MB after its first list` },
    ]
  })
