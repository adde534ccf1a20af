const LIMIT = 10 * 1024 * 1024
const CHUNK = 16_384

/** The content of a picked image as the commands take it. */
export async function fileToBase64(file: Blob): Promise<string> {
  if (file.size > LIMIT) throw new Error('Размер изображения превышает 10 МБ.')
  const bytes = new Uint8Array(await file.arrayBuffer())
  let binary = ''
  // One call for the whole image would overflow the argument stack.
  for (let start = 0; start < bytes.length; start += CHUNK) {
    binary += String.fromCharCode(...bytes.subarray(start, start + CHUNK))
  }
  return btoa(binary)
}

export const base64ToBytes = (base64: string) => Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
