// The update server: a signed manifest for each channel, and the package it describes. No release unless one is made.
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { schemaVersion } from '../../../packages/appimage/sign.mjs'
import { sha256 } from './ids.mjs'
import { signature, signed } from './keys.mjs'
import { Answer, Refusal } from './routing.mjs'

const KEY_ID = Buffer.from([1, 2, 3, 4, 5, 6, 7, 8])
const releasesOf = (service) => (service.releases ??= new Map())

/** A signature file as minisign writes it, in base64. The trusted comment is signed along with the signature. */
function packageSignature(bytes, fileName, version) {
  const own = signature(createHash('blake2b512').update(bytes).digest())
  const comment = `file:${fileName} version:${version}`
  const lines = [
    'untrusted comment: signature of the tests',
    Buffer.concat([Buffer.from('ED'), KEY_ID, own]).toString('base64'),
    `trusted comment: ${comment}`,
    signature(Buffer.concat([own, Buffer.from(comment)])).toString('base64'),
  ]
  return Buffer.from(`${lines.join('\n')}\n`).toString('base64')
}

function latest({ service, params }) {
  const release = releasesOf(service).get(params.channel)
  if (!release) return undefined
  const { version, notes, bytes, fileName, changes } = release
  const url = `${service.origin}/linux/x86_64/${params.channel}/${fileName}`
  const ownSignature = packageSignature(bytes, fileName, version)
  const envelope = signed({
    manifestVersion: 1,
    version,
    channel: params.channel,
    architecture: 'x86_64',
    format: 'appimage',
    packageUrl: url,
    packageSignature: ownSignature,
    sha256: sha256(bytes),
    packageBytes: bytes.length,
    minimumClient: '0.3.10',
    minimumSourceSchema: 1,
    schemaVersion,
    protocolVersion: 1,
    expiresAt: service.now() + 86_400,
    ...changes,
  })
  const manifest = { manifest: envelope.payload, signature: envelope.signature }
  return { version, notes, pub_date: release.published, url, signature: ownSignature, sorvela: manifest }
}

function packageOf({ service, params }) {
  const release = releasesOf(service).get(params.channel)
  if (release?.fileName !== params.file) throw new Refusal(404)
  return new Answer(200, release.bytes, { 'content-type': 'application/octet-stream' })
}

export const routes = [
  ['GET /linux/x86_64/:channel/latest.json', latest],
  ['GET /linux/x86_64/:channel/:file', packageOf],
]

export const actions = {
  /**
   * Publishes a release: {version, channel?: 'stable', notes?, file: path of the package or base64: its bytes,
   * manifest?: members that differ from a sound manifest}. Without a version the channel has no release any more.
   */
  release(service, { version, channel = 'stable', notes = '', file, base64 = '', manifest = {} }) {
    if (!version) return void releasesOf(service).delete(channel)
    const bytes = file ? readFileSync(file) : Buffer.from(base64, 'base64')
    const published = new Date(service.now() * 1000).toISOString()
    const fileName = `Sorvela-${version}.AppImage`
    releasesOf(service).set(channel, { version, notes, bytes, fileName, changes: manifest, published })
  },
}
