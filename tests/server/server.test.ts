// @vitest-environment node
import { createHash, randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { newId } from './account/ids.mjs'
import { card, Device } from './device'
import { startServer, type Server } from './server.mjs'

let server: Server
beforeEach(async () => void (server = await startServer()))
afterEach(() => server.close())

const code = ({ status, body }: { status: number; body: any }) => [status, body?.code]

test('a lost refresh is answered again byte for byte; a stolen token ends the session', async () => {
  const device = await Device.login(server)
  const first = device.issued.refresh_token
  const request = randomUUID()
  server.faults.push({ match: 'POST /device-sessions/refresh', drop: 'after' })
  await expect(device.refresh(first, request)).rejects.toThrow()
  const answer = await device.refresh(first, request)
  expect(answer.status).toBe(200)
  expect((await device.refresh(first, request)).text).toBe(answer.text)

  // Once the new access token was used, its owner has the answer: another copy of the old token is a thief's.
  expect((await device.send('GET', '/sync/library', undefined, answer.body.access_token)).status).toBe(200)
  expect(code(await device.refresh(first, request))).toEqual([401, 'refresh_reused'])
  expect(code(await device.refresh(answer.body.refresh_token))).toEqual([401, 'refresh_invalid'])
  expect(code(await device.send('GET', '/sync/library', undefined, answer.body.access_token))).toEqual([401, undefined])
})

test('a device learns that it was revoked; signing out never fails', async () => {
  const [one, other] = [await Device.login(server), await Device.login(server)]
  const { devices } = await one.ask('GET', '/device-sessions')
  expect(devices.map((device: any) => device.current).sort()).toEqual([false, true])
  expect((await one.send('DELETE', `/device-sessions/${other.issued.profile.device_id}`)).status).toBe(204)
  expect(code(await other.send('GET', '/device-sessions'))).toEqual([401, 'device_revoked'])
  expect(code(await other.refresh())).toEqual([401, 'device_revoked'])
  for (const token of [one.issued.refresh_token, one.issued.refresh_token, 'sv_r.unknown']) {
    expect((await one.send('DELETE', '/device-sessions/current', undefined, token)).status).toBe(204)
  }
  expect(code(await one.refresh())).toEqual([401, 'refresh_invalid'])
})

test('two devices that exchange their work end up equal, and equal to a new one', async () => {
  server.do.set({ pageSize: 3 })
  const [one, other] = [await Device.login(server), await Device.login(server)]
  const [folder, inner, selection] = [newId(), newId(), newId()]
  await one.edit('folder', folder, 'create', { title: 'Наука', parentId: null })
  await one.edit('folder', inner, 'create', { title: 'Живое', parentId: folder })
  const deck = await one.newDeck('Биология')
  const cards = Array.from({ length: 12 }, () => newId())
  for (const id of cards) await one.edit('card', id, 'create', card(id, deck, `Клетка ${id}`))
  await one.edit('deck', selection, 'create', {
    ...{ deckKind: 'selection', lineId: newId(), title: 'Важное', cardIds: cards.slice(0, 2) },
  })
  await one.pull()
  await other.pull()
  expect(other.library).toEqual(one.library)

  // Both work apart: the folder of a deck goes while the other device renames that deck, and both edit one card.
  const moved = { title: 'Биология', folderId: inner }
  expect((await one.edit('deck', deck, 'update', moved)).status).toBe('applied')
  await Promise.all([one.pull(), other.pull()])
  await one.edit('folder', folder, 'delete')
  expect((await other.edit('deck', deck, 'update', { title: 'Живая природа' })).status).toBe('applied')
  await one.edit('card', cards[0]!, 'update', card(cards[0]!, deck, 'Первый'))
  expect(await other.edit('card', cards[0]!, 'update', card(cards[0]!, deck, 'Второй'))).toMatchObject({
    ...{ status: 'conflict', code: 'server_revision_changed' },
  })
  await other.pull()
  expect((await other.edit('card', cards[0]!, 'update', card(cards[0]!, deck, 'Второй'))).status).toBe('applied')
  await one.edit('card', cards[1]!, 'delete', { deckId: deck })
  await Promise.all([one.pull(), other.pull()])
  expect(other.library).toEqual(one.library)

  const titles = one.library.map(({ data }) => data.title ?? data.bundle.title)
  expect(titles).toContain('Живая природа')
  expect(titles).toContain('Второй')
  expect(titles).not.toContain('Живое')
  expect(one.records.get(`deck ${selection}`)!.data.cardIds).toEqual([cards[0]])

  const fresh = await Device.login(server)
  await fresh.pull()
  expect(fresh.library).toEqual(one.library)
})

test('an operation takes effect once, whatever happens to its answer', async () => {
  const device = await Device.login(server)
  const deck = await device.newDeck('Биология')
  const id = newId()
  const questions = { recallItems: [{ clientKey: 'a', prompt: '?', answer: '!', context: { kind: 'card' } }] }
  const operation = await device.operation('card', id, 'create', card(id, deck, 'Клетка', questions))
  server.faults.push({ match: 'POST /sync/push', drop: 'after' })
  await expect(device.ask('POST', '/sync/push', operation)).rejects.toThrow()
  const receipt = await device.ask('POST', '/sync/push', operation)
  expect(await device.ask('POST', '/sync/push', operation)).toEqual(receipt)
  expect(receipt).toMatchObject({ status: 'applied', assessmentMapping: { a: expect.any(String) } })
  await device.pull()
  const { recallItems } = device.records.get(`card ${id}`)!.data.bundle
  expect(recallItems).toEqual([{ ...questions.recallItems[0], clientKey: undefined, id: receipt.assessmentMapping.a }])
  const torn = { ...operation, envelope: `${operation.envelope} ` }
  expect(code(await device.send('POST', '/sync/push', torn))).toEqual([422, 'envelope_invalid'])
})

test('devices learn of a new card in a route, and not of a mere title', async () => {
  const device = await Device.login(server)
  const deck = await device.newDeck('Биология')
  const id = newId()
  await device.edit('card', id, 'create', card(id, deck, 'Клетка'))
  await device.pull()
  const positions = async () => {
    const { learningPosition } = await device.ask('GET', `/sync/pull?cursor=${device.cursor}&limit=10`)
    return [learningPosition, server.do.state('anna@example.org').sequence]
  }
  const [position, sequence] = await positions()
  expect(position).toBe(sequence)
  await device.edit('card', id, 'update', card(id, deck, 'Живая клетка'))
  expect(await positions()).toEqual([position, sequence + 1])
})

test('an image travels before its card, and a download holds all of a deck', async () => {
  const [one, other] = [await Device.login(server), await Device.login(server)]
  const deck = await one.newDeck('Биология')
  const bytes = Buffer.from('\x89PNG\r\n\x1a\n and a picture', 'latin1')
  const image = {
    ...{ handle: 'picture', assetId: newId(), mimeType: 'image/png', byteCount: bytes.length },
    bytesHash: createHash('sha256').update(bytes).digest('hex'),
  }
  const id = newId()
  const operation = await one.operation('card', id, 'create', { ...card(id, deck, 'Клетка'), assetRefs: [image] })
  expect(await one.ask('POST', '/sync/push', operation)).toMatchObject({
    ...{ status: 'blocked', code: 'assets_required', missingAssets: [image.assetId] },
  })
  await one.ask('POST', '/sync/assets/upload', { ...image, base64: bytes.toString('base64') })
  expect((await one.ask('POST', '/sync/push', operation)).status).toBe('applied')

  const download = `/sync/downloads/${deck}`
  const page = await other.ask('POST', `${download}/snapshot`, {})
  const hash = (text: string) => createHash('sha256').update(text).digest('hex')
  expect(page.manifest.checksum).toBe(hash(page.entries.map(hash).join('')))
  expect(page.manifest).toMatchObject({ counts: { assets: 1, card: 1, deck: 1, route: 1 }, bytes: bytes.length })
  const { expires, signature } = await other.ask('GET', `/sync/assets/${image.assetId}?deck=${deck}`)
  const address = `/sync/assets/${image.assetId}/bytes?deck=${deck}&expires=${expires}`
  expect((await other.ask('GET', `${address}&signature=${signature}`)).base64).toBe(bytes.toString('base64'))
  expect(code(await other.send('GET', `${address}&signature=${hash('')}`))).toEqual([403, 'asset_url_expired'])

  const { checksum } = page.manifest
  expect(await other.ask('POST', `${download}/verify`, { checksum })).toMatchObject({ decision: 'current' })
  await one.edit('card', newId(), 'create', card(newId(), deck, 'Ядро'))
  expect(await other.ask('POST', `${download}/verify`, { checksum })).toEqual({ decision: 'changed' })
  server.do.withdraw('anna@example.org', deck)
  expect(await other.ask('POST', `${download}/verify`, { checksum })).toMatchObject({ decision: 'blocked' })
})
