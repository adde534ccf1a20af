import { createHash, randomBytes } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { newId } from '../server/account/ids.mjs'
import { startServer, type Fault, type Server } from '../server/server.mjs'
import { App } from './driver'

const deckId = '01JGZ6W2K3M4N5P6D000000071'
const cardId = (number: number) => `01JGZ6W2K3M4N5P6C00000007${number}`
const account = 'anna@example.org'

let server: Server
let app: App
beforeEach(async () => {
  server = await startServer()
  app = await App.start({ server })
})
afterEach(async () => {
  await app.close()
  server.close()
})

const noise = () => Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), randomBytes(20_000)])
function picture(content = noise()) {
  const bytesHash = createHash('sha256').update(content).digest('hex')
  const about = { handle: 'a', assetId: newId(), mimeType: 'image/png' }
  return { ...about, bytesHash, byteCount: content.length, base64: content.toString('base64') }
}
const text = (html: string) => ({
  ...{ id: 'text', type: 'text', x: 2, y: 2, w: 40, h: 20, z: 1, style: { color: 'ink', fontSize: 'medium' } },
  content: { format: 'html', html },
})
const card = (number: number, title: string) => ({
  ...{ id: cardId(number), title, description: '' },
  document: { schemaVersion: 2, card: { orientation: 'landscape' }, nodes: [text(`<p>${title} — планета</p>`)] },
  assets: number === 1 ? [{ id: 'a', name: 'Снимок', mimeType: 'image/png' }] : [],
})
function withImage(plain: ReturnType<typeof card>) {
  const image = { id: 'image', type: 'image', x: 45, y: 2, w: 20, h: 20, z: 1, assetId: 'a', fit: 'contain' }
  const nodes = [...plain.document.nodes, { ...image, style: { radius: 0, opacity: 1 } }]
  return { ...plain, document: { ...plain.document, nodes } }
}
let pictured: ReturnType<typeof picture>
async function offerDeck() {
  pictured = picture()
  await server.do.catalogDeck!({
    ...{ id: deckId, title: 'Планеты' },
    cards: [{ ...card(1, 'Марс'), assetRefs: [pictured] }, card(2, 'Венера')],
  })
}
/** Its author gives the first card another title and picture. */
function changeDeck(title: string) {
  pictured = picture()
  const empty = { assets: [], recallItems: [], quizzes: [], links: [], meta: { tags: [] } }
  const payload = { bundle: { ...empty, ...card(1, title), deckId }, assetRefs: [pictured] }
  return server.do.catalogChange!('card', cardId(1), 'update', payload)
}

/** Looks for the server at once. */
const look = () => app.eval(() => void window.dispatchEvent(new Event('online')))
async function signIn() {
  await app.invoke('session_login', { email: account, password: 'secret' })
  await look()
}
const synchronise = () =>
  app.until(() => {
    const button = document.querySelector<HTMLButtonElement>('.desktop-library-sync .btn:enabled')
    button?.click()
    return button !== null
  })
/** As after two minutes in another window. */
const comeBack = () =>
  app.eval(() => {
    const now = Date.now
    Date.now = () => now() + 120_000
    window.dispatchEvent(new Event('focus'))
  })
const disconnect = async () => {
  server.faults.push({ match: '*', times: 0, drop: 'before' })
  await look()
}

const tile = 'article:has([aria-label="Действия: Планеты"])'
const says = (text: string) =>
  app.until((tile, text) => document.querySelector(tile)?.textContent?.includes(text), tile, text)
async function choose(action: string) {
  await app.click('[aria-label="Действия: Планеты"]')
  await app.click(`text=${action}`)
}

const state = () => app.sql(`SELECT state||thumbnails_complete FROM local_deck_downloads WHERE deck_id='${deckId}'`)[0]
const isHere = () => expect.poll(state, { timeout: 30_000 }).toBe('ready1')
const cards = () => app.sql(`SELECT title FROM local_cards WHERE deck_id='${deckId}' ORDER BY id`).join()
const hasPicture = () => existsSync(join(app.profile, 'assets-v1', pictured.bytesHash))

