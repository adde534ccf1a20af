import { createHash, randomBytes } from 'node:crypto'

const LETTERS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'

/** A new ULID. */
export function newId(time = Date.now()) {
  let text = ''
  for (let rest = time, at = 0; at < 10; at++, rest = Math.floor(rest / 32)) text = LETTERS[rest % 32] + text
  for (const byte of randomBytes(16)) text += LETTERS[byte % 32]
  return text
}

export const isId = (text) => typeof text === 'string' && /^[0-7][0-9A-HJKMNP-TV-Z]{25}$/i.test(text)
export const sha256 = (data) => createHash('sha256').update(data).digest('hex')
