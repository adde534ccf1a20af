import { beforeEach, expect, it, vi } from 'vitest'
import { DraftKeeper } from './draftKeeper'

beforeEach(() => void vi.useFakeTimers())

it('writes during steady typing, one draft at a time, and never after it was stopped', async () => {
  let finish = () => {}
  const write = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)))
  const keeper = new DraftKeeper(write, 1000, () => 0)
  for (let time = 0; time < 5; time++) {
    keeper.touch()
    await vi.advanceTimersByTimeAsync(300)
  }
  expect(write).toHaveBeenCalledOnce()
  const stopped = vi.fn()
  const stopping = keeper.stop().then(stopped)
  await vi.advanceTimersByTimeAsync(5000)
  expect(stopped).not.toHaveBeenCalled()
  finish()
  await stopping
  await vi.advanceTimersByTimeAsync(5000)
  expect(write).toHaveBeenCalledOnce()
})
