const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'

/** A new entity id: 48 bits of time and 80 random ones, so ids sort by their moment of creation. */
export function newEntityId(now = Date.now()): string {
  let time = ''
  for (let rest = now, digit = 0; digit < 10; digit += 1) {
    time = ALPHABET[rest % 32] + time
    rest = Math.floor(rest / 32)
  }
  // Five bits of each byte make one character.
  const random = crypto.getRandomValues(new Uint8Array(16))
  return time + Array.from(random, (byte) => ALPHABET[byte % 32]).join('')
}

export const newOperationId = () => crypto.randomUUID()
