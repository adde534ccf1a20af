import { median, type Figure } from './figures'
import { addDownload, fillLibrary } from './large-library'
import { withWindows } from './window'

/** From the start of the process to the painted tiles of the library, against a bare web view with one line of text. */
export default async (): Promise<Figure[]> =>
  withWindows(async (run, data) => {
    const measure = async () => {
      const times = { bare: [] as number[], application: [] as number[] }
      for (let round = 0; round < 10; ++round) {
        for (const kind of ['bare', 'application'] as const) {
          const { ms } = await run(kind)
          if (round > 0) times[kind].push(ms) // the first one fills the disk cache and makes the profile
        }
      }
      const [bare, application] = [median(times.bare), median(times.application)]
      return { value: application / bare, note: `${application.toFixed()} ms against ${bare.toFixed()} ms` }
    }
    const small = await measure()
    await fillLibrary(run, data, { rated: true })
    const large = await measure()
    addDownload(data)
    const downloads = await measure()
    return [
      { name: 'start', aim: 1.25, ...small },
      { name: 'start, large library', aim: 1.4, ...large },
      { name: 'start, with downloads', aim: 1.4, ...downloads },
    ]
  })
