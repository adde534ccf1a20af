import { expect, test, vi } from 'vitest'
import { holdPicture } from './pictureMemory'

const picture = (naturalWidth: number, offsetWidth = 100) =>
  ({ naturalWidth, naturalHeight: naturalWidth, offsetWidth, offsetHeight: offsetWidth }) as HTMLImageElement

test('pictures stay whole until they are too many, and again once others have gone', async () => {
  const drawn: number[] = []
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue({ drawImage() {} } as never)
  vi.spyOn(HTMLCanvasElement.prototype, 'toBlob').mockImplementation(function (this: HTMLCanvasElement, done) {
    drawn.push(this.width)
    done(new Blob())
  })
  const first = await Promise.all([1, 2, 3, 4].map(() => holdPicture(picture(4000))))
  expect(first.map(({ copy }) => copy)).toEqual([undefined, undefined, undefined, undefined])

  expect((await holdPicture(picture(4000))).copy).toMatch(/^blob:/)
  expect((await holdPicture(picture(4000), 3)).copy).toMatch(/^blob:/)
  expect(drawn).toEqual([200, 600])
  // A copy would be no smaller.
  for (const small of [picture(900), picture(1500, 800)]) expect((await holdPicture(small)).copy).toBeUndefined()

  first.forEach(({ release }) => release())
  expect((await holdPicture(picture(4000))).copy).toBeUndefined()
})
