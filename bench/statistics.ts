import { median, type Figure } from './figures'
import { fillLibrary } from './large-library'
import { withWindows } from './window'

const open = `const begun = performance.now()
  document.querySelector('#app').__vue_app__.config.globalProperties.$router.push({ name: 'statistics' })
  while (!document.querySelector('.stat-figures')) await frame()
  await frame()
  await frame()
  return performance.now() - begun`

/** From leaving the library to the painted figures, in a library of 10,000 cards with 100,000 ratings. */
export default async (): Promise<Figure[]> =>
  withWindows(async (run, data) => {
    await fillLibrary(run, data, { rated: true })
    const times: number[] = []
    for (let round = 0; round < 7; ++round) {
      const { answer } = await run('application', open)
      times.push(Number(answer))
    }
    return [{ name: 'statistics', value: median(times), aim: 500, note: 'ms to open the screen after 100,000 ratings' }]
  })
