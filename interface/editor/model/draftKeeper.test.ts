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

it('writes nothing during a save, and afterwards what the save did not take along', async () => {
  const write = vi.fn(async () => {})
  const keeper = new DraftKeeper(write, 1000, () => 0)
  const save = (end: () => void) =>
    keeper.during(async () => {
      await new Promise((resolve) => setTimeout(resolve, 3000))
      end()
    })
  keeper.touch()
  void save(() => {})
  await vi.advanceTimersByTimeAsync(9000)
  expect(write).not.toHaveBeenCalled()

  void save(() => {})
  await vi.advanceTimersByTimeAsync(100)
  keeper.touch()
  await vi.advanceTimersByTimeAsync(2800)
  expect(write).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1200)
  expect(write).toHaveBeenCalledOnce()

  const failed = save(() => {
    throw new Error('disk full')
  })
  await Promise.all([expect(failed).rejects.toThrow(), vi.advanceTimersByTimeAsync(4100)])
  expect(write).toHaveBeenCalledTimes(2)
})
