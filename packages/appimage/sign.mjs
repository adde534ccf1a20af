// Describes and signs a package for the update server:
//
//   node packages/appimage/sign.mjs keys                              prints the public keys, for the build
//   node packages/appimage/sign.mjs PACKAGE VERSION CHANNEL FOLDER    writes what the server has to serve into FOLDER
//
// The origin of that server is SORVELA_UPDATE_ORIGIN; SORVELA_MANIFEST_KEY and SORVELA_PACKAGE_KEY name the files with
// the private keys (`openssl genpkey -algorithm ed25519`). The manifest holds for 90 days: signing the same package once
// more renews it.
import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto'
import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const day = 86_400
const base64 = (...parts) => Buffer.concat(parts.map((part) => Buffer.from(part))).toString('base64')

function readKey(name) {
  const file = process.env[name]
  if (!file) throw new Error(`${name} names no file with a private key`)
  const secret = createPrivateKey(readFileSync(file))
  if (secret.asymmetricKeyType !== 'ed25519') throw new Error(`${file} holds no Ed25519 key`)
  const open = Buffer.from(createPublicKey(secret).export({ format: 'jwk' }).x, 'base64url')
  const id = createHash('sha256').update(open).digest().subarray(0, 8)
  return { open, id, sign: (bytes) => sign(null, Buffer.from(bytes), secret) }
}

/** As the build takes them: the manifest key itself, and the file that minisign would write for the package key. */
export function publicKeys() {
  const { open, id } = readKey('SORVELA_PACKAGE_KEY')
  const name = Buffer.from(id).reverse().toString('hex').toUpperCase()
  const file = `untrusted comment: minisign public key: ${name}\n${base64('Ed', id, open)}\n`
  return { manifest: base64(readKey('SORVELA_MANIFEST_KEY').open), package: base64(file) }
}

function signPackage(bytes, version) {
  const key = readKey('SORVELA_PACKAGE_KEY')
  const signature = key.sign(createHash('blake2b512').update(bytes).digest())
  const comment = `version:${version}`
  return base64(
    `untrusted comment: signature of Sorvela\n${base64('ED', key.id, signature)}\n`,
    `trusted comment: ${comment}\n${base64(key.sign(Buffer.concat([signature, Buffer.from(comment)])))}\n`,
  )
}

/** Of the database that this source makes. */
export const schemaVersion = readdirSync(new URL('../../src/store/migrations', import.meta.url)).filter((name) =>
  name.endsWith('.sql'),
).length

/** The document that tells installed applications of the release. */
export function describe(bytes, version, channel, now = Date.now() / 1000) {
  const signature = signPackage(bytes, version)
  const path = `/linux/x86_64/${channel}/Sorvela-${version}.AppImage`
  const url = new URL(path, process.env.SORVELA_UPDATE_ORIGIN).href
  const manifest = JSON.stringify({
    manifestVersion: 1,
    version,
    channel,
    architecture: 'x86_64',
    format: 'appimage',
    packageUrl: url,
    packageSignature: signature,
    sha256: createHash('sha256').update(bytes).digest('hex'),
    packageBytes: bytes.length,
    minimumClient: '0.0.0',
    minimumSourceSchema: 1, // every earlier schema is upgraded
    schemaVersion,
    protocolVersion: 1,
    expiresAt: Math.floor(now) + 90 * day,
  })
  const envelope = { manifest: base64(manifest), signature: base64(readKey('SORVELA_MANIFEST_KEY').sign(manifest)) }
  return { path, feed: { version, url, signature, sorvela: envelope } }
}

if (process.argv[1] === import.meta.filename) {
  const [file, version, channel, folder] = process.argv.slice(2)
  if (file === 'keys') {
    const keys = publicKeys()
    console.log(`${keys.manifest} ${keys.package}`)
  } else {
    const { path, feed } = describe(readFileSync(file), version, channel)
    mkdirSync(join(folder, path, '..'), { recursive: true })
    copyFileSync(file, join(folder, path))
    writeFileSync(join(folder, path, '../latest.json'), JSON.stringify(feed))
  }
}
