import { expect, it } from 'vitest'
import { SyncExchange, type ExchangeHost } from './exchange'
import { answering, failure, inTurn, type Answers } from './scriptedAnswers'

const synchronised = { cursor: 'c1', needsSnapshot: false, projections: { card: 1, deck: 1 }, pending: 0, conflicts: 0 }
const handshake = {
  protocolVersion: 1,
  generation: 'g1',
  capabilities: { localStudyImport: 1, localTestImport: 0 },
  projections: { card: 1, deck: 1 },
}
const change = { kind: 'card', projectionVersion: 1 }
const image = (assetId: string) => ({ assetId, bytesHash: `hash ${assetId}` })
const operation = (operationId: string, assetRefs?: object[]) => ({
  ...{ operationId, assetRefs, envelope: '{}', fingerprint: `f ${operationId}` },
})
/** A library and a server that have nothing new, apart from the given answers; `log` has what they were asked. */
function between(answers: Answers = {}, host: Partial<ExchangeHost> = {}) {
  const log: any[] = []
  const known: Answers = {
    state: synchronised,
    prepare: null,
    // The next edit comes with the answer to the last one.
    ack: ({ next }: any) => {
      const { prepare = null } = answers
      return typeof prepare === 'function' ? prepare(next) : prepare
    },
    snapshot_state: null,
    reset_snapshot: null,
    stage_snapshot: null,
    apply: synchronised,
    pending_assets: [],
    write_asset: null,
    record_run: synchronised,
    pull: { cursor: 'c2', hasMore: false, changes: [] },
    ...answers,
    bootstrap: (request: any) => {
      const answer = request.generation_only ? handshake : answers.bootstrap
      return typeof answer === 'function' ? answer(request) : answer
    },
  }
  const send = answering(known, (request) => log.push(request))
  const statuses: string[] = []
  const exchange = new SyncExchange({
    local: send,
    remote: send,
    isActive: () => true,
    onStatus: ({ phase }) => statuses.push(phase),
    now: () => 1_000_900,
    ...host,
  })
  const asked = (type: string) => log.filter((request) => request.type === type)
  return { exchange, log, asked, statuses, types: () => log.map(({ type }) => type).join(' ') }
}

it('needs a handful of requests when nothing is new', async () => {
  const { exchange, types, statuses } = between()
  expect(await exchange.run()).toMatchObject({ phase: 'ready', pending: 0 })
  expect(types()).toBe('state bootstrap prepare state pull apply pending_assets record_run')
  expect(statuses).toEqual(['syncing', 'ready'])
})

it('reads a new library page by page, goes on where an earlier reading ended, then sends again', async () => {
  const page = {
    protocolVersion: 1,
    snapshotToken: 't',
    cursor: 'c5',
    scope: ['card'],
    projections: { card: 1, deck: 1 },
  }
  const { exchange, asked, types } = between({
    state: { ...synchronised, needsSnapshot: true },
    snapshot_state: { token: 't', offset: 100, scope: { scoped: false, versions: { card: 1 } } },
    bootstrap: inTurn(
      { ...page, offset: 200, hasMore: true, changes: [change] },
      { ...page, offset: 250, changes: [] },
    ),
  })
  await exchange.run()
  expect(types()).toBe(
    'state bootstrap prepare state snapshot_state bootstrap stage_snapshot bootstrap stage_snapshot ' +
      'prepare pull apply pending_assets record_run',
  )
  expect(asked('bootstrap').slice(1)).toMatchObject([
    { snapshot_token: 't', offset: 100 },
    { snapshot_token: 't', offset: 200 },
  ])
  expect(asked('stage_snapshot')).toMatchObject([
    { offset: 100, after: 200, more: true, versions: { card: 1 }, scoped: false },
    { offset: 200, after: 250 },
  ])
  expect(asked('pull')[0].cursor).toBe('c5')
})

it('reads only the kinds of records that have a new form, and drops progress of another reading', async () => {
  const { exchange, asked } = between({
    state: { ...synchronised, projections: { deck: 1 } },
    snapshot_state: { token: 'old', offset: 100, scope: { scoped: false, versions: {} } },
    bootstrap: { protocolVersion: 1, cursor: 'c9', offset: 0, scope: ['card'], projections: { card: 1 }, changes: [] },
  })
  await exchange.run()
  expect(asked('reset_snapshot')).toHaveLength(1)
  expect(asked('bootstrap')[1]).toMatchObject({ snapshot_token: undefined, projection_scope: ['card'] })
  expect(asked('pull')[0].cursor).toBe('c1')
})

