// @vitest-environment node
import { createHash, createPublicKey, verify } from 'node:crypto'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Device } from './device'
import { startServer, type Server } from './server.mjs'

let server: Server
let device: Device
beforeEach(async () => {
  server = await startServer()
  device = await Device.login(server)
})
afterEach(() => server.close())

const code = ({ status, body }: { status: number; body: any }) => [status, body?.code]
const publicKey = createPublicKey({
  key: { kty: 'OKP', crv: 'Ed25519', x: 'A6EHv_POEL4dcN0Y50vAmWfk1jCbpQ1fHdyGZBJVMbg' },
  format: 'jwk',
})
const claims = ({ payload, signature }: { payload: string; signature: string }) => {
  const bytes = Buffer.from(payload, 'base64')
  expect(verify(null, bytes, publicKey, Buffer.from(signature, 'base64'))).toBe(true)
  return JSON.parse(bytes.toString())
}

test('an AI command runs once for its key, and no more than three at a time', async () => {
  const workspace_id = device.issued.profile.workspace_id
  const ai = (path: string, body?: object) =>
    device.send(body ? 'POST' : 'GET', `/device-sessions/ai/${path}`, body && { workspace_id, ...body })
  const newKey = async () => (await ai('request-key', {})).body.data.key
  const deck = await device.newDeck('Биология')
  const command = { type: 'suggest_card_quizzes', target: { kind: 'deck', deck_id: deck }, parameters: { count: 2 } }
  const key = await newKey()
  expect((await ai('recover', { idempotency_key: key })).body.data).toEqual({ key, state: 'unknown' })
  const first = await ai('operations', { ...command, idempotency_key: key })
  const again = await ai('operations', { ...command, idempotency_key: key })
  expect(again.body).toMatchObject({ data: { id: first.body.data.id }, request_decision: { reused: true } })
  const other = await ai('operations', { ...command, parameters: {}, idempotency_key: key })
  expect(code(other)).toEqual([409, 'ai_idempotency_conflict'])

  for (let more = 0; more < 2; more++) await ai('operations', { ...command, idempotency_key: await newKey() })
  const refused = await ai('operations', { ...command, idempotency_key: await newKey() })
  expect(refused.body).toMatchObject({ code: 'ai_actor_pending_limit', request_decision: { state: 'rejected' } })

  const operation = `operations/${first.body.data.id}`
  expect((await ai(operation)).body.data.status).toBe('running')
  const { data } = (await ai(operation)).body
  expect(data).toMatchObject({ status: 'completed', outcome: 'success', result_available: true })
  expect(data.suggestions).toHaveLength(2)
  const history = (await ai(`operations?root_deck_id=${deck}&per_page=2&page=2`)).body
  expect(history).toMatchObject({ data: [{ id: data.id }], meta: { total: 3, last_page: 2 } })
})

test('an update is described and signed as the package is', async () => {
  expect((await device.send('GET', '/../../linux/x86_64/stable/latest.json')).status).toBe(204)
  server.do.release!({ version: '0.4.0', base64: Buffer.from('package').toString('base64') })
  const { body } = await device.send('GET', '/../../linux/x86_64/stable/latest.json')
  const manifest = claims({ payload: body.sorvela.manifest, signature: body.sorvela.signature })
  expect(manifest).toMatchObject({ version: '0.4.0', packageUrl: body.url, packageSignature: body.signature })
  expect(manifest.sha256).toBe(createHash('sha256').update('package').digest('hex'))

  const [, line, comment, global] = Buffer.from(body.signature, 'base64').toString().split('\n') as [
    string,
    ...string[],
  ]
  const own = Buffer.from(line!, 'base64').subarray(10)
  expect(verify(null, createHash('blake2b512').update('package').digest(), publicKey, own)).toBe(true)
  const commented = Buffer.concat([own, Buffer.from(comment!.replace('trusted comment: ', ''))])
  expect(verify(null, commented, publicKey, Buffer.from(global!, 'base64'))).toBe(true)
})

test('a deck is exported, and may be exported by the device that asked', async () => {
  const deck = await device.newDeck('Биология')
  const { id } = await device.ask('POST', '/device-sessions/deck-exports', { deck_id: deck, mode: 'full' })
  const path = `/device-sessions/deck-exports/${id}`
  expect((await device.send('GET', `${path}/download`)).status).toBe(409)
  for (const status of ['processing', 'ready']) expect(await device.ask('GET', path)).toMatchObject({ status })
  expect((await device.send('GET', `${path}/download`)).text.slice(0, 4)).toBe('PK\x03\x04')

  const permission = await device.ask('POST', `/device-sessions/decks/${deck}/archive-export-permission`)
  const { device_id } = device.issued.profile
  expect(claims(permission.data)).toMatchObject({ capability: 'archive_export', device_id, deck_id: deck })
  const report = await device.ask('POST', '/incident-reports', { comment: 'number=01JG0000000000000000000X01 …' })
  expect(report).toEqual({ number: '01JG0000000000000000000X01' })
})