test('a deck of the catalog is studied without a connection, leaves the device and comes back', async () => {
  await offerDeck()
  await signIn()
  await isHere()
  expect(hasPicture()).toBe(true)
  await app.find('text=Библиотека синхронизирована')

  // The connection ends in the middle of an update.
  await changeDeck('Сатурн')
  server.faults.push({ match: 'POST /sync/downloads/*/thumbnails', times: 0, drop: 'before' })
  await synchronise()
  await expect.poll(cards).toBe('Сатурн,Венера')
  await disconnect()
  await app.restart()
  await app.click('text=Планеты')
  await app.find('[aria-label="Миниатюра карточки «Сатурн»"] img')
  await app.click('text=Учить')
  await app.find('text=Сатурн — планета')
  await app.click('text=выйти из режима обучения')
  await app.click('text=Выйти')
  server.faults.length = 0
  await look()

  await app.click('text=Библиотека')
  await choose('Удалить с устройства')
  await app.click('.global-confirm .btn-danger, .global-confirm .btn-primary')
  await says('Только онлайн')
  expect([cards(), hasPicture()]).toEqual(['', false])
  await choose('Скачать на устройство')
  await isHere()
  expect([cards(), hasPicture()]).toEqual(['Сатурн,Венера', true])
})

test('images come side by side, also when the access token ends meanwhile', async () => {
  const images = 'GET /sync/assets/*/bytes*'
  server.faults.push({ match: images, delay: 3000 }, { match: images, answer: { status: 401 } })
  const title = (number: number) => `Планета ${number}`
  const cards = [1, 2, 3].map((number) => ({ ...card(number, title(number)), assetRefs: [picture()] }))
  await server.do.catalogDeck!({ id: deckId, title: 'Планеты', cards })
  await signIn()
  const asked = () => server.requests.filter(({ path }) => path.includes('/bytes')).length
  await expect.poll(asked, { timeout: 10_000 }).toBeGreaterThan(0)
  await expect.poll(asked, { timeout: 2000 }).toBe(4)
  await isHere()
  expect(server.requests.filter(({ path }) => path.endsWith('/refresh')).length).toBeGreaterThan(0)
})

const answering = (body: unknown) => ({ answer: { status: 200, body } })
/** One byte of it is wrong. */
function damaged() {
  const bytes = Buffer.from(pictured.base64, 'base64')
  bytes[bytes.length - 1]! ^= 1
  return answering({ ...pictured, base64: bytes.toString('base64') })
}
test.for<[string, () => Partial<Fault>]>([
  ['is lost', () => ({ answer: { status: 404 } })],
  ['fails', () => ({ answer: { status: 500 } })],
  ['is garbage', () => answering(null)],
  ['is empty', () => answering({ ...pictured, base64: '' })],
  ['is damaged', damaged],
  ['always breaks off', () => ({ cut: 100 })],
])('an image that %s keeps nothing else from the device, and comes when it is found', async ([, trouble]) => {
  server.do.set!({ renderThumbnails: true }) // else nothing is drawn here
  pictured = picture(readFileSync('config/icons/sorvela-192.png'))
  server.faults.push({ match: 'GET /sync/assets/*/bytes*', times: 0, ...trouble() })
  const mars = withImage(card(1, 'Марс'))
  await server.do.catalogDeck!({
    ...{ id: deckId, title: 'Планеты' },
    cards: [{ ...mars, assetRefs: [pictured] }, card(2, 'Венера')],
  })
  await signIn()
  await isHere()
  await app.find('text=Сервер не отдал часть изображений')
  await app.click('text=Планеты')
  const small = '[aria-label="Миниатюра карточки «Марс»"] img'
  await app.find(small)
  const shown = () => app.eval((small) => document.querySelector<HTMLImageElement>(small)?.src, small)
  const without = await shown()

  server.faults.length = 0
  await comeBack()
  await expect.poll(hasPicture, { timeout: 30_000 }).toBe(true)
  await app.until(
    (small, without) => ![undefined, without].includes(document.querySelector<HTMLImageElement>(small)?.src),
    small,
    without,
  )
  await app.click('text=Библиотека')
  await app.find('text=Библиотека синхронизирована')
})

