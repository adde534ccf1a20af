import { median, type Figure } from './figures'
import { fillLibrary } from './large-library'
import { withWindows } from './window'

/** From the empty frame of the library to its painted materials, against the command that reads the whole library. */
const open = `const opened = performance.now()
  while (!document.querySelector('.material-tile')) await frame()
  await frame()
  const page = performance.now() - opened + 2 * 1000 / 60 // the two frames before this script began
  const { installation_id, context_id } = await sorvela.invoke('session_status')
  const identity = { installation_id, context_id }
  const times = []
  for (let round = 0; round < 5; ++round) {
    const begun = performance.now()
    await sorvela.invoke('local_library', { identity, command: { type: 'snapshot' } })
    times.push(performance.now() - begun)
  }
  return page + ' ' + times.sort((a, b) => a - b)[2]`

export default async (): Promise<Figure[]> =>
  withWindows(async (run, data) => {
    await fillLibrary(run, data)
    process.env.BENCH_SCREEN = "'.library-content'"
    const rounds: [page: number, command: number][] = []
    for (let round = 0; round < 7; ++round) {
      const { answer } = await run('application', open)
      rounds.push(answer.split(' ').map(Number) as [number, number])
    }
    delete process.env.BENCH_SCREEN
    const [page, command] = [median(rounds.map(([ms]) => ms)), median(rounds.map(([, ms]) => ms))]
    return [
      {
        name: 'library-page',
        value: page / command,
        aim: 2,
        note: `${page.toFixed()} ms against ${command.toFixed()} ms`,
      },
    ]
  })
