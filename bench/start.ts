import { median, type Figure } from './figures'
import { withWindows } from './window'

/** From the start of the process to the painted library, against a bare web view with one line of text. */
export default async (): Promise<Figure[]> =>
  withWindows(async (run) => {
    const times = { bare: [] as number[], application: [] as number[] }
    for (let round = 0; round < 10; ++round) {
      for (const kind of ['bare', 'application'] as const) {
        const { ms } = await run(kind)
        if (round > 0) times[kind].push(ms) // the first one fills the disk cache and makes the profile
      }
    }
    const [bare, application] = [median(times.bare), median(times.application)]
    return [
      {
        name: 'start',
        value: application / bare,
        aim: 1.5,
        note: `${application.toFixed()} ms against ${bare.toFixed()} ms`,
      },
    ]
  })
