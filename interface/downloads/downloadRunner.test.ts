import { beforeEach, expect, it } from 'vitest'
import type { LocalThumbnails } from '@/material/thumbnails'
import { answering, failure, inTurn, type Answers, type Asked } from '@/sync/scriptedAnswers'
import { DownloadRunner } from './downloadRunner'
import { DownloadThumbnails } from './downloadThumbnails'

let online: boolean
let now: number
let log: Asked[]

beforeEach(() => {
  online = true
  now = 1_000_000
  log = []
})

const root = (id: string, more: object = {}) => ({
  ...{ id, kind: 'deck', title: id, state: 'queued', token: null, offset: 0, complete: 0, manifest: null },
  ...{ checksum: null, snapshotCursor: null, verifiedCursor: null, thumbnailsComplete: 0, downloadable: 1 },
  ...more,
})
const ready = (id: string) => root(id, { state: 'ready', checksum: 'sum', verifiedCursor: 'v', thumbnailsComplete: 1 })
const list = (...items: object[]) => ({ items, expected: [], excluded: [], editable: [], onlineIds: [], protected: [] })
const page = { snapshotToken: 't', cursor: 's', offset: 3, hasMore: false, manifest: { checksum: 'new' } }
const current = { decision: 'current', cursor: 'c' }

const damaged = {}

/** A library and a server where everything goes well, apart from the given answers. */
function start(answers: Answers, onChange: (reads?: boolean) => void = () => {}) {
  const known: Answers = {
    ...{ program_library: { data: [], denied: [], nextCursor: null, offset: 0 }, replace_program_library: false },
    ...{ sync_boundary: { cursor: 'g', revision: 5 }, download_verify: current, program_verify: current },
    ...{ download_snapshot: page, stage: null, missing_assets: [], pending: [], transition: null },
    ...{ write_asset: null, activate: null, record_verification: null, retry_downloads: null, set_offline: null },
    ...answers,
  }
  const send = answering(known, (request) => log.push(request))
  const thumbnails = {
    enqueue: <T>(task: () => Promise<T>) => task(),
    async save(target: object, image?: object) {
      log.push({ type: 'save', target, image })
      if (image === damaged) throw { code: 'local_storage' }
    },
  } as unknown as LocalThumbnails
  return new DownloadRunner({
    ...{ local: send, remote: send, isActive: () => true, isOnline: () => online, now: () => now },
    thumbnails: new DownloadThumbnails(thumbnails, send, send, () => true),
    onChange,
  })
}
const asked = (type: string) => log.filter((request) => request.type === type)
const types = () => log.map(({ type }) => type).join(' ')

it('brings a deck to the device, image by image, and has it confirmed', async () => {
  const image = { assetId: 'a', bytesHash: 'hash', mimeType: 'image/png', byteCount: 1 }
  await start({
    list: list(root('A')),
    missing_assets: [image],
    download: { expires: 1, signature: 's' },
    download_bytes: { base64: 'bytes', bytesHash: 'hash' },
    download_verify: inTurn(current, { decision: 'current', cursor: 'later' }),
  }).run()
  expect(types()).toBe(
    'program_library replace_program_library list download_snapshot stage missing_assets download download_bytes ' +
      'write_asset sync_boundary download_verify activate pending sync_boundary download_verify record_verification',
  )
  expect(asked('activate')[0]).toMatchObject({ token: 't', checksum: 'new', cursor: 'c', general_cursor: 'g' })
  expect(asked('record_verification')[0]).toMatchObject({ after: 'c', cursor: 'later', revision: 5 })
})

it('goes on with the deck that somebody waits for', async () => {
  const runner = start({ list: list(root('A'), root('B'), root('C')), missing_assets: [] })
  runner.hurry('C')
  await runner.run()
  expect(asked('activate').map(({ id }) => id)).toEqual(['C', 'A', 'B'])
})

