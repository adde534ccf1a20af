import { beforeEach, expect, it } from 'vitest'
import type { CatalogDeck, CatalogPage } from './catalog'
import type { SyncExchange } from './exchange'
import { LearningImport } from './learningImport'
import type { Send } from '@/native/requests'
import { SyncRunner, type Downloads } from './runner'
import { ServerGate } from './serverGate'

let online: boolean
let now: number
let log: string[]
/** What the server answers in its turn; afterwards it only says "ok". */
let answers: (() => unknown)[]

beforeEach(() => {
  online = true
  now = 0
  log = []
  answers = []
})

const refuse = (code: string) => () => {
  throw { code, message: code }
}
const page = (more: Partial<CatalogPage> = {}): CatalogPage => ({
  ...{ data: [], downloadable: [], denied: [], position: 1, nextCursor: null, offset: 0 },
  ...more,
})

/** A synchronisation whose every stage sends one request. */
function start(catalog: Partial<Downloads> = {}) {
  const remote = async () => (answers.shift() ?? (() => 'ok'))()
  const gate = new ServerGate({ remote: remote as Send, isActive: () => true, isOnline: () => online, now: () => now })
  const exchange = {
    requireSnapshot: async () => void log.push('require snapshot'),
    run: () =>
      gate.request({ type: 'pull' }).then(
        () => ({ phase: 'ready' }),
        (error) => ({ phase: 'error', error }),
      ),
  }
  const downloads: Downloads = {
    library: async () => page(),
    access: async () => ({ denied: [], position: 1 }),
    known: async () => [],
    deny: async () => {},
    replace: async () => {},
    retryFailed: async () => void log.push('retry'),
    run: async () => void (await gate.request({ type: 'download' })),
    ...catalog,
  }
  const runner = new SyncRunner({
    gate,
    exchange: exchange as unknown as SyncExchange,
    downloads,
    importLearning: async () => void (await gate.request({ type: 'learning_snapshot' })),
    onPhase: (phase, failure, stage) =>
      log.push(failure ? `${phase} in ${stage}: ${(failure as Error).message}` : phase),
  })
  return { runner, gate }
}

const quietPass = ['changes', 'catalog', 'downloads', 'learning', 'settled']

it('answers any number of requests during a pass with one more', async () => {
  const { runner } = start()
  const pass = runner.run()
  await Promise.resolve()
  await Promise.resolve()
  runner.run()
  runner.run(true)
  runner.run()
  await pass
  // The first pass has no list of materials to show yet.
  expect(log).toEqual([
    'catalog',
    ...quietPass.slice(1),
    'changes',
    'catalog',
    'downloads',
    'retry',
    ...quietPass.slice(3),
  ])
  log = []
  await runner.run(false, true)
  expect(log.slice(0, 2)).toEqual(['changes', 'require snapshot'])
})

it('leaves a server alone for a minute that asks to', async () => {
  const { runner, gate } = start()
  answers = [() => 'ok', refuse('http_429')]
  await runner.run()
  expect(log.at(-1)).toBe('error in downloads: http_429')

  now = 59_999
  runner.run()
  expect(log.at(-1)).toBe('error in changes: Сервер просит подождать перед повтором.')
  answers = [() => expect.unreachable()]
  await expect(gate.request({ type: 'pull' })).rejects.toMatchObject({ code: 'http_429' })

  now = 60_000
  answers = []
  log = []
  await runner.run()
  expect(log).toEqual(quietPass)
})

it('says nothing of a pass that lost its connection, and starts none without one', async () => {
  const { runner } = start()
  answers = [() => (online = false)]
  await runner.run()
  expect(runner.run()).toBeUndefined()
  expect(log).toEqual(['catalog'])
})

it('starts again for a request that came during a pass that failed', async () => {
  const { runner } = start()
  answers = [() => void runner.run(), refuse('unavailable')]
  await runner.run()
  expect(log.slice(3)).toEqual(['error in downloads: unavailable', ...quietPass])
})

it('reads the list of decks: pages, withdrawn ones, and those it no longer names', async () => {
  const asked: number[] = []
  const denied: string[][] = []
  let kept: [CatalogDeck[], string[]] | undefined
  const pages = [
    page({ data: [{ id: 'a', title: 'old' }], downloadable: ['a', 'b'], nextCursor: 'x', offset: 50 }),
    page({ data: [{ id: 'a', title: 'new' }, { id: 'b' }], denied: ['c'], offset: 52 }),
  ]
  const { runner } = start({
    library: async (cursor) => pages[cursor === 'x' ? 1 : 0]!,
    known: async () => ['a', 'c', ...Array.from({ length: 65 }, (_, index) => `gone ${index}`)],
    access: async (ids) => {
      asked.push(ids.length)
      return { denied: ids.includes('gone 0') ? ['b'] : [], position: 2 }
    },
    deny: async (ids) => void (ids.length && denied.push(ids)),
    replace: async (...list) => void (kept = list),
  })
  await runner.run()
  expect([asked, denied]).toEqual([
    [30, 30, 5],
    [['c'], ['b']],
  ])
  expect(kept).toEqual([[{ id: 'a', title: 'new' }], ['a']])

  pages[1]!.nextCursor = 'x'
  pages[1]!.offset = 50
  await runner.run()
  expect(log.at(-1)).toBe('error in catalog: Список колод вернул неверный курсор.')
})

/** The learning of decks A to N, twelve of which are named at a time. */
function learning(answer: (id: string, offset?: number) => unknown) {
  const waiting = new Set('ABCDEFGHIJKLMN')
  const staged: string[] = []
  const local = async ({ type, id, after, page }: any) => {
    if (type === 'pending_decks') return [...waiting].slice(0, 12)
    if (type === 'bootstrap_state') return id === 'B' ? { token: 'old', offset: 10 } : null
    if (type === 'reset_bootstrap') return void staged.push(`${id} reset`)
    staged.push(`${page.deckId} ${after}`)
    return !page.hasMore && waiting.delete(id)
  }
  const remote = async ({ id, offset }: any) => answer(id, offset)
  const changed = () => staged.push('told')
  return { run: () => new LearningImport(local as Send, remote as Send, changed).run(), staged }
}

it('brings the learning of all decks, however few are named at a time', async () => {
  const last = { snapshotToken: 't', offset: 15, hasMore: false }
  const { run, staged } = learning((id, offset) => {
    if (id === 'A') return refuse('http_403')()
    if (id === 'B' && offset === 10) return refuse('http_410')()
    return id === 'C' && !offset ? { ...last, offset: 10, hasMore: true } : last
  })
  await run()
  expect(staged.slice(0, 6)).toEqual(['A reset', 'B reset', 'B 0', 'C 0', 'C 10', 'D 0'])
  expect(staged.slice(-2)).toEqual(['N 0', 'told'])

  const broken = learning((id) => (id === 'B' ? refuse('http_410')() : last))
  await expect(broken.run()).rejects.toMatchObject({ code: 'http_410' })
  expect(broken.staged).toEqual(['A 0', 'B reset', 'told'])
})
