import { readdirSync, readFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { App } from './driver'
import { makeSmallDeck } from './material'

let app: App
beforeAll(async () => {
  app = await App.start()
})
afterAll(() => app.close())

const card = (source: string, width: unknown = 1340) => ({
  assets: [],
  document: {
    schemaVersion: 2,
    card: { orientation: 'landscape', width, height: 900, background: { fill: 'white', opacity: 'solid' } },
    grid: { columns: 66, rowHeight: 20, gap: 0 },
    nodes: [{ id: 'a', type: 'diagram', content: { engine: 'mermaid', source }, x: 1, y: 1, w: 60, h: 40, z: 1 }],
    annotations: [],
    meta: {},
  },
})
interface Picture {
  base64: string
  width: number
  height: number
}
const draw = (bundle: object, cover = false) => app.invoke<Picture>('render_thumbnail', { bundle, cover })
const refused = 'Не удалось отрисовать миниатюру карточки.'

/** The share of the picture's pixels that are not white. */
const ink = ({ base64, width, height }: Picture) =>
  app.eval(
    async (data, w, h) => {
      const image = new Image()
      image.src = `data:image/png;base64,${data}`
      await image.decode()
      const canvas = Object.assign(document.createElement('canvas'), { width: w, height: h })
      const context = canvas.getContext('2d')!
      context.drawImage(image, 0, 0)
      const pixels = context.getImageData(0, 0, w, h).data
      let inked = 0
      for (let i = 0; i < pixels.length; i += 4) if (pixels[i]! < 250) inked++
      return inked / (w * h)
    },
    base64,
    width,
    height,
  )

test('cards are drawn off screen, one at a time', async () => {
  // Both from within the page: the driver sends its calls one after another.
  const answers = await app.eval(
    (one, two) => {
      type Shell = { sorvela: { invoke(command: string, args: object): Promise<Picture> } }
      const { sorvela } = window as unknown as Shell
      return Promise.allSettled(
        [one, two].map((bundle) => sorvela.invoke('render_thumbnail', { bundle, cover: false })),
      )
    },
    card('flowchart LR\n  A[Начало] --> B[Результат]'),
    card('flowchart LR\n  C[Раньше] --> D[Позже]'),
  )
  // Either may come first: each call has a worker of its own.
  expect(answers).toContainEqual({ status: 'rejected', reason: refused })
  const picture = answers.find((answer) => answer.status === 'fulfilled')!.value
  expect([picture.width, picture.height]).toEqual([298, 200])
  expect(await ink(picture)).toBeGreaterThan(0.05)

  // A card without a usable size is drawn on a standard sheet.
  expect(await draw(card('flowchart LR\n  A', '1340'))).toMatchObject({ width: 298, height: 200 })
  const cover = await draw(card('pie\n  "a": 1'), true)
  expect([cover.width, cover.height]).toEqual([300, 201])
})

/** The web process that started last: the one that draws off screen. */
const drawingProcess = () =>
  readdirSync('/proc')
    .map(Number)
    .filter((pid) => {
      try {
        const isWeb = readFileSync(`/proc/${pid}/comm`, 'utf8').startsWith('WebKitWebProc')
        return isWeb && readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`XDG_DATA_HOME=${app.data}\0`)
      } catch {
        return false // ended meanwhile, or somebody else's
      }
    })
    .sort((a, b) => a - b)
    .at(-1)!

test.each(['GDK_DPI_SCALE', 'GDK_SCALE'])('a desktop enlarged by %s cuts nothing off a picture', async (name) => {
  const whole = await ink(await draw(card('flowchart LR\n  A[Начало] --> B[Результат]')))
  const large = await App.start({ env: { [name]: '2' } })
  try {
    const picture = await large.invoke<Picture>('render_thumbnail', {
      bundle: card('flowchart LR\n  A[Начало] --> B[Результат]'),
      cover: false,
    })
    expect(await ink(picture)).toBeCloseTo(whole, 2)
  } finally {
    await large.close()
  }
})

test('a card that never ends being drawn costs only its own picture', async () => {
  const simple = card('pie\n  "a": 1')
  const before = await draw(simple)
  process.kill(drawingProcess(), 'SIGSTOP')
  await expect(draw(simple)).rejects.toBe(refused)
  expect(await draw(simple)).toEqual(before)
}, 60_000)

test('a new cover and the cards of a renamed tag get their pictures at once', async () => {
  await makeSmallDeck(app)
  await app.restart()
  await app.click('text=Испанский')
  await app.click('text=Действия карточки «Привет»')
  await app.click('text=Сделать обложкой')
  const current = () =>
    app.sql(
      `SELECT t.kind FROM local_thumbnails t JOIN local_cards c ON c.id=t.card_id AND c.local_revision=t.local_revision
        WHERE c.title='Привет' ORDER BY t.kind`,
    )
  await expect.poll(current, { timeout: 15_000 }).toEqual(['card', 'deck'])
  await app.click('text=Действия тега a1')
  await app.click('text=Переименовать')
  await app.type('[role=dialog] input', ' новый')
  await app.click('text=Сохранить')
  await app.find('text=a1 новый')
  await expect.poll(current, { timeout: 15_000 }).toEqual(['card', 'deck'])
  await app.find('[aria-label="Миниатюра карточки «Привет»"]')
})