it('brings decks anew once the server has found an image of theirs', async () => {
  const image = (assetId: string) => ({ id: 'A', kind: 'deck', reference: { assetId, bytesHash: 'hash' } })
  const download = ({ id }: { id: string }) => (id === 'a' ? failure('http_404')() : { expires: 1, signature: 's' })
  const answers = { download, download_bytes: { base64: 'bytes', bytesHash: 'hash' } }
  expect(await start({ ...answers, lost_images: [image('a')] }).findLostImages()).toBe(false)
  expect(asked('retry_downloads')).toEqual([])
  expect(await start({ ...answers, lost_images: [image('a'), image('b')] }).findLostImages()).toBe(true)
  expect(asked('retry_downloads')).toHaveLength(1)
})

it('gives a program its late image without bringing it anew', async () => {
  const reference = { assetId: 'a', bytesHash: 'hash', downloadRootId: 'D' }
  const runner = start({
    lost_images: [{ id: 'P', kind: 'program', reference }],
    download: { expires: 1, signature: 's' },
    download_bytes: { base64: 'bytes', bytesHash: 'hash' },
  })
  expect(await runner.findLostImages()).toBe(false)
  expect(asked('download')).toMatchObject([{ deck: 'D', program: 'P' }])
  expect(asked('write_asset')).toMatchObject([{ id: 'P', reference, base64: 'bytes' }])
})

it('tells of decks that come in one after another some at a time, and of the last ones at the end', async () => {
  const decks = Array.from({ length: 10 }, (_, place) => root(String(place)))
  const told: number[] = []
  const activate = () => void (now += 1000)
  const tell = (reads?: boolean) => reads && told.push(asked('record_verification').length)
  await start({ list: list(...decks), activate }, tell).run()
  expect(told).toEqual([1, 4, 8, 10])
})

it('does without an image that the server lost', async () => {
  const image = (assetId: string) => ({ assetId, bytesHash: 'hash', mimeType: 'image/png', byteCount: 1 })
  await start({
    list: list(root('A')),
    missing_assets: [image('a'), image('b')],
    download: ({ id }: { id: string }) => (id === 'a' ? failure('http_404')() : { expires: 1, signature: 's' }),
    download_bytes: { base64: 'bytes', bytesHash: 'hash' },
  }).run()
  expect(
    asked('write_asset')
      .map(({ base64 }) => base64)
      .sort(),
  ).toEqual(['bytes', null])
  expect(asked('record_verification')).toHaveLength(1)
})

it('fetches a damaged snapshot anew, once', async () => {
  const runner = start({ list: list(root('A')), activate: inTurn(failure('local_storage'), null) })
  await runner.run()
  expect(asked('download_snapshot')).toHaveLength(2)
  expect(asked('transition')).toMatchObject([{ state: 'queued' }])

  log = []
  await start({ list: list(root('A')), activate: failure('local_storage') }).run()
  expect(asked('transition').map(({ state }) => state)).toEqual(['queued', 'queued', 'failed'])
})

it('asks about a dozen ready decks in a run, all of them in turn, and first about what has changed', async () => {
  const decks = Array.from({ length: 20 }, (_, place) => ready(String(place + 1)))
  const stale = root('stale', { state: 'stale', checksum: 'old' })
  const runner = start({ list: inTurn(list(...decks, stale), list(...decks)) })
  const verified = async () => {
    log = []
    await runner.run()
    return [...new Set(asked('download_verify').map(({ id }) => id))].join(' ')
  }
  expect(await verified()).toBe('stale 1 2 3 4 5 6 7 8 9 10 11 12')
  expect(await verified()).toBe('13 14 15 16 17 18 19 20 1 2 3 4')
})

it.each([
  ['local_no_space', 'no_space'],
  ['local_download_quota', 'quota'],
  ['http_403', 'blocked'],
  ['http_404', 'deleted'],
  ['local_storage', 'failed'],
])('notes why a deck is not here after %s, and goes on with the next', async (code, state) => {
  await start({ list: list(root('A'), root('B')), missing_assets: inTurn(failure(code), []) }).run()
  expect(asked('transition')).toEqual([{ type: 'transition', id: 'A', state }])
  expect(asked('record_verification')).toMatchObject([{ id: 'B' }])
})

