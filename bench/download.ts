import { createHash, randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { startServer } from '../tests/server/server.mjs'
import { App } from '../tests/app/driver'
import type { Figure } from './figures'

const cards = 1_000
const imageBytes = 100_000

const id = (kind: string, number: number) => `01JGZ6W2K3M4N5P6${kind}${String(number).padStart(9, '0')}`
const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms))

function cardWithImage(number: number) {
  const bytes = Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), randomBytes(imageBytes)])
  const bytesHash = createHash('sha256').update(bytes).digest('hex')
  const about = { handle: 'a', assetId: id('A', number), mimeType: 'image/png', byteCount: bytes.length, bytesHash }
  const html = `<p>Правило номер ${number} объясняют на примере.</p>`
  const style = { color: 'ink', fontSize: 'medium' }
  const node = { id: 'text', type: 'text', x: 2, y: 2, w: 40, h: 20, z: 1, style, content: { format: 'html', html } }
  return {
    ...{ id: id('C', number), title: `Карточка ${number}`, description: '' },
    document: { schemaVersion: 2, card: { orientation: 'landscape' }, nodes: [node] },
    assetRefs: [{ ...about, base64: bytes.toString('base64') }],
  }
}

declare const sorvela: { invoke<T>(command: string, args: object): Promise<T> }

/** Fetches the deck's images, whose bytes the application hashes on their way, and keeps nothing. */
async function fetchOnly(identity: string[], deck: string, images: string[]) {
  const send = <T>(request: object) => sorvela.invoke<T>('sync_http', { identity, request })
  const begun = performance.now()
  for (const image of images) {
    const permit = await send<{ expires: number; signature: string }>({ type: 'download', id: image, deck })
    await send({ type: 'download_bytes', id: image, deck, expires: permit.expires, signature: permit.signature })
  }
  Object.assign(window, { bench: performance.now() - begun })
}

/** The most memory that the application's own process ever had, in MB. */
const peak = (app: App) => Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${app.pid}/status`, 'utf8'))![1]) / 1024

/** A deck with many images, from the first request to the moment it can be used, against its images merely fetched. */
export default async (): Promise<Figure[]> => {
  const server = await startServer()
  server.do.set!({ downloadQuota: 2 ** 31 })
  const deck = id('D', 1)
  const contents = Array.from({ length: cards }, (_, number) => cardWithImage(number))
  await server.do.catalogDeck!({ id: deck, title: 'Правила', cards: contents })
  const app = await App.start({ server })
  try {
    const before = peak(app)
    const login = { email: 'anna@example.org', password: 'secret' }
    const { profile } = await app.invoke<{ profile: Record<string, string> }>('session_login', login)
    await app.eval(() => void window.dispatchEvent(new Event('online')))
    const snapshot = `/sync/downloads/${deck}/snapshot`
    while (!server.requests.some(({ path }) => path.endsWith(snapshot))) await sleep(5)
    const begun = performance.now()
    // Looking at the database holds up the server, which is a part of this process: not before the last question.
    const verifications = () => server.requests.filter(({ path }) => path.endsWith('/verify')).length
    while (verifications() < 2) await sleep(5)
    const state = () => app.sql(`SELECT state FROM local_deck_downloads WHERE deck_id='${deck}'`)[0]
    while (state() !== 'ready') await sleep(20)
    const ms = performance.now() - begun
    const memory = peak(app) - before
    await app.find('text=Библиотека синхронизирована')

    const identity = [profile.user_id!, profile.workspace_id!, profile.device_id!]
    const images = contents.map(({ assetRefs: [image] }) => image!.assetId)
    const begin = new Function(`void (${fetchOnly})(...arguments)`) as (...work: unknown[]) => void
    await app.eval(begin, identity, deck, images)
    let plain: number | undefined
    while (!(plain = await app.eval(() => (window as { bench?: number }).bench))) await sleep(100)
    return [
      { name: 'download', value: ms / plain, aim: 1.7, note: `${ms.toFixed()} ms against ${plain.toFixed()} ms` },
      {
        name: 'download memory (MB)',
        value: memory,
        aim: 50,
        note: 'more than before signing in, for 100 MB of images',
      },
    ]
  } finally {
    await app.close()
    server.close()
  }
}
