// Draws the pictures and thumbnails of the built-in deck with the application's own page and web engine:
//
//   scripts/onboarding                 the changed pictures and thumbnails, to be committed with what they show
//   scripts/onboarding FOLDER [KEY…]   only the cards, at full size, as PNG files to look at
//
// Needs dist/ and build/sorvela_driven. Fails when the text of a card doesn't fit its place.
import { execFileSync } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { runnerImport } from 'vite'
import { cards, pictures, sources } from './deck.mjs'

const here = (name) => fileURLToPath(new URL(name, import.meta.url))
const [folder, ...keys] = process.argv.slice(2)
const temporary = mkdtempSync(join(tmpdir(), 'sorvela-deck-'))

/** Pictures are stored at twice the size that cards show them in. */
const pictureScale = 2

async function openPage() {
  const { App } = (await runnerImport(here('../../tests/app/driver.ts'), { configFile: false, logLevel: 'error' }))
    .module
  const app = await App.start({ display: { width: 2800, height: 1900 } })
  await app.resize(2800, 1900)
  await showPage(app)
  return app
}

async function showPage(app) {
  await app.eval(() => void setTimeout(() => location.replace('/thumbnail.html')))
  await app.until(() => location.pathname === '/thumbnail.html' && document.readyState === 'complete')
  await app.eval(painted)
  await app.screenshot(join(temporary, 'screen.png')) // the first one may still show the page before
}

function webp(target, width, height, options) {
  const source = join(temporary, 'screen.png')
  execFileSync('cwebp', ['-quiet', '-crop', '0', '0', `${width}`, `${height}`, ...options, source, '-o', target])
}

async function drawPicture(app, name) {
  const svg = readFileSync(here(`pictures/${name}.svg`), 'utf8')
  const size = await app.eval(
    (source, scale) => {
      const host = document.createElement('div')
      host.setAttribute('id', 'picture')
      host.innerHTML = source
      const drawn = host.querySelector('svg')
      const size = { width: drawn.viewBox.baseVal.width * scale, height: drawn.viewBox.baseVal.height * scale }
      drawn.setAttribute('width', size.width)
      drawn.setAttribute('height', size.height)
      drawn.style.display = 'block'
      document.querySelector('#picture')?.remove()
      document.body.prepend(host)
      return size
    },
    svg,
    pictureScale,
  )
  await app.eval(painted)
  await app.screenshot(join(temporary, 'screen.png'))
  webp(here(`images/${name}.webp`), size.width, size.height, ['-lossless', '-m', '6', '-q', '100'])
}

/** Waits in the page: a font is only asked for when something that needs it is laid out. */
async function painted() {
  const pause = () => new Promise((done) => setTimeout(done, 120))
  do await pause()
  while (document.fonts.status !== 'loaded')
  // The first frame of a new page can take its time.
  for (let frame = 0; frame < 3; ++frame) await new Promise(requestAnimationFrame)
  await pause()
}

/** What the page draws: the archive's card with its images at hand. */
function bundleOf(card) {
  const nodes = card.document.nodes.map(({ assetKey, ...node }) => (assetKey ? { ...node, assetId: assetKey } : node))
  const assets = card.document.nodes.flatMap(({ assetKey }) =>
    assetKey
      ? [{ id: assetKey, url: `data:image/webp;base64,${readFileSync(here(`images/${assetKey}.webp`), 'base64')}` }]
      : [],
  )
  return { ...card, id: card.key, document: { ...card.document, nodes }, assets, links: [], meta: {} }
}

async function drawCard(app, card) {
  const { width, height } = card.document.card
  await app.eval(
    async (bundle, width, height) => {
      const job = { token: bundle.key, bundle, width, height, cover: false }
      window.dispatchEvent(new CustomEvent('sorvela-thumbnail', { detail: job }))
      const end = Date.now() + 12_000
      const ready = () => {
        const main = document.querySelector('main')
        return (
          main?.querySelector(`[data-card-node-id]`) &&
          !main.querySelector('[data-generated-content-render-state="pending"]') &&
          [...main.querySelectorAll('img')].every((image) => image.complete)
        )
      }
      do await new Promise((done) => setTimeout(done, 250))
      while (!ready() && Date.now() < end)
    },
    bundleOf(card),
    width,
    height,
  )
  await app.eval(painted)
  const problems = await app.eval(() =>
    [
      ...document.querySelectorAll(
        '[data-text-overflow="true"], [data-table-cell-overflow="true"], [data-code-overflow="true"], [data-generated-content-render-state="error"]',
      ),
    ].map((part) => part.textContent.trim().slice(0, 60)),
  )
  await app.screenshot(join(temporary, 'screen.png'))
  return problems.map((problem) => `${card.key}: no room for "${problem}…"`)
}

const drawn = existsSync(here('drawn.json')) ? JSON.parse(readFileSync(here('drawn.json'), 'utf8')) : {}
const app = await openPage()
const problems = []
try {
  for (const name of pictures) {
    if (drawn[name] === sources.picture(name)) continue
    await drawPicture(app, name)
    drawn[name] = sources.picture(name)
  }
  await app.eval(() => void document.querySelector('#picture')?.remove())
  await app.resize(1340, 900)
  if (folder) mkdirSync(folder, { recursive: true })
  for (const card of cards) {
    const { key, document, isCoverCard } = card
    const wanted = folder ? !keys.length || keys.some((each) => key.endsWith(each)) : drawn[key] !== sources.card(card)
    if (!wanted) continue
    const found = await drawCard(app, card)
    problems.push(...found)
    if (folder) {
      copyFileSync(join(temporary, 'screen.png'), join(folder, `${key}.png`))
      continue
    }
    const { width, height } = document.card
    const quality = ['-q', '88', '-m', '6', '-sharp_yuv']
    webp(here(`thumbnails/${key}.webp`), width, height, ['-resize', '200', '134', ...quality])
    if (isCoverCard) webp(here('thumbnails/cover.webp'), width, height, ['-resize', '894', '600', ...quality])
    if (!found.length) drawn[key] = sources.card(card)
  }
} finally {
  await app.close()
  rmSync(temporary, { recursive: true })
}
writeFileSync(here('drawn.json'), JSON.stringify(drawn, null, 2) + '\n')
if (problems.length) {
  console.error(problems.join('\n'))
  process.exitCode = 1
}
