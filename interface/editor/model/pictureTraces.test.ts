import { expect, test } from 'vitest'
import { pictureType, withoutTraces } from './pictureTraces'

const number = (value: number, bytes: number, little = false) => {
  const text = Array.from({ length: bytes }, (_, at) => String.fromCharCode((value >>> (8 * at)) & 0xff))
  return (little ? text : text.reverse()).join('')
}
/** As a telephone writes it: the turn is one of many facts. */
const exif = (turned: number) =>
  `II*\0\x08\0\0\0\x02\0\x0f\x01\x02\0\x06\0\0\0\x26\0\0\0\x12\x01\x03\0\x01\0\0\0${number(turned, 2, true)}\0\0\0\0\0\0SECRET`
const onlyTurned = `MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0`

const segment = (marker: number, data: string) =>
  `\xff${String.fromCharCode(marker)}${number(data.length + 2, 2)}${data}`
const jfif = segment(0xe0, 'JFIF\0...')
const scans =
  segment(0xdb, 'tables') +
  segment(0xda, 'head') +
  '\xff\0lines\xff\xd3more\xff\0' +
  segment(0xc4, 'codes') +
  segment(0xda, 'head') +
  'lines'
const color = segment(0xe2, 'ICC_PROFILE\0...') + segment(0xee, 'Adobe...')
const jpeg = (turned: number) =>
  `\xff\xd8${jfif}${segment(0xe1, `Exif\0\0${exif(turned)}`)}${segment(0xe1, 'http://ns.adobe.com/xap/1.0/\0SECRET')}` +
  `${segment(0xe2, 'MPF\0SECRET')}${segment(0xed, 'Photoshop 3.0\0SECRET')}${segment(0xfe, 'SECRET')}\0\xff${color}${scans}` +
  `\xff\xd9\xff\xd8${segment(0xe1, 'SECRET')}\xff\xd9`

const chunk = (type: string, data: string, sum = 'sum.') => number(data.length, 4) + type + data + sum
const png = (...chunks: string[]) => `\x89PNG\r\n\x1a\n${chunks.join('')}`
const [header, lines, end] = [chunk('IHDR', 'size'), chunk('gAMA', '....') + chunk('IDAT', 'lines'), chunk('IEND', '')]

const piece = (type: string, data: string) => type + number(data.length, 4, true) + data + (data.length % 2 ? '\0' : '')
const webp = (...pieces: string[]) => `RIFF${number(pieces.join('').length + 4, 4, true)}WEBP${pieces.join('')}`

test.each([
  ['a turned photograph', jpeg(6), `\xff\xd8${jfif}${segment(0xe1, `Exif\0\0${onlyTurned}`)}${color}${scans}\xff\xd9`],
  ['a photograph', jpeg(1), `\xff\xd8${jfif}${color}${scans}\xff\xd9`],
  [
    'a PNG',
    png(header, chunk('eXIf', exif(6)), chunk('iTXt', 'SECRET'), chunk('tIME', 'SECRET'), lines, end, 'SECRET'),
    png(header, chunk('eXIf', onlyTurned, '\xd6gKi'), lines, end),
  ],
  [
    'a WebP',
    webp(piece('VP8X', '\x3c123456789'), piece('VP8 ', 'lines'), piece('EXIF', exif(6)), piece('XMP ', 'SECRET')),
    webp(piece('VP8X', '\x38123456789'), piece('VP8 ', 'lines'), piece('EXIF', onlyTurned)),
  ],
  ['a short WebP', webp(piece('VP8L', 'lines')), webp(piece('VP8L', 'lines'))],
  [
    'a photograph with filled up and damaged lines',
    `\xff\xd8${jfif}${segment(0xda, 'head')}lines\xff\xff\xd0more\xff\x3aand\xff\xff\0more\xff\xd9`,
    `\xff\xd8${jfif}${segment(0xda, 'head')}lines\xff\xff\xd0more\xff\x3aand\xff\xff\0more\xff\xd9`,
  ],
  ['a WebP that was cut off', webp(piece('VP8L', 'lines!')).slice(0, -3), webp(piece('VP8L', 'lines!')).slice(0, -3)],
])('%s keeps its look and nothing else', async (_, given, kept) => {
  const bytes = Uint8Array.from(given, (character) => character.charCodeAt(0))
  const file = new File([bytes], 'Осло.jpg', { type: 'image/jpeg' })
  const type = (await pictureType(file))!
  const clean = await withoutTraces(file, type)
  expect(String.fromCharCode(...new Uint8Array(await clean.arrayBuffer()))).toBe(kept)
  expect([clean.name, clean.type]).toEqual(['Осло.jpg', type])
  expect(new Uint8Array(await (await withoutTraces(clean, type)).arrayBuffer())).toEqual(
    new Uint8Array(await clean.arrayBuffer()),
  )
})
