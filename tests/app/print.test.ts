import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { inflateSync } from 'node:zlib'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { App } from './driver'
import { addCard, makeDeck } from './material'

let app: App
afterEach(() => app.close())

async function openSheets({ cards = 3, paper = 'Горизонтальная', perSheet = 2 } = {}) {
  await makeDeck(app, cards)
  await app.restart()
  await app.click('text=Столицы Европы')
  await app.find('text=Добавить карточку')
  await app.click('[aria-label="Действия: Столицы Европы"]')
  await app.click('text=Печать / PDF')
  await app.click(`text=${paper}`)
  await app.click(`text=${perSheet}`)
  await app.click('text=Открыть страницу печати')
  await app.find('.deck-print-card')
}

test('a deck is laid out on sheets and handed to the print dialog', async () => {
  app = await App.start()
  await openSheets()
  const sheets = () =>
    app.eval(() => [...document.querySelectorAll('.deck-print-sheet')].map((sheet) => sheet.childElementCount))
  const shown = await app.eval(() => ({
    summary: document.querySelector('.deck-print-page__title p')?.textContent,
    fits: [...document.querySelectorAll('.deck-print-sheet')].every((sheet) => sheet.scrollWidth <= sheet.clientWidth),
  }))
  expect(shown).toEqual({ summary: '3 карточки, 2 карточки на лист', fits: true })
  expect(await sheets()).toEqual([2, 1])

  await app.click('text=Печать / PDF')
  expect(await app.asked()).toEqual([{ print: 'a4', landscape: true }])

  // The printer must not find the pages half drawn because the library changed while the dialog was open.
  await addCard(app, 3)
  await app.eval(() => void window.dispatchEvent(new CustomEvent('native:desktop-card-window-change')))
  await new Promise((done) => setTimeout(done, 500))
  expect(await sheets()).toEqual([2, 1])
  app.answer('ok')
  await app.find('button:not(:disabled).btn-primary')
  await expect.poll(sheets).toEqual([2, 2])

  // Whoever closes the window at once still gets everything printed.
  await app.click('text=Печать / PDF')
  await app.asked(2)
  await app.closeWindow()
  await new Promise((done) => setTimeout(done, 1000))
  expect(app.pid).toBeTruthy()
  app.answer('ok')
  await app.ended()
})

/** How many pages a PDF has, and how many of them have a text. */
function pagesOf(file: string) {
  const bytes = readFileSync(file)
  const written = bytes.toString('latin1')
  const streams = [...written.matchAll(/FlateDecode[^]*?stream\r?\n/g)].map(({ 0: head, index }) =>
    inflateSync(bytes.subarray(index + head.length), { finishFlush: 2 }).toString('latin1'),
  )
  return {
    all: [written, ...streams].join().match(/\/Type \/Page\b/g)?.length,
    withText: streams.filter((page) => / Tf\n[^]* Tj/.test(page)).length,
  }
}

test.each([
  { paper: 'Горизонтальная', cards: 1, perSheet: 1, sheets: 1 },
  { paper: 'Горизонтальная', cards: 3, perSheet: 2, sheets: 2 },
  { paper: 'Вертикальная', cards: 1, perSheet: 1, sheets: 1 },
  { paper: 'Вертикальная', cards: 3, perSheet: 1, sheets: 3 },
])(
  'the system dialog prints a page for each sheet, with what is on it: $paper, $cards',
  async ({ sheets, ...chosen }) => {
    const folder = mkdtempSync(join(tmpdir(), 'sorvela-printed-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    writeFileSync(join(folder, 'user-dirs.dirs'), `XDG_DOCUMENTS_DIR="${folder}"\n`)
    app = await App.start({ env: { SORVELA_ANSWERS: '', XDG_CONFIG_HOME: folder } })
    await openSheets(chosen)
    await app.click('text=Печать / PDF')

    const xdotool = (...words: (string | number)[]) =>
      execFileSync('xdotool', words.map(String), { env: app.env, encoding: 'utf8' })
    const dialog = xdotool('search', '--sync', '--onlyvisible', '--name', '^Print$').trim().split('\n')[0]!
    const press = () => {
      const place = xdotool('getwindowgeometry', '--shell', dialog)
      const [x, y, width, height] = ['X', 'Y', 'WIDTH', 'HEIGHT'].map((name) =>
        Number(place.split(`${name}=`)[1]!.match(/\d+/)),
      )
      xdotool('mousemove', x! + 80, y! + 86, 'click', 1, 'sleep', 0.3) // the only printer: a file
      xdotool('mousemove', x! + width! - 50, y! + height! - 28, 'click', 1)
    }
    // The dialog finds its printers a moment after it has opened.
    const pages = () => {
      if (!existsSync(join(folder, 'output.pdf'))) press()
      return pagesOf(join(folder, 'output.pdf'))
    }
    await expect.poll(pages, { timeout: 15_000, interval: 1000 }).toEqual({ all: sheets, withText: sheets })
  },
)