it('reads everything anew when the server or the library no longer knows the place', async () => {
  const { exchange, asked } = between({
    snapshot_state: inTurn({ token: 'gone', offset: 100, scope: { scoped: false, versions: {} } }, null),
    bootstrap: inTurn(failure('http_410'), {
      ...{ protocolVersion: 1, cursor: 'c7', offset: 0, scope: [], projections: {}, changes: [] },
    }),
    pull: inTurn(failure('http_410'), { cursor: 'c8', hasMore: false, changes: [] }),
    apply: inTurn({ needsSnapshot: true }, synchronised),
  })
  expect(await exchange.run()).toMatchObject({ phase: 'ready' })
  expect(asked('pull').map(({ cursor }) => cursor)).toEqual(['c1', 'c7', 'c7'])
  expect(asked('reset_snapshot')).toHaveLength(1)
})

it.each([
  ['the images the server lacks', ['B'], ['B']],
  ['every image when it does not say which', undefined, ['A', 'B']],
])('uploads %s, then sends the edit again', async (_, missingAssets, uploaded) => {
  const { exchange, asked } = between({
    prepare: inTurn(operation('1', [image('A'), image('B')]), null),
    push: inTurn({ operationId: '1', status: 'blocked', code: 'assets_required', missingAssets }, { operationId: '1' }),
    check: { staged: false },
    read_asset: 'bytes',
    upload: null,
  })
  await exchange.run()
  expect(asked('upload').map(({ reference }) => reference.assetId)).toEqual(uploaded)
  expect(asked('push')).toHaveLength(2)
  expect(asked('ack')).toMatchObject([{ receipt: { operationId: '1' } }])
})

it('sends the other edits when the plan has no room for one', async () => {
  const { exchange, asked } = between({
    prepare: inTurn(operation('1'), operation('2'), null),
    push: inTurn(failure('limit_reached'), { operationId: '2', status: 'applied' }),
  })
  expect(await exchange.run()).toMatchObject({ phase: 'ready' })
  expect(asked('ack').map(({ receipt }) => receipt)).toEqual([
    { operationId: '1', fingerprint: 'f 1', status: 'blocked', code: 'limit_reached' },
    { operationId: '2', status: 'applied' },
  ])
  expect(asked('ack')[1].next).toMatchObject({ skipped: ['1'], study_import: true, test_import: undefined })
})

it('settles nothing when the right to write is lost in the middle', async () => {
  let writable = true
  const takeAway = () => {
    writable = false
    return operation('1')
  }
  const { exchange, asked } = between({ prepare: takeAway }, { canWrite: () => writable })
  expect(await exchange.run()).toMatchObject({ phase: 'ready' })
  expect([asked('prepare'), asked('push'), asked('ack')].map((list) => list.length)).toEqual([1, 0, 0])
})

it.each([
  ['the receipt of another edit', { prepare: operation('1'), push: { operationId: '2', status: 'applied' } }, 'ack'],
  ['records of an unknown form', { pull: { changes: [{ kind: 'card', projectionVersion: 2 }] } }, 'apply'],
])('fails on %s before anything of it is stored', async (_, answers, storing) => {
  const { exchange, asked } = between(answers)
  expect(await exchange.run()).toMatchObject({ phase: 'error', error: { name: 'SyncFailure' } })
  expect(asked(storing)).toEqual([])
  expect(asked('record_run')).toEqual([{ type: 'record_run', succeeded: false, retry_at: 1030 }])
})

it('stores the images that arrive, and tells how many the server could not deliver', async () => {
  const { exchange, asked } = between({
    pending_assets: ['A', 'B', 'C', 'D'].map(image),
    download: ({ id }: any) => ({ expires: 1, signature: id }),
    download_bytes: inTurn(
      { base64: 'a', bytesHash: 'another' },
      failure('http_404'),
      failure('asset_url_expired'),
      { base64: 'c', bytesHash: 'hash C' },
      failure('asset_url_expired'),
    ),
  })
  expect(await exchange.run()).toMatchObject({ phase: 'error', error: { code: 'asset_url_expired' } })
  expect(asked('write_asset')).toMatchObject([{ reference: { assetId: 'C' }, base64: 'c' }])
  expect(asked('download').map(({ id }) => id)).toEqual(['A', 'B', 'C', 'C', 'D', 'D'])
})

