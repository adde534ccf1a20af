import { median, type Figure } from './figures'
import { fillLibrary } from './large-library'
import { withWindows } from './window'

const look = `await new Promise(done => setTimeout(done, 3000)) // what the start needed is given back
  return webkit.messageHandlers.memory.postMessage('')`

/** The private memory of both processes with a large library on the screen, beside those of a bare web view. */
export default async (): Promise<Figure[]> =>
  withWindows(async (run, data) => {
    await fillLibrary(run, data, { rated: true })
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
    return [figure('memory', 0, 70), figure('memory of the page', 1, 100)]
  })
