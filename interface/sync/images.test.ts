import { expect, it } from 'vitest'
import { fetchImage, isUndeliverable } from './images'
import { answering, failure, type Answers } from './scriptedAnswers'

it.each<[string, Answers, boolean]>([
  ['a fault of the server', { download_bytes: failure('unavailable') }, true],
  ['garbage for a permission', { download: null }, true],
  ['garbage for its bytes', { download_bytes: { bytesHash: 'hash', base64: 7 } }, true],
  ['a lost connection', { download: failure('network') }, false],
  ['a slow connection', { download_bytes: failure('timeout') }, false],
  ['an ended session', { download: failure('http_401') }, false],
])('tells whether to go on without an image after %s', async (_, answers, goesOn) => {
  const remote = answering({ download: { expires: 1, signature: 's' }, ...answers }, () => {})
  const reference = { assetId: 'a', bytesHash: 'hash', mimeType: 'image/png', byteCount: 1 }
  expect(await fetchImage(remote, reference).catch(isUndeliverable)).toBe(goesOn)
})