it('gives the server its original again when an image made of it is gone', async () => {
  const original = image('mine')
  const answers = (...bytes: unknown[]) => ({
    pending_assets: [{ ...image('A'), original }, image('B')],
    download: { expires: 1, signature: 's' },
    download_bytes: inTurn(...bytes),
    check: { staged: false },
    read_asset: 'my bytes',
    upload: { staged: true },
  })
  const found = { base64: 'a', bytesHash: 'hash A' }
  const healed = between(answers(failure('http_404'), found, failure('http_404')))
  expect(await healed.exchange.run()).toMatchObject({ phase: 'ready', undeliverable: 1 })
  expect(healed.asked('upload')).toMatchObject([{ reference: original, base64: 'my bytes' }])
  expect(healed.asked('write_asset')).toMatchObject([{ base64: 'a' }])
})

it('makes one more pass for edits put on top of the newest versions, and one for whoever asks during a pass', async () => {
  const { exchange, asked } = between({ record_run: { ...synchronised, pending: 2, rebased: true } })
  const first = exchange.run()
  expect(exchange.run()).toBe(first)
  expect(await first).toMatchObject({ phase: 'pending' })
  expect(asked('record_run')).toHaveLength(2)
})

it('waits for the time of the next attempt unless somebody asks', async () => {
  const { exchange, types } = between({ state: { ...synchronised, retryAfter: 1001 } })
  expect(await exchange.run()).toMatchObject({ phase: 'pending' })
  expect(types()).toBe('state')
  expect(await exchange.run(true)).toMatchObject({ phase: 'ready' })
})

it('ends silently when another account is opened', async () => {
  let active = true
  const { exchange, asked, statuses } = between({ pull: () => (active = false) }, { isActive: () => active })
  expect(await exchange.run()).toEqual({ phase: 'idle' })
  expect([asked('apply'), asked('record_run'), statuses]).toEqual([[], [], ['syncing']])
})

it('tells of what had come when the connection is lost', async () => {
  let online = true
  let changes = 0
  const { exchange } = between(
    {
      pull: inTurn({ cursor: 'c2', hasMore: true, changes: [change] }, () => {
        online = false
        throw { code: 'network' }
      }),
    },
    { isActive: () => online, onChanges: () => (changes += 1) },
  )
  expect(await exchange.run()).toEqual({ phase: 'idle' })
  expect(changes).toBe(1)
})

it('tells of an answer that was stored although the next edit could not be prepared', async () => {
  let applied = 0
  const { exchange } = between(
    { prepare: operation('1'), push: { operationId: '1', status: 'applied' }, ack: failure('local_no_space') },
    { onApplied: () => (applied += 1) },
  )
  expect(await exchange.run()).toMatchObject({ phase: 'error' })
  expect(applied).toBe(1)
})

it('sends waiting edits one after another, whoever asks', async () => {
  let sent = 0
  const { exchange, types } = between({
    state: { ...synchronised, pending: 2 },
    prepare: () => (sent < 2 ? operation(`${++sent}`) : null),
    push: async () => {
      await new Promise((done) => setTimeout(done))
      return { operationId: `${sent}`, status: 'applied' }
    },
  })
  await Promise.all([exchange.flushPending(), exchange.flushPending()])
  expect(types()).toBe('state bootstrap prepare push ack push ack state bootstrap prepare')

  const conflicts = between({ state: { ...synchronised, pending: 2, conflicts: 2 } })
  await conflicts.exchange.flushPending()
  expect(conflicts.types()).toBe('state')
})

it('sends the other edits and goes on when the file of an image is lost', async () => {
  const { exchange, asked } = between({
    prepare: inTurn(operation('1', [image('A')]), operation('2'), null),
    push: inTurn({ operationId: '1', status: 'blocked', code: 'assets_required' }, { operationId: '2' }),
    check: { staged: false },
    read_asset: failure('local_missing'),
  })
  expect(await exchange.run()).toMatchObject({ phase: 'ready' })
  expect(asked('ack')).toMatchObject([{ receipt: { code: 'assets_required' } }, { receipt: { operationId: '2' } }])
  expect(asked('ack').at(-1).next.skipped).toEqual(['1'])
})

it('reads the library again when an edit was sent meanwhile, which the page does not know', async () => {
  const page = { protocolVersion: 1, cursor: 'c5', offset: 1, scope: [], projections: {}, changes: [] }
  let closing = true
  const { exchange, asked } = between({
    state: { ...synchronised, needsSnapshot: true, pending: 1 },
    prepare: inTurn(null, operation('1'), null),
    push: { operationId: '1', status: 'applied' },
    bootstrap: async () => {
      if (closing) await exchange.flushPending()
      const cursor = closing ? 'old' : 'new'
      closing = false
      return { ...page, cursor }
    },
  })
  await exchange.run()
  expect(asked('stage_snapshot').map(({ cursor }) => cursor)).toEqual(['new'])
})
