import type { Figure } from './figures'
import { withWindows } from './window'

/** What the command channel adds to a bare script message with a reply, without and with the way to a worker. */
export default async (): Promise<Figure[]> =>
  withWindows(async (run) => {
    const { answer } = await run(
      'application',
      `const calls = {
         bare: () => bare('{}'),
         command: () => sorvela.invoke('take_intents'),
         worker: () => sorvela.invoke('finish_close', { requestId: 0 }),
       }
       const times = { bare: [], command: [], worker: [] }
       for (let round = 0; round < 31; ++round) {
         for (const kind in calls) {
           const begun = performance.now()
           for (let i = 0; i < 200; ++i) await calls[kind]()
           times[kind].push((performance.now() - begun) / 200)
         }
       }
       return Object.values(times).map(values => values.sort((a, b) => a - b)[15]).join(' ')`,
    )
    const [bare, command, worker] = answer.split(' ').map(Number) as [number, number, number]
    const note = (time: number) => `${time.toFixed(3)} ms against ${bare.toFixed(3)} ms`
    return [
      { name: 'command', value: command / bare, aim: 1.3, note: note(command) },
      { name: 'command on a worker', value: worker / bare, aim: 2, note: note(worker) },
    ]
  })
