import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { KeyedReadCache } from './keyedReadCache'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A loader whose answers the test gives by hand. */
function manualLoader<T>() {
  const calls: { resolve: (value: T) => void; reject: (error: unknown) => void }[] = []
  const load = () => new Promise<T>((resolve, reject) => calls.push({ resolve, reject }))
  return { calls, load }
}
const settle = () => vi.advanceTimersByTimeAsync(0)

test('readers of one key share a load and its value stays fresh for a while', async () => {
  const cache = new KeyedReadCache<string>({ freshMs: 1000 })
  const load = vi.fn(async () => 'a')
  expect(await Promise.all([cache.read('k', load), cache.read('k', load)])).toEqual(['a', 'a'])
  vi.advanceTimersByTime(999)
  await cache.read('k', load)
  expect(load).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(1)
  await cache.read('k', load)
  expect(load).toHaveBeenCalledTimes(2)
})

test('an older value is answered again as long as it holds', async () => {
  let holds = true
  const cache = new KeyedReadCache<string>({ freshMs: 1000, stillHolds: async () => holds })
  const load = vi.fn(async () => 'a')
  const readLater = async () => {
    vi.advanceTimersByTime(1000)
    expect(await cache.read('k', load)).toBe('a')
  }
  await readLater()
  await readLater()
  expect(cache.atHand('k')).toBe('a')
  expect(load).toHaveBeenCalledTimes(1)
  holds = false
  await readLater()
  expect(load).toHaveBeenCalledTimes(2)
  holds = true
  cache.invalidate()
  await readLater()
  expect(load).toHaveBeenCalledTimes(3)
})

test('an answer that a change has overtaken is never published', async () => {
  const applied = vi.fn()
  const cache = new KeyedReadCache<string>({ onApply: applied })
  const { calls, load } = manualLoader<string>()
  const reading = cache.read('k', load)
  cache.invalidate('k')
  calls[0]!.resolve('old')
  await settle()
  calls[1]!.resolve('new')
  expect(await reading).toBe('new')
  expect(applied.mock.calls).toEqual([['k', 'new']])
})

test('a failed load is told and tried again; a reset ends loads in flight', async () => {
  const cache = new KeyedReadCache<string>()
  await expect(cache.read('k', () => Promise.reject(new Error('no')))).rejects.toThrow('no')
  expect(await cache.read('k', async () => 'yes')).toBe('yes')

  const { calls, load } = manualLoader<string>()
  const reading = cache.read('other', load)
  cache.reset()
  calls[0]!.resolve('gone')
  await expect(reading).rejects.toMatchObject({ name: 'AbortError', message: 'Read owner was reset' })
})

test('values leave by number and by age', async () => {
  const cache = new KeyedReadCache<string>({ limit: 2, keptMs: 5000, freshMs: Infinity })
  const load = vi.fn(async () => 'value')
  const isKept = async (key: string) => {
    const calls = load.mock.calls.length
    await cache.read(key, load)
    return load.mock.calls.length === calls
  }
  for (const key of ['a', 'b', 'c']) {
    await cache.read(key, load)
    vi.advanceTimersByTime(1)
  }
  expect([await isKept('c'), await isKept('b'), await isKept('a')]).toEqual([true, true, false])
  await vi.advanceTimersByTimeAsync(5000)
  expect(await isKept('a')).toBe(false)
})
