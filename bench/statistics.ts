import { startServer } from '../tests/server/server.mjs'
import { App } from '../tests/app/driver'
import { median, type Figure } from './figures'
import { fillAccount, fillLibrary } from './large-library'
import { withWindows } from './window'

const open = `const begun = performance.now()
  document.querySelector('#app').__vue_app__.config.globalProperties.$router.push({ name: 'statistics' })
  // A canvas is given its size when its chart is drawn.
  const charts = () => [...document.querySelectorAll('.chart canvas')]
  while (!charts().length || !charts().every((canvas) => canvas.style.width)) await frame()
  await frame() // which begins when the last one is painted
  return performance.now() - begun`

const rounds = 7
const figure = (name: string, times: number[], whose: string): Figure => ({
  ...{ name, value: median(times), aim: 600 },
  note: `ms to open the screen after 100,000 ratings${whose}`,
})

const withoutAccount = () =>
  withWindows(async (run, data) => {
    await fillLibrary(run, data, { rated: true })
    const times: number[] = []
    for (let round = 0; round < rounds; ++round) times.push(Number((await run('application', open)).answer))
    return times
  })

/** Signed in, and without a connection: what the server has sent lies here. */
async function withAccount() {
  const server = await startServer()
  const app = await App.start({ server })
  try {
    await app.invoke('session_login', { email: 'anna@example.org', password: 'secret' })
    await app.eval(() => void window.dispatchEvent(new Event('online')))
    await app.find('text=Библиотека синхронизирована')
    await app.kill()
    server.close()
    fillAccount(app.profile)
    const times: number[] = []
    const script = new Function(
      `const frame = () => new Promise(requestAnimationFrame); return (async () => { ${open} })()`,
    ) as () => Promise<number>
    for (let round = 0; round < rounds; ++round) {
      await app.restart()
      await app.find('text=Колода 499')
      times.push(await app.eval(script))
    }
    return times
  } finally {
    await app.close()
  }
}

/** From leaving the library to the painted figures and charts, in a library of 10,000 cards with 100,000 ratings. */
export default async (): Promise<Figure[]> => [
  figure('statistics', await withoutAccount(), ''),
  figure('statistics, account', await withAccount(), ', all of them synchronised'),
]
