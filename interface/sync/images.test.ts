import { expect, it } from 'vitest'
import { fetchImage, isUndeliverable } from './images'
import { answering, failure, inTurn, type Answers } from './scriptedAnswers'

const permission = { expires: 1, signature: 's' }

it.each<[string, Answers, boolean]>([
  ['a fault of the server', { download_bytes: failure('unavailable') }, true],
  ['garbage for a permission', { download: null }, true],
  ['garbage for its bytes', { download_bytes: { bytesHash: 'hash', base64: 7 } }, true],
  ['an image that always breaks off', { download_bytes: failure('network') }, true],
  [
    'a lost connection',
    { download: inTurn(permission, failure('network')), download_bytes: failure('network') },
    false,
  ],
  ['a slow connection', { download: failure('timeout') }, false],
  ['an ended session', { download: failure('http_401') }, false],
])('tells whether to go on without an image after %s', async (_, answers, goesOn) => {
  const remote = answering({ download: permission, ...answers }, () => {})
  const reference = { assetId: 'a', bytesHash: 'hash', mimeType: 'image/png', byteCount: 1 }
  expect(await fetchImage(remote, reference).catch(isUndeliverable)).toBe(goesOn)
})