test.for<[string, Partial<Fault>]>([
  ['the connection breaks', { drop: 'before' }],
  ['the server asks to wait', { answer: { status: 429 } }],
  ['its image takes long', { delay: 6000 }],
])('an own card opens though %s, and shows its image as soon as it can', async ([, trouble]) => {
  pictured = picture(readFileSync('config/icons/sorvela-192.png'))
  const [deck, id] = [newId(), cardId(1)]
  const own = (kind: string, id: string, payload: object) => server.do.change!(account, kind, id, 'create', payload)
  await own('deck', deck, { deckKind: 'deck', lineId: deck, title: 'Планеты' })
  const { document, assets } = withImage(card(1, 'Марс'))
  const empty = { recallItems: [], quizzes: [], links: [], meta: { tags: [] } }
  const bundle = { ...empty, id, deckId: deck, title: 'Марс', document, assets }
  await own('card', id, { bundle, assetRefs: [pictured] })

  server.faults.push({ match: 'GET /sync/assets/*', times: 0, ...trouble })
  await signIn()
  await app.click('text=Планеты')
  await app.click('text=Марс')
  await app.find('text=Марс — планета')
  if (trouble.answer) return // for a whole minute
  if (trouble.drop) server.faults.length = 0
  await app.find('.workspace-node img')
})

test('a kill at any step leaves the deck as it was, and the next start brings the new one', async () => {
  await offerDeck()
  await signIn()
  await isHere()
  const steps = [
    ['POST /sync/downloads/*/snapshot', 0],
    ['GET /sync/assets/*/bytes*', 0],
    ['POST /sync/downloads/*/verify', 1],
    ['POST /sync/downloads/*/thumbnails', 0],
    ['POST /sync/downloads/*/verify', 2],
  ] as const
  let known = 'Марс'
  for (const [match, skip] of steps) {
    const title = `${match} ${skip}`
    await changeDeck(title)
    const fault = { match, skip, delay: 60_000 }
    server.faults.push(fault)
    await synchronise()
    await expect.poll(() => server.faults, { timeout: 20_000 }).toEqual([])
    await app.kill()
    expect([`${known},Венера`, `${title},Венера`]).toContain(cards())
    expect(app.sql('PRAGMA foreign_key_check')).toEqual([])

    await app.restart()
    await expect.poll(cards, { timeout: 30_000 }).toBe(`${title},Венера`)
    await isHere()
    expect(hasPicture()).toBe(true)
    known = title
  }
}, 180_000)

test('an image that was damaged on the disk comes anew after the next start', async () => {
  await offerDeck()
  await signIn()
  await isHere()
  await app.find('text=Библиотека синхронизирована')
  const file = join(app.profile, 'assets-v1', pictured.bytesHash)
  const whole = readFileSync(file)
  writeFileSync(file, Buffer.concat([whole.subarray(0, -1), Buffer.from('?')]))
  await app.restart()
  await expect.poll(() => readFileSync(file).equals(whole), { timeout: 30_000 }).toBe(true)
  await isHere()
})

test('a deck that can not be kept says why, and comes when it can', async () => {
  server.do.set!({ downloadQuota: 10_000 })
  await offerDeck()
  await signIn()
  await says('Достигнут лимит загрузок')
  server.do.set!({ downloadQuota: 1_000_000 })
  await app.restart()
  await synchronise()
  await isHere()

  server.do.withdraw!(account, deckId)
  await synchronise()
  await expect.poll(cards).toBe('')
  server.do.restore!(account, deckId)
  await synchronise()
  await isHere()
  expect(cards()).toBe('Марс,Венера')
})
