import type { Figure } from './figures'
import { withWindows } from './window'

/** A command's way to a worker and back, against a bare script message with a reply. */
export default async (): Promise<Figure[]> =>
  withWindows(async (run) => {
    const { answer } = await run(
      'application',
      `const times = { bare: [], command: [] }
       const measure = async (kind, call) => {
         const begun = performance.now()
         for (let i = 0; i < 200; ++i) await call()
         times[kind].push((performance.now() - begun) / 200)
       }
       for (let round = 0; round < 21; ++round) {
         await measure('bare', () => bare('{}'))
         await measure('command', () => sorvela.invoke('finish_close', { requestId: 0 }))
       }
       const median = values => values.sort((a, b) => a - b)[10]
       return median(times.command) + ' ' + median(times.bare)`,
    )
    const [command, bare] = answer.split(' ').map(Number) as [number, number]
    return [
      {
        name: 'command',
        value: command / bare,
        aim: 1.3,
        note: `${command.toFixed(3)} ms against ${bare.toFixed(3)} ms`,
      },
    ]
  })