it.each([
  ['timeout', 1],
  ['network', 1],
  ['http_429', 0],
  ['device_revoked', 0],
])('leaves decks as they are after %s', async (code, others) => {
  const runner = start({ list: list(ready('A'), ready('B')), download_verify: inTurn(failure(code), current) })
  await expect(runner.run()).rejects.toMatchObject({ code })
  expect(asked('transition')).toEqual([])
  expect(asked('record_verification')).toHaveLength(others)

  log = []
  await runner.run()
  const rested = code === 'device_revoked' ? ['B', 'A'] : ['B']
  expect(
    asked('record_verification')
      .map(({ id }) => id)
      .sort(),
  ).toEqual(rested.sort())
})

it('starts again when the deck changes meanwhile, then leaves it for a while', async () => {
  const runner = start({ list: list(root('A')), download_verify: { decision: 'changed' } })
  await runner.run()
  expect(asked('download_snapshot').map(({ token, offset }) => [token, offset])).toEqual(Array(3).fill([undefined, 0]))
  log = []
  await runner.run()
  expect(asked('download_snapshot')).toEqual([])
  await runner.retryFailed()
  await runner.run()
  expect(asked('download_snapshot')).toHaveLength(3)
  runner.hurry('A')
  await runner.run()
  expect(asked('download_snapshot')).toHaveLength(6)
})

it('keeps what was fetched when the library changed before a deck was taken in', async () => {
  await start({ list: list(root('A')), activate: inTurn(failure('local_conflict'), null) }).run()
  expect([asked('download_snapshot'), asked('activate'), asked('transition')].map(({ length }) => length)).toEqual([
    1, 2, 0,
  ])
})

it('stops without a word when the user takes the deck off the device', async () => {
  const runner = start({
    list: list(root('A')),
    stage: () => runner.offline('A', false),
  })
  await runner.run()
  expect([asked('transition'), asked('activate')]).toEqual([[], []])
})

it('asks once more before a program counts as refused', async () => {
  const program = root('P', { kind: 'program' })
  for (const [decision, state] of [
    ['changed', 'queued'],
    ['deleted', 'deleted'],
    ['current', 'blocked'],
  ]) {
    log = []
    await start({ list: list(program), program_snapshot: failure('http_403'), program_verify: { decision } }).run()
    expect(asked('transition')).toMatchObject([{ state }])
  }
})

it('takes the server’s pictures of unchanged cards and has the others drawn', async () => {
  const target = (id: string, more = {}) => ({
    ...{ kind: 'card', id, cardId: id, localRevision: 1, editorRevision: 2, contentVersion: 3, renderLocally: 0 },
    ...more,
  })
  const picture = (id: string, editorRevision = 2) => ({ ...target(id, { editorRevision }), image: { of: id } })
  await start({
    list: list(root('A')),
    pending: inTurn([target('same'), target('newer'), target('mine', { renderLocally: 1 }), target('damaged')], []),
    download_thumbnails: [picture('same'), picture('newer', 9), { ...picture('damaged'), image: damaged }],
  }).run()
  expect(asked('download_thumbnails')[0]!.targets).toEqual([
    { kind: 'card', id: 'same' },
    { kind: 'card', id: 'newer' },
    { kind: 'card', id: 'damaged' },
  ])
  expect(asked('save').map(({ target, image }) => [target.id, image])).toEqual([
    ['same', { of: 'same' }],
    ['damaged', damaged],
    ['damaged', undefined],
    ['newer', undefined],
    ['mine', undefined],
  ])
})

it('draws what is here while the server is away', async () => {
  online = false
  const half = root('A', { state: 'ready', checksum: 'sum' })
  const runner = start({ list: list(half, ready('B'), root('C')), complete_cached_thumbnails: null })
  await runner.prepareOfflinePreviews()
  expect(asked('complete_cached_thumbnails')).toMatchObject([{ id: 'A' }])
})

it('draws the note that a learner has changed in a program, without the server', async () => {
  const note = { kind: 'card', id: 'note', cardId: 'note', localRevision: 2, downloadRootId: 'notes' }
  await start({ pending: inTurn([note], []) }).drawNotes('program')
  expect(types()).toBe('pending save pending pending')
  expect(asked('save')).toMatchObject([{ target: note, image: undefined }])
})
