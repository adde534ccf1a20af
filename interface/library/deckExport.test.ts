import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { formatBytes } from '@/shared/formatBytes'
import { DeckExporter, type DeckArchiveExport, type ExportOperation } from './deckExport'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

function channel(status: ExportOperation['status'], more: Partial<DeckArchiveExport> = {}) {
  let started = 0
  const calls: string[] = []
  const operation = (id: string): ExportOperation => ({ id, status })
  const offered: DeckArchiveExport = {
    available: true,
    online: true,
    start: async () => (calls.push('start'), operation(String(++started))),
    status: async (id) => operation(id),
    save: async (id) => (calls.push(`save ${id}`), true),
    ...more,
  }
  return { exporter: new DeckExporter(() => offered), calls }
}
const ignore = () => undefined

test('a repeated export asks for a new archive, a cancelled chooser keeps the one that is ready', async () => {
  const save = vi.fn().mockResolvedValueOnce(false).mockResolvedValue(true)
  const { exporter, calls } = channel('ready', { save })
  expect(await exporter.run('deck', ignore)).toBe(false)
  expect(await exporter.run('deck', ignore)).toBe(true)
  expect(calls).toEqual(['start'])
  save.mockResolvedValueOnce(false)
  await exporter.run('deck', ignore)
  exporter.forget()
  await exporter.run('deck', ignore)
  expect(save.mock.calls).toEqual([['1'], ['1'], ['2'], ['3']])
})

test('an archive that the server has lost is asked for anew', async () => {
  const save = vi.fn().mockRejectedValueOnce({ status: 404 }).mockResolvedValue(true)
  const { exporter } = channel('ready', { save })
  await expect(exporter.run('deck', ignore)).rejects.toEqual({ status: 404 })
  await exporter.run('deck', ignore)
  expect(save.mock.calls).toEqual([['1'], ['2']])
})

test('without the server the copy of this device is written', async () => {
  const { exporter, calls } = channel('ready', { online: false, saveLocal: async () => true })
  expect(await exporter.run('deck', ignore)).toBe(true)
  expect(calls).toEqual([])
})

test('gives up after ten minutes, and goes on with the same archive at the next try', async () => {
  const { exporter, calls } = channel('processing')
  for (const _ of [1, 2]) {
    const running = expect(exporter.run('deck', ignore)).rejects.toThrow(
      'Архив ещё готовится. Повторите проверку позже.',
    )
    await vi.advanceTimersByTimeAsync(603_000)
    await running
  }
  expect(calls).toEqual(['start'])
})

test.each([
  [512, '512 Б'],
  [1536, '2 КБ'],
  [1_048_576, '1 МБ'],
  [1_572_864, '1.5 МБ'],
])('%i bytes read as %s', (bytes, text) => expect(formatBytes(bytes)).toBe(text))
