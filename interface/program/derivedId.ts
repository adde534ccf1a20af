const letters = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'

async function digest(text: string): Promise<Uint8Array> {
  return new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text)))
}

export async function sha256Hex(text: string): Promise<string> {
  return Array.from(await digest(text), (byte) => byte.toString(16).padStart(2, '0')).join('')
}

/** An id that every device derives alike from the same parts. It keeps the time of `base`, which is an id itself. */
export async function derivedId(base: string, ...parts: string[]): Promise<string> {
  const bytes = (await digest(JSON.stringify([base, ...parts]))).slice(0, 10)
  let number = bytes.reduce((value, byte) => (value << 8n) | BigInt(byte), 0n)
  let text = ''
  for (let place = 0; place < 16; place++) {
    text = letters[Number(number & 31n)]! + text
    number >>= 5n
  }
  return base.slice(0, 10).toUpperCase() + text
}
