// One key, known to the tests, signs leases, export permissions and updates.
import { createPrivateKey, createPublicKey, sign, verify } from 'node:crypto'

const seed = Buffer.from(Array.from({ length: 32 }, (_, at) => at))
const pkcs8 = Buffer.concat([Buffer.from('302e020100300506032b657004220420', 'hex'), seed])
const privateKey = createPrivateKey({ key: pkcs8, format: 'der', type: 'pkcs8' })
const publicKey = createPublicKey(privateKey)

export const signature = (bytes) => sign(null, Buffer.from(bytes), privateKey)

/** Claims as devices get them: both members in base64. */
export function signed(claims) {
  const payload = Buffer.from(JSON.stringify(claims))
  return { payload: payload.toString('base64'), signature: signature(payload).toString('base64') }
}

/** The claims of a lease that this key signed, or null. */
export function leaseClaims(lease) {
  if (typeof lease?.payload !== 'string' || typeof lease.signature !== 'string') return null
  const payload = Buffer.from(lease.payload, 'base64')
  return verify(null, payload, publicKey, Buffer.from(lease.signature, 'base64')) ? JSON.parse(payload) : null
}
