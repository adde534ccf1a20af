import { startServer } from '../tests/server/server.mjs'
import { App } from '../tests/app/driver'
import type { Figure } from './figures'

const account = 'anna@example.org'
const decks = 200
const cards = 10_000
const edits = 1_000

const id = (kind: string, number: number) => `01JGZ6W2K3M4N5P6${kind}${String(number).padStart(9, '0')}`

function bundle(number: number) {
  const html = `<p>Правило номер ${number} объясняют на примере, и пример повторяют трижды.</p>`.repeat(6)
  const content = { format: 'html', html }
  const node = { id: 'text', type: 'text', x: 2, y: 2, w: 40, h: 20, z: 1, content, style: { color: 'ink' } }
  const card = { orientation: 'landscape', width: 1340, height: 900, background: { color: 'white' } }
  return {
    ...{
      id: id('C', number),
      deckId: id('D', number % decks),
      title: `Карточка ${number}`,
      meta: { tags: ['правила'] },
    },
    document: { schemaVersion: 2, card, grid: { columns: 67, rowHeight: 20, gap: 0 }, nodes: [node] },
    ...{ assets: [], recallItems: [], quizzes: [] },
  }
}

type Identity = (string | undefined)[]
declare const sorvela: { invoke<T>(command: string, args: object): Promise<T> }

/** How many milliseconds something takes in the page. It may take longer than the driver waits for an answer. */
async function timed<Args extends unknown[]>(app: App, work: (...args: Args) => Promise<void>, ...args: Args) {
  const start = new Function(`const begun = performance.now()
    window.bench = undefined
    void (${work})(...arguments).then(
      () => (window.bench = performance.now() - begun),
      (error) => (window.bench = JSON.stringify(error.message ?? error)))`) as (...args: Args) => void
  await app.eval(start, ...args)
  for (;;) {
    const answer = await app.eval(() => (window as unknown as { bench?: number | string }).bench)
    if (typeof answer === 'string') throw new Error(answer)
    if (answer) return answer
    await new Promise((done) => setTimeout(done, 200))
  }
}

/* ---- In the page ---- */

/** Reads the whole library as the first synchronisation does, and keeps the pages as they are. */
async function writeDownLibrary(identity: Identity, draft: string) {
  type Page = { snapshotToken: string; offset: number; hasMore: boolean }
  let page: Partial<Page> = {}
  do {
    const request = {
      type: 'bootstrap',
      generation_only: false,
      snapshot_token: page.snapshotToken,
      offset: page.offset,
    }
    page = await sorvela.invoke<Page>('sync_http', { identity, request })
    const document = { bundle: { id: draft }, localRevision: 0, page }
    await sorvela.invoke('local_library', {
      identity,
      command: { type: 'save_draft', id: draft, creating: false, document },
    })
  } while (page.hasMore)
}

/** Sends operations that the server has already, and keeps its receipts as they are. */
async function writeDownReceipts(identity: Identity, draft: string, operations: object[]) {
  for (const operation of operations) {
    const receipt = await sorvela.invoke('sync_http', { identity, request: { type: 'push', ...operation } })
    const document = { bundle: { id: draft }, localRevision: 0, operation, receipt }
    await sorvela.invoke('local_library', {
      identity,
      command: { type: 'save_draft', id: draft, creating: false, document },
    })
  }
}

async function change(identity: Identity, bundles: { id: string }[]) {
  for (const bundle of bundles) {
    const card = { kind: 'card', action: 'update', id: bundle.id, uploads: {}, bundle }
    const { localRevision } = await sorvela.invoke<{ localRevision: number }>('local_library', {
      ...{ identity, command: { type: 'card', id: bundle.id } },
    })
    const command = {
      type: 'mutate',
      operation: crypto.randomUUID(),
      change: { ...card, expectedLocalRevision: localRevision },
    }
    await sorvela.invoke('local_library', { identity, command })
  }
}

/** From a connection or a click until both sides have each other's edits. */
async function synchronise() {
  const moment = () => new Promise((done) => setTimeout(done, 10))
  const panel = () => document.querySelector('.desktop-library-sync__texts p')?.textContent ?? ''
  if (panel().includes('Подключаем')) window.dispatchEvent(new Event('online'))
  else document.querySelector<HTMLButtonElement>('.desktop-library-sync .btn')!.click()
  await moment()
  while (/Подключаем|Синхронизируем|Отправляем|Получаем|Обновляем/.test(panel())) await moment()
  if (!panel().includes('Библиотека синхронизирована')) throw new Error(panel())
}

/**
 * A device that meets a large library, and one that comes back with a day's edits, against the same requests whose
 * answers are only written down.
 */
export default async (): Promise<Figure[]> => {
  // Without a catalog nothing is kept for reading offline, which has a benchmark of its own.
  const catalog = { data: [], downloadable: [], denied: [], position: 0, nextCursor: null, offset: 0 }
  const server = await startServer({ 'GET /sync/library': () => ({ body: catalog }) })
  for (let number = 0; number < decks; ++number) {
    const deck = { deckKind: 'deck', lineId: id('M', number), title: `Колода ${number}` }
    await server.do.change!(account, 'deck', id('D', number), 'create', deck)
  }
  for (let number = 0; number < cards; ++number) {
    const card = bundle(number)
    await server.do.change!(account, 'card', card.id, 'create', { deckId: card.deckId, bundle: card, assetRefs: [] })
  }
  const app = await App.start({ server })
  try {
    const login = { email: account, password: 'secret' }
    const { profile } = await app.invoke<{ profile: Record<string, string> }>('session_login', login)
    const identity = [profile.user_id, profile.workspace_id, profile.device_id]
    const draft = id('F', 0)

    // Drafts, which stand in for a plain store, open with the first look at the library.
    await app.invoke('local_library', { identity, command: { type: 'read_draft', id: draft, creating: false } })
    await app.find('.desktop-library-sync')
    // It begins by itself: whatever ran before would hide some of it.
    const first = await timed(app, synchronise)
    // Pictures that are still to be drawn would keep the application busy beside what is measured.
    await app.kill()
    app.sql(`INSERT OR REPLACE INTO local_thumbnails
      SELECT scope,'card',id,id,local_revision,printf('%064d',0),'image/png',1,360,242 FROM local_cards`)
    await app.restart()
    await app.find('text=Подробнее о синхронизации')
    const plainFirst = await timed(app, writeDownLibrary, identity, draft)

    const changed = Array.from({ length: edits }, (_, number) => ({ ...bundle(number), title: `Правка ${number}` }))
    await timed(app, change, identity, changed)
    const before = server.requests.length
    const push = await timed(app, synchronise)
    const sent = server.requests.slice(before).filter(({ path }) => path === '/sync/push')
    if (sent.length < edits) throw new Error(`only ${sent.length} edits were sent`)
    const plainPush = await timed(
      app,
      writeDownReceipts,
      identity,
      draft,
      sent.map(({ body }) => body as object),
    )

    const figure = (name: string, ms: number, plain: number, aim: number): Figure => ({
      ...{ name, value: ms / plain, aim, note: `${ms.toFixed()} ms against ${plain.toFixed()} ms` },
    })
    return [figure('sync-first', first, plainFirst, 3), figure('sync-push', push, plainPush, 2)]
  } finally {
    await app.close()
    server.close()
  }
}
