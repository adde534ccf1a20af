import type { PictureType } from './pasteFormats'

/** By what it holds, not by its name: pictures saved from the web often have the extension of another format. */
export async function pictureType(file: Blob): Promise<PictureType | undefined> {
  const head = textAt(new Uint8Array(await file.slice(0, 12).arrayBuffer()), 0, 12)
  if (head.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (head.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png'
  return head.startsWith('RIFF') && head.startsWith('WEBP', 8) ? 'image/webp' : undefined
}

/**
 * Photographs tell where and when they were taken, and with what: decks are given away, and that must not go with them.
 * Only what the picture looks like is kept, byte for byte; which way up it is drawn is written anew.
 */
export async function withoutTraces(file: File, type: PictureType): Promise<File> {
  const parts = { 'image/jpeg': jpegParts, 'image/png': pngParts, 'image/webp': webpParts }[type]
  return new File(parts(new Uint8Array(await file.arrayBuffer())), file.name, { type, lastModified: file.lastModified })
}

type Bytes = Uint8Array<ArrayBuffer>

const textAt = (bytes: Bytes, at: number, length: number) => String.fromCharCode(...bytes.subarray(at, at + length))
const viewOf = (bytes: Bytes) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
const toBytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0))

/** How the picture is turned, from 2 to 8; undefined when it is drawn as it is stored. */
function orientationOf(exif: Bytes): number | undefined {
  const tiff = textAt(exif, 0, 6) === 'Exif\0\0' ? exif.subarray(6) : exif
  if (tiff.length < 14) return undefined
  const view = viewOf(tiff)
  const little = textAt(tiff, 0, 2) === 'II'
  const entries = view.getUint32(4, little)
  if (entries + 2 > tiff.length) return undefined
  const end = Math.min(entries + 2 + view.getUint16(entries, little) * 12, tiff.length - 11)
  for (let entry = entries + 2; entry < end; entry += 12) {
    if (view.getUint16(entry, little) !== 0x0112) continue
    const value = view.getUint16(entry + 8, little)
    return value >= 2 && value <= 8 ? value : undefined
  }
  return undefined
}

/** Exif data that says nothing else. */
const onlyOrientation = (value: number) =>
  toBytes(`MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0${String.fromCharCode(value)}\0\0\0\0\0\0`)

/**
 * Whether a part of the file begins with this byte, after one of 0xff. The others belong to the lines of a picture: a zero,
 * a restart's number, one more 0xff that fills up, or what a damaged line happens to hold.
 */
const beginsPart = (marker: number) => marker >= 0xc0 && marker !== 0xff && (marker & 0xf8) !== 0xd0

function jpegParts(bytes: Bytes): Bytes[] {
  const kept: Bytes[] = []
  let turned: number | undefined
  let at = 2
  while (at + 2 <= bytes.length) {
    // Between two segments decoders skip whatever is no marker.
    if (bytes[at] !== 0xff || !beginsPart(bytes[at + 1]!)) {
      at++
      continue
    }
    const marker = bytes[at + 1]!
    if (marker === 0xd9) {
      // Telephones put more pictures behind the end, with traces of their own.
      kept.push(bytes.subarray(at, at + 2))
      break
    }
    if (at + 4 > bytes.length) break
    const content = at + 4
    let end = at + 2 + viewOf(bytes).getUint16(at + 2)
    const begins = (text: string) => textAt(bytes, content, text.length) === text
    if (marker === 0xe1 && begins('Exif\0\0')) turned ??= orientationOf(bytes.subarray(content, end))
    if (marker === 0xda) {
      // The lines of the picture follow.
      end = bytes.indexOf(0xff, end)
      while (end >= 0 && !beginsPart(bytes[end + 1] ?? 0)) end = bytes.indexOf(0xff, end + 1)
      if (end < 0) end = bytes.length
    }
    const application = (marker & 0xf0) === 0xe0
    const describesColors =
      (marker === 0xe0 && begins('JFIF\0')) ||
      (marker === 0xe2 && begins('ICC_PROFILE\0')) ||
      (marker === 0xee && begins('Adobe'))
    if (application ? describesColors : marker !== 0xfe) kept.push(bytes.subarray(at, end))
    at = end
  }
  if (turned) {
    const exif = onlyOrientation(turned)
    const first = kept[0]?.[1] === 0xe0 ? 1 : 0
    kept.splice(first, 0, toBytes(`\xff\xe1\0${String.fromCharCode(8 + exif.length)}Exif\0\0`), exif)
  }
  return [bytes.subarray(0, 2), ...kept]
}

const pngLook = new Set('tRNS gAMA cHRM sRGB iCCP cICP mDCV cLLI sBIT bKGD hIST pHYs sPLT acTL fcTL fdAT'.split(' '))

function pngParts(bytes: Bytes): Bytes[] {
  const kept = [bytes.subarray(0, 8)]
  for (let at = 8; at + 12 <= bytes.length;) {
    const end = at + 12 + viewOf(bytes).getUint32(at)
    const type = textAt(bytes, at + 4, 4)
    const turned = type === 'eXIf' ? orientationOf(bytes.subarray(at + 8, end - 4)) : undefined
    if (turned) kept.push(pngChunk(type, onlyOrientation(turned)))
    else if (/^[A-Z]/.test(type) || pngLook.has(type)) kept.push(bytes.subarray(at, end))
    if (type === 'IEND') break
    at = end
  }
  return kept
}

function pngChunk(type: string, data: Bytes): Bytes {
  const chunk = new Uint8Array(data.length + 12)
  chunk.set(toBytes(type), 4)
  chunk.set(data, 8)
  let sum = -1
  for (const byte of chunk.subarray(4, -4)) {
    sum ^= byte
    for (let bit = 0; bit < 8; bit++) sum = (sum >>> 1) ^ (sum & 1 ? 0xedb88320 : 0)
  }
  viewOf(chunk).setUint32(0, data.length)
  viewOf(chunk).setInt32(data.length + 8, ~sum)
  return chunk
}

const webpLook = new Set(['VP8 ', 'VP8L', 'VP8X', 'ALPH', 'ANIM', 'ANMF', 'ICCP'])

function webpParts(bytes: Bytes): Bytes[] {
  const kept: Bytes[] = []
  let turned: number | undefined
  // As their heads tell: of a picture that was cut off, the web view shows what is there.
  let length = 4
  for (let at = 12; at + 8 <= bytes.length;) {
    const size = viewOf(bytes).getUint32(at + 4, true)
    const end = at + 8 + size + (size % 2)
    const type = textAt(bytes, at, 4)
    if (type === 'EXIF') turned ??= orientationOf(bytes.subarray(at + 8, end))
    if (webpLook.has(type)) {
      kept.push(bytes.slice(at, end))
      length += end - at
    }
    at = end
  }
  if (turned) {
    kept.push(toBytes('EXIF\x1a\0\0\0'), onlyOrientation(turned))
    length += 8 + 26
  }
  // The extended header tells which of the others there are.
  const flags = kept[0] && textAt(kept[0], 0, 4) === 'VP8X' ? kept[0] : undefined
  if (flags) flags[8] = (flags[8]! & ~0x0c) | (turned ? 0x08 : 0)
  const head = bytes.slice(0, 12)
  viewOf(head).setUint32(4, length, true)
  return [head, ...kept]
}
